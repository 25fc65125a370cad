#pragma once
#include <vector>

#include <folivex/Printing/JobTicket.h>
#include <folivex/Runtime/Event.h>
#include <folivex/Runtime/Object.h>

namespace folivex::Printing {

// An option of the app's own: a choice between items, or a text.
class PrintOption : public virtual Object {
public:
  struct Item {
    String id, title;
  };

  virtual String GetId() = 0;
  virtual String GetTitle() = 0;
  // None for a text.
  virtual std::vector<Item> GetItems() = 0;
  // The first one is chosen, until a value is set.
  virtual void AddItem(const String& id, const String& title) = 0;

  // The chosen item's id, or the text.
  virtual String GetValue() = 0;
  // False for an unknown item, and once the job was submitted. Whoever follows the options has done so when
  // this returns.
  virtual bool TrySetValue(const String& value) = 0;
  // To be shown beside the option. Empty when there is nothing wrong with its value.
  virtual String GetErrorText() = 0;
  virtual void SetErrorText(const String& text) = 0;
};

// What a user may choose for a job. For one thread at a time.
class PrintTaskOptions : public virtual Object {
public:
  // The ids of the options that every job has.
  static constexpr auto s_paper = "Paper";
  static constexpr auto s_orientation = "Orientation";
  static constexpr auto s_color_mode = "ColorMode";
  static constexpr auto s_duplex = "Duplex";
  static constexpr auto s_copies = "Copies";

  // Those of the target. Another one must be as large as one of these, whose margins then hold, unless the
  // target takes any size.
  virtual std::vector<Paper> GetPapers() = 0;
  virtual Paper GetPaper() = 0;
  virtual void SetPaper(const Paper& paper) = 0;
  virtual Orientation GetOrientation() = 0;
  virtual void SetOrientation(Orientation orientation) = 0;
  virtual ColorMode GetColorMode() = 0;
  virtual void SetColorMode(ColorMode mode) = 0;
  virtual Duplex GetDuplex() = 0;
  virtual void SetDuplex(Duplex duplex) = 0;
  virtual int GetCopies() = 0;
  virtual void SetCopies(int copies) = 0;
  virtual JobTicket GetTicket() = 0;

  virtual Ref<PrintOption> CreateItemListOption(const String& id, const String& title) = 0;
  virtual Ref<PrintOption> CreateTextOption(const String& id, const String& title) = 0;
  // Null for none of that id.
  virtual Ref<PrintOption> GetOption(const String& id) = 0;

  // The ids of the options to show, in order.
  std::vector<String> DisplayedOptions;
  // With the id of the option.
  Event<PrintTaskOptions&, const String&> OptionChanged;
};

}  // namespace folivex::Printing
