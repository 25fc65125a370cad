#include "Layout/Model/ContentNode.h"

#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"

namespace flx::Layout {

iContentElement::iContentElement(iContentNode& parent)
    : m_document(parent.GetDocument()), mp_parent(&parent) {}

void iContentElement::SetNext(iContentElement* next) {
  FLX_LAYOUT_CHECK(!next || m_next == 0 || IsMutable());
  m_next = next;
}

bool iContentElement::Validate(std::vector<std::string>&) const { return true; }

iContentNode::iContentNode(iContentNode* parent) : iContentElement(*parent), m_depth(parent->m_depth + 1) {
  FLX_CHECK_AS(BadDocumentException, m_depth <= s_max_depth, "The document is nested too deeply");
}

iContentNode::~iContentNode() {
  for (iContentElement* child = mp_first_child; child;) std::destroy_at(std::exchange(child, child->m_next));
}

void* iContentNode::Allocate(std::size_t size) const { return GetDocument().Allocate(size); }

void iContentNode::AddChild(iContentElement& child) {
  if (mp_last_child) {
    mp_last_child->SetNext(&child);
  } else {
    mp_first_child = &child;
  }
  mp_last_child = &child;
  ++m_child_count;
}

void iContentNode::DeleteChild(iContentElement* child) {
  if (!child || !mp_first_child) return;
  iContentElement* previous = nullptr;
  iContentElement* current = mp_first_child;
  while (current != child && current->m_next) previous = std::exchange(current, current->m_next);
  FLX_CHECK_AS(LayoutAssertException, current == child, "Tried to delete a child that is not ours");
  (previous ? previous->m_next : mp_first_child) = child->m_next;
  if (mp_last_child == child) mp_last_child = previous;
  --m_child_count;
  std::destroy_at(child);
}

SimpleParagraph& iContentNode::AddParagraph() {
  return AddNew<SimpleParagraph>(GetDocument().GetStyleManager().CreateParagraphStyle(GetParagraphStyle()));
}

SimpleTable& iContentNode::AddTable() {
  SimpleStyleManager& manager = GetDocument().GetStyleManager();
  return AddNew<SimpleTable>(manager.CreateParagraphStyle(manager.GetDefaultParagraphStyle()));
}

SimpleBox& iContentNode::AddBox() { return AddNew<SimpleBox>(); }
SimpleGroup& iContentNode::AddGroup() { return AddNew<SimpleGroup>(); }
SimpleFloatingBox& iContentNode::AddFloatingBox() { return AddNew<SimpleFloatingBox>(); }
SimpleFixedContentElement& iContentNode::AddFixedContentElement() {
  return AddNew<SimpleFixedContentElement>();
}
SimpleImage& iContentNode::AddImage() { return AddNew<SimpleImage>(); }

const SimpleParagraphStyle& iContentNode::GetParagraphStyle() const {
  return GetParent() ? GetParent()->GetParagraphStyle()
                     : GetDocument().GetStyleManager().GetDefaultParagraphStyle();
}

SimpleBoxBorder& iContentNode::GetOrCreateBorders() {
  if (!mp_borders) mp_borders = new (Allocate(sizeof(SimpleBoxBorder))) SimpleBoxBorder;
  return *mp_borders;
}

SimpleBorder iContentNode::Border(Direction side) const {
  return GetBorders() ? GetBorders()->GetBorder(side) : SimpleBorder();
}

bool iContentNode::Validate(std::vector<std::string>& problems) const {
  bool is_valid = true;
  for (const iContentElement* child = Children(); child; child = child->GetNext()) {
    is_valid = child->Validate(problems) && is_valid;
  }
  return is_valid;
}

bool iContentNode::HasFlowObstruction() const {
  for (const iContentElement* child = Children(); child; child = child->GetNext()) {
    if (child->HasFlowObstruction()) return true;
  }
  return false;
}

void iContentNode::SerializeChildren(KeyValueSerializerBase& serializer) const {
  serializer.BeginArray("Children");
  for (const iContentElement* child = Children(); child; child = child->GetNext()) {
    PutObject(serializer, {}, *child);
  }
  serializer.EndArray();
}

}  // namespace flx::Layout
