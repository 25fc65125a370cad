#pragma once
#include <cstddef>
#include <memory>
#include <utility>

#include "Layout/Model/ContentElement.h"
#include "Layout/Style/SimpleBoxBorder.h"

namespace flx::Layout {
class SimpleBox;
class SimpleFixedContentElement;
class SimpleFloatingBox;
class SimpleGroup;
class SimpleImage;
class SimpleParagraph;
class SimpleParagraphStyle;
class SimpleTable;

// An element with children, which it owns.
class iContentNode : public iContentElement {
public:
  // Nodes within nodes; more is refused with a BadDocumentException, since much of what handles them
  // recurses.
  static constexpr std::uint32_t s_max_depth = 256;

  ~iContentNode() override;

  const iContentNode* AsContentNode() const override { return this; }

  // The first child, or null. The others follow it.
  const iContentElement* Children() const { return mp_first_child; }
  iContentElement* Children() { return mp_first_child; }
  const iContentElement* GetLastChild() const { return mp_last_child; }
  std::uint32_t NumChildren() const { return m_child_count; }

  // Each adds a new last child. All but images start from the node's style, or the document's default one.
  SimpleParagraph& AddParagraph();
  SimpleTable& AddTable();
  SimpleBox& AddBox();
  SimpleGroup& AddGroup();
  SimpleFloatingBox& AddFloatingBox();
  SimpleFixedContentElement& AddFixedContentElement();
  SimpleImage& AddImage();
  // Ends the child, with all that is in it.
  void DeleteChild(iContentElement* child);

  // That of the innermost paragraph around the node's content, or the document's default one.
  virtual const SimpleParagraphStyle& GetParagraphStyle() const;

  // Null as long as nothing was set. A paragraph's are those of its style.
  virtual const SimpleBoxBorder* GetBorders() const { return mp_borders; }
  virtual SimpleBoxBorder& GetOrCreateBorders();
  void SetBorders(const SimpleBoxBorder& borders) { GetOrCreateBorders() = borders; }
  SimpleBorder Border(Direction side) const;
  void SetBorder(Direction side, const SimpleBorder& border) { GetOrCreateBorders().SetBorder(side, border); }
  const iDrawableBox* GetDrawableBox() const override { return GetBorders(); }

  bool Validate(std::vector<std::string>& problems) const override;
  bool HasFlowObstruction() const override;

protected:
  explicit iContentNode(iContentNode* parent);
  explicit iContentNode(SimpleFlowDocument& document) : iContentElement(document) {}

  // Constructs a T with this node and the arguments, and adds it.
  template <class T, class... Args>
  T& AddNew(Args&&... args) {
    // Its memory is the document's.
    struct Destroy {
      void operator()(T* child) const { std::destroy_at(child); }
    };
    std::unique_ptr<T, Destroy> child(new (Allocate(sizeof(T))) T(*this, std::forward<Args>(args)...));
    AddChild(*child);
    return *child.release();
  }
  virtual void AddChild(iContentElement& child);
  // The last keys of each node.
  void SerializeChildren(KeyValueSerializerBase& serializer) const;

private:
  void* Allocate(std::size_t size) const;

  iContentElement* mp_first_child = nullptr;
  iContentElement* mp_last_child = nullptr;
  // In the document's memory. It needs no destructor.
  SimpleBoxBorder* mp_borders = nullptr;
  std::uint32_t m_child_count = 0;
  std::uint32_t m_depth = 0;
};

}  // namespace flx::Layout
