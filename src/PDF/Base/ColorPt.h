#pragma once

namespace flx::PDF {

// The components of one colour. Up to four take no memory of their own.
// A new colour has four zero components; a colour space reads as many as it needs.
class ColorPt {
public:
  ColorPt() = default;
  explicit ColorPt(double c0, double c1 = 0, double c2 = 0, double c3 = 0) : m_inline{c0, c1, c2, c3} {}
  ColorPt(const ColorPt& other);
  ColorPt(ColorPt&& other) noexcept;
  ColorPt& operator=(const ColorPt& other) {
    if (IsInline() && other.IsInline()) {
      for (int i = 0; i < 4; ++i) m_inline[i] = other.m_inline[i];
    } else if (this != &other) {
      AssignLong(other);
    }
    return *this;
  }
  ColorPt& operator=(ColorPt&& other) noexcept;
  ~ColorPt() { FreeHeap(); }

  // Four for all colours that never had more.
  int Count() const { return IsInline() ? 4 : HeapCount(); }
  // Makes room for `count` components and keeps the values.
  void SetColorantNum(int count);

  // The index isn't checked.
  double& operator[](int index) { return mp_components[index]; }
  double operator[](int index) const { return mp_components[index]; }
  double* Data() { return mp_components; }
  const double* Data() const { return mp_components; }

  // Exact. A colour that ever had more than four components never equals one that hadn't.
  bool operator==(const ColorPt& other) const;

private:
  bool IsInline() const { return mp_components == m_inline; }
  int HeapCount() const { return static_cast<int>(m_inline[0]); }
  int HeapCapacity() const { return static_cast<int>(m_inline[1]); }
  void FreeHeap() {
    if (!IsInline()) delete[] mp_components;
  }
  void AssignLong(const ColorPt& other);
  void AllocateHeap(int count);
  void TakeFrom(ColorPt& other) noexcept;

  double* mp_components = m_inline;
  // Holds the count and the capacity while the components are on the heap.
  double m_inline[4] = {};
};

}  // namespace flx::PDF
