// The vector-math threaders: every signature cuts its vectors alike, and the threads work in the
// caller's state. The kernels here only note what they are given, so the vectors need not exist.
#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/vector_math.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "tests/kit/process.hpp"

// A kernel module of our own: the seven functions that the threaders look for.
namespace {
struct State {
  void* callback = nullptr;
  uint32_t mode = 0;
  const void* input = nullptr;
  int32_t status = 0;
};
// Each thread has its own copy, which starts out with the defaults. A worker sees the caller's
// mode or callback only if the threader sets them there through the hooks below.
thread_local State state;
}  // namespace

// C linkage and export keep the plain name visible to a lookup at run time, which is how the
// functions are found through a module handle.
#define HOOK(result, name, ...) extern "C" DOD_EXPORT result dod_elw_kernel_##name(__VA_ARGS__)
HOOK(void*, GetErrorCallBack) { return state.callback; }
HOOK(void, SetErrorCallBack, void* callback) { state.callback = callback; }
HOOK(uint32_t, GetMode) { return state.mode; }
HOOK(void, SetMode, uint32_t mode) { state.mode = mode; }
HOOK(void, SetInterfInputVectorPointer, const void* input) { state.input = input; }
HOOK(int32_t, GetErrStatus) { return state.status; }
HOOK(void, SetErrStatus, int32_t status) { state.status = status; }

// A machine of our own, whatever this one is.
static int32_t nodes = 1, cores_per_node = 8, logical_processors = 16;
int32_t dod_serv_get_ncpus() { return nodes; }
int32_t dod_serv_get_ncorespercpu() { return cores_per_node; }
int32_t dod_serv_get_nlogicalcores() { return logical_processors; }

