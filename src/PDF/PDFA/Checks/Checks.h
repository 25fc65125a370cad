#pragma once
#include <cstdint>
#include <memory>

#include "PDF/PDFA/PDFACheckContext.h"

// The steps of a run, from the whole down to its parts. Each reports to the context, and repairs what it can
// when the run converts.
namespace flx::PDF::PDFA {
class ContentCheck;

// A whole run. The document holds its results. The password may be null.
std::unique_ptr<SDF::SDFDoc> OpenAndProcess(std::unique_ptr<Filters::Filter> file, const char* password,
                                            const PDFACheckContext::Options& options, std::int32_t max_refs);

// Tags, and the types of the structure elements.
void CheckStructure(PDFACheckContext& context);

// Every indirect object by itself: that it loads, the filters and layout of streams, and attachments.
void CheckObjects(PDFACheckContext& context);
// True when the file is embedded and must be associated with something: see CheckObjects.
bool CheckFileSpec(PDFACheckContext& context, SDF::Obj& file_spec);

// The output intent, the form, all pages, and the outline.
void CheckDocument(PDFACheckContext& context);
// Returns what their appearances use.
ContentUse CheckAnnotations(PDFACheckContext& context, ContentCheck& content, const Page& page);

// Makes UTF-8 of font names in other encodings, as East Asian documents have them. Only after embedding:
// stand-ins are found by these names.
void RepairFontNames(PDFACheckContext& context);

// The action or destination under the key, with all actions that follow it. A conversion erases the key
// unless all may stay.
void CheckAction(PDFACheckContext& context, SDF::Obj& holder, const SDF::Name& key);
// The same for all under /AA.
void CheckAdditionalActions(PDFACheckContext& context, SDF::Obj& holder);
void CheckOutline(PDFACheckContext& context);

}  // namespace flx::PDF::PDFA
