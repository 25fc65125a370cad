#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "PDF/OCG/Config.h"

namespace flx::PDF::OCG {

// Which groups are on while content is read, and whether the content at the reader's place is visible. Each
// reader needs its own; copies go separate ways.
class Context {
public:
  enum DrawMode : std::uint32_t { e_draw_visible, e_draw_all, e_draw_none };

  // The groups start as the configuration says.
  explicit Context(const Config& config);

  // False for a group that was unknown when the context was made; setting the state of one does nothing.
  bool GetState(const SDF::Obj* group) const;
  void SetState(const SDF::Obj* group, bool is_on);
  void ResetStates(bool is_on);
  // Of the groups that both know.
  void CopyStates(const Context& source);
  // What the /State array of a SetOCGState action asks for.
  void ChangeStates(const SDF::Obj& changes);
  // Follows the configuration's rules for viewing on a screen.
  void ApplyAutoState();
  // None when the document doesn't list the object as a group.
  std::optional<bool> FindState(const SDF::Obj* group) const;

  // What becomes of optional content.
  DrawMode GetDrawMode() const { return m_draw_mode; }
  void SetDrawMode(DrawMode mode) { m_draw_mode = mode; }
  // Whether content outside it is drawn.
  bool GetDrawUnmarked() const { return m_draw_unmarked; }
  void SetDrawUnmarked(bool draws);

  // Returns the object and whether it is visible, or null and leaves `visible` alone when it is neither a
  // group nor a membership dictionary.
  SDF::Obj* IsVisible(SDF::Obj* obj, bool& visible) const;

  // For readers of content: at the start of a page, and around each marked sequence. The object is what the
  // sequence names as its optional content, or null.
  void ResetMarkedContent();
  void PushMarkedContent(SDF::Obj* obj);
  void PopMarkedContent();
  // Whether the content that follows is drawn.
  bool IsContentDrawn() const;

private:
  struct MarkedContent {
    bool is_optional;
    bool is_visible;
  };

  void ReadAutoState(const SDF::Obj* rules);
  void SetStateOf(const SDF::Obj* identity, bool is_on);
  bool FindVisibility(SDF::Obj* obj);

  // By the identities of the groups. Nothing here leads into the document, whose configuration may go while
  // a drawing still uses its copy of this context.
  std::unordered_map<const SDF::Obj*, bool> m_states;
  // What the rules for viewing set.
  std::vector<std::pair<const SDF::Obj*, bool>> m_auto_states;
  // How many the document listed.
  std::size_t m_group_count = 0;

  // The last object that marked content named: a membership of thousands of groups takes long to look up, and
  // thousands of sequences may name it.
  struct RecentContent {
    const SDF::Obj* content = nullptr;
    bool is_optional = false;
    bool is_visible = false;
  };
  RecentContent m_recent;
  std::vector<MarkedContent> m_marked_content;
  std::size_t m_optional_count = 0;
  bool m_visible = true;
  bool m_in_optional_content = false;
  DrawMode m_draw_mode = e_draw_visible;
  bool m_draw_unmarked = true;
};

}  // namespace flx::PDF::OCG
