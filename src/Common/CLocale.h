#pragma once
#include <locale.h>

namespace flx {

// While it lives, the C library reads and writes numbers in this thread as programs do, whatever locale the
// host program has set.
class CLocale {
public:
  CLocale() : m_previous(uselocale(Get())) {}
  CLocale(const CLocale&) = delete;
  CLocale& operator=(const CLocale&) = delete;
  ~CLocale() { uselocale(m_previous); }

private:
  static locale_t Get() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
  }

  locale_t m_previous;
};

}  // namespace flx
