/*
 * Checks how files are compared, copied, written, locked and replaced, by working on real files,
 * pipes and devices. Tests that need files make their own Scratch folder, and some look at the
 * names in it afterwards to find leftovers. A replacement takes three steps: FileReplacement gives
 * a second path, the caller writes there, and Commit puts the result in place. Without Commit the
 * file stays as it was. CopyFile does its work in one call and throws on failure, while a
 * replacement that can't be made is returned as something false.
 */
#include "Platform/File.h"

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>

#include <gtest/gtest.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "Common/Exception.h"
#include "Platform/ProtectedFolder.h"
#include "Platform/Scratch.h"

namespace flx::Platform {

namespace fs = std::filesystem;

TEST(File, KnowsTheSameFile) {
  const Scratch scratch;
  const std::string file = scratch.Write("file", "abc"), other = scratch.Write("other", "abc");
  fs::create_symlink(file, scratch.Path("link"));
  fs::create_hard_link(file, scratch.Path("second name"));
  EXPECT_TRUE(IsSameFile(file, file));
  EXPECT_TRUE(IsSameFile(file, scratch.Path("link")));
  EXPECT_TRUE(IsSameFile(scratch.Path("second name"), file));
  EXPECT_FALSE(IsSameFile(file, other));
  // A missing file isn't even the same as itself, so false doesn't prove that two paths differ.
  EXPECT_FALSE(IsSameFile(scratch.Path("missing"), scratch.Path("missing")));
}

TEST(File, CopiesOverAFile) {
  const Scratch scratch;
  const std::string source = scratch.Write("source", "new contents");
  const std::string target = scratch.Write("target", "old contents, which are longer");
  fs::permissions(target, fs::perms(0640));
  // The link is relative and must be followed from its own folder. Replacing the link instead of
  // its target would fail the checks below.
  fs::create_symlink("target", scratch.Path("link"));
  std::ifstream reader(target);  // Somebody who reads the old version goes on doing so.
  CopyFile(source, scratch.Path("link"));
  EXPECT_TRUE(fs::is_symlink(scratch.Path("link")));
  EXPECT_EQ(scratch.Read("target"), "new contents");
  EXPECT_EQ(fs::status(target).permissions(), fs::perms(0640));
  // Nothing was read before the copy, so a target rewritten in place would show its new bytes
  // here.
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(reader), {}), "old contents, which are longer");

  CopyFile(source, scratch.Path("created"));
  EXPECT_EQ(scratch.Read("created"), "new contents");
  // Emptying the destination before reading the source would lose the contents here.
  CopyFile(source, source);
  EXPECT_EQ(scratch.Read("source"), "new contents");
  // The four are source, target, link and created.
  EXPECT_EQ(scratch.Names().size(), 4u);  // Nothing is left beside them.
}

TEST(File, CopyTellsWhyItFailed) {
  const Scratch scratch;
  const std::string source = scratch.Write("source", "abc");
  fs::create_directory(scratch.Path("folder"));
  // The device /dev/full can be opened but refuses every write, so that failure comes late. The
  // name with a zero byte has to be refused as a whole: cut at the zero it would be "a", and a
  // file of that name would appear in the list at the end.
  const struct {
    std::string source, destination, reason;
  } cases[] = {
      {source, "/dev/full", "No space left on device"},
      {source, scratch.Path("missing/file"), "No such file or directory"},
      {source, scratch.Path("folder"), "Is a directory"},
      {source, scratch.Path(std::string("a\0b", 3)), "Invalid argument"},
      {scratch.Path("missing"), scratch.Path("target"), "No such file or directory"},
  };
  for (const auto& c : cases) {
    try {
      CopyFile(c.source, c.destination);
      ADD_FAILURE() << c.destination;
    } catch (const Common::Exception& e) {
      EXPECT_TRUE(e.GetMessage().starts_with(c.reason + ": \"" + c.source + "\", \"")) << e.GetMessage();
    }
  }
  EXPECT_EQ(scratch.Names(), (std::vector<std::string>{"folder", "source"}));
}

TEST(File, CopiesIntoAPipe) {
  const Scratch scratch;
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // A pipe has to be written through, since a file renamed to its place would never reach the
  // reader. Three bytes fit into the pipe's buffer, so the copy ends before anybody reads.
  CopyFile(scratch.Write("source", "abc"), "/proc/self/fd/" + std::to_string(ends[1]));
  char copy[9] = {};
  EXPECT_EQ(read(ends[0], copy, sizeof copy), 3);
  EXPECT_STREQ(copy, "abc");
  close(ends[0]);
  close(ends[1]);
}

