#pragma once
#include <vector>

#include "PDF/Pages/PageTree.h"

namespace flx::SDF {
class SDFDoc;
enum StdName : std::uint32_t;
}  // namespace flx::SDF

namespace flx::PDF {

// Gives a page the value that it inherits from this node. Boxes and rotations are small, and a page may
// change its own; resources can be large, so all pages refer to the same.
void PutInheritedValue(SDF::Obj& page, SDF::StdName key, SDF::Obj& holder);

// Changes to the page tree of a document. They go by the way to a page from the root, as iterators know it,
// for files may have wrong /Parent entries. The way is useless afterwards.
class PageTreeEdit {
public:
  // An empty path leads to the root, which is the only page then.
  PageTreeEdit(SDF::SDFDoc& doc, std::vector<KidsIndexEntry> path);

  // Puts a page, which must be an indirect object, where the path leads: in front of the page there, or
  // behind all pages of the same node.
  void Insert(SDF::Obj& page, bool is_last);
  // Takes the page out of the tree. It keeps the size, the fonts and so on that it had there.
  void Remove();

private:
  void WrapOnlyPage();
  void MendCounts();
  void MakePathIndirect();
  void PushDownAttributes();
  void AddToCounts(double page_count);
  void SplitFullNodes();
  void DropNodesBelowEmptyOnes();
  SDF::Obj* AddRoot();

  SDF::SDFDoc& m_doc;
  std::vector<KidsIndexEntry> m_path;
};

}  // namespace flx::PDF
