/*
 * Checks the annotations of a page one by one, and in a conversion repairs them or takes them out
 * of the page's array. CheckAnnotations makes an AnnotationCheck for each dictionary, whose Run
 * applies the rules in turn; a false from the type or the appearances ends it and has the
 * annotation removed. Appearance streams go to the ContentCheck, and what they use is gathered in
 * the one ContentUse that the caller gets back. A true from Report is the leave to change the
 * document, and many repairs hang on it.
 */
#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/PDFA/Checks/ContentCheck.h"
#include "SDF/Damage.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

// A row holds for all parts up to its last: a sound annotation is refused in parts 1 to 3, a caret
// in part 1 alone.
constexpr struct {
  Annot::Type type;
  ErrorCode id;
  // The last part of the standard that forbids the type.
  int last_part;
} s_forbidden_types[] = {
    {Annot::e_Unknown, e_unknown_annot, 3},     {Annot::e_Projection, e_unknown_annot, 3},
    {Annot::e_RichMedia, e_unknown_annot, 3},   {Annot::e_Sound, e_sound_annot, 3},
    {Annot::e_Movie, e_movie_annot, 3},         {Annot::e_3D, e_3d_annot, 3},
    {Annot::e_Screen, e_screen_annot, 3},       {Annot::e_FileAttachment, e_file_attachment_annot, 1},
    {Annot::e_Redact, e_redact_annot, 1},       {Annot::e_Caret, e_caret_annot, 1},
    {Annot::e_Watermark, e_watermark_annot, 1}, {Annot::e_Polygon, e_polygon_annot, 1},
    {Annot::e_Polyline, e_polyline_annot, 1},
};

// The value that each flag must have where /F is present. Two of the flags share one error code.
constexpr struct {
  Annot::Flag flag;
  bool value;
  ErrorCode id;
} s_required_flags[] = {
    {Annot::e_print, true, e_annot_not_printed},       {Annot::e_hidden, false, e_annot_hidden},
    {Annot::e_invisible, false, e_annot_invisible},    {Annot::e_no_view, false, e_annot_no_view},
    {Annot::e_toggle_no_view, false, e_annot_no_view},
};

// Which error is reported depends on whether there is no output intent at all or one that doesn't
// fit RGB.
constexpr struct {
  const char* key;
  ErrorCode without_intent, against_intent;
} s_colors[] = {
    {"C", e_annot_color_without_intent, e_annot_color_against_intent},
    {"IC", e_annot_interior_without_intent, e_annot_interior_against_intent},
};

// The rules for one annotation. Those that return something return false when a conversion must remove it.
class AnnotationCheck {
public:
  AnnotationCheck(PDFACheckContext& context, ContentCheck& content, const Page& page, Obj& dict,
                  ContentUse& use)
      : m_context(context), m_content(content), m_page(page), m_dict(dict), m_annot(&dict), m_use(use) {}

  // The type comes first, as nothing else matters for an annotation that has to go. Appearances
  // come after opacity, flags and colours, so that one drawn here is drawn from entries already
  // repaired.
  bool Run() {
    if (!CheckType()) return false;
    CheckOpacity();
    CheckFlags();
    if (m_context.IsPart1()) CheckColors();
    if (!CheckAppearances()) return false;
    CheckActions();
    return true;
  }

private:
  bool Is(Annot::Type type) const { return m_annot.GetType() == type; }

  bool CheckType() const {
    for (const auto& forbidden : s_forbidden_types) {
      // Where the report asks for no change, the annotation stays and the remaining rules are
      // applied to it as well.
      if (Is(forbidden.type) && GetPart(m_context.GetLevel()) <= forbidden.last_part)
        return !m_context.Report(forbidden.id, &m_dict);
    }
    return true;
  }

  void CheckOpacity() {
    // A missing /CA counts as 1. A value of 0.5 is noted as transparency in any part, while part 1
    // forbids all values but 1, even larger ones.
    const double opacity = SDF::AsNumber(m_dict.FindObj(SDF::e_CA)).value_or(1);
    if (opacity < 1) m_use.transparency = true;
    if (!m_context.IsPart1() || opacity == 1) return;
    // Without its opacity a highlight would come out stronger, so its colour makes up for the
    // loss.
    if (m_context.IsConverting() && Is(Annot::e_Highlight)) Annots::LightenColor(m_annot, opacity);
    m_context.ForbidKey(m_dict, SDF::e_CA, e_annot_opacity);
  }