// Standard output can be such a pipe, whose reader has seen enough.
TEST(File, NoticesThatAPipeHasNoReader) {
  // By default the signal would end the whole test program at the second write. Ignored, it lets
  // the write fail with an error instead.
  const auto old_handler = std::signal(SIGPIPE, SIG_IGN);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const std::unique_ptr<File> file = File::Open("/proc/self/fd/" + std::to_string(ends[1]), File::e_write);
  ASSERT_TRUE(file);
  const std::vector<std::uint8_t> bytes(3);
  EXPECT_EQ(file->WriteAt(0, bytes), 3u);
  close(ends[0]);
  EXPECT_EQ(file->WriteAt(3, bytes), 0u);
  close(ends[1]);
  std::signal(SIGPIPE, old_handler);
}

TEST(File, DroppedReplacementLeavesTheFile) {
  const Scratch scratch;
  const std::string file = scratch.Write("file", "old");
  {
    const auto replacement = FileReplacement::Create(file);
    ASSERT_TRUE(replacement);
    std::ofstream(replacement->GetPath()) << "half";
  }
  // The replacement is destroyed by now, and its unfinished contents with it.
  EXPECT_EQ(scratch.Read("file"), "old");
  EXPECT_EQ(scratch.Names().size(), 1u);
}

TEST(File, ReplacesAFileInAProtectedFolder) {
  const Scratch scratch;
  const std::string file = scratch.Write("file", "old version");
  fs::permissions(file, fs::perms(0666));
  // Declared after scratch, it is destroyed first, so the folder is writable again and the user
  // restored when scratch goes. The file gets its permissions before this, as another user may be
  // in effect afterwards.
  const ProtectedFolder folder(scratch.Path(""));
  EXPECT_FALSE(FileReplacement::Create(file));
  // There is no old file to write into, and the folder takes no new one.
  EXPECT_FALSE(FileReplacement::CreateOrCopy(scratch.Path("new")));
  for (const bool is_wanted : {false, true}) {
    const auto replacement = FileReplacement::CreateOrCopy(file);
    ASSERT_TRUE(replacement);
    std::ofstream(replacement->GetPath()) << "new";
    EXPECT_EQ(scratch.Read("file"), "old version");
    // The first round drops the replacement without calling Commit, the second commits. "new" is
    // shorter than "old version", so the rest of the old contents must be cut off too.
    EXPECT_EQ(is_wanted && replacement->Commit(), is_wanted);
  }
  EXPECT_EQ(scratch.Read("file"), "new");
}

TEST(File, LocksBetweenOpenings) {
  const Scratch scratch;
  const std::string path = scratch.Write("file", "");
  const auto file = File::Open(path, File::e_read);
  file->LockShared();
  // Both openings are in one process and still exclude each other.
  EXPECT_FALSE(File::Open(path, File::e_update)->TryLockExclusive());
  EXPECT_TRUE(file->IsAt(path));
  fs::remove(path);
  scratch.Write("file", "");
  // The path now leads to another file, while the lock is still on the removed one. Whoever locks
  // a file by its path must therefore check IsAt afterwards.
  EXPECT_FALSE(file->IsAt(path));
  EXPECT_TRUE(File::Open(path, File::e_update)->TryLockExclusive());
}

TEST(File, ReplacementKeepsExtendedAttributes) {
  using namespace std::string_view_literals;
  // The owner and user 12345 may read and write, the group and the others nothing.
  constexpr std::string_view access_list =
      "\2\0\0\0\1\0\6\0\xFF\xFF\xFF\xFF\2\0\6\0\x39\x30\0\0\4\0\0\0\xFF\xFF\xFF\xFF"
      "\x10\0\6\0\xFF\xFF\xFF\xFF\x20\0\0\0\xFF\xFF\xFF\xFF"sv;
  const std::pair<const char*, std::string_view> attributes[] = {{"user.origin", "scanner"},
                                                                 {"system.posix_acl_access", access_list}};
  const Scratch scratch;
  const std::string file = scratch.Write("file", "old");
  for (const auto& [name, value] : attributes) {
    if (setxattr(file.c_str(), name, value.data(), value.size(), 0) != 0)
      GTEST_SKIP() << "The file system has no " << name;
  }
  ASSERT_TRUE(FileReplacement::Create(file)->Commit());
  for (const auto& [name, value] : attributes) {
    // If the attribute is missing or has grown too long, getxattr fails and the spaces stay, which
    // differ from the value.
    std::string kept(value.size(), ' ');
    getxattr(file.c_str(), name, kept.data(), kept.size());
    EXPECT_EQ(kept, value) << name;
  }
}

}  // namespace flx::Platform
