#pragma once
#include "LumoraWinRT/Base/Conversions.h"

namespace folivex::PDF {
class PDFDocInfo;
class PDFDocViewPrefs;
}  // namespace folivex::PDF

// For members that never answer null: these make an object over nothing too. They belong into a guard.
namespace folivex::Internal {

Ref<PDF::Action> MakeAction(const core::Action& action);
Ref<PDF::Bookmark> MakeBookmark(const core::Bookmark& item);
Ref<PDF::Destination> MakeDestination(const core::Destination& dest);
Ref<PDF::FileSpec> MakeFileSpec(const core::FileSpec& file);
Ref<PDF::PageLabel> MakePageLabel(const core::PageLabel& label);
// These ask the document in each call, so they outlive its trailer and catalog.
Ref<PDF::PDFDocInfo> MakeDocInfo(core::PDFDoc& doc);
Ref<PDF::PDFDocViewPrefs> MakeViewPrefs(core::PDFDoc& doc);

}  // namespace folivex::Internal
