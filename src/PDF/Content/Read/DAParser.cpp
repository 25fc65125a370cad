/*
 * Runs a default appearance string through the content scanner and turns it into graphics state.
 * Parse picks the operators that matter, checks their operand counts and notes the font, then
 * ApplyOperator looks up names in the resources and changes the builder. Operators take effect one
 * at a time, which lets ParseLeniently keep all that came before an error.
 */
#include "PDF/Content/Read/DAParser.h"

#include <algorithm>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/PlainOperators.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentScanner.h"

namespace flx::PDF {

namespace {

using enum Operator;

// Operators that fail this test are dropped before their operands are counted, so a wrong count
// there doesn't throw.
bool IsAppearanceOperator(Operator op) {
  constexpr Operator state_operators[] = {
      line_width,   line_cap,     line_join,        dash,    intent,      flatness,   ext_gstate, font, rise,
      char_spacing, word_spacing, horizontal_scale, leading, render_mode, text_matrix};
  return IsColorOperator(op) || std::count(std::begin(state_operators), std::end(state_operators), op) != 0;
}

// The code holds the first character in its lowest byte. For 0x6654 the loop adds 0x54, "T", then
// 0x66, "f", and stops at zero with "Tf".
std::string GetKeyword(const OperatorInfo& info) {
  std::string keyword;
  for (std::uint32_t code = info.code; code != 0; code >>= 8) keyword += static_cast<char>(code);
  return keyword;
}

// The default argument is evaluated where Fail is called, so the exception carries the line of the
// check that failed.
[[noreturn]] void Fail(const std::string& condition, const std::string& message,
                       int line = __builtin_LINE()) {
  throw Common::Exception(condition.c_str(), line, __FILE__, "flx::PDF::DAParser::Parse", message.c_str());
}

// Unlike the reader of pages, which passes over surplus operands.
void CheckOperandCount(const OperatorInfo& info, std::size_t count) {
  // One, three or four numbers are the component counts of gray, RGB and CMYK; two are refused.
  if (info.op == stroke_color || info.op == fill_color) {
    if (count != 1 && count != 3 && count != 4)
      Fail("false", "Invalid number of arguments for " + GetKeyword(info) + " operator.");
  } else if (info.op == stroke_color_n || info.op == fill_color_n) {
    // SetColor looks at the last operand through Size() - 1, which would wrap around if there were
    // none.
    if (count == 0) Fail("m_operand_stack.size() > 0", GetKeyword(info));
  } else if (info.op != intent && count != info.operand_count) {
    // The intent operator is exempt here because ApplyOperator checks its operand itself.
    Fail("m_operand_stack.size() == " + std::to_string(info.operand_count), GetKeyword(info));
  }
}

// The operand may itself describe a colour space, which the result then adopts. Anything that
// gives e_null is taken for a name and looked up in the resources.
ColorSpace TakeColorSpace(Operands& operands, const ContentResources& resources) {
  if (Color::ColorSpaceImpl::GetTypeOfObj(&operands.GetObj(0)) != ColorSpace::e_null)
    return ColorSpace::Adopt(operands.Take(0));
  return ColorSpace(resources.GetResource(SDF::e_ColorSpace, operands.GetName(0)));
}

// Needs at least one operand, which CheckOperandCount has made sure of. A trailing name is a
// pattern and the numbers before it are its colour: three numbers and a name make a size of 4, so
// there are 3 components and the name is at index 3.
void SetColor(ElementBuilderImpl& builder, GState::Side side, Operands& operands,
              const ContentResources& resources) {
  const bool has_pattern = operands.IsName(operands.Size() - 1);
  std::vector<double> components(operands.Size() - has_pattern);
  for (std::size_t i = 0; i < components.size(); ++i) components[i] = operands.GetNumber(i);
  if (!has_pattern) return builder.SetColor(side, components);
  builder.SetColorN(side, resources.GetResource(SDF::e_Pattern, operands.GetName(components.size())),
                    components, -1);
}

void ApplyOperator(Operator op, Operands& operands, const ContentResources& resources,
                   ElementBuilderImpl& builder) {
  switch (op) {
    case font:
      // When the font isn't found, the builder keeps both its old font and its old size; only the
      // name and size noted by Parse tell what was asked for.
      if (SDF::Obj* const dict = resources.Find(SDF::e_Font, operands.GetName(0)))
        builder.SetFont(Font(dict), operands.GetNumber(1));
      break;
    case ext_gstate:
      if (SDF::Obj* const dict = resources.Find(SDF::e_ExtGState, operands.GetName(0)))
        builder.ApplyExtGState(*dict);
      break;
    case intent:
      // A missing operand, or one that isn't a name, leaves the intent as it was.
      if (operands.Size() > 0 && operands.IsName(0))
        builder.GetState().SetRenderingIntent(RenderingIntentFromName(operands.GetName(0)));
      break;
    case stroke_space:
    case fill_space:
      builder.SetColorSpace(op == fill_space ? GState::e_fill : GState::e_stroke,
                            TakeColorSpace(operands, resources));
      break;
    case stroke_color:
    case stroke_color_n:
      return SetColor(builder, GState::e_stroke, operands, resources);
    case fill_color:
    case fill_color_n:
      return SetColor(builder, GState::e_fill, operands, resources);
    default:
      ApplyPlainOperator(op, operands, builder);
  }
}

}  // namespace

void DAParser::Parse(ElementBuilderImpl& builder, const SDF::Obj& da, SDF::Obj* default_resources,
                     SDF::Obj* resources) {
  // One parser can read many strings, so the font of the last one must not show through when this
  // one has no Tf.
  m_font_name.clear();
  m_font_size = 0;
  builder.Reset();
  ContentResources names(da.GetDoc());
  names.Push(default_resources);
  // Pushed last, so that its names win over those of the defaults.
  names.Push(resources);

  Filters::ExtBufInputFilter input({da.GetBuffer(), da.Size()});
  ContentScanner scanner;
  scanner.SetInput(&input);
  // The operands are cleared in the loop header so that this also happens after `continue`.
  // Otherwise those of a skipped operator would be counted with the next one's.
  for (Operands& operands = scanner.GetOperands(); scanner.ReadOperator() == ContentScanner::Result::found;
       operands.Clear()) {
    const OperatorInfo& info = scanner.GetOperator();
    if (!IsAppearanceOperator(info.op)) continue;
    // Some viewers write "//Helvetica 12 Tf", which begins with an empty name.
    if (info.op == font) operands.KeepLast(2);
    CheckOperandCount(info, operands.Size());
    if (info.op == font) {
      m_font_name = operands.GetName(0);
      m_font_size = operands.GetNumber(1);
    }
    ApplyOperator(info.op, operands, names, builder);
  }
}

void DAParser::ParseLeniently(ElementBuilderImpl& builder, const SDF::Obj& da, SDF::Obj* default_resources,
                              SDF::Obj* resources) {
  try {
    Parse(builder, da, default_resources, resources);
  } catch (const Common::Exception&) {
    // What came before the damage counts.
  }
}

}  // namespace flx::PDF
