#pragma once
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "CommandLine.h"
#include "Common/Text/UString.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/PDFDoc.h"
#include "Platform/File.h"

// The commands of the program. Each prints only what was asked for, and throws when it fails.

void ShowInfo(const Arguments& arguments);
void ShowText(const Arguments& arguments);
void ShowObject(const Arguments& arguments);
void ShowStream(const Arguments& arguments);
void ShowOutline(const Arguments& arguments);
void ShowAnnotations(const Arguments& arguments);
void ShowFields(const Arguments& arguments);
void Flatten(const Arguments& arguments);
void Render(const Arguments& arguments);
void View(const Arguments& arguments);
void Search(const Arguments& arguments);
void Save(const Arguments& arguments);
void CopyPages(const Arguments& arguments);
void Rewrite(const Arguments& arguments);
void Optimize(const Arguments& arguments);
void Stamp(const Arguments& arguments);
void Redact(const Arguments& arguments);
void Replace(const Arguments& arguments);
void Attach(const Arguments& arguments);
void Extract(const Arguments& arguments);
void CheckPDFA(const Arguments& arguments);
void FillForm(const Arguments& arguments);
void ExportFormData(const Arguments& arguments);
void Sign(const Arguments& arguments);
void Convert(const Arguments& arguments);
void ExportImages(const Arguments& arguments);

// What several commands need.

flx::UString ToPath(const std::string& utf8_path);
// Text of a document for the terminal, in UTF-8 and without control characters.
std::string ToLine(const flx::UString& text);
// Pages of the document, as in "3,1,5-7".
flx::PDF::PageSet ToPages(const std::string& text, const flx::PDF::PDFDoc& doc);
// The numbers of the pages that --pages names, or else of all.
std::vector<std::uint32_t> ChoosePages(const Arguments& arguments, const flx::PDF::PDFDoc& doc);
// AES-256 takes passwords in UTF-8, older encryption in PDFDocEncoding.
std::vector<std::uint8_t> EncodePassword(const std::string& password, bool is_utf8);
// Unless it is there already.
void MakeFolder(const std::string& path);
// A path in the folder with this name, or a like one when that is taken: files that are there already stay.
// Makes the folder, so that a command which fails before its first file leaves none behind.
std::string FindFreePath(const std::string& folder, const std::string& name);
// Writes the whole file, or leaves what was there.
void WriteFile(const std::string& path, std::span<const std::uint8_t> bytes);
// Puts a copy of a finished file into the output's place, in one step.
void CopyTo(const std::string& output, const std::string& file);
// Opens the document with the password of the command line, and throws when it stays locked.
flx::PDF::PDFDoc Open(const std::string& path, const Arguments& arguments);
// For work that doesn't say itself what a damaged document lacks: reads the pages, and tells that.
void TellLosses(const Arguments& arguments);
// For commands that make a new document, and may write it over the one that they read: keeps what another
// program has saved there meanwhile.
class InputGuard {
public:
  // Before anything is read.
  explicit InputGuard(const std::string& path);
  // Throws if the output is the input and has changed. Other saves have to wait then until this ends.
  void CheckOutput(const std::string& path);

private:
  const std::string m_path;
  const std::unique_ptr<flx::Platform::File> mp_file;
  const std::filesystem::file_time_type m_time;
};
// Whether a signature field of the document has a value. SaveTo warns when it is about to end.
bool IsSigned(const flx::PDF::PDFDoc& doc);
void WarnOfLostSignatures();
// Whether it has the structure that screen readers use.
bool HasTags(const flx::PDF::PDFDoc& doc);
void WarnOfLeftTags(const std::string& path, const flx::PDF::PDFDoc& source);
// For a change that may break the rules of PDF/A. Begins before the output is written, which may be the
// input.
class ArchiveWatch {
public:
  ArchiveWatch(const Arguments& arguments, const flx::PDF::PDFDoc& doc);
  // Says so when a document that was PDF/A isn't any more.
  void Check(const std::string& output) const;

private:
  // 0 for other documents.
  int m_part = 0;
  std::set<int> m_errors;
};
// Before a save: new text may be in no installed font.
void WarnOfMissingCharacters(const flx::PDF::PDFDoc& doc);
// Unless the author's signature allows such a change.
void WarnOfForbiddenChange(const flx::PDF::PDFDoc& doc, flx::PDF::acroforms::AllowedChanges change);
void WarnOfLeftAttachments(const std::string& path);
// Pages that are copied into another document leave its attachments behind.
void WarnOfLeftAttachments(const std::string& path, const flx::PDF::PDFDoc& source);
// Shows the progress of a long save on a terminal. Failures name the output, where that is another file.
void SaveTo(const std::string& path, flx::PDF::PDFDoc& doc, std::uint32_t flags,
            const std::string& output = {});

// Says on a terminal how far something has come, once it lasts long enough for users to wonder.
class ProgressLine : public flx::SDF::ProgressMonitor {
public:
  explicit ProgressLine(const char* activity) : mp_activity(activity) {}
  ~ProgressLine() override;
  void SetRange(std::size_t first, std::size_t last) override;
  void Start(int step) override { m_step = static_cast<std::size_t>(step); }
  void Step() override;

private:
  const char* mp_activity;
  const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
  std::size_t m_position = 0, m_last = 0, m_step = 1, m_percent = 0;
  bool m_is_shown = false;
};
