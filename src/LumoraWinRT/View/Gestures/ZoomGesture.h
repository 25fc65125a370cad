#pragma once
#include <optional>

#include <folivex/Runtime/Dispatcher.h>

#include "PDF/View/Layout/Viewport.h"

namespace folivex::Internal {

// The user magnifies the scroll viewer, not the engine. Shortly after the last change the zoom goes to the
// engine, and the viewer returns to 1 when the first tile of the new zoom is there. The old picture stays
// behind the new one until that is complete.
class ZoomGesture {
public:
  ZoomGesture();

  // The viewer changes. The layout is the one that it shows, unless it shows an older one already.
  void Change(const flx::PDF::Viewport& layout, bool is_final);
  // The zoom has gone to the engine, which may have had it before.
  void Commit(bool has_changed);
  // The viewer is back at 1.
  void Finish();
  void Clear();

  // New tiles have to wait until the user is done.
  bool HoldsTiles() const { return m_is_changing; }
  // The engine has the new zoom, but hasn't drawn it yet.
  bool IsPending() const { return m_is_pending; }
  // The viewer's factor counts.
  bool IsOpen() const { return m_layout.has_value(); }
  // The old picture is still there.
  bool IsReplacing() const { return m_is_replacing; }
  void EndReplacing() { m_is_replacing = false; }
  // What the open viewer magnifies.
  const flx::PDF::Viewport& GetLayout() const { return *m_layout; }
  // Ticks when the zoom goes to the engine.
  const Ref<DispatcherTimer>& GetTimer() const { return m_timer; }

private:
  std::optional<flx::PDF::Viewport> m_layout;
  bool m_is_changing = false, m_is_pending = false, m_is_replacing = false;
  Ref<DispatcherTimer> m_timer;
};

}  // namespace folivex::Internal