  void CheckFlags() {
    // Without /F no flag is set, which already suits those that must be clear. Only print is left
    // to ask for, and popups are let off.
    if (!m_dict.FindObj(SDF::e_F)) {
      if (!Is(Annot::e_Popup) && m_context.Report(e_annot_without_flags, &m_dict))
        m_annot.SetFlag(Annot::e_print, true);
      return;
    }
    for (const auto& [flag, value, id] : s_required_flags) {
      if (m_annot.GetFlag(flag) != value && m_context.Report(id, &m_dict)) m_annot.SetFlag(flag, value);
    }
  }

  void CheckColors() {
    const int intent_components = m_context.GetOutputIntentComponents();
    for (const auto& color : s_colors) {
      if (!m_dict.FindObj(color.key)) continue;
      // These colours need an intent with 3 components. A count of 0 means that there is none, and
      // 4 is one that contradicts them.
      if (intent_components != 3)
        m_context.Report(intent_components == 0 ? color.without_intent : color.against_intent, &m_dict);
      // Done even when the intent fits, because the array may still hold gray or CMYK numbers.
      if (m_context.IsConverting()) RepairColor(color.key);
    }
  }

  void RepairColor(const char* key) {
    // This can change the intent, so the component count is asked for again below instead of being
    // passed in.
    m_context.AddDefaultOutputIntent();
    const Obj* const array = SDF::FindArray(&m_dict, key);
    // A colour that is empty, no array, or without an RGB intent to give it meaning can't be kept.
    if (!array || array->Size() == 0 || m_context.GetOutputIntentComponents() != 3) return m_dict.Erase(key);
    if (array->Size() == 3) return;
    ColorPt rgb;
    // One number is read as gray, any other count that gets here as CMYK. The result is written
    // back as 3 numbers.
    Annots::DeviceColorSpaceForCount(array->Size() == 1 ? 1 : 4)
        .Convert2RGB(Annots::GetColor(&m_dict, key), rgb);
    Annots::PutColor(m_dict, key, rgb, 3);
  }

  bool CheckAppearances() {
    // Without blending a drawn highlight would hide its text. Viewers draw it themselves.
    if (m_context.IsPart1() && m_context.IsConverting() && Is(Annot::e_Highlight)) m_dict.Erase(SDF::e_AP);
    if (!m_dict.FindObj(SDF::e_AP) && NeedsAppearance() && m_context.Report(e_no_appearance)) AddAppearance();
    Obj* const appearances = m_dict.FindObj(SDF::e_AP);
    if (!appearances) return true;
    if (!appearances->IsDict()) return !m_context.Report(e_no_normal_appearance, appearances);

    for (auto entry = appearances->DictBegin(); entry != appearances->DictEnd(); ++entry) {
      Obj& value = *entry.Value();
      if (!value.IsDict()) {
        // The result isn't needed: what is wrong with /N is settled by the checks after the loop.
        CheckAppearanceStream(value);
        continue;
      }
      // In a dictionary of states, a bad value is dropped by itself and the other states stay.
      EraseIf(value, [&](const SDF::DictIterator& state) { return !CheckAppearanceStream(*state.Value()); });
    }

    // Asked after the loop, so that the streams under the other keys have been checked even if the
    // annotation goes.
    if (!appearances->FindObj(SDF::e_N) && m_context.Report(e_no_normal_appearance, appearances))
      return false;
    if (appearances->Size() > 1 && m_context.Report(e_extra_appearances, appearances))
      EraseIf(*appearances, [](const SDF::DictIterator& entry) { return !SDF::IsNamed(&entry.Key(), "N"); });
    return CheckNormalAppearance(*appearances);
  }

  template <class Predicate>
  static void EraseIf(Obj& dict, const Predicate& predicate) {
    for (auto next = dict.DictBegin(); next != dict.DictEnd();) {
      const SDF::DictIterator entry = next;
      // Moved on before the erase, since an iterator to an erased entry can't be relied on to find
      // the next one.
      ++next;
      if (predicate(entry)) dict.Erase(entry);
    }
  }

  bool NeedsAppearance() const {
    if (m_context.IsPart1()) return Is(Annot::e_Widget);
    const Rect rect = m_annot.GetRect();
    // Only a rectangle with neither width nor height is let off. One from 10 10 to 50 10 has no
    // height, yet still needs an appearance.
    return !Is(Annot::e_Popup) && !Is(Annot::e_Link) && (rect.x1 != rect.x2 || rect.y1 != rect.y2);
  }

  void AddAppearance() {
    try {
      m_annot.RefreshAppearance();
    } catch (const Common::Exception&) {
      // Entries too damaged to draw from are no reason to lose the annotation.
      m_context.Report(e_corrupt_document, &m_dict);
    }
    // Drawing may have failed or produced nothing. An empty stream then meets the demand for an
    // appearance.
    if (m_dict.FindObj(SDF::e_AP)) return;
    const Rect rect = m_annot.GetRect();
    Obj* const empty = m_context.GetDoc().CreateIndirectStream({});
    // The box starts at the origin and has the size of the annotation: 100 200 150 220 gives 0 0
    // 50 20.
    m_annot.SetAppearance(Annot::AddDefaultApp(empty, Rect(0, 0, rect.x2 - rect.x1, rect.y2 - rect.y1)));
  }

