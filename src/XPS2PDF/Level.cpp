/*
 * Writes the content of a Level: elements come from one builder and go straight to one writer, so
 * the order of calls is the order in the content. Concat and Clip act on what is written after
 * them, which is why callers put them between Save and Restore. EndForm closes what BeginForm
 * began and turns it into a transparency group.
 */
#include "XPS2PDF/Level.h"

#include <cmath>

#include "SDF/Obj.h"
#include "XPS2PDF/PathConversion.h"

namespace flx::XPSImport {

void Level::Concat(const Common::Matrix2D& matrix) {
  GetState().SetTransform(matrix);
  m_writer.WriteGStateChanges(&m_builder.GetImpl());
}

void Level::Clip(const Outline& outline, bool is_non_zero) {
  // An empty outline becomes a rectangle without size, so that it hides what follows.
  WriteClip(outline.IsEmpty() ? m_builder.CreateRect(0, 0, 0, 0)
                              : m_builder.CreatePath(outline.points, outline.types),
            is_non_zero);
}

void Level::ClipToRect(const PDF::Rect& box) {
  WriteClip(m_builder.CreateRect(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1), true);
}

void Level::WriteClip(PDF::Element* path, bool is_non_zero) {
  path->SetPathClip(true);
  path->SetClipWindingFill(is_non_zero);
  path->SetPathFill(false);
  path->SetPathStroke(false);
  m_writer.WriteElement(path);
  // Taken off again so that the flag doesn't stay on the element once it is written.
  path->SetPathClip(false);
}

void Level::Draw(SDF::Obj* xobject, const Common::Matrix2D& matrix) {
  PDF::Element* const element = m_builder.CreateForm(xobject);
  element->GetGState()->SetTransform(matrix);
  m_writer.WriteElement(element);
}

void Level::AddPainted(const PDF::Rect& box) {
  if (m_has_painted) {
    // The first box is assigned, as uniting it with the unset one would add a false area.
    m_painted.Unite(box);
  } else {
    m_painted = box;
  }
  m_has_painted = true;
}

SDF::Obj* Level::EndForm(const PDF::Rect& box, const char* group_color_space) {
  SDF::Obj* const form = m_writer.End();
  form->PutName("Type", "XObject");
  form->PutName("Subtype", "Form");
  form->PutRect("BBox", box.x1, box.y1, box.x2, box.y2);
  SDF::Obj* const group = form->PutDict("Group");
  group->PutName("CS", group_color_space);
  // Some viewers lose faint text in groups that aren't isolated.
  group->PutBool("I", true);
  group->PutBool("K", false);
  group->PutName("S", "Transparency");
  group->PutName("Type", "Group");
  return form;
}

bool IsSingular(const Common::Matrix2D& matrix) {
  const double determinant = matrix.m_a * matrix.m_d - matrix.m_b * matrix.m_c;
  // Scales of 1e-7 both ways give 1e-14, which counts as singular.
  return !std::isfinite(determinant) || std::fabs(determinant) < 1e-12;
}

}  // namespace flx::XPSImport
