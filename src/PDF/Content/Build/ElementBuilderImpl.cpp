/*
 * Carries the one element through its life: an operation fills the members and ends in SetReady,
 * the caller reads the element through the getters, and FinishElement clears what belonged to it
 * alone before the next operation. Release drops everything tied to the content, and Reset then
 * pushes the first graphics state, on which the other operations work. Groups and marked content
 * each keep a stack that changes together with the elements they make, so the getters look at
 * m_element_type before they trust the top of a stack or the flags of a path.
 */
#include "PDF/Content/Build/ElementBuilderImpl.h"

#include <atomic>
#include <utility>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF {

ElementBuilderImpl::ElementBuilderImpl() {
  // That is four coordinates for each segment. Longer paths make the vectors grow, and clear()
  // keeps the memory for the paths that follow.
  m_path_types.reserve(256);
  m_path_points.reserve(1024);
}

void ElementBuilderImpl::Reset(const GStateImpl* state) {
  // A copy first, since the state may be one of this element's own.
  const GStateImpl first_state = state ? *state : GStateImpl();
  Release();
  // This becomes the bottom state, which GroupEnd refuses to pop.
  m_states.Push(first_state);
}

void ElementBuilderImpl::Release() {
  m_states.Clear();
  m_element_type = e_null;
  m_ready = false;
  m_oc_visible = true;

  m_path_types.clear();
  m_path_points.clear();
  m_current_point.reset();
  m_subpath_start = {};
  m_path_flags = {};

  // This also drops next_string, so that a half-read text array isn't continued in the new
  // content.
  m_text = {};
  m_layout.Clear();
  m_type3_glyph_width = {};

  mp_xobject = nullptr;
  m_inline_image.Clear();
  m_default_spaces.Clear();
  m_marked_content.Clear();
  SetContainerObj(nullptr);
  // The next GetPlace then draws a new number, which tells the new content from the old although
  // m_finished_elements runs on.
  m_reading = 0;
}

void ElementBuilderImpl::SetContainerObj(SDF::Obj* container) {
  mp_container = container;
  // The parents belong to the old container. An empty optional means not looked up yet, while a
  // null pointer in it means looked up and not found.
  m_struct_parents.reset();
}

void ElementBuilderImpl::FinishElement() {
  GetState().ClearTransform();
  ++m_finished_elements;
  mp_xobject = nullptr;
  const bool was_ready = std::exchange(m_ready, false);
  switch (std::exchange(m_element_type, e_null)) {
    case e_path:
      // A path that was never made ready keeps its segments.
      if (!was_ready) break;
      ClearPath();
      break;
    case e_text:
      m_text.string = {};
      m_text.adjustment = 0;
      m_layout.Clear();
      [[fallthrough]];
    case e_text_new_line:
      m_text.has_matrix = false;
      break;
    case e_inline_image:
      m_inline_image.Clear();
      break;
    case e_marked_content_point:
      // The point's entry was pushed only so that the getters could see it, and no
      // EndMarkedContent follows to remove it.
      m_marked_content.Pop();
      break;
    default:
      break;
  }
  // This has to come last, since the steps above would wipe out the string and the ready flag of
  // the next run.
  if (m_text.next_string) NextArrayRun();
}

void ElementBuilderImpl::GroupBegin() {
  m_states.Push(GetState());
  SetReady(e_group_begin);
}

void ElementBuilderImpl::GroupEnd() {
  // After Reset and two GroupBegin there are three states, so two ends succeed and a third changes
  // nothing and makes nothing ready.
  if (m_states.Size() < 2) return;
  m_states.Pop();
  SetReady(e_group_end);
}

ContentPlace ElementBuilderImpl::GetPlace() const {
  // Builders on different threads share the counter, hence the atomic. It gives out 1 first, which
  // leaves 0 to mean that no number was drawn.
  static std::atomic<std::uint64_t> reading_count = 0;
  if (!mp_container) return {};
  if (m_reading == 0) m_reading = ++reading_count;
  const GStateImpl& state = GetState();
  const Common::Matrix2D& before = state.GetFinishedTransform();
  return {m_reading, m_finished_elements, before,
          state.IsTransformGiven() ? before : before * state.GetTransform()};
}

bool ElementBuilderImpl::IsStroked() const {
  // Text goes by its render mode, because m_path_flags may still hold the flags of an earlier
  // path.
  if (m_element_type == e_text) return IsStrokingMode(GetState().GetTextRenderMode());
  return m_element_type == e_path && m_path_flags.stroke;
}

bool ElementBuilderImpl::IsFilled() const {
  if (m_element_type == e_text) return IsFillingMode(GetState().GetTextRenderMode());
  return m_element_type == e_path && m_path_flags.fill;
}

void ElementBuilderImpl::GetCurrentPoint(double& x, double& y) const {
  const Common::Point point = IsTextType() ? m_text.position : m_current_point.value_or(Common::Point());
  x = point.x;
  y = point.y;
}

void ElementBuilderImpl::GetStartPoint(double& x, double& y) const {
  const Common::Point point = IsTextType() ? m_text.run_start : m_subpath_start;
  x = point.x;
  y = point.y;
}

bool ElementBuilderImpl::SetXObject(SDF::Obj* xobject) {
  FLX_CHECK(xobject && (m_element_type == e_image || m_element_type == e_form), "Bad xobj");
  // The check above throws before anything has changed. From here on the old object is gone, so
  // whatever InitXObjectElement doesn't set can't be taken for it.
  m_element_type = e_null;
  m_ready = false;
  mp_xobject = nullptr;
  return InitXObjectElement(xobject, true);
}

const FormXObj* ElementBuilderImpl::GetFormXObj() const {
  FLX_CHECK(m_element_type == e_form, "Not an e_form");
  return &m_form;
}

void ElementBuilderImpl::BeginMarkedContent(SDF::OwnedValue tag, SDF::OwnedValue properties,
                                            SDF::Obj* resource) {
  m_marked_content.Push(std::move(tag), std::move(properties), resource);
  SetReady(e_marked_content_begin);
}

// A point is a sequence that ends with its element.
void ElementBuilderImpl::MarkedContentPoint(SDF::OwnedValue tag, SDF::OwnedValue properties,
                                            SDF::Obj* resource) {
  m_marked_content.Push(std::move(tag), std::move(properties), resource);
  SetReady(e_marked_content_point);
}

void ElementBuilderImpl::EndMarkedContent() {
  m_marked_content.Pop();
  SetReady(e_marked_content_end);
}

SDF::Obj* ElementBuilderImpl::GetMCPropertyDict() const {
  // The sequence that ends is already popped. With B inside A, the top at the end of B is A, whose
  // properties would be wrong here.
  return m_element_type == e_marked_content_end ? nullptr : m_marked_content.GetProperties();
}

SDF::Obj* ElementBuilderImpl::GetMCTag() const {
  return m_element_type == e_marked_content_end ? nullptr : m_marked_content.GetTag();
}

Struct::SElement ElementBuilderImpl::GetParentStructElement() const {
  const int mcid = GetStructMCID();
  if (mcid < 0 || !mp_container) return {};
  if (!m_struct_parents) m_struct_parents = FindStructParents(*mp_container);
  const SDF::Obj* const parents = *m_struct_parents;
  const auto index = static_cast<std::size_t>(mcid);
  // The MCID is the index, so 3 needs an array of at least four items.
  if (!parents || !parents->IsArray() || index >= parents->Size()) return {};
  SDF::Obj* const parent = parents->GetAt(index);
  return parent->IsDict() || parent->IsStream() ? Struct::SElement(parent) : Struct::SElement();
}

}  // namespace flx::PDF
