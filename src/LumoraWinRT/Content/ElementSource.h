#pragma once
#include <cstdint>

#include "LumoraWinRT/Content/GStateSource.h"
#include "PDF/Content/Element.h"

namespace folivex::PDF {
class CharData;
class Element;
}  // namespace folivex::PDF

namespace folivex::Internal {

// A reading or a builder. All elements that an app has of it show its newest one, which they ask for in each
// call.
class ElementSource : public GStateSource {
public:
  // Fails when the element can't be used any more.
  virtual core::Element& GetElement() = 0;
  core::GState& GetState() override { return *GetElement().GetGState(); }
  // The image, form or shading that the app gave for the element, if it did.
  virtual Ref<SDF::Obj> GetGivenObject() const { return nullptr; }
  // Another one for each element.
  std::uint64_t GetElementNumber() const { return m_element_number; }

protected:
  std::uint64_t m_element_number = 0;
};

// For a member of the reader or builder.
Ref<PDF::Element> MakeElement(ElementSource& source);
core::Element& Use(const Ref<PDF::Element>& element);

// What an app's character stands for.
core::CharData Use(const Ref<PDF::CharData>& character);

// A position in a copy of what an element or reader has.
template <class Item>
class ElementItems {
public:
  ElementItems(const ElementSource& source, std::vector<Item> items)
      : m_items(std::move(items)), mp_source(&source), m_element_number(source.GetElementNumber()) {}

  bool HasNext() const { return m_index < m_items.size(); }
  void Next() {
    if (HasNext()) ++m_index;
  }
  const std::vector<Item>& GetItems() const { return m_items; }
  std::size_t GetIndex() const { return m_index; }
  // All ends are one place.
  bool operator==(const ElementItems& other) const {
    if (!HasNext() || !other.HasNext()) return HasNext() == other.HasNext();
    return mp_source == other.mp_source && m_element_number == other.m_element_number &&
           m_index == other.m_index;
  }

private:
  std::vector<Item> m_items;
  std::size_t m_index = 0;
  // Only its address counts: it may be gone.
  const ElementSource* mp_source;
  std::uint64_t m_element_number;
};

}  // namespace folivex::Internal