namespace {

void* own_module() {
  // A null path gives a handle to the running program itself, so lookups through it find the hooks
  // above.
  static void* const module = dlopen(nullptr, RTLD_NOW);
  return module;
}

// One argument of a kernel: where a vector starts, an increment, or a number.
struct Argument {
  enum Kind { kVector, kIncrement, kNumber } kind;
  int64_t value;  // an address, an increment, or what the number was made from
  int64_t element_size = 0;
  // All three fields are compared, so a vector passed on with another element type does not match
  // even at the same address.
  bool operator==(const Argument&) const = default;
};

template <class T>
Argument describe(T* vector) {
  return {Argument::kVector, reinterpret_cast<int64_t>(vector), sizeof(T)};
}
Argument describe(int32_t increment) { return {Argument::kIncrement, increment}; }
Argument describe(dod_half number) { return {Argument::kNumber, number}; }
Argument describe(double number) { return {Argument::kNumber, int64_t(number)}; }
Argument describe(std::complex<double> number) {
  // Both parts go into one number so that neither can be lost or swapped unnoticed: 5 + 7i becomes
  // 7005.
  return {Argument::kNumber, int64_t(number.real() + 1000 * number.imag())};
}

template <class T>
T make(int place) {
  if constexpr (std::is_pointer_v<T>) {
    // The made-up addresses lie 2^44 bytes apart, far more than the largest offset in these tests:
    // 50 million elements of 16 bytes at an increment of 50 span 4 * 10^10 bytes. A moved pointer
    // therefore cannot be mistaken for another argument's.
    return reinterpret_cast<T>(int64_t{place + 1} << 44);
  } else if constexpr (std::is_same_v<T, int32_t>) {
    // Places 1, 5 and 9 get 50 and the other places -2, so both directions are tried, and a mix-up
    // between differing increments shows.
    return place % 4 == 1 ? 50 : -2;
  } else if constexpr (std::is_same_v<T, dod_complex_float> ||
                       std::is_same_v<T, dod_complex_double>) {
    return {float(place), 7};
  } else {
    return T(place);
  }
}

struct Call {
  int32_t n;
  std::vector<Argument> arguments;
};
std::mutex calls_lock;
std::vector<Call> calls;

// Instantiated with a signature's own argument types, this has exactly the type of kernel that the
// threader takes. The lock is needed because the shares may run at the same time.
template <class... Arguments>
void note(int32_t n, Arguments... arguments) {
  std::lock_guard guard(calls_lock);
  calls.push_back({n, {describe(arguments)...}});
}

// Checks that the shares follow each other over n elements in every vector.
void expect_shares(const std::vector<Argument>& whole, int32_t n, int shares) {
  ASSERT_EQ(int(calls.size()), shares);
  const auto moved = [&](int64_t start) {
    std::vector<Argument> at = whole;
    for (size_t i = 0; i < at.size(); ++i) {
      if (at[i].kind != Argument::kVector) continue;
      // A vector is strided only if an increment directly follows it in the argument list. With
      // doubles and an increment of 50, a share that starts at element 13 begins 13 * 50 * 8 =
      // 5200 bytes further on; without an increment it is 104.
      const bool strided = i + 1 < at.size() && at[i + 1].kind == Argument::kIncrement;
      at[i].value += start * (strided ? at[i + 1].value : 1) * at[i].element_size;
    }
    return at;
  };
  int64_t start = 0;
  for (int share = 0; share < shares; ++share) {
    const auto next = moved(start);
    // Shares are noted in whatever order the threads arrive, so each is looked up by its
    // arguments. The length found then gives the start of the next one.
    const auto found = std::find_if(calls.begin(), calls.end(),
                                    [&](const Call& call) { return call.arguments == next; });
    ASSERT_NE(found, calls.end()) << "no share starts at " << start;
    // The remainder goes to the first shares, one element each: 103 elements in 4 shares make 26,
    // 26, 26 and 25.
    EXPECT_EQ(found->n, n / shares + (share < n % shares));
    start += found->n;
  }
  EXPECT_EQ(start, n);
}

// The unnamed last parameter is there only for its type, from which the kernel's argument types
// are deduced; its value is null and is not used.
template <class Threader, class... Arguments>
void expect_threader(const char* name, Threader threader, void (*)(int32_t, Arguments...)) {
  SCOPED_TRACE(name);
  struct Case {
    int32_t n;
    int threads, shares;
  };
  // With 50 million elements an offset leaves the range of 32 bits.
  for (const Case& c :
       {Case{0, 8, 1}, {99, 8, 1}, {100, 1, 1}, {100, 8, 8}, {103, 4, 4}, {50000000, 8, 8}}) {
    dod_serv_set_num_threads(c.threads);
    // Without a module there is no state to carry over, but the vectors must be cut in the same
    // way.
    for (void* const module : {own_module(), static_cast<void*>(nullptr)}) {
      calls.clear();
      int place = 0;
      // Braces fix the evaluation from left to right, so each argument gets its own place number
      // in order. In a call with parentheses the order of place++ would be open.
      const std::tuple<Arguments...> given{make<Arguments>(place++)...};
      std::apply(
          [&](auto... arguments) {
            threader(note<Arguments...>, c.n, arguments..., 1, module);
            expect_shares({describe(arguments)...}, c.n, c.shares);
          },
          given);
    }
  }
}

TEST(VectorMath, EverySignatureVisitsEachElementOnce) {
  dod_serv_set_dynamic(0);
#define CHECK(name, parameters, share)                 \
  expect_threader(#name, dod_elw_serv_threader_##name, \
                  static_cast<void (*)(int32_t, DOD_LIST parameters)>(nullptr));
  DOD_FOR_EACH_VECTOR_MATH_THREADER(CHECK)
}

TEST(VectorMath, MoreThreadsThanElements) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(128);
  calls.clear();
  const auto a = make<const float*>(0);
  const auto y = make<float*>(1);
  dod_elw_serv_threader_s_1i_1o(note, 100, a, y, 1, own_module());
  // There are no empty shares: 28 of the 128 threads go without a call.
  expect_shares({describe(a), describe(y)}, 100, 100);
}

