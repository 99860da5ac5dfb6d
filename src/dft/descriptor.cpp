// Descriptors: their settings, their plans, and the way from a call to its driver.
#include "src/dft/descriptor.hpp"

#include <dod/core/serv.h>

#include <cmath>
#include <memory>
#include <new>

#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "core/dft/ways.hpp"
#include "src/dft/long_line.hpp"
#include "src/dft/passes.hpp"

namespace dod {

// Asks threads_for with the low threshold first. Where a team gains less and balances() refuses
// that number, the question is put again with the high one, and that second answer replaces the
// first. The estimate reads node.multiplications, which commit works out, so a node must be
// committed before its answer means anything.
int threads_of(const dod_dft_node& node) {
  if (node.thread_limit == 1) return 1;
  const auto threads_from = [&](double least) {
    return threads_for({.multiplications = node.multiplications}, DOD_DOMAIN_FFT, least);
  };
  // From so many portions on a team saves time. To exchange the numbers of several dimensions takes
  // it several times as long as to begin, and two lines keep only two threads busy.
  constexpr double kLeast = 2.5, kLeastExchanged = 8;
  int threads = threads_from(kLeast);
  const bool saves_less = node.rank > 1 || node.number_of_transforms == 2;
  if (saves_less && !balances(node.number_of_transforms, threads)) {
    threads = threads_from(kLeastExchanged);
  }
  // A limit of 0 stands for no limit. Otherwise it only lowers the estimate: with an estimate of
  // 8, a limit of 4 gives 4 and a limit of 16 still gives 8.
  return node.thread_limit > 0 ? std::min(threads, node.thread_limit) : threads;
}

// An axis of length 1 has a single element at offset 0, so its strides may differ without harm.
// The batch counts as one more axis: equal strides inside a transform are not enough if the
// distances between transforms differ.
bool lies_alike(const dod_dft_node& node, Direction way) {
  const auto is_alike = [](const Axis& axis) {
    return axis.length == 1 || axis.input_stride == axis.output_stride;
  };
  bool alike = is_alike(batch_axis(node, way));
  for (int32_t d = 0; d < node.rank; ++d) alike &= is_alike(axis(node, way, d));
  return alike;
}

namespace {

// Takes the pointer by reference to clear the node's own copy. Deleting null does nothing, so
// releasing twice is harmless. The cast names the type that delete works with, so what is stored
// here must really be a Plan.
template <class P>
void release(P*& plan) {
  delete static_cast<const Plan*>(plan);
  plan = nullptr;
}

// With committed at 0, compute refuses the descriptor until the next commit. The loop needs dims
// to hold as many entries as rank says, and every plan pointer in them to be null or owned.
void release_plans(dod_dft_node& node) {
  node.committed = 0;
  release(node.fourstep_plan);
  for (int32_t d = 0; d < node.rank; ++d) {
    release(node.dims[d].plan);
    release(node.dims[d].real_plan);
  }
}

// The order matters: the plans hang from dims, and dims is reached through the descriptor, so each
// goes before what leads to it.
struct FreeDescriptor {
  void operator()(dod_dft_descriptor* descriptor) const {
    release_plans(*descriptor->node);
    dod_serv_deallocate(descriptor->node->dims);
    delete descriptor;
  }
};

// ---- Settings

// What a side of the transform holds.
enum class Side { kData, kTransform };

// The elements that one transform has along a dimension, where nothing has gaps.
int64_t extent(const dod_dft_node& node, int32_t dimension, Side side) {
  // Counts in elements of the side's own type. For real lines of 8 with storage code 0, the first
  // dimension of the transform has 5 complex elements and the data 8 real ones, or 10 in place,
  // where those 5 complex numbers must fit. Padded storage gives 10 real ones on the transform's
  // side, in each dimension, and a length of 7 gives 8.
  const int64_t n = node.dims[dimension].length;
  const bool in_place = node.placement == DOD_DFT_IN_PLACE;
  if (node.forward_domain == DOD_DFT_COMPLEX) return n;
  if (node.storage_code == DOD_DFT_PADDED) {
    return side == Side::kTransform || in_place ? 2 * (n / 2 + 1) : n;
  }
  if (node.storage_code || dimension > 0) return n;
  if (side == Side::kTransform) return n / 2 + 1;
  return in_place ? 2 * (n / 2 + 1) : n;
}

// The strides and the distance of one side, from the caller where he gave any.
void lay_out(dod_dft_node& node, Direction way, bool input, const int64_t* strides,
             int64_t distance) {
  // Forward input and backward output are the data; the other two combinations are the transform.
  const Side side = input == (way == kForward) ? Side::kData : Side::kTransform;
  int64_t elements = 1;  // that the dimensions so far lie in
  for (int32_t d = 0; d < node.rank; ++d) {
    dod_dft_dimension& dimension = node.dims[d];
    // Without strides from the caller the first dimension is the densest. Complex lengths 4 and 3
    // get strides 1 and 4, and the distance becomes 12.
    const int64_t stride = strides ? strides[d] : elements;
    (input ? dimension.input_stride : dimension.output_stride)[way] = stride;
    // The maximum lets the caller's strides come in any order: strides 3 and 1 for lengths 4 and 3
    // give 12 after the first dimension, and the second one's 3 doesn't lower it. The sign of a
    // stride has no say in how far the elements reach.
    elements = std::max(elements, std::abs(stride) * extent(node, d, side));
  }
  (input ? node.input_distance : node.output_distance)[way] = distance ? distance : elements;
}

bool is_one_of(int32_t code, std::initializer_list<int32_t> codes) {
  return std::find(codes.begin(), codes.end(), code) != codes.end();
}

// Checks before it changes anything, so refused settings leave the earlier ones and their plans in
// force. Accepted ones drop the plans, as these depend on the layout, and the descriptor must be
// committed again. Zero in a setting asks for its default.
int32_t configure(dod_dft_node& node, const dod_dft_settings& wanted) {
  if (wanted.transforms < 0 || wanted.thread_limit < 0 ||
      !is_one_of(wanted.placement, {0, DOD_DFT_IN_PLACE, DOD_DFT_OUT_OF_PLACE}) ||
      !is_one_of(wanted.storage_code, {0, DOD_DFT_PADDED, DOD_DFT_PACKED, DOD_DFT_PERMUTED})) {
    return DOD_DFT_BAD_SETTINGS;
  }
  release_plans(node);
  // The second parameter takes its type from the first, so a plain 1 serves for counts and for
  // scales alike.
  const auto or_else = [](auto value, decltype(value) standard) {
    return value ? value : standard;
  };
  node.number_of_transforms = or_else(wanted.transforms, 1);
  node.placement = or_else(wanted.placement, DOD_DFT_IN_PLACE);
  node.storage_code = wanted.storage_code;
  node.forward_scale = or_else(wanted.forward_scale, 1);
  node.backward_scale = or_else(wanted.backward_scale, 1);
  node.user_threads = wanted.user_threads;
  // A caller who computes with two or more threads of his own gets one thread per call, whatever
  // limit he set; threads_of then returns 1 at once.
  node.thread_limit = wanted.user_threads >= 2 ? 1 : wanted.thread_limit;

  // In place, where both sides hold the same kind of elements, they lie alike.
  const bool alike = node.placement == DOD_DFT_IN_PLACE &&
                     (node.forward_domain == DOD_DFT_COMPLEX || node.storage_code);
  // The caller's strides belong to input and output, not to data and transform. The same input
  // strides thus describe the data on the way forward and the transform on the way back, and only
  // the defaults differ between the ways.
  for (const Direction way : {kForward, kBackward}) {
    lay_out(node, way, true, wanted.input_strides, wanted.input_distance);
    // Where both sides lie alike, output strides and distance from the caller are ignored in
    // favour of those of the input.
    lay_out(node, way, false, alike ? wanted.input_strides : wanted.output_strides,
            alike ? wanted.input_distance : wanted.output_distance);
  }
  return DOD_DFT_OK;
}

// On failure the caller's pointer is left null, and what was built so far is freed. On success he
// owns a descriptor with default settings that still has to be committed.
int32_t create(dod_dft_descriptor** made, int32_t precision, int32_t domain, int32_t rank,
               const int64_t* lengths) {
  if (!made) return DOD_DFT_BAD_SETTINGS;
  *made = nullptr;
  if (!is_one_of(domain, {DOD_DFT_COMPLEX, DOD_DFT_REAL}) || rank < 1 || !lengths) {
    return DOD_DFT_BAD_SETTINGS;
  }
  // Each dimension may need two elements more than its length.
  int64_t elements = 2 * sizeof(double);
  // Counts bytes at 16 per element, the size of a complex number in double precision, whatever the
  // precision is. The bound on a length keeps the + 2 from overflowing, and the product keeps
  // running_size and the default strides in range. A single line may thus have up to 2^59 - 3
  // elements.
  for (int32_t d = 0; d < rank; ++d) {
    if (lengths[d] < 1 || lengths[d] > INT64_MAX - 2 ||
        __builtin_mul_overflow(elements, lengths[d] + 2, &elements)) {
      return DOD_DFT_BAD_SETTINGS;
    }
  }
  // From here on an early return frees the descriptor by way of FreeDescriptor.
  std::unique_ptr<dod_dft_descriptor, FreeDescriptor> descriptor(new (std::nothrow)
                                                                     dod_dft_descriptor);
  if (!descriptor) return DOD_DFT_NO_MEMORY;
  dod_dft_node& node = *descriptor->node;
  // The memory has to be zeroed: configure, called below, releases the plans of every dimension
  // and would otherwise delete stray pointers.
  node.dims = static_cast<dod_dft_dimension*>(dod_serv_calloc(rank, sizeof(dod_dft_dimension), 0));
  if (!node.dims) return DOD_DFT_NO_MEMORY;
  // Set only once dims exists, because release_plans walks as many entries as this says.
  node.rank = rank;
  node.precision = precision;
  node.forward_domain = domain;
  node.running_size = 1;
  for (int32_t d = 0; d < rank; ++d) {
    node.dims[d].length = lengths[d];
    node.running_size *= lengths[d];
  }
  // The node now points into its own descriptor, which therefore must stay at its address.
  node.services = &descriptor->services;
  node.services->cache_size = dod_serv_get_cache_size;
  dod_dft_bless_node_thr(&node);
  configure(node, {});
  *made = descriptor.release();
  return DOD_DFT_OK;
}

// ---- Commit

// What all transforms of a node cost, compared with a matrix product.
template <class R>
double multiplications(const dod_dft_node& node) {
  // Adds up the cost of the lines along each dimension. A complex transform of 1024 by 512 has
  // 524288 elements, hence 512 lines along the first dimension and 1024 along the second. kLanes
  // is 16 for single precision and 8 for double.
  constexpr int64_t kLanes = 64 / sizeof(R), kElementBytes = 2 * sizeof(R);
  constexpr double kUnit = 6.25;  // what a product does in a tenth of a nanosecond
  const bool real = node.forward_domain == DOD_DFT_REAL;
  double elements = double(node.running_size) * double(node.number_of_transforms), cost = 0;
  for (int32_t d = 0; d < node.rank; ++d) {
    int64_t n = node.dims[d].length;
    const double lines = elements / double(n);
    // The number of lines is taken before the halving, but later dimensions see the halved
    // elements: real 1024 by 512 has 512 lines here and again 512 along the second dimension. Only
    // an even length is halved too; an odd one is charged in full.
    if (real && d == 0) {
      // Half as many complex numbers, which are parted afterwards.
      elements /= 2;
      cost += kCosts.parting * elements / double(kLanes) + kCosts.real_line * lines;
      if (n % 2 == 0) n /= 2;
    }
    // Elements that lie such a distance apart have few places in the first-level cache.
    const bool has_few_places = node.dims[d].output_stride[kForward] * kElementBytes % 2048 == 0;
    // Complex lines between real ones go plane by plane, which can leave lanes empty.
    const bool in_planes = real && d == 1 && node.rank > 2;
    // The lines that are transformed side by side. A first length of 32 gives planes of 17 lines,
    // and the cost of such a group is then multiplied by the number of groups, lines / beside.
    const double beside = in_planes ? double(node.dims[0].length / 2 + 1) : lines;
    if (n > 1) {
      cost += (has_few_places ? 2 : 1) * lines / beside * cost_of_lines(n, beside, kLanes);
    }
  }
  return kUnit * cost;
}

// Plans belong to one precision and one domain, so a node made for others is refused before its
// plans are touched. Committing again is allowed and starts from the current settings.
template <class R>
int32_t commit(dod_dft_node* node, int32_t domain) {
  if (!node || node->precision != kPrecision<R> || node->forward_domain != domain) {
    return DOD_DFT_BAD_SETTINGS;
  }
  release_plans(*node);
  node->multiplications = multiplications<R>(*node);
  // Null is no failure here: the loop below then plans each dimension by itself.
  node->fourstep_plan = plan_long_line<R>(*node);
  // A line that threads share needs no other plan.
  for (int32_t d = 0; d < node->rank && !node->fourstep_plan; ++d) {
    dod_dft_dimension& dimension = node->dims[d];
    // Packed results hold lines of real numbers along each dimension.
    const bool real = domain == DOD_DFT_REAL && (d == 0 || node->storage_code);
    // Real transforms with storage code 0 get a real plan for the first dimension and complex
    // plans for the others. With another storage code, the dimensions after the first get both
    // kinds.
    const bool complex = domain == DOD_DFT_COMPLEX || d > 0;
    // The node holds bare pointers and owns what release() hands over; release_plans deletes it.
    if (real) dimension.real_plan = plan_real_lines<R>(dimension.length).release();
    if (complex) dimension.plan = plan_lines<R>(dimension.length).release();
    if ((real && !dimension.real_plan) || (complex && !dimension.plan)) {
      release_plans(*node);
      return DOD_DFT_NO_MEMORY;
    }
  }
  // Comes last, so a node whose planning failed stays uncommitted.
  node->committed = 1;
  return DOD_DFT_OK;
}

// ---- Computing

template <class T>
using InPlace = int32_t (*)(const dod_dft_descriptor*, T*, void*);
template <class T>
using OutOfPlace = int32_t (*)(const dod_dft_descriptor*, const T*, T*, void*);

// The drivers of one type of data, forward and backward.
template <class T>
struct Drivers {
  // Indexed by Direction, so the order in DRIVERS, forward before backward, must match the values
  // of kForward and kBackward.
  InPlace<T> in_place[2];
  OutOfPlace<T> out_of_place[2];

