#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace flx {
class KeyValueSerializerBase;
}

namespace flx::Layout {
class PaginationCtx;
class SimpleFlowDocument;
class SimpleTextStyle;
class iContentNode;
class iDrawableBox;
class iMutableElement;

// What an element is. A bit for each class; working copies of boxes and paragraphs have the bit of their
// original too, so that a test of it finds both.
enum ElementType : std::uint32_t {
  eDynamicTextRun = 0x2,
  eFloatingBox = 0x8,
  eTextRun = 0x20,
  eStreamTextRun = 0x80,
  eParagraph = 0x100,
  eBox = 0x400,
  // Working copies without a bit of their own.
  eMutableElement = 0x1000,
  eMutableParagraph = eMutableElement | eParagraph,
  eMutableBox = eMutableElement | eBox,
  eTableCell = 0x4000,
  eTable = 0x8000,
  eTableRow = 0x10000,
  eMutableTableRow = 0x20000,
  eImageElement = 0x40000,
  eMutableSection = 0x80000,
  eGroup = 0x100000,
  eDocumentSection = 0x400000,
  eFixedContentElement = 0x800000,
};

// An element of a chain: a part of the document, which layout never changes, or a working copy of one.
class iConstElement {
public:
  virtual ~iConstElement() = default;

  virtual const iConstElement* ConstNext() const = 0;
  virtual ElementType GetType() const = 0;
  // The element if it is exactly a T, or else null.
  template <class T>
  const T* As() const {
    return GetType() == T::s_type ? static_cast<const T*>(this) : nullptr;
  }
  // The element if it has children of its own, or else null.
  virtual const iContentNode* AsContentNode() const { return nullptr; }
  // What draws the element's borders and background; null when it has none.
  virtual const iDrawableBox* GetDrawableBox() const { return nullptr; }

  // A working copy, which takes the element's place in the chain behind `prev`. That may be null.
  virtual iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const = 0;
  // The element itself if it is a working copy, or else null.
  virtual iMutableElement* TryMutable() const { return nullptr; }
  virtual bool IsMutable() const { return false; }

  // Adds nothing to a line.
  virtual bool IsOutOfFlow() const { return false; }
  // Null for everything but runs of text.
  virtual const SimpleTextStyle* GetTextStyle() const { return nullptr; }
  bool IsTextRun() const { return GetTextStyle() != nullptr; }

  // Writes the element's properties and children.
  virtual void Serialize(KeyValueSerializerBase& serializer) const = 0;
};

// An element of the document. It lives in the document's memory, and belongs to its parent.
class iContentElement : public iConstElement {
public:
  iContentElement(const iContentElement&) = delete;
  iContentElement& operator=(const iContentElement&) = delete;

  const iConstElement* ConstNext() const final { return m_next; }
  const iContentElement* GetNext() const { return m_next; }
  iContentElement* GetNext() { return m_next; }
  // Null for the root of a document.
  const iContentNode* GetParent() const { return mp_parent; }
  SimpleFlowDocument& GetDocument() const { return m_document; }

  // Adds what is wrong with the element and its children. Returns whether nothing is.
  virtual bool Validate(std::vector<std::string>& problems) const;
  // Whether text runs round the element, or round something inside it.
  virtual bool HasFlowObstruction() const { return false; }

protected:
  explicit iContentElement(iContentNode& parent);
  explicit iContentElement(SimpleFlowDocument& document) : m_document(document) {}

private:
  friend class iContentNode;
  // A successor is set once; after that it can only be cleared.
  void SetNext(iContentElement* next);

  SimpleFlowDocument& m_document;
  const iContentNode* mp_parent = nullptr;
  iContentElement* m_next = nullptr;
};

}  // namespace flx::Layout
