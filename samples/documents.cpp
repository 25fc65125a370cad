// What all commands share: opening documents, and saving them.
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <stdexcept>

#include <unistd.h>

#include "Commands.h"
#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "Convert/Convert.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/WholeFile.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Syntax/ContentInput.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/PDFA/PDFACompliance.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/PasswordText.h"
#include "SDF/Values.h"

namespace fs = std::filesystem;
using flx::UString;
using flx::PDF::ContentInput;
using flx::PDF::PDFDoc;
using flx::SDF::Obj;

namespace {

// Keeps the order and the repeats of the text: "3,1,5-7" gives 3, 1, 5, 6, 7, and "2,2" gives 2
// twice. Zero, a range that runs backwards and an empty list are wrong usage, but a page after the
// last one is an error of this document.
std::vector<std::uint32_t> ToPageNumbers(const std::string& text, const PDFDoc& doc) {
  if (text.empty()) throw WrongUsage{"The list of pages is empty"};
  std::vector<std::uint32_t> numbers;
  for (const std::string& range : Split(text, ',')) {
    // Without a dash this is npos, and substr then takes the whole text as the first number.
    const std::size_t dash = range.find('-');
    const std::uint32_t first = ToNumber(range.substr(0, dash), "A list of pages such as 3,1,5-7");
    const std::uint32_t last =
        dash == std::string::npos ? first : ToNumber(range.substr(dash + 1), "A range of pages");
    if (first == 0 || last < first) throw WrongUsage{"There are no pages " + range};
    if (last > doc.GetPageCount()) throw std::runtime_error("There is no page " + std::to_string(last));
    // The counter has 64 bits, as one of 32 bits could never exceed the largest last page and the
    // loop wouldn't end.
    for (std::uint64_t number = first; number <= last; ++number) numbers.push_back(number);
  }
  return numbers;
}

PDFDoc OpenFile(const std::string& path) {
  try {
    return PDFDoc(ToPath(path));
  } catch (const flx::Common::Exception& failure) {
    throw std::runtime_error(ExplainFailure(path, failure.GetCause()));
  }
}

// Open installs this for each document, so damage is told whenever an object is read, and not only
// while opening.
void PrintDamage(std::uint32_t obj_num, flx::SDF::Damage damage) {
  Complain("Object " + std::to_string(obj_num) +
           (damage == flx::SDF::Damage::all ? " can't be read and was left out"
                                            : " is damaged, and a part of it is lost"));
}

}  // namespace

// A signature field without a value is only a place to sign and doesn't count.
bool IsSigned(const PDFDoc& doc) {
  for (auto field = doc.GetFieldIterator(); field != doc.FieldEnd(); ++field) {
    if (field->IsValid() && field->GetType() == flx::PDF::Field::e_signature && field->GetValue())
      return true;
  }
  return false;
}

UString ToPath(const std::string& utf8_path) { return UString(utf8_path, UString::e_utf8); }

std::string ToLine(const UString& text) {
  std::u32string letters = text.ConvertToUtf32();
  for (char32_t& letter : letters) {
    // Covers the control characters below the space, and those from 0x7F to 0x9F. Tabs and line
    // breaks are among them, which keeps lists of one line per entry intact.
    if (letter < U' ' || (letter >= 0x7F && letter < 0xA0)) letter = U' ';
  }
  // If only spaces are left, find_last_not_of returns npos. Adding 1 makes it 0, and the whole
  // text is erased.
  letters.erase(letters.find_last_not_of(U' ') + 1);
  std::string line;
  flx::Uni::FromUTF32(letters.data(), letters.size(), line, false);
  return line;
}

flx::PDF::PageSet ToPages(const std::string& text, const PDFDoc& doc) {
  flx::PDF::PageSet pages;
  for (const std::uint32_t number : ToPageNumbers(text, doc)) pages.AddPage(number);
  return pages;
}

// Without --pages, counts the pages that the iterator reaches instead of trusting GetPageCount,
// which can differ in a damaged document.
std::vector<std::uint32_t> ChoosePages(const Arguments& arguments, const PDFDoc& doc) {
  if (arguments.Has("--pages")) return ToPageNumbers(arguments.Get("--pages"), doc);
  std::vector<std::uint32_t> numbers;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
    numbers.push_back(numbers.size() + 1);
  // A document that claims pages but yields none is an error. One that claims none gives an empty
  // list.
  if (numbers.empty() && doc.GetPageCount() > 0) throw std::runtime_error("The pages can't be found");
  return numbers;
}

