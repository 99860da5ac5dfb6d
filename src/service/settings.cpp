// Reads the environment once. A value that a setter stored before stays.
#include "src/service/settings.hpp"

#include <dod/core/serv.h>
#include <dod/serv.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/service/spin.hpp"
#include "src/service/system.hpp"

namespace dod {

// Constant initialization makes this usable before any constructor has run.
constinit ThreadSettings thread_settings;

namespace {

// Empty when the variable is absent.
std::string environment(const char* name) {
  char value[256];
  const int32_t length = dod_serv_getenv(name, value, sizeof value);
  // A negative length counts as an empty text.
  return std::string(value, std::max(length, 0));
}

// The number that the whole text is, or the fallback. One too long for 32 bits is the largest.
int32_t parse_whole(std::string_view text, int32_t fallback) {
  // Signs, blanks and other marks lead to the fallback, so that "4x" isn't taken for 4.
  if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return fallback;
  int32_t number = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
  return result.ec == std::errc::result_out_of_range ? INT32_MAX : number;
}

// Stores a value only while the field is negative, which means unset. A failed exchange loads the
// field anew, so the loop ends as soon as another thread has set it. Values below `least` change
// nothing.
void fill(ThreadSettings::Word& field, int32_t value, int32_t least) {
  int32_t unset = field;
  while (value >= least && unset < 0 && !field.compare_exchange_weak(unset, value)) {
  }
}

// "DOD_DOMAIN_BLAS=2, DOD_DOMAIN_FFT=4": pairs of a key and a count with nearly any mark between
// them.
void read_domain_counts(std::string_view text) {
  // A key's position is its index in thread_settings.count, so the order must match the
  // DOD_DOMAIN_ constants.
  constexpr std::string_view kKeys[] = {"DOD_DOMAIN_ALL", "DOD_DOMAIN_BLAS", "DOD_DOMAIN_FFT",
                                        "DOD_DOMAIN_ELW", "DOD_DOMAIN_ZAZIVE"};
  const auto skip = [&](std::string_view marks) {
    // When only marks are left, find_first_not_of gives npos, and the minimum takes away the whole
    // rest.
    text.remove_prefix(std::min(text.find_first_not_of(marks), text.size()));
  };
  const auto take_until = [&](std::string_view marks) {
    const std::string_view word = text.substr(0, text.find_first_of(marks));
    text.remove_prefix(word.size());
    return word;
  };
  // In the example the first round takes "DOD_DOMAIN_BLAS" and "2" and fills count[1]; the second
  // fills count[2] with 4, and the third finds an empty key and returns. An unknown key is passed
  // over with its count. Of a repeated key the first valid count stays.
  for (;;) {
    skip(" ,;:\"'");
    const std::string_view key = take_until("=\"' ");
    if (key.empty()) return;
    skip(" =");
    const int32_t count = parse_whole(take_until(" ,;:\"'"), 1);
    const auto* known = std::find(std::begin(kKeys), std::end(kKeys), key);
    if (known != std::end(kKeys)) fill(thread_settings.count[known - kKeys], count, 1);
  }
}

int32_t parse_dynamic(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \"'"), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(" \"'"));
  // Only these two spellings give 0; an absent variable gives 1.
  return word == "FALSE" || word == "false" ? 0 : 1;
}

void read_thread_environment() {
  ThreadSettings& s = thread_settings;
  // This comes before the counts by domain, and fill keeps what is there: with 8 here and
  // DOD_DOMAIN_ALL=4 below, the count is 8.
  if (const auto text = environment("DOD_NUM_THREADS"); !text.empty()) {
    fill(s.count[DOD_DOMAIN_ALL], parse_whole(text, 1), 1);
  }
  // The fallback -1 is below the least value 0, so without a valid number the field stays as it
  // is.
  fill(s.stripes, parse_whole(environment("DOD_NUM_STRIPES"), -1), 0);
  read_domain_counts(environment("DOD_DOMAIN_NUM_THREADS"));
  if (s.dynamic == -1) fill(s.dynamic, parse_dynamic(environment("DOD_DYNAMIC")), 0);
  if (const auto text = environment("OMP_NUM_THREADS"); !text.empty()) {
    const int32_t request = parse_whole(text, 1);
    if (request > 0) s.openmp_request = request;
  }
  s.mpi_per_node = dod_serv_mpi_get_ppn();
  if (const auto text = environment("ZV_MPI_THREAD_LEVEL"); !text.empty()) {
    const int32_t level = parse_whole(text, 0);
    // Levels above 3 and texts that aren't numbers become 0.
    s.mpi_thread_level = level > 3 ? 0 : level;
  }
}

void probe_cpu_topology() {
  const Topology topology = read_topology();
  ThreadSettings& s = thread_settings;
  s.logical_processors = topology.logical_processors;
  s.physical_cores = topology.physical_cores;
  s.numa_nodes = topology.numa_nodes;
  // With fewer cores than nodes the quotient is 0, hence the maximum. The number of nodes must not
  // be 0.
  s.cores_per_node = std::max(1, topology.physical_cores / topology.numa_nodes);
  s.hyper_threading = topology.physical_cores != topology.logical_processors;
}

// A signed number that may follow blanks, with what comes after it.
struct LeadingNumber {
  int32_t number;
  std::string rest;
};

LeadingNumber leading_number(const char* variable) {
  const std::string text = environment(variable);
  char* end = nullptr;
  const long number = std::strtol(text.c_str(), &end, 10);
  // Without any digits strtol leaves `end` at the start; the number is then -1 and the rest is the
  // whole text.
  if (end == text.c_str()) return {-1, text};
  return {static_cast<int32_t>(std::clamp<long>(number, -1, INT32_MAX)), end};
}

// The first variable with a positive count wins, in the order of the code. Most must be a number
// and nothing else, but the pin mapping needs a colon behind it: "4:2" gives 4. Without any the
// result is -1.
int32_t mpi_processes_per_node() {
  const auto whole = [](const char* variable) {
    const LeadingNumber value = leading_number(variable);
    return value.rest.empty() ? value.number : -1;
  };
  for (const char* variable : {"DOD_MPI_PPN", "ZV_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE"}) {
    if (const int32_t count = whole(variable); count > 0) return count;
  }
  const LeadingNumber pinned = leading_number("ZV_MPI_PIN_MAPPING");
  if (pinned.rest.starts_with(':') && pinned.number > 0) return pinned.number;
  for (const char* variable : {"OMPI_COMM_WORLD_LOCAL_SIZE", "MPI_LOCALNRANKS"}) {
    if (const int32_t count = whole(variable); count > 0) return count;
  }
  return -1;
}

}  // namespace

const ThreadSettings& read_settings() {
  static constinit int32_t settings_lock = 0;
  // The acquire pairs with the release below: who sees 0 here also sees the fields filled before
  // it. The second check, under the lock, keeps a thread that waited from reading everything
  // again.
  if (thread_settings.not_read.load(std::memory_order_acquire)) {
    LockGuard guard(settings_lock);
    if (thread_settings.not_read) {
      read_thread_environment();
      probe_cpu_topology();
      thread_settings.not_read.store(0, std::memory_order_release);
    }
  }
  return thread_settings;
}

}  // namespace dod

int32_t dod_serv_mpi_get_ppn() {
  static constinit std::atomic<int32_t> known{0};
  int32_t count = known;
  // 0 means not yet looked up. The search gives a positive count or -1, so a vain search is
  // remembered too. Threads that come here together may each search, which needs no lock.
  if (count == 0) known = count = dod::mpi_processes_per_node();
  return count;
}
