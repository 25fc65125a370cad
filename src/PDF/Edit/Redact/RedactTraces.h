#pragma once
#include <set>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

#include "PDF/Edit/Redact/DrawnObjects.h"
#include "PDF/Edit/Redact/SharedContent.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class PDFDoc;
class RedactRegions;

// Removes what would still tell of redacted content once the pages no longer draw it.
class RedactTraces {
public:
  // The matchers are those of the search whose hits are to go, or null.
  RedactTraces(PDFDoc& doc, const LetterMatchers* sought) : m_doc(doc), m_shared(doc, sought) {}

  // What content no longer draws. It goes unless something else still does.
  DrawnObjects& GetLeftOut() { return m_left_out; }
  SharedContent& GetShared() { return m_shared; }
  // Marked content of a page that has lost something; a form or an image that has; a page that loses all.
  void NoteLoss(const Page& page, int mcid);
  void NoteLoss(SDF::Obj& object) { m_damaged.insert(GetIdentity(&object)); }

  // Before the new content of a page or a stream takes the place of the old.
  void PrepareRewrite(SDF::Obj& container);
  // Those that the regions don't keep; all without regions.
  void RemoveAnnotations(const Page& page, const RedactRegions* regions);
  // These, and what is below those that are fields.
  void RemoveAnnotations(std::span<SDF::Obj* const> annotations);

  // After the last page.
  void Finish();

private:
  // The page may be null.
  void RemoveAnnotation(SDF::Obj& annot, const SDF::Obj* page);
  template <class IsRemoved>
  void RemoveFromPage(SDF::Obj& page, IsRemoved is_removed);
  void RemoveField(SDF::Obj& field);
  void RemovePermissions();
  void RemoveFields();
  void PruneFields(SDF::Obj& holder, const SDF::Name& key, int depth);
  void PruneField(SDF::Obj& field, int depth);
  void CleanStructure();
  bool HasLostContent(SDF::Obj& kid, SDF::Obj* page) const;
  std::unordered_set<SDF::Obj*> FindUndrawn();
  void CleanFonts(const FontUsage& drawn, const SDF::Obj* form_fonts);
  void EraseFonts(const std::unordered_set<SDF::Obj*>& undrawn);

  PDFDoc& m_doc;
  SharedContent m_shared;
  DrawnObjects m_left_out;
  // The objects are all as GetIdentity gives them.
  std::unordered_set<SDF::Obj*> m_damaged, m_old_contents, m_visited_fields;
  // With their pages, and once more with null.
  std::set<std::pair<SDF::Obj*, int>> m_damaged_mcids;
  // Annotations and fields; only indirect ones.
  std::unordered_set<SDF::Obj*> m_removed;
  // The /Parent of each removed widget, or null.
  std::vector<SDF::Obj*> m_widget_parents;
};

// Lets the object's number stand for another object, which has a number of its own, and frees the first.
void ReplaceObject(SDF::Obj& reference, SDF::Obj& replacement);

// The document would still name signatures that are gone.
void RemovePermissionsOf(const std::unordered_set<const SDF::Obj*>& signatures, const SDF::SDFDoc& doc);

}  // namespace flx::PDF