// The test afterwards decides, and not the error code: a folder that exists is fine, while a file
// of that name isn't. The code only gives the reason for the message.
void MakeFolder(const std::string& path) {
  std::error_code error;
  fs::create_directories(path, error);
  if (!fs::is_directory(path)) throw std::runtime_error(path + " can't be made a folder: " + error.message());
}

// Tries a.txt, then 2-a.txt, 3-a.txt and so on. It only finds the name, and the caller makes the
// file.
std::string FindFreePath(const std::string& folder, const std::string& name) {
  MakeFolder(folder);
  fs::path path = fs::path(folder) / name;
  // symlink_status doesn't follow links, so a link to nowhere counts as taken too.
  for (int i = 2; fs::exists(fs::symlink_status(path)); ++i)
    path = fs::path(folder) / (std::to_string(i) + "-" + name);
  return path;
}

void WriteFile(const std::string& path, std::span<const std::uint8_t> bytes) {
  flx::Filters::WriteWholeFile(ToPath(path),
                               [&](flx::Filters::FilterWriter& out) { out.WriteBuffer(bytes); });
}

void CopyTo(const std::string& output, const std::string& file) {
  try {
    flx::Platform::CopyFile(file, output);
  } catch (const flx::Common::Exception& failure) {
    // The names of both files follow the reason, and one may be that of a temporary file.
    const std::string& message = failure.GetMessage();
    // Cuts the message before the first quoted name. If there is none, find returns npos, and the
    // whole message stays.
    throw std::runtime_error(output + ": " + message.substr(0, message.find(": \"")));
  }
}

std::vector<std::uint8_t> EncodePassword(const std::string& password, bool is_utf8) {
  return flx::SDF::EncodePassword(UString(password, UString::e_utf8), is_utf8);
}

// Gives back a document that is ready to read, or throws. A locked document is tried with an empty
// password too, in both encodings, before the failure is explained.
PDFDoc Open(const std::string& path, const Arguments& arguments) {
  CheckReadable(path);
  PDFDoc doc = OpenFile(path);
  flx::SDF::SetDamageReport(doc.GetSDFDoc(), PrintDamage);
  const std::string password = GetPassword(arguments);
  // Documents that need no password are open already.
  if (password.empty() && !doc.GetSDFDoc().GetImpl().IsLocked()) return doc;
  // The encryption decides about the encoding, but not all programs know.
  if (!doc.InitStdSecurityHandler(EncodePassword(password, true)) &&
      !doc.InitStdSecurityHandler(EncodePassword(password, false)))
    throw std::runtime_error(ExplainLock(path, password));
  return doc;
}

// Made before the work starts, it keeps the input open and notes the time of its last change.
// CheckOutput compares with that before the save. If the input can't be opened, there is no file
// and nothing to compare.
InputGuard::InputGuard(const std::string& path)
    : m_path(path),
      mp_file(flx::Platform::File::Open(path, flx::Platform::File::e_read)),
      m_time(mp_file ? fs::last_write_time(path) : fs::file_time_type()) {}

// Matters only when the output is the input itself; other outputs pass at once.
void InputGuard::CheckOutput(const std::string& path) {
  if (!mp_file || !flx::Platform::IsSameFile(m_path, path)) return;
  // Some file systems have no locks.
  const bool is_free = mp_file->TryLockExclusive() || errno != EWOULDBLOCK;
  // One sign is enough: a lock held elsewhere, a path at which the open file no longer is, or
  // another time of change. Only EWOULDBLOCK means that the lock is held; other errors are let
  // through.
  if (!is_free || !mp_file->IsAt(m_path) || fs::last_write_time(m_path) != m_time)
    throw std::runtime_error(path + ": The file can't be saved: Another program has changed it");
}

namespace {

// Only decodes them. That notes which are damaged.
void ReadContents(const Obj& contents) {
  // Each stream has its own SkipDamage, so that damage in one doesn't keep the next from being
  // read. The bytes are dropped as soon as they are decoded.
  ContentInput input;
  input.SetContents(contents);
  ContentInput::Step step = ContentInput::Step::opened;
  while (step != ContentInput::Step::ended)
    flx::SDF::SkipDamage([&] {
      step = input.OpenNextStream();
      flx::Filters::Filter& data = input.GetFilter();
      while (data.Size() > 0) data.Consume(data.Size());
    });
}

}  // namespace

