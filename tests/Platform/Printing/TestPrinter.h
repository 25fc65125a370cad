/*
 * Runs a message bus and a printer as child processes, with all their files in a scratch folder.
 * The constructor starts the bus, waits for its socket, starts the printer with the bus's address
 * and waits until it accepts connections. For each job the printer runs the take-job script, which
 * leaves the options and the document as files; TakeJob waits for these and reads them. The
 * destructor ends both processes before the folder goes.
 */
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <fstream>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "Platform/Scratch.h"

namespace flx {

// A printer of this computer, which keeps what it is sent. It is a program of the printing system, and wants
// a message bus.
class TestPrinter {
public:
  struct Job {
    // A line for each, as in "IPP_COPIES=2".
    std::string options;
    std::string document;
  };

  TestPrinter() : m_port(FindFreePort()) {
    const std::string bus = "unix:path=" + m_files.Path("bus");
    m_files.Write("bus.conf",
                  "<busconfig><listen>" + bus +
                      "</listen><policy context=\"default\"><allow own=\"*\"/><allow "
                      "send_destination=\"*\"/><allow receive_sender=\"*\"/></policy></busconfig>");
    // Runs for each job.
    m_files.Write("take-job",
                  "#!/bin/sh\ncd \"$(dirname \"$0\")\"\nenv | grep ^IPP_ | sort >options\n"
                  "cp \"$1\" document\nmv options job-options\n");
    std::filesystem::permissions(m_files.Path("take-job"), std::filesystem::perms::owner_all);
    std::filesystem::create_directory(m_files.Path("spool"));

    // With --nofork the bus stays the process that was started, so the destructor can end it by
    // its number.
    m_bus = Start({"dbus-daemon", "--config-file=" + m_files.Path("bus.conf"), "--nofork"});
    WaitFor([&] { return std::filesystem::exists(m_files.Path("bus")); }, "the message bus");
    // The option -c names the script to run for each job, -f the format that is accepted, and -2
    // offers printing on both sides.
    m_printer = Start({"/usr/sbin/ippeveprinter", "-r", "off", "-n", "localhost", "-p",
                       std::to_string(m_port), "-d", m_files.Path("spool"), "-2", "-s", "10,10", "-f",
                       "application/pdf", "-c", m_files.Path("take-job"), "Test"},
                      "DBUS_SYSTEM_BUS_ADDRESS=" + bus);
    WaitFor([&] { return IsListening(); }, "the printer");
  }
  TestPrinter(const TestPrinter&) = delete;
  TestPrinter& operator=(const TestPrinter&) = delete;
  ~TestPrinter() {
    for (const pid_t process : {m_printer, m_bus}) {
      // SIGKILL ends a process even while it is frozen.
      kill(process, SIGKILL);
      waitpid(process, nullptr, 0);
    }
  }

  std::string GetUri() const { return "ipp://localhost:" + std::to_string(m_port) + "/ipp/print"; }
  // Waits for the next one.
  Job TakeJob() const {
    WaitFor([&] { return HasJob(); }, "a job");
    Job job{m_files.Read("job-options"), m_files.Read("document")};
    // Makes HasJob false until the next job. The document may stay, as the script overwrites it.
    std::filesystem::remove(m_files.Path("job-options"));
    return job;
  }
  // The script renames its options to this name last, after copying the document, so both are
  // complete once the file exists.
  bool HasJob() const { return std::filesystem::exists(m_files.Path("job-options")); }

  // Answers nobody until it goes on.
  void Freeze() const { kill(m_printer, SIGSTOP); }
  void GoOn() const { kill(m_printer, SIGCONT); }

private:
  static sockaddr_in GetAddress(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    return address;
  }
  // Port 0 lets the system choose, and getsockname tells its choice. The socket is closed again so
  // that the printer can take the port.
  static int FindFreePort() {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = GetAddress(0);
    socklen_t size = sizeof address;
    const bool is_found = bind(listener, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
                          getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) == 0;
    close(listener);
    if (!is_found) throw std::runtime_error("no free port");
    return ntohs(address.sin_port);
  }
  bool IsListening() const {
    // Each try needs a new socket, since one that failed to connect can't be relied on for
    // another.
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = GetAddress(m_port);
    const bool is_connected =
        connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(client);
    return is_connected;
  }

  static void WaitFor(const std::function<bool()>& condition, const std::string& what) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    // Checks the condition before the time, so that what is already there never counts as late.
    while (!condition()) {
      if (std::chrono::steady_clock::now() > end) throw std::runtime_error(what + " didn't come");
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }

  // Takes the words by value because posix_spawnp wants pointers to writable text. They point into
  // words and variable, which mustn't change until the process is started. A variable given by the
  // caller takes the place of LC_ALL=C.
  pid_t Start(std::vector<std::string> words, std::string variable = "LC_ALL=C") const {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    // Goes before the inherited entries, as getenv usually finds the first of two with the same
    // name.
    std::vector<char*> environment = {variable.data()};
    for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);
    posix_spawn_file_actions_t output;
    posix_spawn_file_actions_init(&output);
    // Both processes write to the same log, and O_APPEND keeps them from overwriting each other's
    // lines.
    posix_spawn_file_actions_addopen(&output, 1, m_files.Path("log").c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                     0600);
    // Must follow the opening of the log, or errors would go to the old standard output.
    posix_spawn_file_actions_adddup2(&output, 1, 2);
    pid_t process = 0;
    const int error =
        posix_spawnp(&process, arguments[0], &output, nullptr, arguments.data(), environment.data());
    posix_spawn_file_actions_destroy(&output);
    // The error is returned, not left in errno.
    if (error != 0) throw std::runtime_error(words[0] + " can't be started: " + std::strerror(error));
    return process;
  }

  // Declared first, so it is there when the constructor starts and is removed last.
  const Scratch m_files;
  const int m_port;
  pid_t m_bus = 0, m_printer = 0;
};

}  // namespace flx
