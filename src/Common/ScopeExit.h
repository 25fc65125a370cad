#pragma once
#include <utility>

namespace flx::Common {

// Runs the action when the scope is left, also by an exception. The action must not throw.
template <class Action>
class ScopeExit {
public:
  explicit ScopeExit(Action action) : m_action(std::move(action)) {}
  ScopeExit(const ScopeExit&) = delete;
  ScopeExit& operator=(const ScopeExit&) = delete;
  ~ScopeExit() { m_action(); }

private:
  Action m_action;
};

}  // namespace flx::Common