  int32_t operator()(const dod_dft_descriptor* descriptor, Direction way, const void* input,
                     void* output) const {
    // In place only `output` is used; the exported calls pass the same address for both.
    if (descriptor->node->placement == DOD_DFT_IN_PLACE) {
      return in_place[way](descriptor, static_cast<T*>(output), nullptr);
    }
    return out_of_place[way](descriptor, static_cast<const T*>(input), static_cast<T*>(output),
                             nullptr);
  }
};

#define DRIVERS(p, T)                                                          \
  constexpr Drivers<T> p##_drivers = {                                         \
      {dod_dft_compute_forward_##p##_par, dod_dft_compute_backward_##p##_par}, \
      {dod_dft_compute_forward_##p##_out_par, dod_dft_compute_backward_##p##_out_par}};
DOD_FOR_EACH_TYPE(DRIVERS)
#undef DRIVERS

// Between real numbers and complex ones.
template <class R>
struct MixedDrivers {
  // Indexed by placement, in place first. The direction can't be an index here, since it swaps the
  // types of input and output.
  int32_t (*forward[2])(const dod_dft_descriptor*, const R*, std::complex<R>*, void*);
  int32_t (*backward[2])(const dod_dft_descriptor*, const std::complex<R>*, R*, void*);

  int32_t operator()(const dod_dft_descriptor* descriptor, Direction way, const void* input,
                     void* output) const {
    using T = std::complex<R>;
    const bool apart = descriptor->node->placement != DOD_DFT_IN_PLACE;
    return way == kForward ? forward[apart](descriptor, static_cast<const R*>(input),
                                            static_cast<T*>(output), nullptr)
                           : backward[apart](descriptor, static_cast<const T*>(input),
                                             static_cast<R*>(output), nullptr);
  }
};
constexpr MixedDrivers<float> mixed_s_drivers = {
    {dod_dft_compute_forward_sc_par, dod_dft_compute_forward_sc_out_par},
    {dod_dft_compute_backward_cs_par, dod_dft_compute_backward_cs_out_par}};
constexpr MixedDrivers<double> mixed_d_drivers = {
    {dod_dft_compute_forward_dz_par, dod_dft_compute_forward_dz_out_par},
    {dod_dft_compute_backward_zd_par, dod_dft_compute_backward_zd_out_par}};

// Each exported function names the placement it stands for, and a descriptor configured for the
// other one is refused, because its strides were laid out differently. So is one that was
// configured again but not committed since.
int32_t compute(const dod_dft_descriptor* descriptor, Direction way, int32_t placement,
                const void* input, void* output) {
  if (!descriptor || !descriptor->node->committed || descriptor->node->placement != placement) {
    return DOD_DFT_BAD_SETTINGS;
  }
  const dod_dft_node& node = *descriptor->node;
  const bool single = node.precision == DOD_DFT_SINGLE;
  if (node.forward_domain == DOD_DFT_COMPLEX) {
    return single ? c_drivers(descriptor, way, input, output)
                  : z_drivers(descriptor, way, input, output);
  }
  // With a storage code the transform is held as real numbers too, so both sides have one type and
  // the plain real drivers serve.
  if (node.storage_code) {
    return single ? s_drivers(descriptor, way, input, output)
                  : d_drivers(descriptor, way, input, output);
  }
  return single ? mixed_s_drivers(descriptor, way, input, output)
                : mixed_d_drivers(descriptor, way, input, output);
}

}  // namespace
}  // namespace dod

// The 1d and md commits do the same, since the rank is read from the node. The 1d creator may pass
// the address of its own parameter, because create copies the lengths before it returns.
#define EXPORT(p, R, precision)                                                                  \
  int32_t dod_dft_dfticreatedescriptor_##p##_1d(dod_dft_descriptor** descriptor, int32_t domain, \
                                                int64_t length) {                                \
    return dod::create(descriptor, precision, domain, 1, &length);                               \
  }                                                                                              \
  int32_t dod_dft_dfticreatedescriptor_##p##_md(dod_dft_descriptor** descriptor, int32_t domain, \
                                                int32_t rank, const int64_t* lengths) {          \
    return dod::create(descriptor, precision, domain, rank, lengths);                            \
  }                                                                                              \
  int32_t dod_dft_commit_node_##p##_c2c_1d_omp(dod_dft_node* node) {                             \
    return dod::commit<R>(node, DOD_DFT_COMPLEX);                                                \
  }                                                                                              \
  int32_t dod_dft_commit_node_##p##_c2c_md_omp(dod_dft_node* node) {                             \
    return dod::commit<R>(node, DOD_DFT_COMPLEX);                                                \
  }                                                                                              \
  int32_t dod_dft_commit_node_##p##_r2c_1d_omp(dod_dft_node* node) {                             \
    return dod::commit<R>(node, DOD_DFT_REAL);                                                   \
  }                                                                                              \
  int32_t dod_dft_commit_node_##p##_r2c_md_omp(dod_dft_node* node) {                             \
    return dod::commit<R>(node, DOD_DFT_REAL);                                                   \
  }
