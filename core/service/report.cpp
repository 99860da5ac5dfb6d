// What the library says to its user: errors, failed allocations, progress, its version.
#include <dod/core/serv.h>
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

// Atomic, since one thread may set the callback while another reports progress.
std::atomic<dod_progress_callback> progress_callback{nullptr};

}  // namespace

void dod_serv_exit(int32_t code) { std::exit(code); }

// Looks the number up and prints its text; an unknown number prints nothing. The count is not
// checked against the format, so message 772 needs one string after it.
void dod_serv_print(int32_t is_error, int32_t message, int32_t text_count, ...) {
  struct Message {
    int32_t number;
    const char* format;
  };
  constexpr Message kMessages[] = {
      {771, "DOD FATAL ERROR: The vector-math kernel module is not loaded.\n"},
      {772, "DOD FATAL ERROR: The vector-math kernel module has no %s.\n"}};
  const auto* const found = std::find_if(std::begin(kMessages), std::end(kMessages),
                                         [=](const Message& m) { return m.number == message; });
  if (found == std::end(kMessages)) return;
  va_list texts;
  va_start(texts, text_count);
  std::vfprintf(is_error ? stderr : stdout, found->format, texts);
  va_end(texts);
}

// Returns 1 for a null block after warning, else 0. The program goes on either way, so the caller
// has to act on the result.
int32_t dod_serv_check_ptr_and_warn(const void* block, const char* routine) {
  if (block) return 0;
  std::fprintf(stderr, "DOD WARNING: %s could not allocate memory and runs without it.\n", routine);
  return 1;
}

int32_t dod_serv_check_ptr(const void* block, const char* routine) {
  return dod_serv_check_ptr_and_warn(block, routine);
}

// The name is printed up to length characters, so it needs no terminating zero.
void dod_serv_xerbla(const char* routine, const int64_t* position, int32_t length) {
  std::fprintf(stderr, "DOD ERROR: Parameter %lld was incorrect on entry to %.*s.\n",
               static_cast<long long>(*position), length, routine);
}

// Compares the first characters only, without regard to case: "n" and "No" match. The two lengths
// are not used.
int32_t dod_serv_lsame(const char* a, const char* b, int32_t, int32_t) {
  return strncasecmp(a, b, 1) == 0;
}

dod_version dod_serv_get_version() {
  return {DOD_VERSION_NUMBERS, "Product", DOD_VERSION, "processors", "x86-64"};
}

const char* dod_serv_verbose_output_file_mode() {
  const char* const name = std::getenv("DOD_VERBOSE_OUTPUT_FILE");
  // An unset variable gives an empty string, so callers never get null.
  return name ? name : "";
}

void dod_serv_set_progress(dod_progress_callback callback) { progress_callback = callback; }

int32_t dod_serv_progress(const int64_t* thread, const int64_t* step, const char* stage,
                          int32_t stage_length) {
  // Read once into a local, so that the callback tested is also the one called, even if another
  // thread replaces it in between. Without one the answer is 0.
  const dod_progress_callback callback = progress_callback;
  return callback ? callback(thread, step, stage, stage_length) : 0;
}
