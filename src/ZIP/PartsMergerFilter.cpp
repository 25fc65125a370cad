/*
 * Chains the pieces of a part into one stream, with one piece attached at a time. Size moves on to
 * the next piece when the present one is used up, so readers have to call it before Begin; the
 * other stream methods pass straight to the attached piece.
 */
#include "ZIP/PartsMergerFilter.h"

#include <utility>

#include "Common/Exception.h"
#include "ZIP/AbstractPackage.h"

namespace flx::opc {

PartsMergerFilter::PartsMergerFilter(Filters::AbstractPackage& package, std::string part_name)
    : m_package(package), m_part_name(std::move(part_name)) {
  // The first piece can also be the last. When neither opens, nothing is attached and the stream
  // is empty.
  if (!OpenPiece(0, ".piece")) m_is_last_piece = OpenPiece(0, ".last.piece");
}

bool PartsMergerFilter::OpenPiece(int index, const char* ending) {
  auto piece = m_package.GetEntryStreamByName(m_part_name + "/[" + std::to_string(index) + "]" + ending);
  // A failed attempt leaves the present piece and its index in place, so that Size can try the
  // other ending.
  if (!piece) return false;
  AttachFilter(std::move(piece));
  m_piece_index = index;
  return true;
}

std::uint64_t PartsMergerFilter::Size() {
  if (!GetAttachedFilter()) return 0;
  while (true) {
    const std::uint64_t size = GetAttachedFilter()->Size();
    // An empty piece is passed over by the loop; a size of 0 ends the stream only after the last
    // piece.
    if (size > 0 || m_is_last_piece) return size;
    if (OpenPiece(m_piece_index + 1, ".piece")) continue;
    m_is_last_piece = OpenPiece(m_piece_index + 1, ".last.piece");
    if (!m_is_last_piece) FLX_CHECK(false, "Package file is corrupted");
  }
}

std::uint8_t* PartsMergerFilter::Begin() {
  return GetAttachedFilter() ? GetAttachedFilter()->Begin() : nullptr;
}

void PartsMergerFilter::Consume(std::uint64_t size) {
  if (GetAttachedFilter()) GetAttachedFilter()->Consume(size);
}

std::uint64_t PartsMergerFilter::Count() const {
  return GetAttachedFilter() ? GetAttachedFilter()->Count() : 0;
}

std::uint64_t PartsMergerFilter::SetCount(std::uint64_t count) {
  return GetAttachedFilter() ? GetAttachedFilter()->SetCount(count) : 0;
}

void PartsMergerFilter::Flush() {
  if (GetAttachedFilter()) GetAttachedFilter()->Flush();
}

}  // namespace flx::opc
