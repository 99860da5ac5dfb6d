/* The passes of a Poisson solver, one at a time: transforms of a grid's lines into waves that suit
   their ends, and sweeps that solve a system for each line. dod/pdepl.h has whole solvers.

   The names tell a line's ends, first and last: d has a fixed value, n a fixed derivative, and pp
   is a periodic line, whose last point repeats the first. */
#ifndef DOD_PDEPL_DRIVERS_H
#define DOD_PDEPL_DRIVERS_H

#include <dod/types.h>

DOD_BEGIN_C

/* What solvers return, and passes leave in a block's status. */
enum {
  DOD_PDEPL_OK = 0,
  DOD_PDEPL_SINGULAR = -1,
  DOD_PDEPL_NO_MEMORY = -2,
  DOD_PDEPL_BAD_ARGUMENTS = -3
};

/* What a pass works on: 21 words of 64 bits. The grid's points go from 0 to nx, ny and nz, x
   fastest. Passes in double precision read the members that end in d, those in single precision the
   others; of their parameters they also take the ones in double precision, where the others are
   null. */
typedef struct {
  double* grid_d;
  float* grid_s;
  const double* real_params_d;
  const float* real_params_s; /* non-uniform: [3] is added to each diagonal */
  const double* line_diag_d;  /* the diagonal for each x in two dimensions, and on the sphere */
  const float* line_diag_s;
  const double* diag_a_d; /* in three dimensions it is the sum of diag_a[x] and diag_b[y]; */
  const float* diag_a_s;  /* non-uniform: diag_a[z] and diag_b[y] */
  const double* diag_b_d;
  const float* diag_b_s;
  const int64_t* int_params;   /* non-uniform: [3] is 1 for the negated solution, and [120] tells
                                  where in real_params_s the reciprocals of the intervals begin */
  const double* sph_weights_d; /* for each y the sine of its angle from the pole */
  const float* sph_weights_s;
  double sph_shift_d;
  float sph_shift_s;
  int64_t nx, ny, nz;
  int64_t singular_line0; /* 1: constants may solve the system of the first line */
  int64_t status;         /* negative after a failure; then a pass does nothing */
  int64_t ext_s;          /* 1: a grid in single precision and three dimensions leaves out the ends
                             with fixed values and the repeated point; s_lu_3d_pp doesn't read it */
} dod_pdepl_block;

#define DOD_PDEPL_FOR_EACH_ENDS(M, p, R, pass) \
  M(p, R, pass, dd) M(p, R, pass, dn) M(p, R, pass, nd) M(p, R, pass, nn) M(p, R, pass, pp)

/* Forward transforms give the inverse ones' coefficients. They double what lies at an n end, where
   a right-hand side counts half. Lines with dn are turned, so that coefficients begin at point 0.
 */
#define DOD_PDEPL_FOR_EACH_TRANSFORM(M)              \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, ft_2d)        \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, inv_ft_2d)    \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, ft_2d)       \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, inv_ft_2d)   \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, ft_3d_x)      \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, inv_ft_3d_x)  \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, ft_3d_x)     \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, inv_ft_3d_x) \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, ft_3d_y)      \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, inv_ft_3d_y)  \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, ft_3d_y)     \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, inv_ft_3d_y) \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, ft_3d_z)      \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, inv_ft_3d_z)

/* lu_2d and lu_3d solve d u[k] - u[k-1] - u[k+1] = f[k] along y and z; at an n end the diagonal is
   d / 2. lu_nonuniform_3d does it along x with the weights of the intervals. A sweep's status is
   DOD_PDEPL_SINGULAR when a pivot vanishes, also where the system has a solution. */
#define DOD_PDEPL_FOR_EACH_SWEEP(M)            \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, lu_2d)  \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, lu_2d) \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, lu_3d)  \
  DOD_PDEPL_FOR_EACH_ENDS(M, d, double, lu_3d) \
  DOD_PDEPL_FOR_EACH_ENDS(M, s, float, lu_nonuniform_3d)

/* On the sphere, along y: dd between two circles, pp from pole to pole. */
/* clang-format off */
#define DOD_PDEPL_FOR_EACH_SPHERE(M)                    \
  M(s, float, lu_sph_2d, dd) M(s, float, lu_sph_2d, pp) \
  M(d, double, lu_sph_2d, dd) M(d, double, lu_sph_2d, pp)
/* clang-format on */

#define DOD_PDEPL_DECLARE(p, R, pass, ends) \
  DOD_EXPORT void dod_pdepl_##p##_##pass##_##ends(dod_pdepl_block* block);
DOD_PDEPL_FOR_EACH_TRANSFORM(DOD_PDEPL_DECLARE)
DOD_PDEPL_FOR_EACH_SWEEP(DOD_PDEPL_DECLARE)
DOD_PDEPL_FOR_EACH_SPHERE(DOD_PDEPL_DECLARE)
#undef DOD_PDEPL_DECLARE

/* The threads that a pass may have, and 0 for a count of its failures. */
DOD_EXPORT void dod_pdepl_pl_get_max_thread(int64_t* threads, int64_t* failures);

DOD_END_C

#endif
