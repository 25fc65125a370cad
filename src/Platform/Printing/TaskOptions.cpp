/*
 * Keeps the choices for one print job within what its target can do. A setter checks the value,
 * then Set stores it in the ticket and raises OptionChanged, so listeners read the new value. The
 * app's own options sit in a list and report through the same event. Once frozen, the setters and
 * Create throw, while TrySetValue returns false.
 */
#include "Platform/Printing/TaskOptions.h"

#include <algorithm>
#include <cmath>

namespace folivex::Printing {

namespace {

// In 1/96 inch. Printers and standards round the same sheet differently.
constexpr double s_size_tolerance = 2;
constexpr double s_largest_side = 19200;
constexpr int s_most_copies = 9999;

// Points back to its TaskOptions weakly, since those hold it strongly; two strong references would
// keep both alive for good.
class Option final : public PrintOption, private folivex::Internal::LiveObject {
public:
  Option(const Ref<TaskOptions>& options, String id, String title, bool is_list)
      : m_options(options), m_id(std::move(id)), m_title(std::move(title)), m_is_list(is_list) {}

  String GetId() override { return m_id; }
  String GetTitle() override { return m_title; }
  std::vector<Item> GetItems() override { return m_items; }
  void AddItem(const String& id, const String& title) override {
    if (!m_is_list) throw Exception(E_INVALIDARG, "A text option has no items");
    m_items.push_back({id, title});
    // A list has no value until its first item; later items leave the choice alone.
    if (m_items.size() == 1) m_value = id;
  }

  String GetValue() override { return m_value; }
  bool TrySetValue(const String& value) override {
    const Ref<TaskOptions> options = m_options.lock();
    const auto is_value = [&](const Item& item) { return item.id == value; };
    const bool is_known = !m_is_list || std::any_of(m_items.begin(), m_items.end(), is_value);
    if (!options || options->IsFrozen() || !is_known) return false;
    m_value = value;
    // Raised after the store, also when the value is the same as before. The local reference keeps
    // the options alive meanwhile.
    options->OptionChanged.Raise(*options, m_id);
    return true;
  }
  String GetErrorText() override { return m_error_text; }
  void SetErrorText(const String& text) override { m_error_text = text; }

private:
  const std::weak_ptr<TaskOptions> m_options;
  const String m_id, m_title;
  const bool m_is_list;
  std::vector<Item> m_items;
  String m_value, m_error_text;
};

// Each side must differ by less than 2: 794 x 1123 matches 793.7 x 1122.5, but a width of 818
// doesn't match 816.
bool IsSameSize(const Paper& paper1, const Paper& paper2) {
  return std::fabs(paper1.width - paper2.width) < s_size_tolerance &&
         std::fabs(paper1.height - paper2.height) < s_size_tolerance;
}

// NaN fails these comparisons too. The margins must leave something: on a width of 816, 400 and
// 416 are refused, 400 and 415 pass.
bool CanHoldSomething(const Paper& paper) {
  const auto is_side = [](double length) { return length >= 1 && length <= s_largest_side; };
  return is_side(paper.width) && is_side(paper.height) &&
         std::min({paper.left, paper.top, paper.right, paper.bottom}) >= 0 &&
         paper.left + paper.right < paper.width && paper.top + paper.bottom < paper.height;
}

}  // namespace

TaskOptions::TaskOptions(const String& title, TargetInfo target) : m_target(std::move(target)) {
  m_ticket.title = title;
  // Read from m_target, as the initializer has moved the argument away.
  m_ticket.paper = m_target.default_paper;
  m_ticket.dpi_x = m_target.dpi_x;
  m_ticket.dpi_y = m_target.dpi_y;
}

void TaskOptions::CheckNotFrozen() const {
  if (m_is_frozen) throw Exception(E_FAIL, "The job was submitted already");
}

Paper TaskOptions::Accept(const Paper& paper) const {
  // Here the caller's margins hold. Below, the target's own paper replaces the argument, with its
  // name and margins.
  if (m_target.takes_any_paper && CanHoldSomething(paper)) return paper;
  for (const Paper& own : m_target.papers)
    if (IsSameSize(own, paper)) return own;
  throw Exception(E_INVALIDARG, "There is no paper of this size");
}

// Accept runs before the frozen check in Set, so an unknown size throws E_INVALIDARG even after
// Freeze.
void TaskOptions::SetPaper(const Paper& paper) { Set(m_ticket.paper, Accept(paper), s_paper); }

void TaskOptions::SetCopies(int copies) {
  if (copies < 1 || copies > s_most_copies) throw Exception(E_INVALIDARG, "There can be 1 to 9999 copies");
  Set(m_ticket.copies, copies, s_copies);
}

Ref<PrintOption> TaskOptions::Create(const String& id, const String& title, bool is_list) {
  CheckNotFrozen();
  if (GetOption(id)) throw Exception(E_INVALIDARG, "There is an option \"" + id.ToUtf8() + "\" already");
  m_options.push_back(Make<Option>(RefTo(this), id, title, is_list));
  return m_options.back();
}

Ref<PrintOption> TaskOptions::GetOption(const String& id) {
  for (const Ref<PrintOption>& option : m_options)
    if (option->GetId() == id) return option;
  return nullptr;
}

}  // namespace folivex::Printing