EXPORT(s, float, DOD_DFT_SINGLE)
EXPORT(d, double, DOD_DFT_DOUBLE)

int32_t dod_dft_configure(dod_dft_descriptor* descriptor, const dod_dft_settings* settings) {
  if (!descriptor || !settings) return DOD_DFT_BAD_SETTINGS;
  return dod::configure(*descriptor->node, *settings);
}

int32_t dod_dft_dfticommitdescriptor(dod_dft_descriptor* descriptor) {
  if (!descriptor) return DOD_DFT_BAD_SETTINGS;
  dod_dft_node* node = descriptor->node;
  // The node's own domain is passed, so commit's check of the domain can't fail on this way.
  return node->precision == DOD_DFT_SINGLE ? dod::commit<float>(node, node->forward_domain)
                                           : dod::commit<double>(node, node->forward_domain);
}

int32_t dod_dft_dfticomputeforward(const dod_dft_descriptor* descriptor, void* data) {
  return dod::compute(descriptor, dod::kForward, DOD_DFT_IN_PLACE, data, data);
}

int32_t dod_dft_dfticomputeforward_out(const dod_dft_descriptor* descriptor, const void* input,
                                       void* output) {
  return dod::compute(descriptor, dod::kForward, DOD_DFT_OUT_OF_PLACE, input, output);
}

int32_t dod_dft_dfticomputebackward(const dod_dft_descriptor* descriptor, void* data) {
  return dod::compute(descriptor, dod::kBackward, DOD_DFT_IN_PLACE, data, data);
}

int32_t dod_dft_dfticomputebackward_out(const dod_dft_descriptor* descriptor, const void* input,
                                        void* output) {
  return dod::compute(descriptor, dod::kBackward, DOD_DFT_OUT_OF_PLACE, input, output);
}

int32_t dod_dft_dftifreedescriptor(dod_dft_descriptor** descriptor) {
  if (!descriptor) return DOD_DFT_BAD_SETTINGS;
  // An already freed, null descriptor is accepted. The caller's pointer is cleared below, so that
  // freeing through it again does nothing.
  if (*descriptor) dod::FreeDescriptor()(*descriptor);
  *descriptor = nullptr;
  return DOD_DFT_OK;
}
