// The user magnifies the view, and the engine draws it anew.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::FollowZoom(const ViewChange& /*change*/) {}
void PDFViewCtrlImpl::OnZoomCommitTimer() {}
void PDFViewCtrlImpl::FinishZoom(const flx::PDF::Tile& /*tile*/) {}
void PDFViewCtrlImpl::AbandonZoom() {}

}  // namespace folivex::Internal
