/*
 * Checks the life of temporary files and directories in a scratch folder that the fixture makes
 * the temporary path. Files are written and read through filters that are opened for each access,
 * so what counts is the state on disk between the calls. The later tests place files and
 * directories that look like those of other processes and then set the temporary path again, which
 * starts the cleaning. What remains depends on name, age, permissions and whether somebody still
 * uses it.
 */
#include "SDF/TempFile.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Common/Exception.h"
#include "Common/ProcessTag.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Lumora.h"
#include "Platform/File.h"
#include "Platform/Scratch.h"

namespace flx::SDF {

namespace fs = std::filesystem;

namespace {

UString Path(const std::string& utf8) { return UString(utf8, UString::e_utf8); }

class TempFileTest : public testing::Test {
protected:
  // The path is one setting for the whole process, so the destructor clears it again while
  // m_scratch still exists.
  TempFileTest() { Lumora::SetTempPath(Path(m_scratch.Path(""))); }
  ~TempFileTest() override { Lumora::SetTempPath(UString()); }

  void Write(TempFile& file, std::string_view text) {
    const auto filter = file.OpenStdFile();
    Filters::FilterWriter writer(*filter);
    // Each call opens the file anew, and the seek makes a second text follow the first.
    writer.Seek(0, Filters::Filter::e_end);
    writer.WriteString(text);
    writer.Flush();
  }
  std::string Read(TempFile& file) {
    const auto filter = file.OpenMappedFile();
    std::vector<std::uint8_t> bytes;
    Filters::FilterReader(*filter).ReadAll(bytes);
    return {bytes.begin(), bytes.end()};
  }
  // A file that has been there for some time.
  void WriteOld(const std::string& name) {
    // Cleaning spares new files, so those that should go need an older time.
    fs::last_write_time(m_scratch.Write(name, ""), fs::file_time_type::clock::now() - std::chrono::hours(1));
  }

