#pragma once
#include <cstdint>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

// What travels between a viewer control and the app.
namespace folivex::PDF {
class Action;
class Rect;

// An action that is about to be carried out.
class ActionEventArgs : public virtual Object {
public:
  virtual Ref<Action> GetAction() = 0;
  // Set it to take the action over: the control then does nothing about it.
  virtual bool GetHandled() = 0;
  virtual void SetHandled(bool handled) = 0;
};

// The selected text of one page.
class PDFViewCtrlSelection : public virtual IClosable {
public:
  // Below 1 when nothing was found or selected.
  virtual std::int32_t GetPageNum() = 0;
  // Eight numbers for each quadrilateral, in the space of the page: x and y of its corners.
  virtual std::vector<double> GetQuads() = 0;
  virtual std::int32_t GetQuadArraySize() = 0;
  virtual String GetAsUnicode() = 0;
};

// An address that was found in the text of a page.
class PDFViewCtrlLinkInfo : public virtual IClosable {
public:
  virtual String GetURL() = 0;
  // In DIPs of the control.
  virtual Ref<Rect> GetRect() = 0;
};

// Headers to send with the requests of a download.
class HTTPRequestOptions : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.HTTPRequestOptions";
    virtual Ref<HTTPRequestOptions> New() = 0;
  };
  static Ref<HTTPRequestOptions> New() { return Factory<Statics>().New(); }

  // Replaces an earlier one of the same name.
  virtual void AddHeader(const String& header, const String& value) = 0;
};

}  // namespace folivex::PDF