TEST(VectorMath, ThreadsWorkInTheCallersStateAndReturnTheirStatus) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  // Static storage lets the kernel below use the vectors without capturing them, and only a lambda
  // without captures converts to a function pointer.
  static std::vector<double> a(1000, 0), y(1000);
  int mark;
  // The kernel fails where it meets a 1, and reports in y whether its thread has the caller's
  // state.
  const auto kernel = [](int32_t n, const double* from, double* to) {
    // The input pointer is the start of the whole vector in every share, not the start of the
    // share. The status must begin at 0 although the caller's was 3.
    const bool right = state.mode == 77 && state.input == a.data() && state.status == 0;
    for (int32_t i = 0; i < n; ++i) {
      to[i] = right && state.callback;
      if (from[i] == 1) state.status = 5;
    }
  };
  // No failure, one in the first share and one in the last: the status has to reach the caller
  // from either end of the vector.
  for (int failing : {-1, 0, 999}) {
    std::fill(a.begin(), a.end(), 0);
    std::fill(y.begin(), y.end(), 0);
    if (failing >= 0) a[failing] = 1;
    // The old status 3 must not survive: a run without failure leaves 0. The input pointer is null
    // again afterwards, and the callback is kept.
    state = {&mark, 77, nullptr, 3};
    dod_elw_serv_threader_d_1i_1o(kernel, 1000, a.data(), y.data(), 1, own_module());
    EXPECT_EQ(std::count(y.begin(), y.end(), 1.0), 1000);
    EXPECT_EQ(state.status, failing >= 0 ? 5 : 0);
    EXPECT_EQ(state.input, nullptr);
    EXPECT_EQ(state.callback, &mark);
  }
}

int32_t capped(int32_t threads, int32_t n, float cost) {
  // The count is passed by address and lowered in place, and the result is to agree with it.
  const int32_t result = dod_elw_serv_GetMinN(&threads, n, cost);
  EXPECT_EQ(result, threads);
  return result;
}

TEST(VectorMath, DynamicModeGivesThreadsByWork) {
  EXPECT_EQ(capped(100, 200000, 1), 4);
  EXPECT_EQ(capped(100, 1000000, 1), 22);
  EXPECT_EQ(capped(3, 1000000, 1), 3);
  EXPECT_EQ(capped(100, 100, 1), 1);
  // A negative cost or NaN gives one thread, while an infinite cost gives all that were asked for.
  EXPECT_EQ(capped(100, 1000, -1), 1);
  EXPECT_EQ(capped(100, 1000, NAN), 1);
  EXPECT_EQ(capped(100, 1000, INFINITY), 100);

  dod_serv_set_dynamic(1);
  dod_serv_set_num_threads(8);
  calls.clear();
  const auto a = make<const float*>(0);
  const auto y = make<float*>(1);
  dod_elw_serv_threader_s_1i_1o(note, 1000, a, y, 1, nullptr);
  // The same 1000 elements would go to all 8 threads with the dynamic setting off; here the work
  // is too small to divide.
  expect_shares({describe(a), describe(y)}, 1000, 1);
}

// The changed variables stay in this process, and its printed number is the result that the parent
// compares.
FRESH_CASE(eight_cores) {
  logical_processors = 8;
  std::printf("%d", capped(100, 100000, 1));
}
FRESH_CASE(one_processor) {
  cores_per_node = logical_processors = 1;
  std::printf("%d", capped(100, 2000000000, 1000));
}
FRESH_CASE(no_module) {
  void* functions[7];
  int32_t loaded = 0;
  dod_elw_serv_LoadFunctions(nullptr, &functions[0], &functions[1], &functions[2], &functions[3],
                             &functions[4], &functions[5], &functions[6], &loaded);
}
// libm is a module that loads but has none of the hooks, unlike the null handle of the case
// before. The message must name the function that was not found.
FRESH_CASE(strange_module) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(2);
  dod_elw_serv_threader_s_1i_1o(note, 100, make<const float*>(0), make<float*>(1), 1,
                                dlopen("libm.so.6", RTLD_NOW));
}

TEST(VectorMath, OtherMachines) {
  EXPECT_EQ(test::run_fresh("eight_cores").output, "3");
  EXPECT_EQ(test::run_fresh("one_processor").output, "1");
}

TEST(VectorMath, EndsTheProcessWithoutTheModulesFunctions) {
  const test::Outcome none = test::run_fresh("no_module"),
                      strange = test::run_fresh("strange_module");
  EXPECT_EQ(none.status, 2);
  EXPECT_NE(none.output, "");
  EXPECT_EQ(strange.status, 2);
  EXPECT_NE(strange.output.find("dod_elw_kernel_GetErrorCallBack"), std::string::npos)
      << strange.output;
}

}  // namespace
