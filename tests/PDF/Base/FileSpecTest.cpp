/*
 * Checks how file specifications are created, named, read and exported. WriteDoc puts the
 * specification under test into object 2 and a stream with the text "inside" into object 3, which
 * the /EF entries refer to. The tests then open that document and ask FileSpec for a path, a name
 * or data. Files, links and a pipe in scratch folders show which paths FileSpec follows and where
 * it writes.
 */
#include "PDF/Base/FileSpec.h"

#include <gtest/gtest.h>

#include <filesystem>

#include <sys/stat.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "PDF/TestDoc.h"
#include "Platform/Scratch.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

UString Path(const std::string& path) { return UString(path, UString::e_utf8); }

// No data reads as "none", so a table can expect it like any other content.
std::string ReadAll(std::unique_ptr<Filters::Filter> data) {
  if (!data) return "none";
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*data).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

// A document whose object 2 is the given one, and object 3 a stream.
std::string WriteDoc(const Scratch& folder, std::string_view spec) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages << >> >>").Add(2, spec).AddStream(3, "", "inside");
  return folder.Write("doc.pdf", file.AddXRef("/Root 1 0 R").Text());
}

// Runs a test in a folder of its own, where it can do no harm.
class InScratch {
public:
  // The working folder lies one level down, so a write to its parent still lands in the scratch
  // folder, where Names can show it.
  InScratch() : m_old_folder(std::filesystem::current_path()) {
    std::filesystem::create_directory(m_scratch.Path("here"));
    std::filesystem::current_path(m_scratch.Path("here"));
  }
  // The body runs before m_scratch is destroyed, so the process has left the folder by then.
  ~InScratch() { std::filesystem::current_path(m_old_folder); }
  const Scratch& Folder() const { return m_scratch; }

private:
  Scratch m_scratch;
  std::filesystem::path m_old_folder;
};

TEST(FileSpec, EmbedsFiles) {
  const Scratch folder;
  const std::string contents(100000, 'x');
  const UString path = Path(folder.Write("für.txt", contents));
  PDFDoc doc;
  const FileSpec spec = FileSpec::Create(doc.GetSDFDoc(), path, true);
  EXPECT_EQ(spec.GetFilePath(), path);
  EXPECT_EQ(spec.GetFileName(), UString(u"für.txt"));
  EXPECT_EQ(ReadAll(spec.GetFileData()), contents);
  // With true the data comes as stored, still compressed: 100000 equal characters take less than
  // 1000 bytes.
  const std::string raw = ReadAll(spec.GetFileData(true));
  EXPECT_EQ(raw[0], 0x78);
  EXPECT_LT(raw.size(), 1000u);

  // An explicit path may name an existing file, which is replaced. A missing folder gives false,
  // not an exception.
  EXPECT_TRUE(spec.Export(Path(folder.Write("old.txt", "old"))));
  EXPECT_EQ(folder.Read("old.txt"), contents);
  EXPECT_FALSE(spec.Export(Path(folder.Path("missing/x.txt"))));

  // New nulls serve to read the object counter. The second must get the very next number, which
  // proves that the failed Create added no object.
  const std::uint32_t size = doc.GetSDFDoc().CreateIndirectNull()->GetObjNum();
  EXPECT_THROW(FileSpec::Create(doc.GetSDFDoc(), Path(folder.Path("missing")), true), Common::Exception);
  EXPECT_EQ(doc.GetSDFDoc().CreateIndirectNull()->GetObjNum(), size + 1);
}

// The path comes back as written, from /UF or /DOS before /F, and an entry that isn't a string is
// passed over. The name is the part after the last slash or backslash, and is empty if that part
// is missing, starts with a dot or holds a line break. Four backslashes here are two in the PDF
// string and one in the path.
TEST(FileSpec, HasNames) {
  const struct {
    const char *spec, *path, *name;
  } cases[] = {
      {"(a.txt)", "a.txt", "a.txt"},
      {"<< /F (x) /UF (y) >>", "y", "y"},
      {"<< /F (x) /DOS (z) >>", "z", "z"},
      {"<< /F (/home/u/a b.txt) /UF 7 >>", "/home/u/a b.txt", "a b.txt"},
      {"(C:\\\\docs\\\\a.txt)", "C:\\docs\\a.txt", "a.txt"},
      {"(../..)", "../..", ""},
      {"(../.bashrc)", "../.bashrc", ""},
      {"(docs/)", "docs/", ""},
      {"(a\\nb)", "a\nb", ""},
      {"<< >>", "", ""},
      {"7", "", ""},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages << >> >>", c.spec});
    const FileSpec spec(doc.GetSDFDoc().GetObj(2));
    EXPECT_EQ(spec.GetFilePath().ConvertToUtf8(), c.path) << c.spec;
    EXPECT_EQ(spec.GetFileName().ConvertToUtf8(), c.name) << c.spec;
  }
  PDFDoc doc;
  FileSpec url = FileSpec::CreateURL(doc.GetSDFDoc(), "http://a/");
  url.SetDesc(UString(u"d"));
  EXPECT_EQ(SDF::WriteText(*url.GetSDFObj()->GetDirect()), "<</Desc(d)/F(http://a/)/FS/URL/Type/Filespec>>");
}

