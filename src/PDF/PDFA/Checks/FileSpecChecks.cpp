/*
 * Judges one file specification by the part of PDF/A that the context asks for. Without /EF there
 * is nothing to do. Part 1 allows no embedded file, part 2 only one that is itself PDF/A, which is
 * found out by opening the attachment and running the whole check on it, and part 3 allows any
 * file that is described well enough. Each repair is made only where Report returns true. The
 * result is true just for part 3, and tells the caller that the file must also be associated with
 * something in the document.
 */
#include <algorithm>

#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Lumora.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/TempFile.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

// Attachments can have attachments of their own, and each is checked by a nested run whose options
// carry its depth. While a document of depth 4 is checked, its attachments would get depth 5, so
// they count as not conforming without being read.
constexpr int s_max_attachment_depth = 4;

// The decoded data of an attachment, which can be opened again and again.
class AttachedPDF {
public:
  // False, after little reading, when the data are no PDF file. Also when there is no room for them.
  bool Read(Filters::Filter& data) {
    // The header may stand anywhere in the first 1024 bytes, not just at the start.
    Filters::FilterReader reader(data);
    Fill(reader, 1024);
    constexpr std::string_view header = "%PDF-";
    if (std::search(m_bytes.begin(), m_bytes.end(), header.begin(), header.end()) == m_bytes.end())
      return false;
    // With a temporary path, at most 16 MiB stay in memory and longer data go to a file. Without
    // one the limit is 512 MiB, and longer data are refused. The buffer can't be empty here, since
    // the header was found in it, so doubling its size makes progress.
    const bool can_spill = Lumora::HasTempPath();
    const std::size_t max_in_memory = can_spill ? 16 << 20 : 512 << 20;
    while (reader.Peek() != EOF && m_bytes.size() < max_in_memory) Fill(reader, 2 * m_bytes.size());
    m_is_in_file = reader.Peek() != EOF;
    return !m_is_in_file || (can_spill && Spill(reader));
  }

  std::unique_ptr<Filters::Filter> Open() {
    if (m_is_in_file) return m_file.OpenMappedFile();
    return std::make_unique<Filters::ExtBufInputFilter>(m_bytes);
  }

private:
  // A few nested filters can deliver more than any disk holds.
  static constexpr std::uint64_t s_max_size = std::uint64_t{4} << 30;

  // `size` is the wanted total, not the amount to add. The second resize cuts off what the reader
  // couldn't deliver.
  void Fill(Filters::FilterReader& reader, std::size_t size) {
    const std::size_t old_size = m_bytes.size();
    m_bytes.resize(size);
    m_bytes.resize(old_size + reader.Read(std::span(m_bytes).subspan(old_size)));
  }

  bool Spill(Filters::FilterReader& reader) {
    const auto file = m_file.OpenStdFile();
    Filters::FilterWriter writer(*file);
    // m_bytes is the first block to write and then the buffer for the next ones. Each read shrinks
    // it to what arrived, so it is empty at the end of the data.
    for (std::uint64_t total = 0; !m_bytes.empty(); m_bytes.resize(reader.Read(m_bytes))) {
      total += writer.WriteBuffer(m_bytes);
      if (total > s_max_size) return false;
    }
    writer.FlushAll();
    return true;
  }

  std::vector<std::uint8_t> m_bytes;
  SDF::TempFile m_file;
  bool m_is_in_file = false;
};

bool IsEmbeddedPDFA(const PDFACheckContext& context, Obj& file_spec) {
  const int depth = context.GetOptions().attachment_depth + 1;
  if (depth > s_max_attachment_depth) return false;
  const auto data = FileSpec(&file_spec).GetEmbeddedData();
  AttachedPDF file;
  if (!data || !file.Read(*data)) return false;
  // Each level needs a run of its own, from the start of the data. One error is enough to fail, so
  // a run stops at the first.
  const auto conforms_to = [&](Conformance level) {
    const auto doc = OpenAndProcess(file.Open(), nullptr,
                                    {.level = level, .first_stop = true, .attachment_depth = depth}, 0);
    return doc->GetImpl().GetPDFAErrors().ErrorCount() == 0;
  };
  // What passes another level of these two parts passes one of these. What doesn't open passes none.
  bool conforms = false;
  SDF::SkipDamage([&] { conforms = conforms_to(e_Level1B) || conforms_to(e_Level2B); });
  return conforms;
}

void CheckFileNames(const PDFACheckContext& context, Obj& file_spec, Obj& streams) {
  // The path is taken before either name is added, so both entries get the same one.
  const UString path = FileSpec(&file_spec).GetFilePath();
  if (!file_spec.FindObj("UF") && context.Report(e_file_spec_names, &file_spec))
    file_spec.PutText("UF", path);
  if (file_spec.FindObj(SDF::e_F) || !context.Report(e_file_spec_names, &file_spec)) return;
  file_spec.PutString(SDF::e_F, path.ConvertToUtf8());
  // A reader that goes by /F looks for its stream under the same key in /EF. If only /UF is there,
  // for instance, its stream is entered under /F as well.
  if (streams.IsDict() && streams.Size() > 0 && !streams.FindObj(SDF::e_F)) {
    if (const Obj* const first = streams.DictBegin().Value(); first->IsStream())
      streams.PutClone(SDF::e_F, first);
  }
}

// Whether the entry is a name.
bool HasName(const Obj& dict, const SDF::Name& key) {
  const Obj* const value = dict.FindObj(key);
  return value && value->IsName();
}

void CheckAssociatedFile(const PDFACheckContext& context, Obj& file_spec, const Obj& streams) {
  for (auto entry = streams.DictBegin(); entry != streams.DictEnd(); ++entry) {
    Obj& stream = *entry.Value();
    if (!stream.IsStream())
      context.Report(e_corrupt_document, &file_spec);
    else if (!HasName(stream, SDF::e_Subtype) && context.Report(e_no_mime_type, &file_spec))
      stream.PutName(SDF::e_Subtype, "application/octet-stream");
  }
  if (!HasName(file_spec, "AFRelationship") && context.Report(e_no_af_relationship, &file_spec))
    file_spec.PutName("AFRelationship", "Unspecified");
}

}  // namespace

bool CheckFileSpec(PDFACheckContext& context, Obj& file_spec) {
  Obj* const streams = file_spec.FindObj(SDF::e_EF);
  if (!streams) return false;
  const int part = GetPart(context.GetLevel());
  if (part > 1) CheckFileNames(context, file_spec, *streams);
  if (part == 3) {
    CheckAssociatedFile(context, file_spec, *streams);
    return true;
  }
  // The attachment is opened for part 2 alone; in part 1 no content could save it.
  const bool may_stay = part == 2 && IsEmbeddedPDFA(context, file_spec);
  if (!may_stay && context.Report(e_embedded_file, &file_spec)) {
    file_spec.Erase(SDF::e_EF);
    // /RF lists files related to those in /EF and has no meaning without it.
    file_spec.Erase("RF");
  }
  return false;
}

}  // namespace flx::PDF::PDFA