  Scratch m_scratch;
};

}  // namespace

TEST_F(TempFileTest, LivesAsLongAsItsOwner) {
  {
    TempFile file, other;
    Write(file, "abc");
    Write(file, "def");
    EXPECT_EQ(Read(file), "abcdef");
    EXPECT_NE(file.CreateName(), other.CreateName());
    const std::string name = fs::path(file.CreateName().ConvertToUtf8()).filename();
    const std::string hex = "[0-9a-f]";
    // After the tag comes a random UUID, whose version digit is 4 and whose variant digit is 8, 9,
    // a or b.
    EXPECT_THAT(name,
                testing::MatchesRegex("Flx-" + Common::ProcessTag::Get().text + "-" + hex + "{8}-" + hex +
                                      "{4}-4" + hex + "{3}-[89ab]" + hex + "{3}-" + hex + "{12}"));
    EXPECT_EQ(fs::status(m_scratch.Path(name)).permissions(), fs::perms(0600));
    // Asking the other one for its name has made no file.
    EXPECT_EQ(m_scratch.Names(), std::vector<std::string>{name});
  }
  EXPECT_TRUE(m_scratch.Names().empty());
}

TEST_F(TempFileTest, SurvivesForkedProcesses) {
  TempFile file;
  Write(file, "data");
  const pid_t child = fork();
  if (child == 0) {
    const bool has_own_tag = Common::ProcessTag::Get().process_id == static_cast<std::uint32_t>(getpid());
    // Called by hand because _exit runs no destructors of the stack. The file belongs to the
    // parent and must survive this.
    file.~TempFile();
    _exit(has_own_tag ? 0 : 1);
  }
  // Stays -1, which fails the test, if waitpid finds no child.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(Read(file), "data");
}

TEST_F(TempFileTest, ReadsWhatOthersWroteToItsPath) {
  TempFile file;
  {
    // The inner block closes this writer before the text is read through the temporary file.
    Filters::StdFile writer(file.CreateName(), Filters::StdFile::e_write_mode);
    Filters::FilterWriter text(writer);
    text.WriteString("saved here");
    text.Flush();
  }
  EXPECT_EQ(Read(file), "saved here");
  EXPECT_TRUE(file.Remove());
  // After the removal the object can still be used and starts with an empty file.
  EXPECT_EQ(Read(file), "");
}

TEST_F(TempFileTest, IsCopied) {
  TempFile file;
  Write(file, "new");
  // The old text is longer, so a copy that didn't cut it off would leave "new contents".
  EXPECT_TRUE(file.CopyTo(Path(m_scratch.Write("target", "old contents"))));
  EXPECT_EQ(m_scratch.Read("target"), "new");
  // On Linux, writing to this device fails as if the disk were full.
  EXPECT_FALSE(file.CopyTo(Path("/dev/full")));
  EXPECT_TRUE(file.GetErrorMessage().ConvertToUtf8().starts_with("No space left on device: "));
  EXPECT_TRUE(file.CopyTo(Path(m_scratch.Path("target"))));
  EXPECT_TRUE(file.GetErrorMessage().IsEmpty());
}

TEST_F(TempFileTest, IsKeptForTheUser) {
  std::string path;
  {
    TempFile file;
    Write(file, "the only copy");
    path = file.Keep().ConvertToUtf8();
  }
  EXPECT_EQ(m_scratch.Read(fs::path(path).filename().string()), "the only copy");
  EXPECT_TRUE(fs::path(path).filename().string().starts_with("FlxSaved-"));
}

TEST_F(TempFileTest, CleansUpAfterCrashes) {
  // Old and without a lock, but its process is still running.
  const std::string own = "Flx-" + Common::ProcessTag::Get().text + "-closed";
  // A name needs two numbers, each followed by a dash. Flx-12-34 lacks the second dash and
  // Flx--1-x the first number, so neither counts as a temporary file.
  const std::vector<std::string> kept = {
      "AFlx-1-2-x", "Flx-12-34", "Flx-12-x-34", "Flx--1-x", "FlxSaved-1-2-", "Flx-3-4-open", own};
  for (const std::string& name : kept) WriteOld(name);
  for (const char* name :
       {"Flx-12-34-x", "Flx-1-2-", "Folivex-1-2-x", "Flx-999999999999999999999999999999-1-x"})
    WriteOld(name);
  // The name would allow its removal, but the file is too young.
  m_scratch.Write("Flx-5-6-new", "");
  // The lock lasts no longer than this handle, which therefore has to outlive the cleaning.
  const auto open = Platform::File::Open(m_scratch.Path("Flx-3-4-open"), Platform::File::e_read);
  open->LockShared();

  Lumora::SetTempPath(Path(m_scratch.Path("")));
  std::vector<std::string> expected = kept;
  expected.push_back("Flx-5-6-new");
  std::sort(expected.begin(), expected.end());
  EXPECT_EQ(m_scratch.Names(), expected);
}

TEST_F(TempFileTest, CleansUpDirectoriesThatNobodyUses) {
  const auto age = [](const std::string& path) {
    fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::hours(1));
  };
  TempDirectory in_use("Folivex");
  ASSERT_TRUE(in_use.Create());
  // As if they were of other processes.
  for (const char* const name : {"Folivex-1-2-stale", "Flx-1-2-stale", "Flx-1-2-shared"}) {
    fs::copy(in_use.GetPath(), m_scratch.Path(name));
    m_scratch.Write(name + std::string("/page"), "text");
    // Comes after the page is written, since a new entry renews the time of its directory.
    age(m_scratch.Path(name));
  }
  // A folder that everybody may write to stays, even with such a name and age.
  fs::permissions(m_scratch.Path("Flx-1-2-shared"), fs::perms::all);
  // The directory of in_use now has the name of another process, so it is kept for its use and not
  // for its name.
  fs::rename(in_use.GetPath(), m_scratch.Path("Folivex-1-2-used"));
  age(m_scratch.Path("Folivex-1-2-used"));

  Lumora::SetTempPath(Path(m_scratch.Path("")));
  EXPECT_EQ(m_scratch.Names(), (std::vector<std::string>{"Flx-1-2-shared", "Folivex-1-2-used"}));
}

TEST_F(TempFileTest, NeedsAFolder) {
  const auto failure = [] {
    try {
      TempFile().OpenTempFile();
    } catch (const Common::Exception& e) {
      return e.GetMessage();
    }
    // A std::string like the message above, since both returns of the lambda must have one type.
    return std::string("none");
  };
  Lumora::SetTempPath(Path(m_scratch.Path("missing")));
  EXPECT_EQ(failure(), "Could not open a temporary file. Make sure to close unused documents.");
  Lumora::SetTempPath(UString());
  EXPECT_EQ(failure(), "Could not open TEMP path");
}

}  // namespace flx::SDF
