// The command show: a viewer in a window, as an app makes one.
#include <charconv>
#include <cmath>
#include <filesystem>
#include <stdexcept>

#include <folivex/PDF/View/PDFViewCtrl.h>
#include <folivex/Xaml/Window.h>

#include "Commands.h"
#include "OpenDocument.h"

using folivex::Ref;
using folivex::String;
using folivex::PDF::PDFViewCtrl;
using folivex::Xaml::Window;

namespace {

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
    m_control->OnDownload.Add([](int notice, int, int, const String& message) {
      // It comes out of Run.
      if (notice == PDFViewCtrl::e_download_failed) throw std::runtime_error(message.ToUtf8());
    });
    m_window->KeyDown.Add([this](char32_t key) { OnKey(key); });
  }

  void Open(const std::string& source, const std::string& password) {
    if (source.find("://") == source.npos) {
      m_control->SetDoc(OpenDocument(source, password));
    } else {
      m_control->OpenURLAsync(source, {}, password);
    }
  }
  void Run() { m_window->Run(); }

private:
  void OnKey(char32_t key) {
    if (key >= '1' && key <= '6') {
      m_control->SetPagePresentationMode(static_cast<int>(key - '0'));
      ShowTitle();
    } else if (key == 'r') {
      m_control->RotateClockwise();
    } else if (key == 'i') {
      m_control->SetPostProcessMode(1 - m_control->GetPostProcessMode());
    } else if (key == 'q') {
      m_window->Close();
    }
  }

  void ShowTitle() {
    m_window->SetTitle(m_name + " - " + std::to_string(m_control->GetCurrentPage()) + "/" +
                       std::to_string(m_control->GetPageCount()) + " - " +
                       std::to_string(std::lround(m_control->GetZoom() * 100)) + "%");
  }

  const std::string m_name;
  const Ref<Window> m_window;
  const Ref<PDFViewCtrl> m_control;
};

double ToScale(const std::string& text) {
  double scale = 0;
  const char* const end = text.data() + text.size();
  if (std::from_chars(text.data(), end, scale).ptr != end || !(scale >= 0.5 && scale <= 8))
    throw WrongUsage{"--scale needs a number from 0.5 to 8, not " + text};
  return scale;
}

}  // namespace

void Show(const Arguments& arguments) {
  const std::string& source = arguments.operands[0];
  Viewer viewer(std::filesystem::path(source).filename(),
                arguments.Has("--scale") ? ToScale(arguments.Get("--scale")) : 0);
  viewer.Open(source, GetPassword(arguments));
  viewer.Run();
}
