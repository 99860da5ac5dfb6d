#include "bench/kit/compare.hpp"

#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <numeric>
#include <thread>

namespace bench {
namespace {

// The variable that tells a process which subject it is: "<comparison>/<subject>".
constexpr char kVariable[] = "BENCH_SUBJECT";

struct Entry {
  std::vector<int64_t> sizes;
  std::vector<Subject> subjects;
};

std::map<std::string, Entry>& comparisons() {
  static std::map<std::string, Entry> all;
  return all;
}

void* subject_library = RTLD_DEFAULT;

using Clock = std::chrono::steady_clock;
double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}
double untimed_seconds = 0;

// Seconds for one run. Short runs are repeated, so that the clock and the waking of threads don't
// count; in a long one they don't anyway. Processes that run together follow the clock of the
// first.
double measure(const Subject& subject, const std::function<void()>& run) {
  constexpr double kLeastSeconds = 5e-3, kLongSeconds = 0.1;
  const auto time = [&](int64_t repeats) {
    untimed_seconds = 0;
    const auto start = Clock::now();
    for (int64_t i = 0; i < repeats; ++i) run();
    double seconds = seconds_since(start) - untimed_seconds;
    if (subject.share) subject.share(&seconds, sizeof seconds);
    return seconds;
  };
  if (const double seconds = time(1); seconds >= kLongSeconds) return seconds;
  // Threads that were stopped first have to spread over the processors again.
  constexpr double kWarmUp = 20e-3;
  for (double spent = 0; spent < kWarmUp;) spent += time(1);
  for (int64_t repeats = 1;; repeats *= 4) {
    if (const double seconds = time(repeats); seconds >= kLeastSeconds) return seconds / repeats;
  }
}

// The subject's side of the pipes: a size comes in, the seconds of one run go out.
void serve(const Subject& subject) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // also when it sleeps; mpirun's own children need it, too
  if (!subject.file.empty()) {
    // Its own dependencies first: another OpenMP runtime with the same functions is in this
    // process.
    subject_library = dlopen(subject.file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
    if (!subject_library) {
      std::fprintf(stderr, "%s\n", dlerror());
      return;
    }
  }
  constexpr int64_t kEnd = -1;
  const auto next_size = [&] {
    int64_t size;
    if (read(STDIN_FILENO, &size, sizeof size) != sizeof size) size = kEnd;
    if (subject.share) subject.share(&size, sizeof size);
    return size;
  };
  std::function<void()> run;
  int64_t prepared = kEnd;
  for (int64_t size; (size = next_size()) != kEnd; prepared = size) {
    if (size != prepared) {
      run = nullptr;
      run = subject.prepare(size);
    }
    const double seconds = measure(subject, run);
    if (write(STDOUT_FILENO, &seconds, sizeof seconds) != sizeof seconds) return;
  }
}

// A subject's process, seen from the program that asks.
class Process {
 public:
  Process(const std::string& subject, int processes) : together_(processes > 0) {
    int down[2], up[2];
    if (pipe2(down, O_CLOEXEC) != 0 || pipe2(up, O_CLOEXEC) != 0) std::abort();
    child_ = fork();
    if (child_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);  // a peer that hangs would disturb what runs next
      dup2(down[0], STDIN_FILENO);
      dup2(up[1], STDOUT_FILENO);
      setenv(kVariable, subject.c_str(), 1);
      // The one peer that would stay on one thread unless it is told.
      setenv("BLIS_NUM_THREADS", std::to_string(std::thread::hardware_concurrency()).c_str(), 0);
      if (together_) start_together(processes);
      execl("/proc/self/exe", subject.c_str(), nullptr);
      _exit(127);
    }
    close(down[0]);
    close(up[1]);
    to_ = down[1];
    from_ = up[0];
  }
  ~Process() {
    close(to_);
    tell(answers_ ? SIGCONT : SIGKILL);
    close(from_);
    waitpid(child_, nullptr, 0);
  }
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  // Whether the process has answered every time. One that is gone or never returns from its
  // routine, as threaded peers sometimes do, is not asked again.
  bool answers() const { return answers_; }

  // Seconds, if the process answers.
  double run(int64_t size) {
    constexpr int kPatience = 120000;  // in milliseconds
    tell(SIGCONT);
    double seconds = 0;
    pollfd answer = {from_, POLLIN, 0};
    answers_ = write(to_, &size, sizeof size) == sizeof size && poll(&answer, 1, kPatience) == 1 &&
               read(from_, &seconds, sizeof seconds) == sizeof seconds;
    tell(SIGSTOP);
    return seconds;
  }