  bool CheckAppearanceStream(Obj& stream) {
    if (!stream.IsStream()) return !m_context.Report(e_corrupt_document, &stream);
    Obj* fallback = nullptr;
    if (!stream.FindObj(SDF::e_Resources)) {
      // A mere check just passes the borrowed resources on. A conversion gives the stream a
      // dictionary of its own, so that repairs made for this stream are made there and not in
      // resources that others use.
      fallback = FindFallbackResources();
      if (m_context.IsConverting())
        fallback = fallback ? stream.PutClone(SDF::e_Resources, fallback) : stream.PutDict(SDF::e_Resources);
    }
    m_use |= m_content.CheckAppearance(stream, fallback, m_page);
    return true;
  }

  // Where viewers look up the names of an appearance that has no resources.
  Obj* FindFallbackResources() const {
    Obj* const form_resources = SDF::FindDict(acroforms::GetAcroForm(m_context.GetDoc()), SDF::e_DR);
    if (form_resources && Is(Annot::e_Widget)) return form_resources;
    return IMPL_FLX_PageFindInheritedAttribute(m_page.GetSDFObj(), SDF::e_Resources);
  }

  // Buttons have a stream for each state, all others just one.
  bool CheckNormalAppearance(Obj& appearances) {
    Obj* const normal = appearances.FindObj(SDF::e_N);
    // The field type is looked up with inheritance, as a widget may leave it to a parent field.
    const bool is_button =
        Is(Annot::e_Widget) && SDF::IsNamed(Field(&m_dict).FindInheritedAttribute(SDF::e_FT), "Btn");
    if (normal && (is_button ? normal->IsDict() : normal->IsStream())) return true;
    if (!m_context.Report(e_bad_normal_appearance, &appearances)) return true;

    // The stream shown at present becomes the normal appearance. With no such stream there is
    // nothing to build on, and the annotation goes.
    Obj* const shown = m_annot.GetAppearance();
    if (!shown || !shown->IsStream()) return false;
    if (!is_button) {
      appearances.Put(SDF::e_N, shown);
      return true;
    }
    // The active state serves as the key just below, so one has to be set before. The stream then
    // stands under the very name that /AS selects.
    if (!m_annot.GetActiveAppearanceState()) m_dict.PutName(SDF::e_AS, SDF::e_Off);
    appearances.PutDict(SDF::e_N)->Put(m_annot.GetActiveAppearanceState(), shown);
    return true;
  }

  void CheckActions() {
    if (Is(Annot::e_Widget)) {
      // Fields lose both entries whatever the action is, while links keep those that pass the
      // action checks.
      m_context.ForbidKey(m_dict, SDF::e_A, e_field_action);
      m_context.ForbidKey(m_dict, SDF::e_AA, e_field_action);
    } else if (Is(Annot::e_Link)) {
      CheckAction(m_context, m_dict, SDF::e_A);
      CheckAction(m_context, m_dict, SDF::e_Dest);
      CheckAdditionalActions(m_context, m_dict);
    }
  }

  PDFACheckContext& m_context;
  ContentCheck& m_content;
  const Page& m_page;
  Obj& m_dict;
  // Wraps m_dict, so what is changed through it, such as a refreshed appearance, is then found in
  // m_dict.
  Annot m_annot;
  ContentUse& m_use;
};

}  // namespace

ContentUse CheckAnnotations(PDFACheckContext& context, ContentCheck& content, const Page& page) {
  ContentUse use;
  Obj* const annots = SDF::FindArray(page.GetSDFObj(), SDF::e_Annots);
  // Backwards, so that removing one moves none that is still to come.
  for (std::size_t i = annots ? annots->Size() : 0; i-- > 0;) {
    Obj* const annot = annots->GetAt(i);
    context.Guard(annot, [&] {
      // The check of all objects tells of it.
      if (!context.IsConverting() && annot && SDF::IsLost(*annot)) return;
      // An entry that is no dictionary is reported against the array that holds it.
      const bool may_stay = SDF::Exists(annot) && annot->IsDict()
                                ? AnnotationCheck(context, content, page, *annot, use).Run()
                                : !context.Report(e_unknown_annot, annots);
      if (!may_stay) annots->EraseAt(i);
    });
  }
  return use;
}

}  // namespace flx::PDF::PDFA
