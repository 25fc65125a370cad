#pragma once
#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace folivex {

// The functions to call when something happens, in the order in which they were added. Safe to use from any
// thread, and from the functions themselves.
template <class... A>
class Event {
public:
  using Function = std::function<void(A...)>;
  // Names one added function; 0 names none.
  using Token = std::uint64_t;

  Event() = default;
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  Token Add(Function function) {
    Token token = 0;
    Change([&](List& list) {
      token = ++m_last_token;
      list.push_back({token, std::move(function)});
    });
    return token;
  }
  void Remove(Token token) {
    Change(
        [&](List& list) { std::erase_if(list, [&](const Entry& entry) { return entry.token == token; }); });
  }
  bool IsEmpty() const {
    const std::lock_guard lock(m_mutex);
    return !mp_list || mp_list->empty();
  }
  // Calls those that are there now, also if one of them removes another.
  void Raise(A... args) const {
    std::shared_ptr<const List> list;
    {
      const std::lock_guard lock(m_mutex);
      list = mp_list;
    }
    if (!list) return;
    for (const Entry& entry : *list) entry.function(args...);
  }

private:
  struct Entry {
    Token token;
    Function function;
  };
  using List = std::vector<Entry>;

  template <class F>
  void Change(const F& change) {
    // Goes after the lock: functions may own objects whose destructors come back here.
    std::shared_ptr<const List> old_list;
    const std::lock_guard lock(m_mutex);
    auto list = mp_list ? std::make_shared<List>(*mp_list) : std::make_shared<List>();
    change(*list);
    old_list = std::exchange(mp_list, std::move(list));
  }

  mutable std::mutex m_mutex;
  std::shared_ptr<const List> mp_list;
  Token m_last_token = 0;
};

}  // namespace folivex
