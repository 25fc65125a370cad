/*
 * Keeps track of which optional content groups are on and, while a page is read, whether the
 * content at the current place is drawn. The constructor works out the initial states and the
 * results of the viewing rules, both keyed by group identity; later changes touch only groups it
 * found then. PushMarkedContent keeps the last visibility answer in m_recent, so whatever changes
 * states must clear it. Readers call ResetMarkedContent first, then one push and one pop for each
 * marked sequence, and ask IsContentDrawn in between.
 */
#include "PDF/OCG/Context.h"

#include <string>
#include <string_view>
#include <unordered_set>

#include "PDF/OCG/Group.h"
#include "PDF/OCG/OCMD.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF::OCG {

using SDF::Obj;

namespace {

// Whether the group's usage asks for it to be off in one of the categories.
bool IsOffByUsage(const Obj& group, const Obj& categories) {
  // For the category /View this looks at /ViewState in the usage's /View dictionary. One "OFF"
  // among the categories is enough; missing or malformed entries don't turn the group off.
  const Obj* const usage = group.IsDict() ? group.FindObj(SDF::e_Usage) : nullptr;
  if (!usage || !usage->IsDict()) return false;
  for (std::size_t i = 0; i < categories.Size(); ++i) {
    const Obj* const category = categories.GetAt(i);
    const Obj* const entry = category->IsName() ? usage->FindObj(category->GetName()) : nullptr;
    if (!entry || !entry->IsDict()) continue;
    if (SDF::IsNamed(entry->FindObj(std::string(category->GetName()) + "State"), "OFF")) return true;
  }
  return false;
}

}  // namespace

Context::Context(const Config& config) {
  const Obj* const groups = IMPL_FLX_PDFDocGetOCGs(*SDF::Require(config.GetSDFObj()).GetDoc());
  if (!groups) return;
  // Counts malformed entries too, because FindState compares this with the size of the whole
  // array.
  m_group_count = groups->Size();
  const bool is_on = config.GetInitBaseState() != std::string_view("OFF");
  // Only the list that contradicts the base state matters. With base "ON" and B under /OFF, B gets
  // true != true, which is off, and a group not listed gets true != false, which is on.
  const Obj* const exceptions = is_on ? config.GetInitOffStates() : config.GetInitOnStates();
  std::unordered_set<const Obj*> excepted;
  for (std::size_t i = 0; exceptions && i < exceptions->Size(); ++i)
    excepted.insert(GetGroupIdentity(*exceptions->GetAt(i)));
  for (std::size_t i = 0; i < m_group_count; ++i) {
    const Obj* const group = groups->GetAt(i);
    if (!group->IsDict()) continue;
    const Obj* const identity = GetGroupIdentity(*group);
    m_states.emplace(identity, is_on != excepted.contains(identity));
  }
  ReadAutoState(config.GetAutoState());
}

// --- States

std::optional<bool> Context::FindState(const Obj* group) const {
  if (!group) return std::nullopt;
  const auto known = m_states.find(GetGroupIdentity(*group));
  if (known != m_states.end()) return known->second;
  // Only edits of the document can have brought more groups, so most objects need no search.
  const SDF::SDFDoc* const doc = group->GetDoc();
  const Obj* const groups = doc ? IMPL_FLX_PDFDocGetOCGs(*doc) : nullptr;
  const bool has_more = groups && groups->Size() != m_group_count;
  // A group added since then counts as off rather than as no group at all, so its content is still
  // treated as optional.
  return has_more && Group(const_cast<Obj*>(group)).IsValid() ? std::optional(false) : std::nullopt;
}

bool Context::GetState(const Obj* group) const { return FindState(group).value_or(false); }

void Context::SetState(const Obj* group, bool is_on) { SetStateOf(GetGroupIdentity(*group), is_on); }

void Context::SetStateOf(const Obj* identity, bool is_on) {
  m_recent = {};
  const auto known = m_states.find(identity);
  if (known != m_states.end()) known->second = is_on;
}

void Context::CopyStates(const Context& source) {
  m_recent = {};
  for (auto& [group, is_on] : m_states) {
    if (const auto known = source.m_states.find(group); known != source.m_states.end()) is_on = known->second;
  }
}

void Context::ResetStates(bool is_on) {
  m_recent = {};
  for (auto& [group, state] : m_states) state = is_on;
}

