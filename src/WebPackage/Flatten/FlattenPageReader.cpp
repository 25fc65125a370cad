/*
 * Wraps an ElementReader and withholds the elements whose flags say that they are kept as text or
 * can't be seen. It counts what it reads and mirrors each nested Begin and End in ElementNumbers,
 * so that its numbers match those of the walk that set the flags.
 */
#include "WebPackage/Flatten/FlattenPageReader.h"

#include "PDF/Content/Element.h"
#include "PDF/Content/State/GStateChanges.h"

namespace flx::PDF {

void FlattenPageReader::Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
                              bool ignore_matrix) {
  m_reader.Begin(content_stream, resources, context, ignore_matrix);
  // Without numbers nothing can be matched to a flag, so all elements of such a stream are
  // delivered.
  m_numbers.Restart(false);
  m_depth = 1;
}

void FlattenPageReader::Begin(const Page& page, OCG::Context* context) {
  m_reader.Begin(page, context);
  m_numbers.Restart();
  m_depth = 1;
}

bool FlattenPageReader::IsLeftOut(const Element& element) {
  const int number = m_numbers.Count(element);
  if (number == ElementNumbers::s_none || number >= static_cast<int>(m_flags.size())) return false;
  return m_flags[number] == FlattenFlag::e_kept || m_flags[number] == FlattenFlag::e_omitted;
}

Element* FlattenPageReader::Next() {
  // Elements that are passed over have been counted too; otherwise the flags of all later ones
  // would shift.
  Element* element = m_reader.Next();
  while (element && IsLeftOut(*element)) element = m_reader.Next();
  return element;
}

void FlattenPageReader::FormBegin() {
  m_reader.FormBegin();
  m_numbers.Enter(true);
  ++m_depth;
}

void FlattenPageReader::GroupFormBegin() {
  m_reader.GroupFormBegin();
  m_numbers.Enter(true);
  ++m_depth;
}

void FlattenPageReader::SoftMaskBegin(bool identity) {
  m_reader.SoftMaskBegin(identity);
  m_numbers.Enter(false);
  ++m_depth;
}

void FlattenPageReader::PatternBegin(const GState* gs, bool fill, bool reset) {
  m_reader.PatternBegin(gs, fill, reset);
  m_numbers.Enter(false);
  ++m_depth;
}

void FlattenPageReader::Type3FontBegin(const CharData* glyph, SDF::Obj* resources) {
  m_reader.Type3FontBegin(glyph, resources);
  m_numbers.Enter(false);
  ++m_depth;
}

bool FlattenPageReader::End() {
  // The outermost End belongs to Begin, which entered no level. Inside a form on the page the
  // depth is 2: its End makes it 1 and leaves the level, and the page's End makes it 0 and leaves
  // none.
  if (m_depth > 0 && --m_depth > 0) m_numbers.Leave();
  return m_reader.End();
}

GSChangesIterator FlattenPageReader::ChangesBegin() { return m_reader.ChangesBegin(); }
GSChangesIterator FlattenPageReader::ChangesEnd() { return m_reader.ChangesEnd(); }

}  // namespace flx::PDF
