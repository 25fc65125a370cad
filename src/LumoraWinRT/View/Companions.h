#pragma once
#include <folivex/PDF/View/PDFViewCtrlTypes.h>

#include "Network/HTTPRequest.h"
#include "PDF/Base/Rect.h"
#include "PDF/View/Interaction/PageSelection.h"

// What travels between the control and the app.
namespace folivex::Internal {

Ref<PDF::ActionEventArgs> MakeActionEventArgs(const Ref<PDF::Action>& action);
Ref<PDF::PDFViewCtrlSelection> MakeSelection(flx::PDF::PageSelection selection);
// The rectangle is in DIPs of the control.
Ref<PDF::PDFViewCtrlLinkInfo> MakeLinkInfo(const String& url, const flx::PDF::Rect& rect);

// In a guard.
const flx::PDF::PageSelection& Use(const Ref<PDF::PDFViewCtrlSelection>& selection);
flx::NetLib::HeaderList Use(const Ref<PDF::HTTPRequestOptions>& options);

}  // namespace folivex::Internal
