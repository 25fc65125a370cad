/*
 * Keeps what a PDF file reveals about its layout, and answers from it where pages and their
 * objects lie. Init accepts or refuses the linearization dictionary, and ReadHintTables then
 * builds the tables with the parameters from Init. SetDocument takes the box and rotation of the
 * first page as a guess for pages that haven't arrived.
 */
#include "PDF/Download/PDFLinearHandler.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Download/LinearDownloader.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::Download {

using SDF::Obj;

namespace {

// Counts, offsets and object numbers. None unless it is a number in the range of the type.
template <class Integer>
std::optional<Integer> AsInteger(const Obj* obj) {
  const std::optional<double> number = SDF::AsNumber(obj);
  return number ? Common::CheckedInteger<Integer>(*number) : std::nullopt;
}

// Empty when the array is bad.
std::vector<ByteRange> ReadHintPlaces(const Obj* array, std::uint64_t file_length) {
  if (!array || (array->Size() != 2 && array->Size() != 4)) return {};
  std::vector<ByteRange> places;
  for (std::size_t i = 0; i < array->Size(); i += 2) {
    const auto offset = AsInteger<std::uint64_t>(array->GetAt(i));
    const auto length = AsInteger<std::uint64_t>(array->GetAt(i + 1));
    // Subtracts rather than adds, since a sum could overflow: in a file of 1000 bytes, offset 900
    // leaves 100, so a length of 200 is refused. One bad pair discards the whole array.
    if (!offset || !length || *offset > file_length || *length > file_length - *offset) return {};
    places.push_back({*offset, *length});
  }
  return places;
}

std::uint64_t GetTableOffset(const Obj* number) {
  const auto offset = AsInteger<std::uint64_t>(number);
  FLX_CHECK(offset, "Bad hint table");
  return *offset;
}

}  // namespace

void PDFLinearHandler::Init(const Obj& dict, std::uint64_t file_length) {
  const auto get = [&](const char* key) { return dict.FindObj(key); };
  // A file that was appended to after it was linearized is longer than its L says, and is refused
  // here. A missing L never equals the length either.
  if (!dict.IsDict() || !get("Linearized") || AsInteger<std::uint64_t>(get("L")) != file_length) return;
  if (!SDF::AsNumber(get("E")) || !SDF::AsNumber(get("T"))) return;
  // The tables of a file that starts with another page have another order.
  if (get("P") && SDF::AsNumber(get("P")) != 0.0) return;
  const auto obj_num = AsInteger<std::uint32_t>(get("O"));
  const std::uint32_t page_count = AsInteger<std::uint32_t>(get("N")).value_or(0);
  if (!obj_num || page_count == 0 || !HintTables::IsPossibleCount(page_count, file_length)) return;
  m_params = {file_length, page_count, *obj_num,
              ReadHintPlaces(SDF::FindArray(&dict, SDF::e_H), file_length)};
  // Set last, when the parameters are complete. ReadHintStreams relies on there being at least one
  // place.
  m_is_linearized = !m_params.hint_streams.empty();
}

// Only S is required. A missing O, E or T becomes 0, while one that is present but bad throws,
// which leaves the hints not loaded.
void PDFLinearHandler::ReadHintTables(const Obj& dict, std::span<const std::uint8_t> data) {
  const auto find = [&](const char* key) {
    return dict.FindObj(key) ? GetTableOffset(dict.FindObj(key)) : 0;
  };
  m_tables.emplace(data, HintOffsets{GetTableOffset(dict.FindObj("S")), find("O"), find("E"), find("T")},
                   m_params);
  m_hints_loaded = true;
}

void PDFLinearHandler::SetDocument(SDF::SDFDoc& doc) {
  try {
    const Obj* const page =
        IsLinearized() ? doc.GetObj(GetPageObjNum(1)) : IMPL_FLX_PDFDocPageBegin(doc)->GetSDFObj();
    const Rect box = IMPL_FLX_PageGetCropBox(page);
    // Stored before the rotation is read, so a bad rotation doesn't cost the box.
    m_first_box = Rect(box.x1, box.y1, box.x2, box.y2);
    m_first_rotation = IMPL_FLX_PageGetRotation(page);
  } catch (const Common::Exception&) {
    // It is only a guess, and the other pages may be sound.
  }
}

void PDFLinearHandler::OnPageDownloaded(std::uint32_t page) { m_downloader.NotifyPageDownloaded(page); }

// Before the hints are loaded only page 1 is known, from the linearization dictionary. Other pages
// give 0, which is no page's object.
std::uint32_t PDFLinearHandler::GetPageObjNum(std::uint32_t page) const {
  if (HintsLoaded()) return m_tables->GetPageObjNum(page);
  return page == 1 ? m_params.first_page_obj_num : 0;
}

std::uint32_t PDFLinearHandler::GetThumbnailObjNum(std::uint32_t page) const {
  return HintsLoaded() ? m_tables->GetThumbnailObjNum(page) : 0;
}

}  // namespace flx::PDF::Download
