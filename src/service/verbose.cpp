// What verbose mode prints: a banner once, then a line for every call that the core library
// reports.
#include <dod/core/serv.h>
#include <dod/serv.h>
#include <omp.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "core/service/profile.hpp"
#include "core/service/spin.hpp"
#include "src/service/gnu_openmp.hpp"

namespace dod {
namespace {

// A text that grows piece by piece and is cut where its room ends.
class Text {
 public:
  // The numbers in the attribute count the hidden object pointer as argument 1, so the format is
  // the second and its values start at the third.
  __attribute__((format(printf, 2, 3))) void append(const char* format, ...) {
    const int room = sizeof text_ - length_;
    va_list values;
    va_start(values, format);
    // Returns the length that the whole piece would have had, or a negative number on failure, but
    // writes no more than room - 1 characters and a closing zero.
    const int wanted = std::vsnprintf(text_ + length_, room, format, values);
    va_end(values);
    // With 390 characters present, room is 10: a piece of 25 moves the length by 9 to 399, where
    // the closing zero stands. So room never falls below 1, and a failed piece counts as empty.
    length_ += std::clamp(wanted, 0, room - 1);
  }
  const char* get() const { return text_; }

 private:
  char text_[400] = "";
  int length_ = 0;
};

void append_interface(Text& text, int32_t code) {
  switch (code) {
    case 0:
      return;
    case -1:
      return text.append(" cdecl");
    case 1:
      return text.append(" lp64");
    case 2:
      return text.append(" ilp64");
    default:
      return text.append(" iface%x", code);
  }
}

// The table may have gaps, hence the test for null. A code without a name is shown in hexadecimal,
// so -1 gives ?ffffffff.
void append_branch(Text& text, int32_t code) {
  if (code >= 0 && code < kBranches && kBranchNames[code]) {
    text.append(" CNR:%s", kBranchNames[code]);
  } else {
    text.append(" CNR:?%x", code);
  }
}

void append_time(Text& text, double seconds) {
  // The negated test also catches a NaN, which would otherwise fall through to the last line.
  if (!(seconds > 0)) return text.append("0.00s");
  if (seconds > 1) return text.append("%.2fs", seconds);
  // Each step turns the value into the next smaller unit until it exceeds 1: 0.0025 becomes
  // 2.50ms, 0.0000004 becomes 400ns.
  if ((seconds *= 1000) > 1) return text.append("%.2fms", seconds);
  if ((seconds *= 1000) > 1) return text.append("%.2fus", seconds);
  text.append("%.0fns", seconds * 1000);
}

void append_thread_counts(Text& text) {
  constexpr struct {
    const char* name;
    int32_t code;
  } kDomains[] = {{"BLAS", DOD_DOMAIN_BLAS},
                  {"FFT", DOD_DOMAIN_FFT},
                  {"ELW", DOD_DOMAIN_ELW},
                  {"ZAZIVE", DOD_DOMAIN_ZAZIVE}};
  const int32_t all = dod_serv_get_max_threads();
  text.append(" NThr:%d", all);
  for (const auto& domain : kDomains) {
    const int32_t own = dod_serv_domain_get_max_threads(domain.code);
    // Only domains that differ are listed, as in NThr:8,FFT:4. A count that the calling thread has
    // set for itself applies to all domains, so then none is listed.
    if (own != all) text.append(",%s:%d", domain.name, own);
  }
}

// The file is opened anew for each text, so that it can be moved away or read meanwhile. One write
// for each text keeps those of several threads apart.
void print(std::string text) {
  const char* const name = dod_serv_verbose_output_file_mode();
  if (*name) {
    if (FILE* file = std::fopen(name, "a")) {
      std::fputs(text.c_str(), file);
      std::fclose(file);
      return;
    }
    // The warning joins the text in one string, so that both still go out in a single write.
    text.insert(0, "DOD_VERBOSE WARNING: unable to open output file. Print to STDOUT\n");
  }
  std::fputs(text.c_str(), stdout);
}

Text banner(int32_t interface_code) {
  constexpr int kPatch = 2;
  const dod_version version = dod_serv_get_version();
  Text text;
  text.append("DOD_VERBOSE Telvar %d.%d", version.major, version.minor);
  if (version.update > 0) text.append(" Update %d", version.update);
  text.append(" Patch %d %s build %s for %s %s, Linux %.2fGHz", kPatch, version.status,
              version.build, version.architecture, version.processors,
              dod_serv_get_max_cpu_frequency());
  append_interface(text, interface_code);
  text.append(" corvane_thread");
  return text;
}

}  // namespace
}  // namespace dod

void dod_serv_print_verbose_header(int32_t interface_code) {
  static constinit std::atomic<bool> printed{false};
  static constinit int32_t lock = 0;
  if (printed.load(std::memory_order_acquire)) return;
  dod::LockGuard guard(lock);
  // Another thread may have printed the banner while this one waited for the lock.
  if (printed) return;
  dod::print(std::string(dod::banner(interface_code).get()) + "\n");
  // Set only after printing, so a thread that passes the first check without the lock can rely on
  // the banner being out already.
  printed.store(true, std::memory_order_release);
}

void dod_serv_print_verbose_info(int32_t interface_code, const char* description, double seconds) {
  dod::Text state;
  dod::append_time(state, seconds);
  dod::append_branch(state, dod_serv_cbwr_get(1));
  if (dod_serv_cbwr_get(-1) & dod::kStrict) state.append(",STRICT");
  // The thread number that GNU OpenMP gives comes first; without one, that of the OpenMP runtime
  // in use is taken.
  state.append(" Dyn:%d FastMM:%d TID:%-2d", dod_serv_get_dynamic(),
               dod_serv_get_fast_mm_status() == 0,
               dod::gnu_thread_number().value_or(omp_get_thread_num()));
  dod::append_thread_counts(state);
  // Comes before the line of the call, so that the banner heads the output even if this is the
  // first report.
  dod_serv_print_verbose_header(interface_code);
  // The description is joined outside Text and thus does not count against its 400 characters.
  dod::print(std::string("DOD_VERBOSE ") + description + " " + state.get() + "\n");
}