// Reads the document once more just to find damage. Nothing is returned: the report that Open has
// installed prints the losses. Exceptions are swallowed, as is wrong usage.
void TellLosses(const Arguments& arguments) {
  // A pipe gives the password only once.
  const std::string password_file = arguments.Get("--password-file");
  if (!password_file.empty() && !fs::is_regular_file(password_file)) return;
  try {
    const PDFDoc doc = Open(arguments.operands[0], arguments);
    const std::vector<std::uint32_t> pages = ChoosePages(arguments, doc);
    // A copy needs all objects of the pages, but leaves their data as they are.
    flx::PDF::PageSet set;
    for (const std::uint32_t number : pages) set.AddPage(number);
    // The copy goes into a temporary document that is dropped at once. What counts is that the
    // objects of the pages are loaded on the way.
    PDFDoc().InsertPages(1, doc, set, flx::PDF::e_insert_none);
    for (const std::uint32_t number : pages) {
      flx::PDF::ElementReader().Begin(doc.GetPage(number));
      if (const Obj* const contents = doc.GetPage(number).GetContents()) ReadContents(*contents);
    }
    const flx::SDF::DocImpl& objects = doc.GetSDFDoc().GetImpl();
    // Object 0 is the head of the free list in a PDF, so the numbers start at 1. Only objects that
    // the steps above have loaded are looked at, so this loop must come after them. Forms that the
    // chosen pages don't need are left alone.
    for (std::uint32_t number = 1; number < objects.GetXRefTable().Size(); ++number) {
      const Obj& obj = *objects.GetObj(number);
      if (obj.IsLoaded() && obj.IsStream() && flx::SDF::IsNamed(obj.FindObj(flx::SDF::e_Subtype), "Form"))
        ReadContents(obj);
    }
  } catch (const std::exception&) {
    // The work itself will say why it fails.
  } catch (const WrongUsage&) {
  }
}

// Goes back to the start of the line and clears it, so that the next message doesn't stand behind
// old text.
ProgressLine::~ProgressLine() {
  if (m_is_shown) std::fputs("\r\033[K", stderr);
}

void ProgressLine::SetRange(std::size_t first, std::size_t last) {
  m_position = first;
  m_last = last;
}

// With a last position of 200, position 50 is 25 percent. A last position of 0 stays at 0 percent
// and avoids the division.
void ProgressLine::Step() {
  m_position += m_step;
  const std::size_t percent = m_last > 0 ? m_position * 100 / m_last : 0;
  // Prints only a changed number, and nothing in the first second, so that short work doesn't
  // flicker.
  if (percent == m_percent || std::chrono::steady_clock::now() - m_start < std::chrono::seconds(1)) return;
  m_percent = percent;
  // The control characters are only for a terminal. The destructor relies on this flag to know
  // whether there is a line to clear.
  m_is_shown = isatty(STDERR_FILENO);
  if (m_is_shown) std::fprintf(stderr, "\r%s %3zu%%", mp_activity, percent);
}

void WarnOfLostSignatures() {
  std::fputs(
      "The signatures don't hold for the new file. Updates keep them: fill, attach, sign and save "
      "--incremental.\n",
      stderr);
}

// The kids may be a single object instead of an array, and that counts as tags. Only a missing
// entry or an empty array means none.
bool HasTags(const PDFDoc& doc) {
  const Obj* const root = flx::SDF::FindDict(doc.GetSDFDoc().GetRoot(), "StructTreeRoot");
  const Obj* const kids = root ? root->FindObj("K") : nullptr;
  return kids && !(kids->IsArray() && kids->Size() == 0);
}

void WarnOfLeftTags(const std::string& path, const PDFDoc& source) {
  if (HasTags(source))
    std::fprintf(stderr, "The tags of %s for screen readers were left out\n", path.c_str());
}

