/*
 * Applies the entries of a graphics state dictionary to the current state. ApplyExtGState walks
 * the dictionary and finds each key in a sorted table, whose functions read the value and call a
 * setter of GStateImpl. An entry that throws is passed over and reported in the result, while the
 * others still take effect. For blend modes and transfer functions, the functions also ask for the
 * document's PDF/A level and may then change the value in the document itself.
 */
#include <algorithm>
#include <string_view>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// An object without a document gives 0, which turns the PDF/A steps off for it.
std::uint32_t GetPDFALevel(const SDF::Obj& obj) {
  const SDF::SDFDoc* const doc = obj.GetDoc();
  return doc ? doc->GetImpl().GetPDFALevel() : 0;
}

// From PDF/A-2 on an unknown mode is an error, which the check repairs.
std::optional<GState::BlendMode> ReadBlendMode(SDF::Obj& name) {
  const std::optional<GState::BlendMode> mode = BlendModeFromName(name.GetName());
  if (!mode && GetPDFALevel(name) >= 3) {
    name.GetDoc()->GetImpl().GetPDFAErrors().AddError(PDFA::e_bad_blend_mode);
    name.SetName("Normal");
  }
  // The result stays empty even when the name was just rewritten, so the caller goes on to the
  // next name of an array or to its fallback.
  return mode;
}

void ApplyBlendMode(GStateImpl& state, SDF::Obj& value) {
  std::optional<GState::BlendMode> mode;
  if (value.IsName()) {
    mode = ReadBlendMode(value);
  } else if (value.IsArray()) {
    // Without PDF/A the loop stops at the first known name. With it the later names are read too,
    // so that their errors are found, but the first known one still wins: [Foo Multiply Screen]
    // gives Multiply either way.
    const bool check_all = GetPDFALevel(value) != 0;
    for (std::size_t i = 0; i < value.Size() && (!mode || check_all); ++i) {
      const std::optional<GState::BlendMode> item = ReadBlendMode(*value.GetAt(i));
      if (!mode) mode = item;
    }
  } else {
    // A value of another kind leaves the mode alone, whereas a name or an array without a known
    // mode sets the fallback below.
    return;
  }
  state.SetBlendMode(mode.value_or(GState::e_bl_compatible));
}

void ApplySoftMask(GStateImpl& state, SDF::Obj& value) {
  if (value.IsDict()) {
    const SoftMask mask(&value);
    state.SetSoftMask(&mask);
    // The mask keeps the matrix of this moment, so that later changes of the CTM don't move it.
    state.SetSoftMaskTransform(state.GetCTM());
  } else if (value.IsName()) {
    // Any name removes the mask, not just /None.
    state.SetSoftMask(nullptr);
    state.SetSoftMaskTransform({});
  }
}

void ApplyDashPattern(GStateImpl& state, SDF::Obj& value) {
  const SDF::Obj& array = *value.GetAt(0);
  // For [[3 2] 1] the dashes are 3 and 2 and the phase is 1. All numbers are read before the
  // setter is called, so an exception on the way leaves the old pattern whole.
  std::vector<double> dashes(array.Size());
  for (std::size_t i = 0; i < dashes.size(); ++i) dashes[i] = array.GetAt(i)->GetNumber();
  state.SetDashPattern(dashes, value.GetAt(1)->GetNumber());
}

void ApplyFont(GStateImpl& state, SDF::Obj& value) {
  state.SetFont(Font(value.GetAt(0)), value.GetAt(1)->GetNumber());
}

void ApplyOverprint(GStateImpl& state, SDF::Obj& value) {
  // OP sets both sides, and a later op replaces only the fill: OP true with op false ends as
  // stroke true, fill false.
  state.SetStrokeOverprint(value.GetBool());
  state.SetFillOverprint(value.GetBool());
}

void ApplyRenderingIntent(GStateImpl& state, SDF::Obj& value) {
  if (value.IsName()) state.SetRenderingIntent(RenderingIntentFromName(value.GetName()));
}

// PDF/A allows /Default for /TR2 alone. Under another name the check finds it in the state.
void ApplyTransfer(GStateImpl& state, SDF::Obj& value) {
  if (SDF::IsNamed(&value, "Default") && GetPDFALevel(value) != 0) value.SetName("Bad");
  state.SetTransferFunct(&value);
}

// The setter is a template argument, so each instance is a plain function that fits the pointer in
// Entry.
template <void (GStateImpl::*set)(bool)>
void ApplyBool(GStateImpl& state, SDF::Obj& value) {
  (state.*set)(value.GetBool());
}

