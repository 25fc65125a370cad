/*
 * Carries out content operators on the element of the innermost level. ProcessOperator settles the
 * operand count and ignored colours, offers the operator to ApplyPlainOperator, and passes what
 * that declines to ProcessReaderOperator, whose cases need the reader's resources, levels or
 * optional-content context. Marked content and XObjects push on that context, and the level notes
 * what it pushed so that the pops match. Many faults in the content are only reported, for PDF/A,
 * and reading goes on.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "Common/Exception.h"
#include "PDF/Content/Read/ElementReaderImpl.h"
#include "PDF/Content/Read/PlainOperators.h"
#include "PDF/OCG/Context.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

namespace {

constexpr std::size_t s_max_saved_states = 100'000;
constexpr std::size_t s_max_color_components = 32;

}  // namespace

void ElementReaderImpl::ProcessOperator(const OperatorInfo& info, Operands& operands) {
  // Surplus operands are dropped from the front: with six wanted and seven given, the last six
  // count. Operators for which TakesAllOperands holds keep them all.
  if (operands.Size() != info.operand_count) [[unlikely]] {
    if (operands.Size() < info.operand_count) return SkipOperator(info.op);
    if (!TakesAllOperands(info.op)) operands.KeepLast(info.operand_count);
  }
  if (mp_level->ignores_color && IsColorOperator(info.op)) return;
  if (!ApplyPlainOperator(info.op, operands, *mp_element)) ProcessReaderOperator(info.op, operands);
}

void ElementReaderImpl::ProcessReaderOperator(Operator op, Operands& operands) {
  switch (op) {
    case Operator::save:
      return SaveState();
    case Operator::intent:
      if (!operands.IsName(0)) return SkipOperator(op);
      return mp_element->GetState().SetRenderingIntent(RenderingIntentFromName(operands.GetName(0)));
    case Operator::ext_gstate:
      return ApplyExtGState(operands);
    case Operator::font:
      return SetFont(operands);
    case Operator::glyph_width_and_box:
      return SetGlyphBox(operands);
    case Operator::stroke_space:
      return SetColorSpace(GState::e_stroke, operands);
    case Operator::fill_space:
      return SetColorSpace(GState::e_fill, operands);
    case Operator::stroke_color:
    case Operator::stroke_color_n:
      return SetColor(GState::e_stroke, operands);
    case Operator::fill_color:
    case Operator::fill_color_n:
      return SetColor(GState::e_fill, operands);
    case Operator::shading:
      return mp_element->InitShadingElement(m_resources.GetResource(SDF::e_Shading, operands.GetName(0)));
    case Operator::xobject:
      return DrawXObject(operands.GetName(0));
    case Operator::image_data:
      return InlineImage(operands);
    case Operator::postscript:
      return Report(PDFA::e_illegal_operator);
    case Operator::marked_begin:
      // A sequence without optional content is pushed too, so that its EMC pops this entry and not
      // an enclosing one.
      PushSequence(nullptr);
      return mp_element->BeginMarkedContent(operands.Take(0));
    case Operator::marked_begin_props:
      return BeginMarkedContent(operands);
    case Operator::marked_end:
      PopSequence();
      return mp_element->EndMarkedContent();
    case Operator::marked_point_props:
      return MarkedContentPoint(operands);
    case Operator::compatibility_begin:
      ++mp_level->compatibility_depth;
      return;
    case Operator::compatibility_end:
      --mp_level->compatibility_depth;
      return;
    default:
      return SkipUnknownOperator(m_scanner.GetUnknownKeyword());
  }
}

// For one that lacks its operands.
void ElementReaderImpl::SkipOperator(Operator op) {
  // Its EMC will come all the same.
  if (BeginsMarkedContent(op)) PushSequence(nullptr);
  Report(op == Operator::intent ? PDFA::e_illegal_operator : PDFA::e_corrupt_content);
}

void ElementReaderImpl::SkipUnknownOperator(std::string_view keyword) {
  if (BeginsMarkedContent(keyword)) PushSequence(nullptr);
  if (keyword == "endstream") return;
  // Noted whether or not PDF/A is checked. Inside a compatibility section, where the depth is
  // above 0, the flag isn't raised, but the report below is made all the same.
  mp_level->has_unknown_operators |= mp_level->compatibility_depth <= 0;
  if (!IsCheckingPDFA()) return;
  Report(IsMisspeltOperator(keyword) && !keyword.starts_with('n') ? PDFA::e_corrupt_content
                                                                  : PDFA::e_illegal_operator);
}

void ElementReaderImpl::SaveState() {
  // Each open level has one state that no q saved, so one per level is taken off. With 3 states
  // below and 2 here on 2 levels, 3 are saved. The limit covers all levels together, so nested
  // forms don't each start from 0.
  const std::size_t saved_states = mp_level->states_below + mp_element->GetStateCount() - m_level_count;
  FLX_CHECK(saved_states < s_max_saved_states, "Exceeds maximum nesting level");
  mp_element->GroupBegin();
}

void ElementReaderImpl::ApplyExtGState(Operands& operands) {
  try {
    SDF::Obj* const dict = m_resources.Find(SDF::e_ExtGState, operands.GetName(0));
    const SDF::Obj* const mask = dict ? dict->FindObj(SDF::e_SMask) : nullptr;
    // A mask that is already being read would lead back into itself. That case, a missing
    // dictionary, a refusal by the element and an exception all end in the same report below.
    if (dict && !(mask && IsOpen(*mask)) && mp_element->ApplyExtGState(*dict)) return;
  } catch (const Common::Exception&) {
    // Content goes on in the state that it has.
  }
  ReportCorruptContent();
}

// d1, which also says that the glyph has no colours of its own.
void ElementReaderImpl::SetGlyphBox(const Operands& operands) {
  const std::array<double, 6> numbers = operands.GetNumbers<6>();
  mp_element->SetType3GlyphWidth(numbers[0], numbers[1]);
  if (mp_level->source.kind == Kind::glyph) mp_level->ignores_color = true;
}

void ElementReaderImpl::SetFont(Operands& operands) {
  const double size = operands.GetNumber(1);
  mp_element->SetFont(m_fonts.Get(*m_resources.GetFont(operands.GetName(0))), size);
}

const ColorSpace& ElementReaderImpl::GetColorSpace(SDF::Obj& resource) {
  const ColorSpace* const device_space =
      resource.IsName() ? ColorSpace::FindDeviceSpace(resource.GetName()) : nullptr;
  return device_space ? *device_space : m_color_spaces.Get(resource);
}

void ElementReaderImpl::SetColorSpace(GState::Side side, Operands& operands) {
  const SDF::Obj& operand = operands.GetObj(0);
  // An array written in the content belongs to the operands, so Take hands it over to the new
  // colour space instead of going through the cache for resources.
  if (operand.IsArray()) return mp_element->SetColorSpace(side, ColorSpace::Adopt(operands.Take(0)));
  if (!operand.IsName()) return ReportCorruptContent();
  if (const ColorSpace* const device_space = ColorSpace::FindDeviceSpace(operand.GetName()))
    return mp_element->SetColorSpace(side, *device_space);
  SDF::Obj* const resource = m_resources.Find(SDF::e_ColorSpace, operand.GetName());
  if (!resource) return Report(PDFA::e_illegal_operator);
  mp_element->SetColorSpace(side, GetColorSpace(*resource));
}

void ElementReaderImpl::SetColor(GState::Side side, Operands& operands) {
  // There must be at least one operand, as the last one decides. For 0.2 0.4 /P1 there are two
  // components and the name has index 2.
  const bool has_pattern = operands.IsName(operands.Size() - 1);
  // Leaves at most 32 numbers, the size of the array, plus the pattern's name.
  operands.KeepLast(s_max_color_components + has_pattern);
  std::array<double, s_max_color_components> numbers;
  const std::span<double> components = std::span(numbers).first(operands.Size() - has_pattern);
  for (std::size_t i = 0; i < components.size(); ++i) components[i] = operands.GetNumber(i);
  if (!has_pattern) return mp_element->SetColor(side, components);

  int resource_level = -1;
  SDF::Obj* const pattern =
      m_resources.GetResource(SDF::e_Pattern, operands.GetName(components.size()), &resource_level);
  // A cell can't be painted with itself.
  if (IsOpen(*pattern)) return mp_element->SetColorRGB(side, 1, 1, 1);
  mp_element->SetColorN(side, pattern, components, GetPatternLevel(resource_level));
}

// A pattern lies in the space of the content whose resources have it, or of the form that borrows them. Only
// the outermost level can have two dictionaries of resources.
int ElementReaderImpl::GetPatternLevel(int resource_level) const {
  // With 3 dictionaries on 2 levels the surplus is 1: dictionary 2 gives level 1, dictionary 1
  // gives level 0, and dictionary 0 gives -1. The maximum then raises a level below the innermost
  // form to that form.
  const int surplus = static_cast<int>(m_resources.Size()) - m_level_count;
  return std::max(resource_level - surplus, mp_level->form_level);
}

void ElementReaderImpl::DrawXObject(const char* name) {
  SDF::Obj* const xobject = m_resources.GetResource(SDF::e_XObject, name);
  if (IsOpen(*xobject)) return ReportCorruptContent();
  SDF::Obj* const optional_content = mp_context ? xobject->FindObj(SDF::e_OC) : nullptr;
  if (mp_element->InitXObjectElement(xobject)) return Report(PDFA::e_unsupported_xobject, xobject);
  if (!optional_content || !optional_content->IsDict()) return;
  // Pushed only once the element has accepted the XObject. The flag has CloseXObject take it off
  // again.
  mp_context->PushMarkedContent(optional_content);
  mp_level->has_open_xobject = true;
  mp_element->SetOCVisible(mp_context->IsContentDrawn());
}

void ElementReaderImpl::CloseXObject() {
  // Clearing the flag as it is read makes a second call do nothing. DrawXObject sets it only when
  // there is a context, so mp_context isn't tested here.
  if (std::exchange(mp_level->has_open_xobject, false)) mp_context->PopMarkedContent();
}

void ElementReaderImpl::BeginMarkedContent(Operands& operands) {
  SDF::Obj* const resource =
      operands.IsName(1) ? m_resources.Find(SDF::e_Properties, operands.GetName(1)) : nullptr;
  // Evaluated before Take(0) hands the tag over. Only a dictionary found in the resources counts:
  // /OC /MC0 BDC is optional if /Properties has MC0 as a dictionary, while /OC with a dictionary
  // written in the content isn't.
  const bool is_optional =
      resource && resource->IsDict() && operands.IsName(0) && std::strcmp(operands.GetName(0), "OC") == 0;
  PushSequence(is_optional ? resource : nullptr);
  mp_element->BeginMarkedContent(operands.Take(0), resource ? nullptr : operands.Take(1), resource);
}

void ElementReaderImpl::MarkedContentPoint(Operands& operands) {
  if (!operands.IsName(1)) return mp_element->MarkedContentPoint(operands.Take(0), operands.Take(1));
  SDF::Obj* const resource = m_resources.Find(SDF::e_Properties, operands.GetName(1));
  if (!resource) return ReportCorruptContent();
  mp_element->MarkedContentPoint(operands.Take(0), nullptr, resource);
}

void ElementReaderImpl::PushSequence(SDF::Obj* optional_content) {
  // Without a context nothing is counted, so PopSequence returns at its first test and doesn't
  // touch the null context.
  if (!mp_context) return;
  mp_context->PushMarkedContent(optional_content);
  ++mp_level->open_sequences;
  mp_element->SetOCVisible(mp_context->IsContentDrawn());
}

// Content can't end the sequences of the content that draws it.
void ElementReaderImpl::PopSequence() {
  if (mp_level->open_sequences == 0) return;
  --mp_level->open_sequences;
  mp_context->PopMarkedContent();
}

bool ElementReaderImpl::IsCheckingPDFA() const { return mp_doc && mp_doc->GetImpl().GetPDFALevel() != 0; }

void ElementReaderImpl::Report(PDFA::ErrorCode error, const SDF::Obj* obj) const {
  if (!IsCheckingPDFA()) return;
  if (!obj) obj = mp_level->source.content;
  // An object that belongs to no document is left out of the error, which is still added.
  mp_doc->GetImpl().GetPDFAErrors().AddError(error, obj->GetDoc() ? obj : nullptr);
}

}  // namespace flx::PDF