// Export without a path writes to the current folder under GetFileName, so ../../new.txt ends up
// as new.txt right there. It must not replace a file or write through a link, and only embedded
// data is exported.
TEST(FileSpec, ExportsUnderASafeNameOnly) {
  const struct {
    const char* spec;
    // In the current folder, if anything is written.
    const char* name;
  } cases[] = {
      {"<< /F (../../new.txt) /EF << /F 3 0 R >> >>", "new.txt"},
      {"<< /F (new.txt) /EF << /DOS 7 /UF 3 0 R >> >>", "new.txt"},
      {"<< /F (taken.txt) /EF << /F 3 0 R >> >>", nullptr},
      {"<< /F (link) /EF << /F 3 0 R >> >>", nullptr},
      {"<< /F (.profile) /EF << /F 3 0 R >> >>", nullptr},
      {"<< /EF << /F 3 0 R >> >>", nullptr},
      // What lies beside the document isn't the document's.
      {"(taken.txt)", nullptr},
      {"<< /F (new.txt) /EF << >> >>", nullptr},
  };
  for (const auto& c : cases) {
    const InScratch scratch;
    scratch.Folder().Write("here/taken.txt", "old");
    // The link's target doesn't exist. Writing through it would create "outside" next to "here",
    // and the list of names below would differ.
    std::filesystem::create_symlink("../outside", "link");
    const PDFDoc doc(Path(WriteDoc(scratch.Folder(), c.spec)));
    EXPECT_EQ(FileSpec(doc.GetSDFDoc().GetObj(2)).Export(), c.name != nullptr) << c.spec;
    if (c.name) {
      EXPECT_EQ(scratch.Folder().Read("here/" + std::string(c.name)), "inside") << c.spec;
    }
    EXPECT_EQ(scratch.Folder().Read("here/taken.txt"), "old") << c.spec;
    EXPECT_EQ(scratch.Folder().Names(), (std::vector<std::string>{"doc.pdf", "here"})) << c.spec;
  }
}

// Embedded data comes first; without it, a relative path is looked up from the document's folder.
// A link is judged by where it leads, but a path with .. is refused even if it would end in the
// same folder, as sub/../a.txt does.
TEST(FileSpec, OpensOnlyFilesBesideTheDocument) {
  const struct {
    const char *spec, *data;
  } cases[] = {
      {"(a.txt)", "beside"},
      {"(sub/b.txt)", "below"},
      {"<< /F (a.txt) /EF << >> >>", "beside"},
      {"<< /F (a.txt) /EF << /F 3 0 R >> >>", "inside"},
      {"(inner-link)", "beside"},
      {"(outer-link)", "none"},
      {"(../secret.txt)", "none"},
      {"(sub/../a.txt)", "none"},
      {"(/etc/passwd)", "none"},
      {"(sub)", "none"},
      {"(pipe)", "none"},
      {"(missing.txt)", "none"},
      {"()", "none"},
  };
  const Scratch folder;
  folder.Write("secret.txt", "secret");
  std::filesystem::create_directories(folder.Path("docs/sub"));
  folder.Write("docs/a.txt", "beside");
  folder.Write("docs/sub/b.txt", "below");
  std::filesystem::create_symlink("a.txt", folder.Path("docs/inner-link"));
  std::filesystem::create_symlink("../secret.txt", folder.Path("docs/outer-link"));
  // Opening a pipe that has no writer normally blocks, so a mistake here would show as a test that
  // hangs.
  ASSERT_EQ(mkfifo(folder.Path("docs/pipe").c_str(), 0600), 0);
  for (const auto& c : cases) {
    const std::string path = WriteDoc(folder, c.spec);
    // The document has to lie in docs, so that secret.txt is one level above it.
    std::filesystem::rename(path, folder.Path("docs/doc.pdf"));
    const PDFDoc doc(Path(folder.Path("docs/doc.pdf")));
    EXPECT_EQ(ReadAll(FileSpec(doc.GetSDFDoc().GetObj(2)).GetFileData()), c.data) << c.spec;
  }
}

TEST(FileSpec, RefusesNull) {
  try {
    FileSpec().GetFileData();
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetCondition(), "fs");
    // The expected line is the place of the check in the source, so moving that check means
    // changing this number.
    EXPECT_EQ(e.GetLine(), 119);
  }
  EXPECT_FALSE(FileSpec().Export());
}

}  // namespace
}  // namespace flx::PDF
