#pragma once
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <unordered_map>

#include "PDF/Content/Syntax/ContentPosition.h"
#include "PDF/DispCache/DispList.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class Disp;
class Operands;

// Appends records to the view that a build is recording. A record lies in one window of the build, and
// readers see none of it until it is ended and published.
class ListWriter {
public:
  explicit ListWriter(Disp& disp) : m_disp(disp) {}

  // Both hand the operands over to the build, and throw for anything else in the place of a number.
  void PutOperator(const DispList::RecordType& type, Operands& operands);
  void PutInlineImage(const DispList::RecordType& type, Operands& operands,
                      std::span<const std::uint8_t> samples);
  // The position is that behind the operator. Publishes now and then.
  void EndRecord(ContentPosition position);
  // Needed before the build turns to another view.
  void Publish();

private:
  void BeginRecord(const DispList::RecordType& type, const Operands& operands, std::size_t extra_size);
  void PutOperands(const DispList::RecordType& type, Operands& operands);
  void PutOperand(DispList::Kind kind, Operands& operands, std::size_t index);
  DispList::Ref Keep(SDF::OwnedValue value);
  DispList::Ref KeepOperand(Operands& operands, std::size_t index);
  template <class Value>
  void Put(Value value) {
    std::memcpy(mp_cursor, &value, sizeof value);
    mp_cursor += sizeof value;
  }

  Disp& m_disp;
  // What isn't published of it, and how much of that is whole records.
  std::span<std::uint8_t> m_window;
  std::size_t m_ended_size = 0;
  std::uint8_t* mp_cursor = nullptr;
  ContentPosition m_position;
  std::int64_t m_record_count = 0;
  // The texts are those of the kept objects.
  std::unordered_map<std::string_view, DispList::Ref> m_names;
};

}  // namespace flx::PDF
