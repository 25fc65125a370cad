#pragma once
#include <unordered_set>

#include "PDF/Content/State/GState.h"
#include "PDF/Edit/Optimize/FontUsage.h"

namespace flx::PDF {
class Element;
class IElementReader;
class PDFDoc;
class Page;

// The reference to the object, or the object itself if it is a direct one. Takes null.
SDF::Obj* GetIdentity(SDF::Obj* obj);

// Collects what content really draws, at any depth: images and their masks, forms, patterns, shadings, the
// groups of soft masks, fonts that hold the letters of the document alone, and named properties that repeat
// text. What is damaged is passed over.
class DrawnObjects {
public:
  // Before the elements of another page.
  void StartPage() { m_entered_on_page.clear(); }
  // The reader's current element.
  void AddElement(IElementReader& reader, const Element& element);
  // Without its annotations.
  void AddPage(const Page& page);
  void AddAppearance(SDF::Obj& stream, const SDF::Obj& page);
  // All pages with their annotations.
  void AddDocument(const PDFDoc& doc);
  // The masks and the alternates.
  void AddImageParts(const SDF::Obj& image);

  // Each as GetIdentity gives it.
  const std::unordered_set<SDF::Obj*>& Get() const { return m_objects; }
  // With the codes of their letters.
  const FontUsage& GetFonts() const { return m_fonts; }
  // Whether something draws it twice, or two things do.
  bool IsRepeated(SDF::Obj& obj) const { return m_repeated.contains(GetIdentity(&obj)); }

private:
  void Add(SDF::Obj* obj);
  void AddFont(const Font& font);
  void AddShadingPattern(SDF::Obj& pattern);
  void AddContent(IElementReader& reader);
  bool IsNew(SDF::Obj& content);

  std::unordered_set<SDF::Obj*> m_objects, m_repeated;
  FontUsage m_fonts;
  std::unordered_set<const SDF::Obj*> m_entered;
  // Content without resources of its own draws other things for each page.
  std::unordered_set<const SDF::Obj*> m_entered_on_page;
};

}  // namespace flx::PDF
