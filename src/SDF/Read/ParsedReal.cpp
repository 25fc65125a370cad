/*
 * Keeps all digits in copies and output until SetNumber() hands both over to Number.
 */
#include "SDF/Read/ParsedReal.h"

#include "Filters/FilterWriter.h"
#include "Filters/NumberText.h"

namespace flx::SDF {

// An unset copy must be a ParsedReal too, or its digits would be lost.
Obj* ParsedReal::Clone() const { return m_is_set ? Number::Clone() : new ParsedReal(GetNumber()); }

void ParsedReal::Write(Filters::FilterWriter& writer) const {
  if (m_is_set) return Number::Write(writer);
  writer.WriteString(Filters::NumberToPreciseText(GetNumber()));
}

void ParsedReal::SetNumber(double value) {
  m_is_set = true;
  Number::SetNumber(value);
}

}  // namespace flx::SDF
