#pragma once
#include <exception>
#include <memory>

#include "Layout/Engine/MutableElement.h"

namespace flx::Layout {

// The working copy of a section, as the pagination sees it. One request covers a whole page, from its top
// left corner. What comes after it, on this page or the next, is the result's overstack or next element.
class iPageSection : public iMutableElement {
public:
  using iMutableElement::iMutableElement;

  // The page on which the section goes on, counted from 1, and the number that this page shows.
  virtual std::uint32_t ActualPageNum() const = 0;
  virtual std::uint32_t DisplayPageNum() const = 0;
  virtual Point GetPageSize() const = 0;
};

// Turns the body of a document into pages. Driven by SimpleFlowDocument.
class SimplePagination {
public:
  // All arguments outlive the pagination.
  SimplePagination(const SimpleFlowDocument& document, const PaginationDescription& description,
                   iContentHandler& handler, RunInfo& run_info);
  SimplePagination(const SimplePagination&) = delete;
  SimplePagination& operator=(const SimplePagination&) = delete;
  ~SimplePagination();

  // Hands one page to the handler. False when there was nothing left, or when the run was cancelled; the page
  // in work is incomplete then. Throws a LayoutException when the layout can't get on. After a failure it
  // only throws the same again.
  bool PaginateNextPage();
  // A cancelled pagination never is.
  bool IsFinished() const { return m_body == nullptr; }
  // Pages that are done.
  std::uint32_t GetPageCount() const { return m_core->GetActualPageNum() - 1; }

private:
  SimplePagination(const SimpleFlowDocument& document, const PaginationDescription& description,
                   iContentHandler& handler, RunInfo& run_info, std::uint32_t total_page_count);
  // Lays everything out into nothing.
  static std::uint32_t CountPages(const SimpleFlowDocument& document,
                                  const PaginationDescription& description, const RunInfo& run_info);

  void LayoutPage();
  std::uint64_t FillPage(PaginationCtx& context);
  void GoOnAfter(ResultBox& result, const PaginationCtx& context);
  void CheckProgress(std::uint64_t taken);

  RunInfo& m_run_info;
  std::unique_ptr<PaginationContextCore> m_core;
  // Null when everything is laid out.
  iPageSection* m_body = nullptr;
  std::exception_ptr mp_failure;
};

}  // namespace flx::Layout
