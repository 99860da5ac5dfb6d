// A process's part in one long transform that several share, and teams for callbacks.
//
// The line has size_b * size_a * size_n elements, of which a process holds some rows b at first and
// some columns n' in the end. Between its own transforms along each of the three, all processes
// exchange what they have.
#include <dod/dft.h>
#include <dod/trans.h>

#include <atomic>

#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class T>
struct Precision;
template <>
struct Precision<std::complex<float>> {
  static constexpr int32_t kCode = DOD_DFT_SINGLE;
  static constexpr auto copy = dod_trans_dod_comatcopy2;
};
template <>
struct Precision<std::complex<double>> {
  static constexpr int32_t kCode = DOD_DFT_DOUBLE;
  static constexpr auto copy = dod_trans_dod_zomatcopy2;
};

template <class T>
int32_t transform(dod_cfft_descriptor* d, void* input, void* output, int32_t direction) {
  const dod_cfft_comm_info& group = *d->comm_info;
  const dod_cfft_routines& routines = *d->routines;
  const int64_t processes = group.process_count;
  if (d->size_n % processes) return routines.whole(d, input, output, direction);

  const int64_t a = d->size_a, b = d->size_b, n = d->size_n, own_b = b / processes;
  const int64_t own_n = n / processes;
  const int64_t pitch = own_n * a + d->pad_bytes / int64_t(sizeof(T));
  const int64_t block = group.local_count / processes;
  T *x = static_cast<T*>(input), *y = static_cast<T*>(output);
  T* work = static_cast<T*>(group.work_array);
  const dod_cfft_transform along = direction == 1 ? routines.forward : routines.backward;
  const int threads = threads_for({.bytes = 2.0 * group.local_count * sizeof(T)}, DOD_DOMAIN_FFT);
  std::atomic<int32_t> status = DOD_DFT_OK;

  const auto exchange = [&](T* from, T* to) {
    routines.exchange(from, 2 * block, Precision<T>::kCode, to, 2 * block, Precision<T>::kCode,
                      group.communicator);
  };
  // Calls pass(buffer, rows) for each thread's share. Where memory is short the rows stay as they
  // are, but the process goes on: the others wait for it in the exchanges.
  const auto share = [&](int64_t rows, int64_t room, auto pass) {
    run_team(threads, [&](Member me) {
      const Range mine = me.share(rows);
      if (mine.length == 0) return;
      const Buffer<T> buffer = allocate<T>(room);
      if (buffer) {
        pass(buffer.get(), mine);
      } else {
        status = DOD_DFT_NO_MEMORY;
      }
    });
  };

  run_team(threads, [&](Member me) {
    const Range mine = me.share(own_b);
    if (mine.length == 0) return;
    routines.distribute(work + mine.start * pitch, x + mine.start * n * a,
                        processes * a * mine.length, block * sizeof(T), own_n * sizeof(T),
                        int32_t(processes), int32_t(a), d->pad_bytes);
  });
  exchange(work, y);
  along(d->local_handle, y);
  share(b, a, [&](T* buffer, Range rows) {
    routines.along_a(group.step6_handle, along, y + rows.start * pitch, buffer, d->stage_arg_1,
                     d->stage_arg_2, rows.start, rows.length, own_n, pitch, a, direction);
  });
  exchange(y, work);
  share(own_b, n, [&](T* buffer, Range rows) {
    routines.along_n(group.step7_handle, along, y, work, buffer, rows.start, rows.length, own_n,
                     pitch, a, own_b, processes);
  });
  exchange(y, work);
  run_parts(a, threads, [&](int64_t i) {
    Precision<T>::copy('R', 'T', b, own_n, T(1), work + i * own_n, pitch, 1, y + i * b, a * b, 1);
  });
  return status;
}

void run_task(dod_parallel_task task, void* argument) {
  run_team(dod_serv_domain_get_max_threads(DOD_DOMAIN_FFT),
           [=](Member me) { task(me.index, me.size, argument); });
}

}  // namespace
}  // namespace dod

void dod_conv_do_parallel(dod_parallel_task task, void* argument) { dod::run_task(task, argument); }
void dod_cfft_do_parallel(dod_parallel_task task, void* argument) { dod::run_task(task, argument); }

int32_t dod_cfft_compute_1d_c2c_9step_double(dod_cfft_descriptor* descriptor, void* x, void* y,
                                             int32_t direction) {
  return dod::transform<std::complex<double>>(descriptor, x, y, direction);
}
int32_t dod_cfft_compute_1d_c2c_9step_single(dod_cfft_descriptor* descriptor, void* x, void* y,
                                             int32_t direction) {
  return dod::transform<std::complex<float>>(descriptor, x, y, direction);
}

int32_t dod_cfft_dsoi_create_par(void) { return 1001; }
int32_t dod_cfft_dsoi_compute_par(void) { return 1001; }
void dod_cfft_dsoi_free_par(void) {}