 private:
  // On all cores, and as root, too.
  static void start_together(int processes) {
    setenv("OMPI_ALLOW_RUN_AS_ROOT", "1", 1);
    setenv("OMPI_ALLOW_RUN_AS_ROOT_CONFIRM", "1", 1);
    char program[4096] = {};
    if (readlink("/proc/self/exe", program, sizeof program - 1) <= 0) _exit(127);
    execlp("mpirun", "mpirun", "--bind-to", "none", "--oversubscribe", "-n",
           std::to_string(processes).c_str(), program, nullptr);
    _exit(127);
  }

  // Sends a signal to the subject. Those that mpirun has started it would tell too late, and
  // sometimes in another order; it ends when they do.
  void tell(int signal) const {
    if (!together_) {
      kill(child_, signal);
      return;
    }
    const std::string threads = "/proc/" + std::to_string(child_) + "/task";
    std::error_code gone;
    for (const auto& thread : std::filesystem::directory_iterator(threads, gone)) {
      std::ifstream children(thread.path() / "children");
      for (pid_t process; children >> process;) kill(process, signal);
    }
  }

  const bool together_;
  pid_t child_;
  int to_, from_;
  bool answers_ = true;
};

double median(std::vector<double> values) {
  const auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// Whether a subject has had turns enough. Those of slow ones would take minutes, and vary little.
bool suffice(const std::vector<double>& seconds) {
  constexpr size_t kLeastTurns = 3;
  constexpr double kMostSeconds = 0.5, kSecondsOfOneTurn = 5;
  const double all = std::accumulate(seconds.begin(), seconds.end(), 0.0);
  return all > kSecondsOfOneTurn || (seconds.size() >= kLeastTurns && all > kMostSeconds);
}

void compare(benchmark::State& state, const std::string& name, const Entry& entry, int64_t size) {
  std::vector<std::unique_ptr<Process>> processes;
  for (size_t i = 0; i < entry.subjects.size(); ++i) {
    processes.push_back(
        std::make_unique<Process>(name + "/" + std::to_string(i), entry.subjects[i].processes));
  }
  std::vector<std::vector<double>> seconds(processes.size());
  for (auto _ : state) {
    for (size_t i = 0; i < processes.size(); ++i) {
      if (!processes[i]->answers() || suffice(seconds[i])) continue;
      seconds[i].push_back(processes[i]->run(size));
    }
    if (!processes[0]->answers()) {
      return state.SkipWithError((entry.subjects[0].name + " does not run").c_str());
    }
    state.SetIterationTime(seconds[0].back());
  }
  const double ours = median(seconds[0]);
  state.counters[entry.subjects[0].name + "_s"] = ours;
  for (size_t i = 1; i < processes.size(); ++i) {
    if (!processes[i]->answers()) {
      std::fprintf(stderr, "%s does not run %s\n", entry.subjects[i].name.c_str(), name.c_str());
      continue;
    }
    const double theirs = median(seconds[i]);
    state.counters[entry.subjects[i].name + "_s"] = theirs;
    state.counters["vs_" + entry.subjects[i].name] = theirs / ours;
  }
}

}  // namespace

void untimed(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  untimed_seconds += seconds_since(start);
}

void* find_function(const char* name) {
  void* const found = dlsym(subject_library, name);
  if (!found) {
    std::fprintf(stderr, "%s\n", dlerror());
    std::exit(1);
  }
  return found;
}

Comparison::Comparison(std::string name, std::vector<int64_t> sizes,
                       std::vector<Subject> subjects) {
  comparisons()[std::move(name)] = {std::move(sizes), std::move(subjects)};
}

}  // namespace bench

int main(int argc, char** argv) {
  if (const char* which = std::getenv(bench::kVariable)) {
    const std::string subject = which;
    const size_t slash = subject.rfind('/');
    const bench::Entry& entry = bench::comparisons().at(subject.substr(0, slash));
    bench::serve(entry.subjects.at(std::stoi(subject.substr(slash + 1))));
    return 0;
  }
  signal(SIGPIPE, SIG_IGN);
  benchmark::Initialize(&argc, argv);
  if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 1;
  constexpr int kTurns = 7;
  for (const auto& comparison : bench::comparisons()) {
    for (const int64_t size : comparison.second.sizes) {
      const std::string title = comparison.first + "/" + std::to_string(size);
      benchmark::RegisterBenchmark(title.c_str(),
                                   [&comparison, size](benchmark::State& state) {
                                     bench::compare(state, comparison.first, comparison.second,
                                                    size);
                                   })
          ->UseManualTime()
          ->Iterations(kTurns)
          ->Unit(benchmark::kMicrosecond);
    }
  }
  benchmark::RunSpecifiedBenchmarks();
}
