// Four processes, played by threads, transform one line together. What a descriptor's maker brings
// stands here in plain loops.
#include <dod/dft.h>

#include <barrier>
#include <cstring>
#include <thread>

#include "tests/dft/sums.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

// Plays a transform of 8 * 3 * 20 = 480 elements that four threads share, 120 each. The library's
// nine-step routine calls back into the functions below: exchange() and distribute() move data
// between and within processes, along_b(), along_a() and along_n() transform one factor of the
// length each, with the twiddle factors applied in along_a(). The callbacks find their process
// through a pointer to its Process, and the threads meet at one barrier. A row holds 3 * 5
// elements and 2 of padding, so the pitch is 17.
constexpr int64_t kProcesses = 4, kB = 8, kA = 3, kN = 20, kLength = kB * kA * kN, kPad = 2;
constexpr int64_t kOwnN = kN / kProcesses, kPitch = kOwnN * kA + kPad;

// One process as its callbacks see it. The array behind sent and the barrier belong to run() and
// are shared by all threads; a process writes only the slot of its own index.
template <class T>
struct Process {
  int64_t index;
  int sign;
  const void** sent;  // by all processes
  std::barrier<>& all_here;
};

template <class T>
T factor(int sign, int64_t m, int64_t n) {
  // The remainder comes first so that the angle stays below one turn. The value is computed in
  // double and then rounded to T.
  return T(std::polar(1.0, sign * 2 * std::numbers::pi * (m % n) / n));
}

template <class T>
void exchange(const void* send, int64_t count, int32_t precision, void* receive, int64_t, int32_t,
              void* communicator) {
  const auto& me = *static_cast<Process<T>*>(communicator);
  EXPECT_EQ(precision, sizeof(T) == 8 ? DOD_DFT_SINGLE : DOD_DFT_DOUBLE);
  // The count is in real numbers, two to an element: in single precision a count of 68 is 272
  // bytes, or 34 elements.
  const int64_t bytes = count * sizeof(T) / 2;
  me.sent[me.index] = send;
  // All pointers must be posted before one of them is read. The barrier also makes the other
  // threads' writes visible.
  me.all_here.arrive_and_wait();
  for (int64_t p = 0; p < kProcesses; ++p) {
    // From the buffer of process p, take the piece meant for this process and put it at place p.
    std::memcpy(static_cast<char*>(receive) + p * bytes,
                static_cast<const char*>(me.sent[p]) + me.index * bytes, bytes);
  }
  // Wait again, because a process that returned early could change its send buffer while others
  // still copy from it.
  me.all_here.arrive_and_wait();
}

void distribute(void* to, const void* x, int64_t pieces, int64_t block_bytes, int64_t piece_bytes,
                int32_t processes, int32_t size_a, int32_t pad_bytes) {
  for (int64_t i = 0; i < pieces; ++i) {
    // Pieces go round the processes first, then along a, then to the next row. With 4 processes
    // and size_a 3, piece 17 goes to block 1, a = 1, row 1.
    const int64_t a = i / processes % size_a, row = i / processes / size_a;
    std::memcpy(static_cast<char*>(to) + i % processes * block_bytes +
                    row * (size_a * piece_bytes + pad_bytes) + a * piece_bytes,
                static_cast<const char*>(x) + i * piece_bytes, piece_bytes);
  }
}

// Transforms the 15 columns over all 8 rows and leaves the padding alone. The sign is a template
// argument because the callback receives none; the table of routines holds one instance for each
// direction.
template <class T, int kSign>
void along_b(void*, void* data) {
  for (int64_t i = 0; i < kA * kOwnN; ++i) {
    test::transform_line(static_cast<T*>(data) + i, {kB, kPitch}, kSign);
  }
}

template <class T>
void along_a(void* handle, dod_cfft_transform, void* rows, void*, int64_t, int64_t, int64_t first,
             int64_t count, int64_t own_n, int64_t pitch, int64_t size_a, int32_t) {
  const auto& me = *static_cast<Process<T>*>(handle);
  for (int64_t b = first; b < first + count; ++b) {
    for (int64_t i = 0; i < own_n; ++i) {
      // The pointer rows stands at row first, so the offset is relative, while the factors below
      // need b itself.
      T* x = static_cast<T*>(rows) + (b - first) * pitch + i;
      // Joins the factors 8 and 3 before the transform along a: row 5 at a = 2 is turned by 10/24.
      for (int64_t a = 0; a < size_a; ++a) x[a * own_n] *= factor<T>(me.sign, b * a, kA * kB);
      test::transform_line(x, {size_a, own_n}, me.sign);
      for (int64_t a = 0; a < size_a; ++a) {
        // After that transform, b + kB * a is the frequency within the first 24, and it meets the
        // element's index along n. For process 2, i = 1, b = 5 and a = 1 the turn is 11 * 13 /
        // 480.
        x[a * own_n] *= factor<T>(me.sign, (me.index * own_n + i) * (b + kB * a), kLength);
      }
    }
  }
}

