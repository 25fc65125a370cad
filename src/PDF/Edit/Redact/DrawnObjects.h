#pragma once
#include <unordered_set>

#include "PDF/Content/State/GState.h"

namespace flx::PDF {
class Element;
class IElementReader;
class Page;

// Collects what content really draws, at any depth: images and their masks, forms, patterns, shadings, the
// groups of soft masks, and named properties that repeat text. What is damaged is passed over.
class DrawnObjects {
public:
  // Before the elements of another page.
  void StartPage() { m_entered_on_page.clear(); }
  // The reader's current element.
  void AddElement(IElementReader& reader, const Element& element);
  // Without its annotations.
  void AddPage(const Page& page);
  void AddAppearance(SDF::Obj& stream, const SDF::Obj& page);
  // The masks and the alternates.
  void AddImageParts(const SDF::Obj& image);

  // Each as GetIdentity gives it.
  const std::unordered_set<SDF::Obj*>& Get() const { return m_objects; }

private:
  void Add(SDF::Obj* obj);
  void AddPattern(IElementReader& reader, const GState& state, GState::Side side);
  void AddGlyphs(IElementReader& reader, const Element& text);
  template <class Begin>
  void Enter(IElementReader& reader, SDF::Obj* content, Begin begin);

  std::unordered_set<SDF::Obj*> m_objects;
  std::unordered_set<const SDF::Obj*> m_entered;
  // Content without resources of its own draws other things for each page.
  std::unordered_set<const SDF::Obj*> m_entered_on_page;
};

// The reference to the object, or the object itself if it is a direct one. Takes null.
SDF::Obj* GetIdentity(SDF::Obj* obj);

// The pattern that the element fills or strokes with; null when there is none.
const PatternColor* FindPaintedPattern(const Element& element, GState::Side side);

}  // namespace flx::PDF
