/*
 * Saves real files in throwaway folders and compares what is left on the disk: contents, names,
 * links and rights. A save opens a SafeFile on a path, fills it directly or through an archive,
 * and ends with Commit, CommitAsNew or an exception; ContentOf and CountFiles then show the
 * outcome. Several tests first change their surroundings, with a small disk, a system call filter
 * or another user, and some skip themselves where the machine doesn't allow it. The remaining
 * tests cover the helpers that copy contents and find file names.
 */
#include "workstation/base/safe_file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstddef>
#include <future>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"

namespace {

using ::testing::HasSubstr;
namespace fs = std::filesystem;

TEST(SafeFile, ReplacesTheOldFileOnlyAtCommit) {
  const TestFolder folder;
  const std::string path = folder / "walk.pt2";
  WriteContent(path, "the old take");
  SafeFile file(path);
  CMoCapArchive archive(file);
  // The archive has to name the file being saved, not the temporary one.
  EXPECT_EQ(archive.GetFilePath(), path);
  archive.WriteHeader(9);
  EXPECT_EQ(ContentOf(path), "the old take");
  file.Commit();  // with the header still in the archive's buffer
  // The length is given because the text would otherwise end at its first zero. The version 9
  // takes four bytes, lowest first, and the character 9 is the tab.
  EXPECT_EQ(ContentOf(path), std::string("KPT2\t\0\0\0", 8));
  EXPECT_EQ(folder.CountFiles(), 1);
}

TEST(SafeFile, AnInterruptedSaveLeavesEverythingAsItWas) {
  const TestFolder folder;
  const std::string path = folder / "walk.pt2";
  WriteContent(path, "the old take");
  // The archive is declared after the file, so it is destroyed first when the exception leaves.
  // Both destructors have run by the time EXPECT_THROW sees it.
  const auto save = [&] {
    SafeFile file(path);
    CArchive archive(file, 1);
    archive.WriteString("half of the new take");
    throw std::runtime_error("a skeleton could not be stored");
  };
  EXPECT_THROW(save(), std::runtime_error);
  EXPECT_EQ(ContentOf(path), "the old take");
  EXPECT_EQ(folder.CountFiles(), 1);
}

TEST(SafeFile, AFullDiskLeavesTheOldFileWhereverItStrikes) {
  const TestFolder folder;
  const std::string path = folder / "walk.pt2";
  WriteContent(path, "the old take");
  const std::string take(1000, 'x');
  // The 1000 bytes never fit into 500, but the buffer decides when that shows: while writing, in
  // Close, or, without Close and with the largest buffer, only when the archive is destroyed. In
  // that last case Commit alone can report it.
  for (const size_t buffer : {size_t{1}, size_t{64}, CArchive::kDefaultBufferSize}) {
    for (const bool closes : {false, true}) {
      const SmallDisk disk(500);
      SafeFile file(path);
      {
        // With the largest buffer nothing reaches the disk before the archive's end.
        CArchive archive(file, buffer);
        try {
          archive.WriteBytes(take.data(), take.size());
          if (closes) archive.Close();
        } catch (const ArchiveFileError&) {
          // A caller that goes on all the same must not save half a take.
        }
      }
      try {
        file.Commit();
        ADD_FAILURE() << "half a take was saved";
      } catch (const ArchiveFileError& error) {
        EXPECT_EQ(error.what(),
                  "\"" + path + "\" can't be saved: the file would be larger than allowed.");
      }
      // The SafeFile is still alive here, so the failed Commit must have left no second name in
      // the folder even before the destructor runs.
      EXPECT_EQ(ContentOf(path), "the old take");
      EXPECT_EQ(folder.CountFiles(), 1);  // and the disk has its room back
    }
  }
}

TEST(SafeFile, GoesWhereASymbolicLinkLeadsAndKeepsWhoMayRead) {
  const TestFolder folder;
  fs::create_directory(folder / "big-disk");
  WriteContent(folder / "big-disk/walk.pt2", "old");
  chmod((folder / "big-disk/walk.pt2").c_str(), 0640);
  fs::create_symlink("big-disk/walk.pt2", folder / "walk.pt2");
  // This link leads to a file that doesn't exist yet. Saving through it must create that file and
  // leave the link a link.
  fs::create_symlink("big-disk/new.pt2", folder / "new.pt2");
  for (const char* name : {"walk.pt2", "new.pt2"}) {
    SafeFile file(folder / name);
    file.Write("new");
    file.Commit();
    EXPECT_TRUE(fs::is_symlink(folder / name));
    // The slash operator binds before the plus, so this is a path to which plain text is appended.
    EXPECT_EQ(ContentOf(folder / "big-disk" + "/" + name), "new");
  }
  struct stat status {};
  stat((folder / "big-disk/walk.pt2").c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0640);
}

TEST(SafeFile, AProgramThatIsKilledWhileSavingLeavesNothingBehind) {
  const TestFolder folder;
  // Tries whether the folder takes files without a name. Where it doesn't, a temporary file needs
  // a name, which would outlast the kill.
  const int nameless = open(folder.path().c_str(), O_WRONLY | O_TMPFILE, 0600);
  if (nameless < 0) GTEST_SKIP() << "this file system has no files without a name";
  close(nameless);
  const auto save = [&] {
    SafeFile file(folder / "walk.pt2");
    file.Write("half of the take");
    raise(SIGKILL);
  };
  // EXPECT_EXIT runs the save in a child process. SIGKILL can't be caught, so no destructor gets
  // to tidy up there, and the parent counts the files afterwards.
  EXPECT_EXIT(save(), testing::KilledBySignal(SIGKILL), "");
  EXPECT_EQ(folder.CountFiles(), 0);
}

TEST(SafeFile, ANewFileGivesWayToOneThatHasTakenItsName) {
  const TestFolder folder;
  SafeFile file(folder / "walk.pt2");
  file.Write("ours");
  // The name was free when the SafeFile was made and is taken only now, so the other name has to
  // be found at the commit itself.
  WriteContent(folder / "walk.pt2", "theirs");
  EXPECT_EQ(file.CommitAsNew(), folder / "walk(1).pt2");
  EXPECT_EQ(ContentOf(folder / "walk.pt2"), "theirs");
  EXPECT_EQ(ContentOf(folder / "walk(1).pt2"), "ours");
  EXPECT_EQ(folder.CountFiles(), 2);
}

// A take that is shared with a team stays so. Each machine tests as much as it lets us set up.
TEST(SafeFile, KeepsOwnerGroupAndAccessList) {
  const TestFolder folder;
  const std::string path = folder / "walk.pt2";
  WriteContent(path, "old");
  constexpr const char* kAccessList = "system.posix_acl_access";
  // A version, then kind, rights and id of: the owner, user 4321, the group, the mask, all others.
  constexpr uint32_t kList[] = {2, 0x60001, ~0U, 0x60002, 4321, 0x4, ~0U, 0x60010, ~0U, 0x20, ~0U};
  // Rights stand in the upper 16 bits and the kind in the lower ones: 0x60002 is kind 2, a named
  // user, with rights 6, read and write. This and the change of owner may each fail; one of them
  // is enough for the test.
  const bool has_list = setxattr(path.c_str(), kAccessList, kList, sizeof(kList), 0) == 0;
  const bool is_given_away = chown(path.c_str(), 1234, 5678) == 0;
  if (!has_list && !is_given_away) GTEST_SKIP() << "files have no more than a mode here";
  const auto permissions = [&] {
    struct stat status {};
    stat(path.c_str(), &status);
    // When there is no list to read, the zeros stay in both results, and the comparison rests on
    // mode, owner and group alone.
    std::string list(sizeof(kList), '\0');
    getxattr(path.c_str(), kAccessList, list.data(), list.size());
    return std::tuple(status.st_mode, status.st_uid, status.st_gid, list);
  };
  const auto before = permissions();
  SafeFile file(path);
  file.Write("new");
  file.Commit();
  EXPECT_EQ(permissions(), before);
}

// On many network shares and memory sticks all files have one mode and one owner, and nobody may
// change them.
TEST(SafeFile, ReplacesFilesWhereNobodyMayChangeTheirMode) {
  const TestFolder folder;
  const std::string path = folder / "walk.pt2";
  const auto save_on_share = [&path] {
    // What a filter refuses, it refuses to this thread only.
    sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fchmod, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{.len = std::size(rules), .filter = rules};
    // Without this promise the kernel takes a filter only from a privileged thread, so it has to
    // come first.
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
    // The first round creates the file, the second replaces it.
    for (const char* content : {"first", "second"}) {
      SafeFile file(path);
      file.Write(content);
      file.Commit();
      EXPECT_EQ(ContentOf(path), content);
    }
    // chmod goes by the path and isn't the call that the filter refuses. The old file is now
    // private, and since a new one can't be given its mode, the constructor must throw.
    chmod(path.c_str(), 0600);
    EXPECT_THROW(SafeFile{path}, ArchiveFileError) << "everybody could read a private file";
  };
  // A filter can't be taken off again, so it has to end with a thread of its own; launch::async
  // guarantees one, and get waits for it.
  std::async(std::launch::async, save_on_share).get();
}

TEST(SafeFile, SavesUnderTheLongestNameThereIs) {
  const TestFolder folder;
  // Linux file systems commonly allow 255 bytes for a name. A temporary name made by adding to
  // this one would be too long.
  const std::string path = folder / std::string(255, 'x');
  SafeFile file(path);
  file.Write("take");
  file.Commit();
  EXPECT_EQ(ContentOf(path), "take");
}

TEST(SafeFile, RefusesAtOnceWhatItCouldNotReplace) {
  const TestFolder folder;
  // Only the constructor runs here: each refusal has to come before anything is written.
  const auto message = [](const std::string& path) -> std::string {
    try {
      SafeFile file(path);
    } catch (const ArchiveFileError& error) {
      return error.what();
    }
    return "no error";
  };
  EXPECT_THAT(message(folder / "missing/walk.pt2"), HasSubstr("no such file or folder"));
  EXPECT_THAT(message(folder.path()), HasSubstr("it is a folder"));
  EXPECT_THAT(message("/dev/null"), HasSubstr("isn't a file"));

  const std::string path = folder / "recording";
  CArchive recording(path, CArchive::store);
  EXPECT_THAT(message(path), HasSubstr("it is being written"));
  recording.Close();
  const CArchive reader(path, CArchive::load);  // keeps the file that it has opened
  EXPECT_EQ(message(path), "no error");
  EXPECT_EQ(folder.CountFiles(), 1);
}

TEST(SafeFile, RefusesAWriteProtectedFile) {
  constexpr uid_t kNobody = 65534;
  const TestFolder folder;
  const std::string path = folder / "master.pt2";
  WriteContent(path, "old");
  // Nothing is write-protected for root, so there somebody else tries.
  const bool is_root = geteuid() == 0;
  // The order matters: once seteuid has succeeded, the process may no longer give files away.
  // Without root the whole condition is false and the test runs as the current user.
  if (is_root && (chown(folder.path().c_str(), kNobody, kNobody) != 0 ||
                  chown(path.c_str(), kNobody, kNobody) != 0 || seteuid(kNobody) != 0)) {
    GTEST_SKIP() << "there is nobody but root here";
  }
  chmod(path.c_str(), 0444);
  EXPECT_THROW(SafeFile{path}, ArchiveFileError);
  // With write permission back, the same file is accepted, which shows that its mode was the
  // reason for the refusal.
  chmod(path.c_str(), 0644);
  EXPECT_NO_THROW(SafeFile{path});
  // Later tests in this process need the old user back. The real user is still root, so the way
  // back is open.
  ASSERT_EQ(seteuid(is_root ? 0 : geteuid()), 0);
}

TEST(CopyFileInto, CopiesFilesOfEverySize) {
  const TestFolder folder;
  for (const size_t size :
       {size_t{0}, size_t{1}, CArchive::kDefaultBufferSize, 3 * CArchive::kDefaultBufferSize + 1}) {
    std::string content(size, 'x');
    // A different last byte shows a lost or repeated end. With three buffers and one byte, that
    // byte is all that the last piece holds. An empty string has no back, hence the condition.
    if (size > 0) content.back() = 'y';
    WriteContent(folder / "recording", content);
    SafeFile file(folder / "take");
    CArchive archive(file);
    archive.WriteBytes("head", 4);
    CopyFileInto(folder / "recording", archive);
    file.Commit();
    EXPECT_EQ(ContentOf(folder / "take"), "head" + content);
  }
  std::vector<uint8_t> data;
  CArchive archive(&data);
  EXPECT_THROW(CopyFileInto(folder / "none", archive), ArchiveFileError);
}

TEST(FileNameFromTitle, LeavesNothingThatCouldLeadElsewhere) {
  // Blanks at the ends go, and a leading dot becomes "_". Names end at 200 bytes: of 301, 200
  // stay. The 199 letters before "é" make 201 bytes, and since a cut at 200 would split that
  // letter, it goes as a whole.
  const struct {
    std::string title, name;
  } cases[] = {
      {"Take_t01", "Take_t01"},
      {" Prise é/2: \"saut\" ", "Prise é_2_ _saut_"},
      {"../../etc/passwd", "_._.._etc_passwd"},
      {"..", "_."},
      {"a\nb", "a_b"},
      {"", ""},
      {"x" + std::string(300, 'y'), "x" + std::string(199, 'y')},
      {std::string(199, 'x') + "é", std::string(199, 'x')},
  };
  for (const auto& [title, name] : cases) EXPECT_EQ(FileNameFromTitle(title), name);
}

TEST(MakeUniqueFileName, CountsOnUntilTheNameIsFree) {
  const TestFolder folder;
  for (const char* name : {"walk.pt3", "run.pt3", "run(1).pt3", "run(2).pt3", "jump(4).pt3",
                           "a (b).pt3", "plain", "last(2147483647)"}) {
    WriteContent(folder / name, "");
  }
  // With run(1) and run(2) taken, "run.pt3" becomes run(3), while "jump(4).pt3" goes on from its
  // own counter to 5. The "(b)" is no number, so a counter is added behind it. The last case
  // counts past the largest 32-bit int.
  const struct {
    std::string wanted, unique;
  } cases[] = {
      {"new.pt3", "new.pt3"},
      {"walk.pt3", "walk(1).pt3"},
      {"run.pt3", "run(3).pt3"},
      {"jump(4).pt3", "jump(5).pt3"},
      {"a (b).pt3", "a (b)(1).pt3"},
      {"plain", "plain(1)"},
      {"last(2147483647)", "last(2147483648)"},
  };
  for (const auto& [wanted, unique] : cases) {
    EXPECT_EQ(MakeUniqueFileName(folder.path(), wanted), folder / unique);
    // The folder may come with the name; in the next line a folder given separately wins over the
    // one in the name.
    EXPECT_EQ(MakeUniqueFileName("", folder / wanted), folder / unique);
    EXPECT_EQ(MakeUniqueFileName(folder.path(), "/elsewhere/" + wanted), folder / unique);
  }
  EXPECT_EQ(MakeUniqueFileName(folder.path(), ""), "");
}

}  // namespace