namespace {

// What violates the basic level of that part.
std::set<int> FindArchiveErrors(const std::string& path, int part, const std::string& password) {
  using namespace flx::PDF::PDFA;
  // Part 1 is checked as 1B, part 2 as 2B and any other as 3B. The set keeps each kind of error
  // once, however often it occurs.
  const Conformance level = part == 1 ? e_Level1B : part == 2 ? e_Level2B : e_Level3B;
  const PDFACompliance result(false, ToPath(path), password.empty() ? nullptr : password.c_str(), level);
  std::set<int> errors;
  for (int i = 0; i < result.ErrorCount(); ++i) errors.insert(result.ErrorAt(i));
  return errors;
}

}  // namespace

// Notes which errors the input has before anything is saved, so that Check blames the output only
// for new ones. A part of 0 switches the check off, also when the input can't be examined.
ArchiveWatch::ArchiveWatch(const Arguments& arguments, const PDFDoc& doc)
    : m_part(flx::PDF::Annots::GetPDFAPart(doc.GetSDFDoc())) {
  try {
    if (m_part > 0) m_errors = FindArchiveErrors(arguments.operands[0], m_part, GetPassword(arguments));
  } catch (const flx::Common::Exception&) {
    m_part = 0;
  }
}

// Looks at the saved file, so it must come after the save. Pipes and devices can't be read again
// and are passed over.
void ArchiveWatch::Check(const std::string& output) const {
  if (m_part == 0 || !fs::is_regular_file(output)) return;
  bool is_archive = false;
  try {
    const std::set<int> errors = FindArchiveErrors(output, m_part, {});
    // The errors of the output must all be known from the input. With 3 and 7 in the input, an
    // output with 7 passes, and one with 7 and 9 gets the warning. Both sets are sorted, as
    // std::includes demands.
    is_archive = std::includes(m_errors.begin(), m_errors.end(), errors.begin(), errors.end());
  } catch (const flx::Common::Exception&) {
    // Such as one that is encrypted now. The command itself has worked.
  }
  if (!is_archive) std::fprintf(stderr, "The document was PDF/A, but %s isn't\n", output.c_str());
}

void WarnOfMissingCharacters(const PDFDoc& doc) {
  const std::size_t count = flx::PDF::Fnt::CountMissingCharacters(doc.GetSDFDoc());
  if (count > 0)
    std::fprintf(stderr, "Characters that can't be seen, since no font shows them: %zu\n", count);
}

// The comparison needs the values of AllowedChanges to rise with what they allow.
void WarnOfForbiddenChange(const PDFDoc& doc, flx::PDF::acroforms::AllowedChanges change) {
  if (flx::PDF::acroforms::GetAllowedChanges(doc.GetSDFDoc()) < change)
    std::fputs("The author's signature certifies the document and allows no such change, which breaks it\n",
               stderr);
}

void WarnOfLeftAttachments(const std::string& path) {
  std::fprintf(stderr, "The attachments of %s were left out\n", path.c_str());
}

// A tree without entries gives no warning.
void WarnOfLeftAttachments(const std::string& path, const PDFDoc& source) {
  const flx::SDF::NameTree files(flx::SDF::NameTree::FindTree(source.GetSDFDoc(), "EmbeddedFiles"));
  if (files.IsValid() && files.GetIterator().HasNext()) WarnOfLeftAttachments(path);
}

// Saves under path, but names output in messages if it's given, for callers that save to another
// place first.
void SaveTo(const std::string& path, PDFDoc& doc, std::uint32_t flags, const std::string& output) {
  // Without changes, the file is copied as it is.
  const bool is_copy = flags == 0 && !doc.GetSDFDoc().IsModified();
  // Worked out before the save, but told only after it has succeeded. An incremental save and a
  // plain copy keep the signatures.
  const bool loses_signatures =
      !(flags & flx::SDF::SaveIncremental) && doc.GetSDFDoc().IsModified() && IsSigned(doc);
  // The first part of PDF/A forbids them.
  if (!is_copy && flx::PDF::Annots::GetPDFAPart(doc.GetSDFDoc()) == 1) flags |= flx::SDF::SaveNoObjectStreams;
  ProgressLine progress("Saving");
  try {
    // The progress goes along only if a terminal shows it; otherwise Save gets a null pointer.
    doc.GetSDFDoc().Save(ToPath(path), flags, isatty(STDERR_FILENO) ? &progress : nullptr,
                         flx::PDF::Convert::ChooseHeader(doc));
  } catch (const flx::Common::Exception& e) {
    throw std::runtime_error((output.empty() ? path : output) + ": " + e.GetCause());
  }
  if (loses_signatures) WarnOfLostSignatures();
}
