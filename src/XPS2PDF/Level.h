#pragma once
#include "PDF/Base/Rect.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Write/ElementWriter.h"

namespace flx::XPSImport {
struct Outline;

// Content that is being written: that of a page, a group or the cell of a pattern. Its base is the space that
// it starts in, which patterns lie in too.
class Level {
public:
  explicit Level(const PDF::Rect& visible) : m_visible(visible) {}

  // Begins content that EndForm makes a form of.
  void BeginForm(SDF::SDFDoc& doc) { m_writer.BeginAppearance(doc, nullptr); }

  PDF::ElementBuilder& GetBuilder() { return m_builder; }
  PDF::ElementWriter& GetWriter() { return m_writer; }
  // Of the element that is written next.
  PDF::GState& GetState() { return *m_builder.GetImpl().GetGState(); }

  void Save() { m_writer.WriteElement(m_builder.CreateGroupBegin()); }
  void Restore() { m_writer.WriteElement(m_builder.CreateGroupEnd()); }
  // For all up to the next Restore.
  void Concat(const Common::Matrix2D& matrix);
  void Clip(const Outline& outline, bool is_non_zero);
  void ClipToRect(const PDF::Rect& box);
  // An image or form, which the matrix places.
  void Draw(SDF::Obj* xobject, const Common::Matrix2D& matrix);

  // What can be seen of the level, and what of it was painted, both in its base.
  const PDF::Rect& GetVisible() const { return m_visible; }
  const PDF::Rect& GetPainted() const { return m_painted; }
  bool HasPainted() const { return m_has_painted; }
  void AddPainted(const PDF::Rect& box);

  // Ends the content, and makes it a form that shows the box. As a group it takes the opacity that it is
  // drawn with as a whole.
  SDF::Obj* EndForm(const PDF::Rect& box, const char* group_color_space);

private:
  void WriteClip(PDF::Element* path, bool is_non_zero);

  PDF::ElementBuilder m_builder;
  PDF::ElementWriter m_writer;
  PDF::Rect m_visible;
  PDF::Rect m_painted;
  bool m_has_painted = false;
};

// Saves the state for as long as it lives, but only when it has to.
class SavedState {
public:
  SavedState(Level& level, bool is_needed) : mp_level(is_needed ? &level : nullptr) {
    if (mp_level) mp_level->Save();
  }
  SavedState(const SavedState&) = delete;
  SavedState& operator=(const SavedState&) = delete;
  ~SavedState() {
    if (mp_level) mp_level->Restore();
  }

private:
  Level* mp_level;
};

bool IsSingular(const Common::Matrix2D& matrix);

}  // namespace flx::XPSImport
