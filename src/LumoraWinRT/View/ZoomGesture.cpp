#include "LumoraWinRT/View/ZoomGesture.h"

namespace folivex::Internal {

ZoomGesture::ZoomGesture() : m_timer(DispatcherTimer::New()) {
  m_timer->SetInterval(std::chrono::milliseconds(100));
}

}  // namespace folivex::Internal
