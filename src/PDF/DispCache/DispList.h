#pragma once
#include <array>
#include <cstdint>

#include "PDF/Content/Syntax/Operator.h"

// A display list holds the operators of a page, form, pattern or glyph, so that reading them again needs
// neither decoding nor scanning. It means something only to the build that wrote it.
//
// Records follow one another without padding, in the byte order of the machine. Each is a code byte and the
// operands of its operator. Resources stand there by name: what that means depends on who draws the content.
namespace flx::PDF::DispList {

using Number = double;
// Any other operand: an index into the objects that the build keeps.
using Ref = std::uint32_t;
// Operators that take any number of operands have their count, and then the kind before each. Those of an
// inline image are followed by the size of its decoded samples, and by these.
using Count = std::uint32_t;
enum class Kind : std::uint8_t { number, ref };

// Bytes that are no codes are passed over, and this one takes the next with it.
inline constexpr std::uint8_t s_escape = 191;

struct RecordType {
  Kind GetKind(std::size_t operand) const { return static_cast<Kind>(ref_bits >> operand & 1); }

  // As in OperatorInfo.
  std::uint32_t keyword = 0;
  std::uint8_t code = 0;
  // One for each operand, the first one lowest.
  std::uint8_t ref_bits = 0;
  bool has_count = false;
};

extern const std::array<RecordType, 256> s_types_by_code;
extern const std::array<RecordType, 1 << s_operator_slot_bits> s_types_by_operator;

// Null for a byte that is no code.
inline const RecordType* FindRecordType(std::uint8_t code) {
  return s_types_by_code[code].keyword != 0 ? &s_types_by_code[code] : nullptr;
}
// Null for an operator that does nothing.
inline const RecordType* FindRecordType(const OperatorInfo& info) {
  const RecordType& type = s_types_by_operator[GetOperatorSlot(info.code)];
  return info.op != Operator::unknown && type.keyword != 0 ? &type : nullptr;
}

}  // namespace flx::PDF::DispList
