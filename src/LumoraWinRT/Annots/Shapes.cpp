#include <folivex/PDF/Annots/Shapes.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "PDF/Annots/Shapes/Ink.h"
#include "PDF/Annots/Shapes/PolyLine.h"
#include "PDF/Annots/Shapes/Shapes.h"

namespace folivex::Internal {

namespace {

using CoreInk = core::Annots::Ink;
using CoreLine = core::Annots::Line;
using CorePolyLine = core::Annots::PolyLine;
using PDF::Annots::LineCaptionPosition;
using PDF::Annots::LineEndingStyle;
using PDF::Annots::LineIntentType;
using PDF::Annots::PolyLineIntentType;

using SquareImpl = SubtypeImpl<MarkupImpl, PDF::Annots::Square>;
SubtypeRegistration<SubtypeStatics<SquareImpl, PDF::Annots::Square, core::Annots::Square>>
    square_registration(core::Annot::e_Square);
using CircleImpl = SubtypeImpl<MarkupImpl, PDF::Annots::Circle>;
SubtypeRegistration<SubtypeStatics<CircleImpl, PDF::Annots::Circle, core::Annots::Circle>>
    circle_registration(core::Annot::e_Circle);

class AnyLineImpl : public MarkupImpl, public virtual PDF::Annots::ILine {
public:
  using MarkupImpl::MarkupImpl;

  Ref<PDF::Point> GetStartPoint() override { return CallAs(&CoreLine::GetStartPoint); }
  void SetStartPoint(const Ref<PDF::Point>& point) override { CallAs(&CoreLine::SetStartPoint, point); }
  Ref<PDF::Point> GetEndPoint() override { return CallAs(&CoreLine::GetEndPoint); }
  void SetEndPoint(const Ref<PDF::Point>& point) override { CallAs(&CoreLine::SetEndPoint, point); }
  LineEndingStyle GetStartStyle() override { return CallAs(&CoreLine::GetStartStyle); }
  void SetStartStyle(LineEndingStyle style) override { CallAs(&CoreLine::SetStartStyle, style); }
  LineEndingStyle GetEndStyle() override { return CallAs(&CoreLine::GetEndStyle); }
  void SetEndStyle(LineEndingStyle style) override { CallAs(&CoreLine::SetEndStyle, style); }

  double GetLeaderLineLength() override { return CallAs(&CoreLine::GetLeaderLineLength); }
  void SetLeaderLineLength(double length) override { CallAs(&CoreLine::SetLeaderLineLength, length); }
  double GetLeaderLineExtensionLength() override { return CallAs(&CoreLine::GetLeaderLineExtensionLength); }
  void SetLeaderLineExtensionLength(double length) override {
    CallAs(&CoreLine::SetLeaderLineExtensionLength, length);
  }
  bool GetShowCaption() override { return CallAs(&CoreLine::GetShowCaption); }
  void SetShowCaption(bool show) override { CallAs(&CoreLine::SetShowCaption, show); }
  LineIntentType GetIntentType() override { return CallAs(&CoreLine::GetIntentType); }
  void SetIntentType(LineIntentType intent) override { CallAs(&CoreLine::SetIntentType, intent); }
  double GetLeaderLineOffset() override { return CallAs(&CoreLine::GetLeaderLineOffset); }
  void SetLeaderLineOffset(double offset) override { CallAs(&CoreLine::SetLeaderLineOffset, offset); }
  LineCaptionPosition GetCaptionPosition() override { return CallAs(&CoreLine::GetCaptionPosition); }
  void SetCaptionPosition(LineCaptionPosition position) override {
    CallAs(&CoreLine::SetCaptionPosition, position);
  }
  double GetTextHOffset() override { return CallAs(&CoreLine::GetTextHOffset); }
  void SetTextHOffset(double offset) override { CallAs(&CoreLine::SetTextHOffset, offset); }
  double GetTextVOffset() override { return CallAs(&CoreLine::GetTextVOffset); }
  void SetTextVOffset(double offset) override { CallAs(&CoreLine::SetTextVOffset, offset); }
};
using LineImpl = SubtypeImpl<AnyLineImpl, PDF::Annots::Line>;
SubtypeRegistration<SubtypeStatics<LineImpl, PDF::Annots::Line, CoreLine>> line_registration(
    core::Annot::e_Line);

class AnyPolyLineImpl : public AnyLineImpl, public virtual PDF::Annots::IPolyLine {
public:
  using AnyLineImpl::AnyLineImpl;

  std::int32_t GetVertexCount() override { return CallAs(&CorePolyLine::GetVertexCount); }
  Ref<PDF::Point> GetVertex(std::int32_t index) override { return CallAs(&CorePolyLine::GetVertex, index); }
  void SetVertex(std::int32_t index, const Ref<PDF::Point>& point) override {
    CallAs(&CorePolyLine::SetVertex, index, point);
  }
  PolyLineIntentType GetIntentName() override { return CallAs(&CorePolyLine::GetIntentName); }
  void SetIntentName(PolyLineIntentType intent) override { CallAs(&CorePolyLine::SetIntentName, intent); }
};
using PolyLineImpl = SubtypeImpl<AnyPolyLineImpl, PDF::Annots::PolyLine>;
SubtypeRegistration<SubtypeStatics<PolyLineImpl, PDF::Annots::PolyLine, CorePolyLine>> polyline_registration(
    core::Annot::e_Polyline);
using PolygonImpl = SubtypeImpl<AnyPolyLineImpl, PDF::Annots::Polygon>;
SubtypeRegistration<SubtypeStatics<PolygonImpl, PDF::Annots::Polygon, core::Annots::Polygon>>
    polygon_registration(core::Annot::e_Polygon);

// The core refuses indexes too large to fill up to, which negative ones become.
class InkImpl final : public MarkupImpl, public virtual PDF::Annots::Ink {
public:
  using MarkupImpl::MarkupImpl;

  std::int32_t GetPathCount() override { return CallAs(&CoreInk::GetPathCount); }
  std::int32_t GetPointCount(std::int32_t path) override {
    return CallAs(&CoreInk::GetPointCount, static_cast<std::uint32_t>(path));
  }
  Ref<PDF::Point> GetPoint(std::int32_t path, std::int32_t index) override {
    return CallAs(&CoreInk::GetPoint, static_cast<std::uint32_t>(path), static_cast<std::uint32_t>(index));
  }
  void SetPoint(std::int32_t path, std::int32_t index, const Ref<PDF::Point>& point) override {
    CallAs(&CoreInk::SetPoint, static_cast<std::uint32_t>(path), static_cast<std::uint32_t>(index), point);
  }
  bool GetSmoothing() override { return CallAs(&CoreInk::GetSmoothing); }
  void SetSmoothing(bool smooth) override { CallAs(&CoreInk::SetSmoothing, smooth); }
  bool Erase(const Ref<PDF::Point>& from, const Ref<PDF::Point>& to, double width) override {
    return CallAs(&CoreInk::Erase, from, to, width);
  }
};
SubtypeRegistration<SubtypeStatics<InkImpl, PDF::Annots::Ink, CoreInk>> ink_registration(core::Annot::e_Ink);

}  // namespace

}  // namespace folivex::Internal
