#pragma once
#include <cstddef>
#include <cstdint>

#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {

// The calls on a content handler as they are recorded. The comments tell the payload that follows the first
// unit; n is the integer of that unit.
enum StreamElementType : std::uint32_t {
  eInvalidElement,
  eMoveRelative,         // offset
  eLineRelative,         // offset
  eCubicRelative,        // both control points, end
  eQuadraticRelative,    // control point, end
  eArcRelative,          // radii, end, rotation; n is the curve type
  eClosePath,            //
  eShapeProperty,        // value; n is a ShapeProperty
  eDashArray,            // n lengths, two in a unit
  eTextStyle,            // address
  eFontFace,             // address
  eGlyphArray,           // address, count
  eBeginPage,            // size
  eEndPage,              //
  eBoundingBox,          // position, size
  eBeginDoc,             //
  eEndDoc,               //
  eComment,              // n bytes of text
  eTrace,                // n bytes of text
  eNesting,              // n is the change
  eImage,                // address, size, rotation, crop, opacity; n is the number of bytes
  eRefPosition,          // position, size; n is the reference type
  eObstructingElements,  // identifier, n units of embedded content
  eInternalData,         // two words; n is the data type
  eNumElementTypes
};

enum ShapeProperty : std::int32_t {
  eLineWidthProperty = 1,
  eStrokeColorProperty,
  eFillColorProperty,
  eCapStyleProperty,
  eLineCapProperty,
  eLineJoinProperty = 7,
  eMiterLimitProperty
};

// What recorded streams are made of: each element is a first unit, with type and integer, and its payload.
// The rest of a unit that isn't filled is zero.
union StreamUnit {
  constexpr StreamUnit() : m_word(0) {}

  std::uint64_t m_word;
  std::uint32_t m_element_type;
  struct {
    std::uint32_t m_op;
    std::int32_t m_int;
  } m_op_and_int;
  Point m_point;
  double m_number;
  std::uint32_t m_value;
  const void* m_address;
};
static_assert(sizeof(StreamUnit) == 8);

// In units, with the first one. 0 for a type that doesn't exist.
std::size_t ElementLength(const StreamUnit& first);

// Refuses data types that the engine doesn't know.
InternalStreamData MakeInternalData(std::int32_t data_type, std::uint64_t first, std::uint64_t second);

}  // namespace flx::Layout