template <class T>
void along_n(void* handle, dod_cfft_transform, void* to, const void* from, void* buffer,
             int64_t first, int64_t count, int64_t own_n, int64_t pitch, int64_t size_a,
             int64_t own_b, int64_t processes) {
  T* line = static_cast<T*>(buffer);
  for (int64_t b = first; b < first + count; ++b) {
    for (int64_t a = 0; a < size_a; ++a) {
      // The line lies in one stretch per process. With own_b 2, pitch 17 and own_n 5, the stretch
      // of p = 3, b = 1, a = 2 starts at 7 * 17 + 10 = 129. Results return to the same offsets,
      // and since the line is gathered whole first, to and from may be the same memory.
      const auto place = [=](int64_t p) { return (p * own_b + b) * pitch + a * own_n; };
      for (int64_t p = 0; p < processes; ++p) {
        std::copy_n(static_cast<const T*>(from) + place(p), own_n, line + p * own_n);
      }
      test::transform_line(line, {kN, 1}, static_cast<Process<T>*>(handle)->sign);
      for (int64_t p = 0; p < processes; ++p) {
        std::copy_n(line + p * own_n, own_n, static_cast<T*>(to) + place(p));
      }
    }
  }
}

// Returns a value that tells this route apart from the statuses 0 and DOD_DFT_NO_MEMORY expected
// of the shared one.
template <class T>
int32_t whole(dod_cfft_descriptor*, void*, void*, int32_t direction) {
  return 70 + direction;
}

template <class T>
class DftNineStep : public test::ThreadedTest {
 protected:
  // What all processes return, and their results one after the other.
  std::vector<int32_t> run(test::Vector<T> x, int sign, test::Vector<T>& y) {
    const dod_cfft_routines routines = {{},         exchange<T>, whole<T>,       distribute,
                                        along_a<T>, along_n<T>,  along_b<T, -1>, along_b<T, 1>};
    const auto compute = sizeof(T) == 8 ? dod_cfft_compute_1d_c2c_9step_single
                                        : dod_cfft_compute_1d_c2c_9step_double;
    const void* sent[kProcesses];
    std::barrier<> all_here(kProcesses);
    std::vector<int32_t> status(kProcesses);
    std::vector<std::thread> processes;
    for (int64_t p = 0; p < kProcesses; ++p) {
      processes.emplace_back([&, p] {
        Process<T> me = {p, sign, sent, all_here};
        // Both hold 8 rows of 17 elements, padding included, though only 120 of the 136 are
        // results in the end.
        test::Vector<T> work(kB * kPitch), result(kB * kPitch);
        const dod_cfft_comm_info group = {
            kProcesses, &me, sizeof(T) == 8 ? 35 : 36, work.data(), &me, &me, kB * kPitch};
        dod_cfft_descriptor d = {&me, kPad * sizeof(T), 0, 0, kN, kA, kB, &routines, &group};
        // Sign -1 is passed as direction 1 and sign 1 as direction 0. The threads share x, y and
        // status without a lock, since each one keeps to its own 120 elements and its own status.
        status[p] = compute(&d, &x[p * kLength / kProcesses], result.data(), sign < 0 ? 1 : 0);
        std::copy_n(result.data(), kLength / kProcesses, &y[p * kLength / kProcesses]);
      });
    }
    // The threads refer to locals of this function, so they must end before it returns.
    for (std::thread& process : processes) process.join();
    return status;
  }
};
TYPED_TEST_SUITE(DftNineStep, test::ComplexPrecisions);

TYPED_TEST(DftNineStep, TransformsALineOfSeveralProcesses) {
  using T = TypeParam;
  const test::Vector<T> x = test::random_vector<T>(kLength);
  for (const int sign : {-1, 1}) {
    test::Vector<T> expected = x, y(kLength);
    test::transform_line(expected.data(), {kLength, 1}, sign);
    EXPECT_EQ(this->run(x, sign, y), std::vector<int32_t>(kProcesses, 0));
    EXPECT_LT(test::max_difference(y, expected), 4 * test::tolerance<T>(kLength));
  }
  // Nobody waits for a process without memory.
  test::Vector<T> y(kLength);
  // If one process left without arriving at the barrier, the others would wait there and the joins
  // in run() would not end. So this also checks that all four give up together.
  const test::FailingAllocation failing(1, true);
  EXPECT_EQ(this->run(x, -1, y), std::vector<int32_t>(kProcesses, DOD_DFT_NO_MEMORY));
}

// Twelve elements cannot be divided evenly among 8 processes. The call must then go to whole(),
// which gives 70 + 1 and touches no data, so null pointers will do.
TYPED_TEST(DftNineStep, LeavesUnevenLinesToTheMaker) {
  const dod_cfft_routines routines = {.whole = whole<TypeParam>};
  const dod_cfft_comm_info group = {.process_count = 8};
  dod_cfft_descriptor d = {.size_n = 12, .routines = &routines, .comm_info = &group};
  EXPECT_EQ(dod_cfft_compute_1d_c2c_9step_double(&d, nullptr, nullptr, 1), 71);
}

TEST(DftTeams, RunACallbackOnEveryThread) {
  dod_serv_set_num_threads(3);
  for (const auto run : {dod_conv_do_parallel, dod_cfft_do_parallel}) {
    int32_t sizes[3] = {};
    // Each thread adds the number of threads to its own slot: a thread left out would leave 0, and
    // one called twice 6.
    run([](int32_t thread, int32_t threads,
           void* sizes) { static_cast<int32_t*>(sizes)[thread] += threads; },
        sizes);
    for (const int32_t size : sizes) EXPECT_EQ(size, 3);
  }
}

}  // namespace
