/*
 * Turns an errno into words for the user, by a fixed choice for the common cases and by the C
 * library's description for others.
 */
#include "workstation/base/file_problem.h"

#include <cerrno>
#include <cstring>

std::string FileProblem(int error) {
  switch (error) {
    case ENOSPC:
      return "the disk is full";
    case EDQUOT:
      return "your share of the disk is used up";
    case EFBIG:
      return "the file would be larger than allowed";
    case EACCES:
    case EPERM:
      return "you don't have the rights to do that";
    case EROFS:
      return "the disk is write-protected";
    case ENOENT:
      return "there is no such file or folder";
    case ENOTDIR:
      return "a part of the path isn't a folder";
    case EISDIR:
      return "it is a folder";
    case ENAMETOOLONG:
      return "the name is too long";
    case EIO:
      return "the disk reports an error";
    case EMFILE:
    case ENFILE:
      return "too many files are open";
    default: {
      // This GNU function gives null for a number it doesn't know. The number itself is then
      // shown, so that 9999 would end as "unknown error 9999".
      const char* description = strerrordesc_np(error);
      return description ? description : "unknown error " + std::to_string(error);
    }
  }
}
