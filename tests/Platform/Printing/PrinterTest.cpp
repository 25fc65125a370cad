/*
 * Sends jobs to a real printer program on this computer and compares what arrives.
 * PrinterTarget::New connects to an address or throws, GetInfo tells the papers, and Submit sends
 * a file with its JobTicket; TestPrinter::TakeJob then hands over what the printer got. The tests
 * share one printer, so a test that submits a job must also take it, or the next would find it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include <folivex/Printing/PackageTarget.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Printing/TestPrinter.h"

namespace folivex::Printing {
namespace {

using testing::HasSubstr;

struct Printer : LibraryTest {
  // One for all tests, since it takes a moment to start.
  static void SetUpTestSuite() { mp_printer = std::make_unique<flx::TestPrinter>(); }
  static void TearDownTestSuite() { mp_printer.reset(); }
  static inline std::unique_ptr<flx::TestPrinter> mp_printer;

  const flx::Scratch m_files;
  const std::atomic<bool> m_no_cancel = false;
};

const Paper* FindPaper(const TargetInfo& info, const char* name) {
  for (const Paper& paper : info.papers)
    if (paper.name == name) return &paper;
  // The pointer leads into info and is valid only as long as that is.
  return nullptr;
}

TEST_F(Printer, TellsItsPapers) {
  const TargetInfo info = PrinterTarget::New(mp_printer->GetUri())->GetInfo();
  EXPECT_EQ(info.dpi_x, 600);
  EXPECT_FALSE(info.takes_any_paper);
  EXPECT_EQ(info.default_paper.name, "Letter");
  const Paper* const a4 = FindPaper(info, "A4");
  ASSERT_TRUE(a4);
  // 210 x 297 mm; 1.02 mm are free above, and 11.68 mm below.
  EXPECT_NEAR(a4->width, 793.7, 0.1);
  // Lengths are in 1/96 inch: 297 / 25.4 * 96 = 1122.5, and 11.68 mm at the bottom give 44.1.
  EXPECT_NEAR(a4->height, 1122.5, 0.1);
  EXPECT_NEAR(a4->top, 3.9, 0.1);
  EXPECT_NEAR(a4->bottom, 44.1, 0.1);
}

TEST_F(Printer, GetsTheFileWithTheOptions) {
  const Ref<IPackageTarget> target = PrinterTarget::New(mp_printer->GetUri());
  // More than one piece.
  const std::string document = "%PDF-1.7\n" + std::string(200000, 'x') + "\n%%EOF\n";
  const std::string path = m_files.Write("job", document);
  JobTicket ticket;
  // 62 letters of two bytes fit into 127 behind "a\nb".
  ticket.title = "a\nb" + [] {
    std::string letters;
    for (int i = 0; i < 200; ++i) letters += "\u00E4";
    return letters;
  }();
  // Copies the paper at once, since the info it is found in may last no longer than this
  // statement.
  ticket.paper = *FindPaper(target->GetInfo(), "A4");
  ticket.copies = 2;
  ticket.duplex = Duplex::e_short_edge;
  ticket.color_mode = ColorMode::e_gray;
  target->Submit(path, ticket, m_no_cancel);
  const flx::TestPrinter::Job job = mp_printer->TakeJob();
  // Compared this way, a failure doesn't print 200000 letters.
  EXPECT_TRUE(job.document == document);
  std::string name = "a b";
  for (int i = 0; i < 62; ++i) name += "\u00E4";
  for (const std::string option : {"MEDIA=iso_a4_210x297mm\n", "COPIES=2\n", "SIDES=two-sided-short-edge\n",
                                   "PRINT_COLOR_MODE=monochrome\n", "PRINT_SCALING=none\n"})
    EXPECT_THAT(job.options, HasSubstr("IPP_" + option));
  // The line break in the title has become a space. The one behind the name shows that it ends
  // after 62 letters, and that the other 138 are gone.
  EXPECT_THAT(job.options, HasSubstr("IPP_JOB_NAME=" + name + "\n"));
}

TEST_F(Printer, ACancelledJobIsntInTheWayOfTheNext) {
  const Ref<IPackageTarget> target = PrinterTarget::New(mp_printer->GetUri());
  const std::string path = m_files.Write("job", "%PDF-1.7\n%%EOF\n");
  std::atomic<bool> cancel = false;
  // The system still accepts connections for a stopped process, so Submit waits for an answer
  // instead of being refused. It is cancelled after about 50 ms, and the printer goes on some 400
  // ms later.
  mp_printer->Freeze();
  std::thread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    cancel = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(400));
    mp_printer->GoOn();
  });
  EXPECT_THROW(target->Submit(path, {}, cancel), Exception);
  // The printer must be running again before the next job, and the thread uses cancel until then.
  user.join();
  EXPECT_FALSE(mp_printer->HasJob());
  target->Submit(path, {}, m_no_cancel);
  EXPECT_EQ(mp_printer->TakeJob().document, "%PDF-1.7\n%%EOF\n");
}

TEST_F(Printer, IsRefusedWithAReason) {
  const std::string host = mp_printer->GetUri().substr(6);
  const struct {
    std::string name, reason;
  } cases[] = {
      {"no-such-queue", "There is no printer \"no-such-queue\""},
      {"ipp://localhost:1/ipp/print", "The printer at localhost doesn't answer"},
      {"ipp://" + host + "/other", "The printer refuses: "},
      {"ipps://" + host, "ipps://"},
      {"http://" + host, "ipp://"},
      {"ipp://user:secret@" + host, "login"},
      {"ipp://", "address"},
  };
  for (const auto& c : cases) {
    try {
      PrinterTarget::New(c.name);
      ADD_FAILURE() << c.name;
    } catch (const Exception& failure) {
      EXPECT_THAT(failure.what(), HasSubstr(c.reason)) << c.name;
      // The message may speak of the login but must not repeat the password.
      EXPECT_THAT(failure.what(), testing::Not(HasSubstr("secret")));
    }
  }
}

}  // namespace
}  // namespace folivex::Printing
