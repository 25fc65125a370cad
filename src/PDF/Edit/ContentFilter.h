#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "PDF/Content/ShadowElement.h"
#include "PDF/Content/Write/ElementWriterImpl.h"

namespace flx::PDF {

// Writes a page or a stream anew from some of its elements, and from pieces of them. Nothing remains of what
// is left out: neither its state, nor the moves that led to it, nor the pairs of operators around it. So
// transforms, "q", "BT" and the starts of marked content wait until something is written, and each run of
// text that doesn't go on from the one before gets a matrix of its own.
//
// The target changes only at End, which comes after that of the reader's level.
class ContentFilter {
public:
  explicit ContentFilter(const Page& page);
  explicit ContentFilter(SDF::Obj& stream);
  // Closes what is open.
  void End();
  // Leaves the stream as it is, and changes another one, which is to take its place.
  void EndIn(SDF::Obj& stream);

  // For each element in turn, from a reader that isn't in snapshot mode. The ends of pairs, "q", "BT" and new
  // lines need nothing more. Any other element is left out unless one of the calls below follows.
  void Take(Element& element);

  void Keep();
  // The same, but for what lies outside the area, which is in the element's space. The image, if there is
  // one, takes the place of the element's own.
  void KeepWithin(PathView area, SDF::Obj* image = nullptr);
  // What the element is painted with from here on, in place of its own.
  void SetPattern(GState::Side side, const PatternColor& pattern) { m_patterns[side] = pattern; }
  void SetSoftMask(const SoftMask& mask) { m_mask = mask; }
  bool HasPaints() const { return m_patterns[0].IsValid() || m_patterns[1].IsValid() || m_mask.IsValid(); }
  // A name in place of that of the marked content. It must live until what keeps the element has returned.
  void SetTag(SDF::Obj& tag) { mp_tag = &tag; }
  // For the start of marked content, or a point. The properties may be null.
  void KeepMarkedContent(SDF::Obj* properties);
  // For the start. The properties, which belong to no document, give way to the others when something is lost
  // inside.
  void KeepMarkedContent(const SDF::Obj& properties, const SDF::Obj* reduced);
  // Something is left out here.
  void NoteLoss();
  // Neighbours among the characters of the run, moved along x of its text space.
  void KeepCharacters(std::span<const CharData> characters, double offset = 0);

  // An overlay of the element, to be changed and written. Valid until the next call.
  ShadowElement& MakePiece();
  // The same for a run that starts in the place of this character.
  ShadowElement& MakeRun(const CharData& first, double offset = 0);
  void Write(Element& piece);
  // In the place of an inline image.
  void WriteImage(SDF::Obj& image);

private:
  // One that has begun and not ended.
  struct Pair {
    Element::Type begin;
    // For "q": what waited when it came.
    Common::Matrix2D transform = {};
    SDF::OwnedValue tag = {}, own_properties = {};
    SDF::Obj* properties = nullptr;
    // Until something is lost.
    bool can_be_reduced = false;
    SDF::OwnedValue reduced = {};
    // In the output, once it is written.
    std::size_t start = 0, end = 0;
  };

  void KeepText();
  SDF::Obj* GetTag() const { return mp_tag ? mp_tag : mp_element->GetMCTag(); }
  std::optional<std::size_t> FindPair(Element::Type begin) const;
  void ClosePair(Element::Type begin);
  void WriteWaitingPairs();
  void Reduce(Pair& pair);
  void WriteTransform(const Common::Matrix2D& transform);

  ElementWriterImpl m_writer;
  Element* mp_element = nullptr;
  ShadowElement m_piece;
  // Those that were set for the element; else not valid.
  std::array<PatternColor, 2> m_patterns;
  SoftMask m_mask;
  SDF::Obj* mp_tag = nullptr;
  std::vector<Pair> m_pairs;
  // The starts of the first so many are written.
  std::size_t m_written_pairs = 0;
  std::vector<ContentOutput::Change> m_changes;
  // Since the last element that was written, or the last "q".
  Common::Matrix2D m_transform;
  // Where the written text has left the pen, if that is where the read text left it.
  std::optional<Common::Point> m_pen;
};

// The characters of a run, in place of those that the vector held.
void GetCharacters(const Element& text, std::vector<CharData>& characters);

}  // namespace flx::PDF