template <void (GStateImpl::*set)(double)>
void ApplyNumber(GStateImpl& state, SDF::Obj& value) {
  (state.*set)(value.GetNumber());
}

// Out of range values are cut, not refused: 1.5 gives 1.
template <void (GStateImpl::*set)(double)>
void ApplyOpacity(GStateImpl& state, SDF::Obj& value) {
  (state.*set)(Common::Clip(value.GetNumber(), 0, 1));
}

template <class Integer, void (GStateImpl::*set)(Integer)>
void ApplyInteger(GStateImpl& state, SDF::Obj& value) {
  (state.*set)(static_cast<Integer>(SDF::GetInteger(&value)));
}

template <void (GStateImpl::*set)(SDF::Obj*)>
void ApplyObj(GStateImpl& state, SDF::Obj& value) {
  (state.*set)(&value);
}

// A function may throw Common::Exception for a value that it can't use, and ApplyExtGState catches
// it.
struct Entry {
  std::string_view key;
  void (*apply)(GStateImpl& state, SDF::Obj& value);
};

// Dictionaries keep their keys in this order too, so that BG2, TR2, UCR2 and op come after, and win over, BG,
// TR, UCR and OP.
constexpr Entry s_entries[] = {
    {"AIS", ApplyBool<&GStateImpl::SetAISFlag>},
    {"BG", ApplyObj<&GStateImpl::SetBlackGenFunct>},
    {"BG2", ApplyObj<&GStateImpl::SetBlackGenFunct>},
    {"BM", ApplyBlendMode},
    {"CA", ApplyOpacity<&GStateImpl::SetStrokeOpacity>},
    {"D", ApplyDashPattern},
    {"FL", ApplyNumber<&GStateImpl::SetFlatness>},
    {"Font", ApplyFont},
    {"HT", ApplyObj<&GStateImpl::SetHalftone>},
    {"LC", ApplyInteger<GState::LineCap, &GStateImpl::SetLineCap>},
    {"LJ", ApplyInteger<GState::LineJoin, &GStateImpl::SetLineJoin>},
    {"LW", ApplyNumber<&GStateImpl::SetLineWidth>},
    {"ML", ApplyNumber<&GStateImpl::SetMiterLimit>},
    {"OP", ApplyOverprint},
    {"OPM", ApplyInteger<int, &GStateImpl::SetOverprintMode>},
    {"RI", ApplyRenderingIntent},
    {"SA", ApplyBool<&GStateImpl::SetStrokeAdjust>},
    {"SM", ApplyNumber<&GStateImpl::SetSmoothnessTolerance>},
    {"SMask", ApplySoftMask},
    {"TK", ApplyBool<&GStateImpl::SetTextKnockout>},
    {"TR", ApplyTransfer},
    {"TR2", ApplyObj<&GStateImpl::SetTransferFunct>},
    {"UCR", ApplyObj<&GStateImpl::SetUCRFunct>},
    {"UCR2", ApplyObj<&GStateImpl::SetUCRFunct>},
    {"ca", ApplyOpacity<&GStateImpl::SetFillOpacity>},
    {"op", ApplyBool<&GStateImpl::SetFillOverprint>},
};

const Entry* FindEntry(std::string_view key) {
  // The binary search needs the table in ascending byte order, capitals before small letters. A
  // new entry in the wrong place could be missed, or hide others.
  const Entry* const found = std::partition_point(std::begin(s_entries), std::end(s_entries),
                                                  [&](const Entry& entry) { return entry.key < key; });
  // The search stops at the first key that isn't smaller, which for "BH" is "BM", so the key must
  // still be compared.
  return found != std::end(s_entries) && found->key == key ? found : nullptr;
}

}  // namespace

bool ElementBuilderImpl::ApplyExtGState(SDF::Obj& dict) {
  bool is_sound = true;
  for (SDF::DictIterator position = dict.DictBegin(); position != dict.DictEnd(); ++position) {
    const Entry* const entry = FindEntry(position.Key().GetName());
    // Unknown keys, such as /Type, and null values don't count as unsound.
    if (!entry || !SDF::Exists(position.Value()) || position.Value()->IsNull()) continue;
    try {
      entry->apply(GetState(), *position.Value());
    } catch (const Common::Exception&) {
      is_sound = false;
    }
  }
  return is_sound;
}

}  // namespace flx::PDF
