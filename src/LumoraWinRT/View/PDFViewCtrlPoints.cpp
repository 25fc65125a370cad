// What lies where.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

std::int32_t PDFViewCtrlImpl::GetPageAtScreenPoint(double /*x*/, double /*y*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::ConvertScreenToCanvas(const Ref<Common::DoubleRef>& /*x*/,
                                            const Ref<Common::DoubleRef>& /*y*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ConvertCanvasToScreen(const Ref<Common::DoubleRef>& /*x*/,
                                            const Ref<Common::DoubleRef>& /*y*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ConvertCanvasToPage(const Ref<Common::DoubleRef>& /*x*/,
                                          const Ref<Common::DoubleRef>& /*y*/, std::int32_t /*page*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ConvertPageToCanvas(const Ref<Common::DoubleRef>& /*x*/,
                                          const Ref<Common::DoubleRef>& /*y*/, std::int32_t /*page*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ConvertPageToScreen(const Ref<Common::DoubleRef>& /*x*/,
                                          const Ref<Common::DoubleRef>& /*y*/, std::int32_t /*page*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ConvertScreenToPage(const Ref<Common::DoubleRef>& /*x*/,
                                          const Ref<Common::DoubleRef>& /*y*/, std::int32_t /*page*/) {
  ThrowNotBuilt();
}
Ref<Common::Matrix2D> PDFViewCtrlImpl::GetDeviceTransform(std::int32_t /*page*/) { ThrowNotBuilt(); }
Ref<Xaml::Canvas> PDFViewCtrlImpl::GetOverlayCanvas() { ThrowNotBuilt(); }
Ref<PDF::IAnnot> PDFViewCtrlImpl::GetAnnotationAt(std::int32_t /*x*/, std::int32_t /*y*/) { ThrowNotBuilt(); }
Ref<PDF::IAnnot> PDFViewCtrlImpl::GetAnnotationAtWithTolerance(std::int32_t /*x*/, std::int32_t /*y*/,
                                                               double /*distance_threshold*/,
                                                               double /*minimum_line_weight*/) {
  ThrowNotBuilt();
}
Ref<PDF::PDFViewCtrlLinkInfo> PDFViewCtrlImpl::GetLinkAt(std::int32_t /*x*/, std::int32_t /*y*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::SetLinkifyEnabled(bool /*enable*/) { ThrowNotBuilt(); }

}  // namespace folivex::Internal
