#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "PDF/Content/ContentPlace.h"
#include "PDF/Content/State/GStateStack.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "SDF/Dict.h"

namespace flx::PDF {
class Element;
class ResourceNamer;

// Knows the graphics state that the content written so far leaves, and writes the operators that lead from
// there to the state of an element.
class GStateWriter {
public:
  GStateWriter(ContentOutput& output, ResourceNamer& namer) : m_output(output), m_namer(namer) {}

  // A page starts in the default state. Other content inherits the state of whoever draws it, and may be that
  // of an existing stream.
  void Begin(bool inherits_state, const SDF::Obj* existing_stream);
  void Clear();

  void WriteChanges(const Element& element);
  // For whoever gives elements the transforms of those that are left out.
  void IgnorePlaces() { m_ignores_places = true; }
  // Otherwise it is up to whoever draws the content.
  bool IsKnown(GState::Attribute attribute) const {
    return !m_inherits_state || m_written.Current().IsSet(attribute);
  }
  // "q" and "Q". A "Q" too many is written too.
  void Save();
  void Restore();
  std::size_t GetSavedCount() const { return m_written.Size() - 1; }

private:
  void CheckDocument() const;
  bool IsAllWritten() const;
  Common::Matrix2D TakeTransform(const Element& element);
  // The transforms up to there are in force.
  void NotePlace(const ContentPlace& place);
  void WriteTransform(const Common::Matrix2D& transform);
  void WriteTextMatrix(const Element& element);
  bool MustWrite(GState::Attribute attribute, bool differs) const;
  // The element's value if it must be written; from then on it counts as written.
  template <class Value>
  std::optional<Value> Take(GState::Attribute attribute, Value (GState::*get)() const,
                            void (GState::*set)(Value));
  template <class Value>
  void WriteNumber(GState::Attribute attribute, Value (GState::*get)() const, void (GState::*set)(Value),
                   const char* keyword);

  void CollectTransparency(SDF::Dict& parameters);
  bool CollectSoftMask(SDF::Dict& parameters);
  void CollectDeviceControls(SDF::Dict& parameters);
  Common::Matrix2D MoveToSoftMaskSpace(const Common::Matrix2D& transform, const Common::Matrix2D& ctm);
  void WriteExtGState(SDF::Dict& parameters);

  void WritePaint(GState::Side side);
  void WriteColorSpace(GState::Side side);
  void WritePattern(GState::Side side, bool is_new_space);
  void WriteComponents(GState::Side side, int count);
  void WriteLineStyle();
  void WriteTextState();

  ContentOutput& m_output;
  ResourceNamer& m_namer;
  // What is set there was written.
  GStateStack m_written;
  // Up to where the transforms of each content that elements come from are in force, and since which level of
  // "q". The innermost come last.
  struct WrittenPlace {
    std::size_t level;
    ContentPlace place;
  };
  std::vector<WrittenPlace> m_places;
  // Where the text that is written has left the line and the pen, as its content has it. The pen isn't known
  // behind text that an app put in.
  struct WrittenText {
    Common::Matrix2D matrix;
    Common::Point line = {};
    std::optional<Common::Point> pen = Common::Point();
  };
  WrittenText m_text;
  bool m_ignores_places = false;
  bool m_inherits_state = false;
  const SDF::Obj* mp_existing_stream = nullptr;
  // The names of the parameter dictionaries, by their text.
  std::unordered_map<std::string, std::string> m_ext_gstates;
  ContentOutput m_ext_gstate_text;

  // Of the element that is being written.
  const GState* mp_wanted = nullptr;
  bool m_is_written_in_place = false;
};

}  // namespace flx::PDF
