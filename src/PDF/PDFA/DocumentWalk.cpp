/*
 * Walks a document through the PDF/A checks, which report through a shared context and repair on
 * the spot when converting. CheckDocument takes the output intents first, because the page checks
 * ask the context how many components the intent has. The catalog, the pages and the outline
 * follow, each under its own guard, so that when validating, one that throws doesn't keep the
 * others from running. One ContentCheck serves all pages, and fonts are embedded only after the
 * walk.
 */
#include <cmath>

#include "Common/Exception.h"
#include "PDF/Base/Rect.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/PDFA/Checks/ContentCheck.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Damage.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

// Viewers would draw the fields anew, so what the file has may not show their values.
void RefreshFields(const PDFACheckContext& context, const Obj& form) {
  try {
    IMPL_FLX_PDFDocRefreshFieldAppearances(context.GetDoc());
  } catch (const Common::Exception&) {
    // Only the damaged fields keep their old looks.
    context.Report(e_corrupt_document, &form);
  }
}

// A value that isn't a boolean counts as damage, and only a true one has the appearances made
// anew. A conversion erases the key in each case, even when it is false, but not before the
// refresh.
void CheckForm(const PDFACheckContext& context, Obj& form) {
  if (const Obj* const flag = form.FindObj(SDF::e_NeedAppearances)) {
    if (!flag->IsBool())
      context.Report(e_corrupt_document, &form);
    else if (flag->GetBool() && context.Report(e_need_appearances, &form))
      RefreshFields(context, form);
    if (context.IsConverting()) form.Erase(SDF::e_NeedAppearances);
  }
  context.ForbidKey(form, "XFA", e_xfa);
}

void CheckCatalog(PDFACheckContext& context, Obj& catalog) {
  context.ForbidKey(catalog, SDF::e_AA, e_catalog_actions);
  CheckAction(context, catalog, SDF::e_OpenAction);
  if (Obj* const form = SDF::FindDict(&catalog, SDF::e_AcroForm)) CheckForm(context, *form);
  // A plain false is allowed. A value of another type is reported without asking GetBool for it.
  const Obj* const flag = catalog.FindObj("NeedsRendering");
  if (flag && (!flag->IsBool() || flag->GetBool()))
    context.ForbidKey(catalog, "NeedsRendering", e_needs_rendering);
}

void CheckPageSize(const PDFACheckContext& context, const Obj& page) {
  const Rect box = IMPL_FLX_PageGetMediaBox(&page);
  // The order of the corners doesn't matter: a box from x 600 to x 0 is 600 wide. Sides of exactly
  // 3 or 14400 pass.
  for (const double side : {std::fabs(box.x2 - box.x1), std::fabs(box.y2 - box.y1)}) {
    if (side < 3 || side > 14400) context.Report(e_page_size, &page);
  }
}

void CheckThumbnail(PDFACheckContext& context, const Page& page) {
  Obj& dict = *page.GetSDFObj();
  Obj* const thumbnail = dict.FindObj(SDF::e_Thumb);
  if (!thumbnail) return;
  ContentUse use;
  // Damage ends just this block and makes `is_sound` false. A conversion then drops the thumbnail,
  // and its colour flags don't reach the resources.
  const bool is_sound = SDF::SkipDamage([&] {
    const ColorSpace space = Image(thumbnail).GetImageColorSpace();
    if (context.IsConverting()) context.CheckColorSpace(space, use, &dict);
  });
  if (!is_sound) {
    if (context.Report(e_corrupt_document, thumbnail)) dict.Erase(SDF::e_Thumb);
  } else if (context.IsConverting()) {
    context.AddDefaultColorSpaces(use, *context.GetResources(dict, dict, page));
  }
}

void CheckPage(PDFACheckContext& context, ContentCheck& content, const Page& page) {
  Obj& dict = *page.GetSDFObj();
  const Obj* const group = dict.FindObj(SDF::e_Group);
  // Transparency needs one or the other, for a colour space to blend in.
  const bool lacks_blending_space = !context.IsPart1() && !group && context.GetOutputIntentComponents() == 0;
  if (context.IsPart1()) {
    if (group && context.Report(e_transparency_group, group)) dict.Erase(SDF::e_Group);
  } else {
    CheckPageSize(context, dict);
    if (context.IsConverting()) context.ForbidKey(dict, "PresSteps", e_pres_steps);
  }
  // The flag was taken before this call, which sets the component count to 3, so transparency on
  // this page is still reported below. The content checked next finds the intent in place.
  if (lacks_blending_space && context.IsConverting()) context.AddDefaultOutputIntent();
  CheckAdditionalActions(context, dict);
  CheckThumbnail(context, page);

  ContentUse use = content.CheckPage(page);
  use |= CheckAnnotations(context, content, page);
  if (lacks_blending_space && use.transparency) context.Report(e_no_page_group, &dict);
}

void CheckPages(PDFACheckContext& context, ContentCheck& content) {
  const PageIterator end = IMPL_FLX_PDFDocPageEnd(context.GetDoc());
  for (PageIterator page = IMPL_FLX_PDFDocPageBegin(context.GetDoc()); page != end; ++page) {
    context.Guard(page->GetSDFObj(), [&] {
      try {
        CheckPage(context, content, *page);
      } catch (const Fnt::CMap::CMapNotFoundExc&) {
        // When converting, the exception goes on through the guard and ends the run. When
        // validating, the rest of this page goes unchecked and the loop takes the next one.
        if (context.Report(e_cmap_not_embedded)) throw;
      }
    });
  }
}

}  // namespace

void CheckDocument(PDFACheckContext& context) {
  Obj& catalog = *context.GetDoc().GetRoot();
  ContentCheck content(context);
  context.Guard(&catalog, [&] { context.CheckOutputIntents(); });
  context.Guard(&catalog, [&] { CheckCatalog(context, catalog); });
  context.Guard(&catalog, [&] { CheckPages(context, content); });
  context.Guard(&catalog, [&] { CheckOutline(context); });
  if (context.IsConverting()) {
    content.EmbedFonts();
    if (context.GetSink().HasError(e_bad_utf8)) RepairFontNames(context);
  }
  context.ApplyPendingKeyRemovals();
  context.AddDefaultOutputIntent();
}

}  // namespace flx::PDF::PDFA
