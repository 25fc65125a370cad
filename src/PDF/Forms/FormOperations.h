#pragma once
#include <vector>

namespace flx {
class UString;
}

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

// What is done to all fields of a document at once. The caller holds its exclusive lock.
namespace flx::PDF {
class Field;
class Page;

// Draws all widgets anew. One that fails keeps its appearance; when the others are done, that failure is
// thrown.
void IMPL_FLX_PDFDocRefreshFieldAppearances(SDF::SDFDoc& doc);
// Does that once if the form asks for it, and never fails. Buttons keep their artwork, as they do when pages
// are drawn. Documents that are signed, or being checked for PDF/A, stay as they are.
void IMPL_FLX_PDFDocCheckNeedAppearances(SDF::SDFDoc& doc);
// Makes the widgets, and the other annotations too if asked, part of the pages, and removes the form. Hidden
// annotations go without a trace, but for comments that are to be kept with the others. Links and attached
// files stay as they are.
void IMPL_FLX_PDFDocFlattenAnnotations(SDF::SDFDoc& doc, bool widgets_only,
                                       bool keeps_hidden_comments = false);

namespace acroforms {
class FieldRefresher;

// Draws the fields of a page: all, or only those whose values no appearance shows.
void DrawValues(const Page& page, bool draws_all, FieldRefresher& refresher);
// Whether the form asks viewers to draw its values anew.
bool NeedsAppearances(const SDF::SDFDoc& doc);
// Carries out such an action. Signatures stay.
void ResetForm(const SDF::Obj& action);
// Whether a signature certifies the document, or grants rights for it.
bool HasPermissionSignature(const SDF::SDFDoc& doc);
// Whether the field has a place on a page, but nothing to show there.
bool IsBlank(const Field& field);
// What may be changed in a document without breaking the signature that certifies it. Each allows what those
// before it do, and signatures come with the values.
enum class AllowedChanges { none = 1, values, comments, all };
AllowedChanges GetAllowedChanges(const SDF::SDFDoc& doc);
// The fields of which a widget shows only a part of the value. Measuring may give the document a font, so
// save it first.
std::vector<UString> FindCutValues(const SDF::SDFDoc& doc);

}  // namespace acroforms
}  // namespace flx::PDF
