/*
 * Holds the options of one job: the fixed facts about its target, the ticket that the setters
 * fill, and the app's own options. The setters of the ticket end in Set, which refuses when
 * frozen, stores, and then tells the listeners; paper and copies are checked before that. There is
 * no lock here, so calls must not overlap between threads.
 */
#pragma once
#include <utility>
#include <vector>

#include <folivex/Printing/PackageTarget.h>
#include <folivex/Printing/PrintTaskOptions.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Printing {

// The options of a task, within what its target can do.
class TaskOptions final : public PrintTaskOptions, private folivex::Internal::LiveObject {
public:
  TaskOptions(const String& title, TargetInfo target);

  std::vector<Paper> GetPapers() override { return m_target.papers; }
  Paper GetPaper() override { return m_ticket.paper; }
  void SetPaper(const Paper& paper) override;
  Orientation GetOrientation() override { return m_ticket.orientation; }
  void SetOrientation(Orientation orientation) override {
    Set(m_ticket.orientation, orientation, s_orientation);
  }
  ColorMode GetColorMode() override { return m_ticket.color_mode; }
  void SetColorMode(ColorMode mode) override { Set(m_ticket.color_mode, mode, s_color_mode); }
  Duplex GetDuplex() override { return m_ticket.duplex; }
  void SetDuplex(Duplex duplex) override { Set(m_ticket.duplex, duplex, s_duplex); }
  int GetCopies() override { return m_ticket.copies; }
  void SetCopies(int copies) override;
  // A copy, so later changes of the options don't reach a ticket that was handed out.
  JobTicket GetTicket() override { return m_ticket; }

  Ref<PrintOption> CreateItemListOption(const String& id, const String& title) override {
    return Create(id, title, true);
  }
  Ref<PrintOption> CreateTextOption(const String& id, const String& title) override {
    return Create(id, title, false);
  }
  Ref<PrintOption> GetOption(const String& id) override;

  // From now on nothing changes.
  void Freeze() { m_is_frozen = true; }
  // Option asks this to return false from TrySetValue, where the setters here throw.
  bool IsFrozen() const { return m_is_frozen; }

private:
  // The value is in place before the event, so a handler that calls GetTicket sees it. Setting an
  // equal value raises the event too.
  template <class T>
  void Set(T& place, const T& value, const char* id) {
    CheckNotFrozen();
    place = value;
    OptionChanged.Raise(*this, id);
  }
  void CheckNotFrozen() const;
  // The target's own, if it has one of that size.
  Paper Accept(const Paper& paper) const;
  Ref<PrintOption> Create(const String& id, const String& title, bool is_list);

  const TargetInfo m_target;
  JobTicket m_ticket;
  // In order of creation, and without two of the same id, which Create refuses.
  std::vector<Ref<PrintOption>> m_options;
  bool m_is_frozen = false;
};

}  // namespace folivex::Printing
