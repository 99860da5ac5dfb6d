/*
 * Starts the running program a second time with a case's name in its environment, and gathers what
 * it prints and how it ends. FreshCase objects enter their functions in a map during static
 * initialization; in the new process run_requested_case finds the function there, runs it and
 * exits before control returns to main.
 */
#include "tests/kit/process.hpp"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <vector>

extern char** environ;

namespace test {
namespace {

constexpr char kVariable[] = "TEST_FRESH_CASE";

std::map<std::string, void (*)()>& cases() {
  // Made at first use, because FreshCase objects of other source files may register before a map
  // at namespace scope would exist.
  static std::map<std::string, void (*)()> all;
  return all;
}

bool steers_library(const std::string& variable) {
  for (const char* prefix : {"DOD_", "OMP_NUM", "OMPI_", "MPI_", "ZV_"}) {
    if (variable.starts_with(prefix)) return true;
  }
  return false;
}

}  // namespace

FreshCase::FreshCase(const char* name, void (*body)()) { cases()[name] = body; }

Outcome run_fresh(const std::string& fresh_case, const Environment& environment) {
  std::vector<std::string> settings{std::string(kVariable) + "=" + fresh_case};
  for (char** variable = environ; *variable; ++variable) {
    if (!steers_library(*variable)) settings.push_back(*variable);
  }
  for (const auto& [name, value] : environment) settings.push_back(name + "=" + value);
  std::vector<char*> pointers;
  for (std::string& setting : settings) pointers.push_back(setting.data());
  pointers.push_back(nullptr);

  int ends[2];
  if (pipe(ends) != 0) return {"no pipe", -1};
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    dup2(ends[1], STDOUT_FILENO);
    dup2(ends[1], STDERR_FILENO);
    close(ends[0]);
    close(ends[1]);
    char program[] = "/proc/self/exe";
    char* const arguments[] = {program, nullptr};
    execve(program, arguments, pointers.data());
    _exit(127);
  }
  // While the parent held a write end, read would never see the end of the output. Reading comes
  // before waitpid, since a child that fills the pipe blocks until someone reads.
  close(ends[1]);
  Outcome outcome;
  char piece[4096];
  for (ssize_t got; (got = read(ends[0], piece, sizeof piece)) > 0;)
    outcome.output.append(piece, got);
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  // Exit code 3 gives 3; death by signal 9 gives -9.
  outcome.status = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  return outcome;
}

void limit_addresses(uint64_t more) {
  uint64_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlimit limit{pages * sysconf(_SC_PAGESIZE) + more, RLIM_INFINITY};
  setrlimit(RLIMIT_AS, &limit);
}

void run_requested_case() {
  const char* name = std::getenv(kVariable);
  if (!name) return;
  const auto found = cases().find(name);
  if (found == cases().end()) {
    std::fprintf(stderr, "no case %s\n", name);
    std::exit(126);
  }
  found->second();
  std::fflush(nullptr);
  std::exit(0);
}

}  // namespace test
