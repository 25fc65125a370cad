/*
 * Packs parsed operators into records in the write buffer of a build. BeginRecord makes room for
 * the largest form of a record, one cursor fills it, and EndRecord counts it in, so a record that
 * throws halfway is never published. Operands that aren't numbers are handed to the build, and the
 * record holds a reference to them.
 */
#include "PDF/DispCache/ListWriter.h"

#include <algorithm>
#include <utility>

#include "PDF/Content/Syntax/Operands.h"
#include "PDF/DispCache/Disp.h"

namespace flx::PDF {

using namespace DispList;

namespace {

// Each publication writes, takes a lock and may wake readers. Once they have something to do, they can wait
// for whole windows.
constexpr int s_first_publication_records = 252;

// The parser has limited the depth.
std::size_t EstimateSize(const SDF::Obj& obj) {
  // Each nested value adds this flat amount, so an array of two numbers counts it three times.
  std::size_t size = sizeof(SDF::Str) + sizeof(SDF::OwnedValue);
  if (obj.IsString()) {
    size += obj.Size();
  } else if (obj.IsName()) {
    size += std::strlen(obj.GetName());
  } else if (obj.IsArray()) {
    for (std::size_t i = 0; i < obj.Size(); ++i) size += EstimateSize(*obj.GetAt(i));
  } else if (obj.IsDict()) {
    for (auto entry = obj.DictBegin(); entry != obj.DictEnd(); ++entry)
      size += EstimateSize(entry.Key()) + EstimateSize(*entry.Value());
  }
  return size;
}

}  // namespace

void ListWriter::PutOperator(const RecordType& type, Operands& operands) {
  BeginRecord(type, operands, 0);
  PutOperands(type, operands);
}

void ListWriter::PutInlineImage(const RecordType& type, Operands& operands,
                                std::span<const std::uint8_t> samples) {
  BeginRecord(type, operands, sizeof(Count) + samples.size());
  PutOperands(type, operands);
  Put(static_cast<Count>(samples.size()));
  mp_cursor = std::copy(samples.begin(), samples.end(), mp_cursor);
}

// Drops what was written of a record that failed.
void ListWriter::BeginRecord(const RecordType& type, const Operands& operands, std::size_t extra_size) {
  // An upper bound: it includes a count and kinds even for types that store neither. With 4000 of
  // 4096 bytes ended, a record of up to 120 doesn't fit into the last 96, so the 4000 are
  // published and a new window is taken.
  const std::size_t max_size =
      sizeof type.code + sizeof(Count) + operands.Size() * (sizeof(Kind) + sizeof(Number)) + extra_size;
  if (m_window.size() - m_ended_size < max_size) {
    Publish();
    // It is gone also when there is no other.
    m_window = {};
    m_window = m_disp.GetWriteBuffer(max_size);
  }
  mp_cursor = m_window.data() + m_ended_size;
  Put(type.code);
}

void ListWriter::PutOperands(const RecordType& type, Operands& operands) {
  // Here the type itself gives the kind of each operand, so neither count nor kinds are stored.
  if (!type.has_count) {
    for (std::size_t i = 0; i < operands.Size(); ++i) PutOperand(type.GetKind(i), operands, i);
    return;
  }
  Put(static_cast<Count>(operands.Size()));
  for (std::size_t i = 0; i < operands.Size(); ++i) {
    const Kind kind = operands.IsNumber(i) ? Kind::number : Kind::ref;
    Put(kind);
    PutOperand(kind, operands, i);
  }
}

inline void ListWriter::PutOperand(Kind kind, Operands& operands, std::size_t index) {
  if (kind == Kind::number) return Put<Number>(operands.GetNumber(index));
  Put(KeepOperand(operands, index));
}

Ref ListWriter::KeepOperand(Operands& operands, std::size_t index) {
  if (!operands.IsName(index)) return Keep(operands.Take(index));
  // Must be read before Take gives the operand away.
  const std::string_view name = operands.GetName(index);
  if (const auto known = m_names.find(name); known != m_names.end()) return known->second;
  const Ref ref = Keep(operands.Take(index));
  m_names.emplace(name, ref);
  return ref;
}

Ref ListWriter::Keep(SDF::OwnedValue value) {
  const std::size_t size = EstimateSize(*value);
  return m_disp.KeepAlive(std::move(value), size);
}

void ListWriter::EndRecord(ContentPosition position) {
  m_ended_size = static_cast<std::size_t>(mp_cursor - m_window.data());
  m_position = position;
  // Equality makes this happen once per writer, as the count is never reset. Later records wait
  // for a full window or an outside call.
  if (++m_record_count == s_first_publication_records) Publish();
}

void ListWriter::Publish() {
  const std::size_t size = std::exchange(m_ended_size, 0);
  m_window = m_window.subspan(size);
  m_disp.Publish(size, m_position);
}

}  // namespace flx::PDF