// Goes through the array in order, each name setting the operation for the groups after it: [/OFF
// A B /Toggle A] turns both off, then A on again. Groups before the first name are skipped, and an
// unknown name ends the work but keeps the changes made so far.
void Context::ChangeStates(const Obj& changes) {
  enum { e_none, e_on, e_off, e_toggle } operation = e_none;
  for (std::size_t i = 0; i < changes.Size(); ++i) {
    const Obj* const element = changes.GetAt(i);
    if (element->IsName()) {
      operation = SDF::IsNamed(element, "ON")       ? e_on
                  : SDF::IsNamed(element, "OFF")    ? e_off
                  : SDF::IsNamed(element, "Toggle") ? e_toggle
                                                    : e_none;
      if (operation == e_none) return;
    } else if (element->IsDict() && operation != e_none) {
      SetState(element, operation == e_toggle ? !GetState(element) : operation == e_on);
    }
  }
}

void Context::ApplyAutoState() {
  for (const auto& [identity, is_on] : m_auto_states) SetStateOf(identity, is_on);
}

void Context::ReadAutoState(const Obj* rules) {
  if (!rules || !rules->IsArray()) return;
  for (std::size_t i = 0; i < rules->Size(); ++i) {
    const Obj* const rule = rules->GetAt(i);
    if (!rule->IsDict() || !SDF::IsNamed(rule->FindObj(SDF::e_Event), "View")) continue;
    const Obj* const categories = rule->FindObj(SDF::e_Category);
    const Obj* const groups = rule->FindObj(SDF::e_OCGs);
    if (!categories || !categories->IsArray() || !groups || !groups->IsArray() || groups->Size() == 0)
      continue;
    for (std::size_t k = 0; k < groups->Size(); ++k)
      m_auto_states.emplace_back(GetGroupIdentity(*groups->GetAt(k)),
                                 !IsOffByUsage(*groups->GetAt(k), *categories));
    // The first usable rule for viewing decides alone; malformed ones before it were passed over.
    return;
  }
}

// --- Marked content

void Context::SetDrawUnmarked(bool draws) {
  m_draw_unmarked = draws;
  // Inside a marked sequence the visibility stays as it is; PopMarkedContent picks up the new
  // setting once the last sequence closes.
  if (m_marked_content.empty()) m_visible = draws;
}

Obj* Context::IsVisible(Obj* obj, bool& visible) const {
  // Membership dictionaries are tried first; anything else has to be a group that FindState knows.
  if (OCMD::IsValid(obj)) {
    visible = OCMD(obj).IsCurrentlyVisible(*this);
    return obj;
  }
  const std::optional<bool> state = FindState(obj);
  if (!state) return nullptr;
  visible = *state;
  return obj;
}

void Context::ResetMarkedContent() {
  m_marked_content.clear();
  m_recent = {};
  m_optional_count = 0;
  m_visible = m_draw_unmarked;
  m_in_optional_content = false;
}

// Whether the object is optional content, which sets m_visible.
bool Context::FindVisibility(Obj* obj) {
  // Only an indirect object is answered from m_recent. A direct one is looked up anew even when
  // the pointer is the same.
  if (obj != m_recent.content || !obj->IsIndirect()) {
    m_recent = {obj};
    m_recent.is_optional = IsVisible(obj, m_recent.is_visible) != nullptr;
  }
  if (m_recent.is_optional) m_visible = m_recent.is_visible;
  return m_recent.is_optional;
}

void Context::PushMarkedContent(Obj* obj) {
  if (obj) {
    // Hidden optional content hides all that is inside. Unmarked content that isn't drawn doesn't.
    const bool is_hidden = !m_visible && m_in_optional_content;
    // When the surroundings are hidden, FindVisibility isn't called, so a group that is on can't
    // make m_visible true again inside one that is off.
    m_in_optional_content = is_hidden || FindVisibility(obj);
  }
  const bool is_optional = obj && m_in_optional_content;
  // Sequences without optional content are pushed too, so that each pop meets its own entry.
  m_marked_content.push_back({is_optional, m_visible});
  if (is_optional) ++m_optional_count;
}

void Context::PopMarkedContent() {
  // A pop without a push is harmless: it only sets the state that holds outside all sequences.
  if (!m_marked_content.empty()) {
    if (m_marked_content.back().is_optional) --m_optional_count;
    m_marked_content.pop_back();
  }
  m_in_optional_content = m_optional_count > 0;
  if (m_marked_content.empty()) {
    m_visible = m_draw_unmarked;
  } else if (!m_visible) {
    // The entry now on top has the visibility of the enclosing sequence. When a hidden group
    // closes inside a visible one, this brings true back.
    m_visible = m_marked_content.back().is_visible;
  }
}

bool Context::IsContentDrawn() const {
  // The draw mode governs optional content alone; e_draw_all and e_draw_none then overrule
  // m_visible.
  if (!m_in_optional_content) return m_draw_unmarked;
  return m_draw_mode == e_draw_visible ? m_visible : m_draw_mode == e_draw_all;
}

}  // namespace flx::PDF::OCG
