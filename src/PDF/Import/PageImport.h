#pragma once
#include <unordered_map>
#include <vector>

#include "PDF/Pages/Page.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {
class KnownFieldsScope;

// By the direct dictionary of each source page, its copy.
using PageMap = std::unordered_map<const SDF::Obj*, SDF::Obj*>;

// Marks imported pages until they are inserted.
inline constexpr char s_imported_page_key[] = "__folivex_tag";

// Copies pages of one other document, in one go so that they go on sharing their fonts and images. Nothing
// comes along that leads to pages not listed. Links between the pages lead to the copies, and their fields
// become fields of this document: one that has the name of another field, but not its value, gets a number
// behind the name. With import_bookmarks, the outline items that lead to the pages are copied as well.
//
// The copies still have to be inserted into the page tree. With `for_drawing` they never will be: they don't
// touch the document's form or scripts, and their fields belong to no form.
std::vector<Page> IMPL_FLX_PDFDocImportPages(SDF::SDFDoc& doc, const std::vector<Page>& pages,
                                             bool import_bookmarks, bool for_drawing = false);

// Mends the annotations of a page that was copied within its document: the widgets become further widgets of
// their fields. Those that can't be mended stay as they are.
void FixCopiedPageAnnots(KnownFieldsScope& known_fields, SDF::Obj& copy, const SDF::Obj& source);

// The destination as an array of this document that shows the given page in the same way.
SDF::Obj* CreateDestForPage(SDF::Obj* dest, SDF::Obj& page, SDF::SDFDoc& doc);

}  // namespace flx::PDF
