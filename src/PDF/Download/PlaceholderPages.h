#pragma once
#include <cstdint>
#include <map>
#include <vector>

#include "PDF/Download/LinearHandler.h"
#include "SDF/Obj.h"

namespace flx::SDF {
class DocImpl;
class Indirect;
}  // namespace flx::SDF

namespace flx::PDF::Download {

// Lets a document show all its pages before they have arrived: blank pages with the key /FolivexDummy stand
// in for them. A document that is read from the file also gets a substitute for its catalog, with a page tree
// of its own. Edits to a placeholder, to the substitute or to its page tree go away with them.
//
// Objects change places by their contents, so that references to a page hold before and after its arrival.
// Callers hold the document's exclusive lock.
class PlaceholderPages {
public:
  PlaceholderPages(SDF::SDFDoc& doc, LinearHandler& handler);

  // Invalidates a handler whose object numbers can't be those of pages. A file that is complete needs no
  // placeholders.
  void InitPlaceholderPages(bool is_complete);
  // False when the page isn't waited for, or the object is no page.
  bool OnPageDownloaded(std::uint32_t page, std::uint32_t obj_num);
  void OnOutlinesDownloaded() { Publish(SDF::e_Outlines); }
  void OnNamesDownloaded();
  // Undoes all swaps. Nothing that was done here makes the document count as modified.
  void OnDownloadComplete();

private:
  // One of our objects, and the object of the file whose contents it holds for now, if any.
  struct StandIn {
    SDF::Indirect& GetShown() const { return real ? *real : *own; }
    SDF::Indirect* own = nullptr;
    SDF::Indirect* real = nullptr;
    bool was_modified = false;
  };

  bool HasSoundObjNums() const;
  void InstallSubstitute(std::uint32_t page_count);
  SDF::Obj* AddPlaceholder(std::uint32_t page);
  SDF::Indirect* Adopt(SDF::Obj* obj);
  void Park(StandIn& stand_in, SDF::Indirect* real);
  void Restore(const StandIn& stand_in);
  void ResizePlaceholders(const Rect& box, Page::Rotate rotation);
  // Copies an entry of the real catalog to the substitute.
  void Publish(const SDF::Name& key);

  SDF::SDFDoc& m_owner;
  SDF::DocImpl& m_doc;
  LinearHandler& m_handler;
  StandIn m_catalog;
  // By page number.
  std::map<std::uint32_t, StandIn> m_pending;
  // What is freed at the end.
  std::vector<SDF::Indirect*> m_own_objs;
};

}  // namespace flx::PDF::Download
