// The command show: a viewer in a window, as an app makes one.
#include <charconv>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <utility>

#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annots/Link.h>
#include <folivex/PDF/View/PDFViewCtrl.h>
#include <folivex/SDF/Obj.h>
#include <folivex/Xaml/Window.h>

#include "Commands.h"
#include "OpenDocument.h"

using folivex::Ref;
using folivex::String;
using folivex::PDF::Action;
using folivex::PDF::ActionType;
using folivex::PDF::PDFViewCtrl;
using folivex::PDF::Annots::Link;
using folivex::Xaml::Point;
using folivex::Xaml::TappedRoutedEventArgs;
using folivex::Xaml::Window;

namespace {

// Connects a window with a view of the document. The constructor sets up all handlers, Open gives
// the view its document, and Run shows the window. The handlers hold a pointer to this object, so
// it must stay in its place while they can be called.
class Viewer {
public:
  Viewer(std::string name, double scale)
      : m_name(std::move(name)),
        m_window(Window::New(m_name, 1000, 800, scale)),
        m_control(PDFViewCtrl::New()) {
    m_window->GetRoot()->SetContent(m_control);
    m_control->SetBackgroundColor({255, 96, 96, 96});
    m_control->OnPageNumberChanged.Add([this](int, int) { ShowTitle(); });
    m_control->OnScale.Add([this] { ShowTitle(); });
    m_control->OnSize.Add([this] { ShowTitle(); });
    m_control->OnLayoutChanged.Add([this] { ShowTitle(); });
    m_control->OnDownload.Add([this](int notice, int, int, const String& message) {
      if (notice != PDFViewCtrl::e_download_failed) return;
      // It comes out of Run. But what has arrived can still be read.
      const std::string failure = m_name + ": " + message.ToUtf8();
      if (!m_control->GetDoc()) throw std::runtime_error(failure);
      // exchange returns the old value, so only the first lost part is told, and the viewer stays
      // open for the rest.
      if (!std::exchange(m_has_lost_pages, true)) Tell(failure);
    });
    m_control->Tapped.Add([this](TappedRoutedEventArgs& args) {
      try {
        FollowLink(args.GetPosition(*m_control));
      } catch (const folivex::Exception& failure) {
        Tell(failure.GetSentence());
      }
    });
    m_window->KeyDown.Add([this](char32_t key) { OnKey(key); });
  }

  void Open(const std::string& source, const std::string& password) {
    if (IsAddress(source)) {
      m_control->OpenURLAsync(source, {}, password);
    } else {
      m_control->SetDoc(OpenDocument(source, password));
    }
  }
  void Run() { m_window->Run(); }

private:
  static void Tell(const std::string& message) { std::fprintf(stderr, "%s\n", ToSentence(message).c_str()); }

  // Finds the link under the point while the document is locked for reading, and acts on it after
  // the lock is gone. Points without a link do nothing.
  void FollowLink(const Point& point) {
    Ref<Action> action;
    String address;
    {
      // Other pages may be arriving.
      if (!m_control->LockDocRead()) return;
      // A shared_ptr calls its deleter even for a null pointer. So the lock is released at the end
      // of the block, on each early return and on exceptions.
      const std::shared_ptr<void> unlock(nullptr, [this](void*) { m_control->UnlockDocRead(); });
      const auto annot =
          m_control->GetAnnotationAt(static_cast<int>(point.x), static_cast<int>(point.y)).As<Link>();
      if (!annot) return;
      action = annot->GetAction();
      if (!action->IsValid()) return;
      if (action->GetType() == ActionType::e_URI)
        address = action->GetSDFObj()->FindObj("URI")->GetAsPDFText();
    }
    // Actions other than URI have left the address empty, and so has a URI action with an empty
    // text. They go to the control.
    if (address.IsEmpty()) return m_control->ExecuteAction(action);
    // Real apps open it in a browser, once the user agrees.
    m_window->SetTitle(address);
  }

  void OnKey(char32_t key) {
    // The digit is the number of the mode: '3' gives 3.
    if (key >= '1' && key <= '6') {
      m_control->SetPagePresentationMode(static_cast<int>(key - '0'));
    } else if (key == 'r') {
      m_control->RotateClockwise();
    } else if (key == 'i') {
      // Switches between 0 and 1.
      m_control->SetPostProcessMode(1 - m_control->GetPostProcessMode());
    } else if (key == 'q') {
      m_window->Close();
    }
  }

  // Page 3 of 10 at a zoom of 1.25 gives "name - 3/10 - 125%". This also replaces the address of a
  // link in the title, at the next change of page, scale, size or layout.
  void ShowTitle() {
    m_window->SetTitle(m_name + " - " + std::to_string(m_control->GetCurrentPage()) + "/" +
                       std::to_string(m_control->GetPageCount()) + " - " +
                       std::to_string(std::lround(m_control->GetZoom() * 100)) + "%");
  }

  // Must stay before the window: members are initialised in this order, and the window gets its
  // title from here.
  const std::string m_name;
  const Ref<Window> m_window;
  const Ref<PDFViewCtrl> m_control;
  bool m_has_lost_pages = false;
};

// The whole text must be a number, so "2x" is refused. An empty text leaves 0, which is out of
// range. The negated test also refuses "nan", for which every comparison is false.
double ToScale(const std::string& text) {
  double scale = 0;
  const char* const end = text.data() + text.size();
  if (std::from_chars(text.data(), end, scale).ptr != end || !(scale >= 0.5 && scale <= 8))
    throw WrongUsage{"--scale needs a number from 0.5 to 8, not " + text};
  return scale;
}

}  // namespace

// A scale of 0 stands for none given, which ToScale itself can't return.
void Show(const Arguments& arguments) {
  const std::string& source = arguments.operands[0];
  Viewer viewer(IsAddress(source) ? source : std::filesystem::path(source).filename().string(),
                arguments.Has("--scale") ? ToScale(arguments.Get("--scale")) : 0);
  viewer.Open(source, GetPassword(arguments));
  viewer.Run();
}
