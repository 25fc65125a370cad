/*
 * Keeps the stages of a zoom: Change opens it and holds the tiles, Commit lets them through, and
 * Finish leaves just the replacing of the old picture.
 */
#include "LumoraWinRT/View/Gestures/ZoomGesture.h"

namespace folivex::Internal {

ZoomGesture::ZoomGesture() : m_timer(DispatcherTimer::New()) {
  m_timer->SetInterval(std::chrono::milliseconds(100));
}

void ZoomGesture::Change(const flx::PDF::Viewport& layout, bool is_final) {
  if (!m_layout) m_layout = layout;
  m_is_changing = true;
  m_timer->Stop();
  // The wait runs only after a final change, and another change stops it.
  if (is_final) m_timer->Start();
}

void ZoomGesture::Commit(bool has_changed) {
  m_timer->Stop();
  m_is_changing = false;
  m_is_pending |= has_changed;
}

void ZoomGesture::Finish() {
  Clear();
  m_is_replacing = true;
}

void ZoomGesture::Clear() {
  m_timer->Stop();
  m_layout.reset();
  m_is_changing = m_is_pending = m_is_replacing = false;
}

}  // namespace folivex::Internal
