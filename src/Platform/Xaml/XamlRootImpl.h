#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include <folivex/Xaml/XamlRoot.h>

#include "Platform/Xaml/Compositor.h"
#include "Platform/Xaml/Element.h"
#include "Platform/Xaml/InputRouter.h"

namespace folivex::Xaml {

// The time of the thread's dispatcher, which is the one of all animations.
Element::Time GetThreadTime();

class XamlRootImpl final : public XamlRoot, private folivex::Internal::LiveObject {
public:
  XamlRootImpl(const Ref<IHost>& host, double scale);
  ~XamlRootImpl() override;
  // Null without one.
  static XamlRootImpl* GetNewest();

  double GetScale() override { return m_scale; }
  Ref<UIElement> GetContent() override { return Ref<UIElement>(m_content); }
  void SetContent(const Ref<UIElement>& content) override;
  void SetSize(int width, int height) override;
  void SendPointer(const PointerInput& input) override { m_input.SendPointer(input); }
  void SendWheel(const WheelInput& input) override { m_input.SendWheel(input); }
  bool SendKey(Key key, const Modifiers& modifiers) override { return m_input.SendKey(key, modifiers); }
  void Invalidate() override;
  FrameResult RunFrame(const PixelBuffer& buffer) override;

  Ref<IHost> GetHost() const { return Ref<IHost>(mp_request->host.lock()); }
  Element* GetContentElement() const { return m_content.get(); }
  // In DIPs.
  Ref<Element> HitTest(const Point& point);
  void UpdateLayout();

  // What elements report.
  void OnLayoutChange();
  void OnSceneChange();
  // Something will move by itself, and needs frames for that.
  void OnMotionStart();

private:
  // Outlives the root while another thread asks for a frame.
  struct FrameRequest {
    std::weak_ptr<IHost> host;
    std::atomic<bool> is_made = false;
    // Other threads must not hold the host: it would end there, and the tree with it.
    std::mutex mutex;
    IHost* mp_listener = nullptr;

    void Make();
  };

  void ListenToDispatcher();
  void RequestFrame();
  std::vector<Ref<Element>> ListElements(bool with_standby) const;
  void Animate();
  // False when handlers changed something, so that earlier steps come again.
  bool RaiseEvents();
  PixelRect Paint(const PixelBuffer& buffer);

  const double m_scale;
  const Ref<Dispatcher> m_dispatcher;
  const std::shared_ptr<FrameRequest> mp_request = std::make_shared<FrameRequest>();
  XamlRootImpl* mp_older_root = nullptr;
  Ref<Element> m_content;
  InputRouter m_input{*this};
  int m_width = 0, m_height = 0;
  std::uint64_t m_change_count = 0;
  bool m_needs_layout = false, m_needs_paint = true, m_has_lost_buffer = true;
  bool m_is_in_frame = false, m_is_moving = false;
  std::vector<SceneItem> m_items;
};

}  // namespace folivex::Xaml
