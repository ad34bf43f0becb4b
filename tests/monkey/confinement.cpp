/*
 * Uses Landlock to take from the calling thread the right to change files outside of one folder. A
 * rule set names the rights to be withheld, Allow adds the places where they still hold, and the
 * thread then puts itself under it.
 */
#include "tests/monkey/confinement.h"

#include <fcntl.h>
#include <linux/landlock.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

constexpr uint64_t kChangesToFolders =
    LANDLOCK_ACCESS_FS_REMOVE_DIR | LANDLOCK_ACCESS_FS_REMOVE_FILE | LANDLOCK_ACCESS_FS_MAKE_CHAR |
    LANDLOCK_ACCESS_FS_MAKE_DIR | LANDLOCK_ACCESS_FS_MAKE_REG | LANDLOCK_ACCESS_FS_MAKE_SOCK |
    LANDLOCK_ACCESS_FS_MAKE_FIFO | LANDLOCK_ACCESS_FS_MAKE_BLOCK | LANDLOCK_ACCESS_FS_MAKE_SYM;

bool Allow(int rules, const std::string& folder, uint64_t access) {
  const int descriptor = open(folder.c_str(), O_PATH | O_CLOEXEC);
  // If open failed, the descriptor is -1, the kernel refuses the rule, and the result is false.
  const landlock_path_beneath_attr rule{.allowed_access = access, .parent_fd = descriptor};
  const bool is_allowed =
      syscall(SYS_landlock_add_rule, rules, LANDLOCK_RULE_PATH_BENEATH, &rule, 0) == 0;
  close(descriptor);
  return is_allowed;
}

}  // namespace

bool ConfineWritesTo(const std::string& folder) {
  const long version =
      syscall(SYS_landlock_create_ruleset, nullptr, 0, LANDLOCK_CREATE_RULESET_VERSION);
  // Without that right no file could be moved from folder to folder. The first version hasn't it.
  const uint64_t moving = version > 1 ? LANDLOCK_ACCESS_FS_REFER : 0;
  landlock_ruleset_attr attributes{};  // later versions have other members, too
  // What is named here is refused wherever no rule allows it; other rights, such as reading, stay
  // as they were.
  attributes.handled_access_fs = kChangesToFolders | LANDLOCK_ACCESS_FS_WRITE_FILE | moving;
  const auto rules =
      static_cast<int>(syscall(SYS_landlock_create_ruleset, &attributes, sizeof(attributes), 0));
  if (rules < 0) return false;
  // The order matters: without PR_SET_NO_NEW_PRIVS an unprivileged thread may not restrict itself.
  const bool is_confined = Allow(rules, folder, attributes.handled_access_fs) &&
                           Allow(rules, "/dev", LANDLOCK_ACCESS_FS_WRITE_FILE) &&
                           prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
                           syscall(SYS_landlock_restrict_self, rules, 0) == 0;
  close(rules);
  return is_confined;
}
