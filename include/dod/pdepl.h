/* Solvers for -laplace(u) + q u = f on boxes and on the sphere, with all cores.

     dod_pdepl_problem problem = {.to = {1, 1}, .intervals = {256, 256}, .ends = "dddd"};
     dod_pdepl_solver* solver;
     dod_pdepl_d_helmholtz_2d_init(&solver, &problem);
     dod_pdepl_d_helmholtz_2d_commit(solver);
     dod_pdepl_d_helmholtz_2d(solver, f, NULL);     f becomes u
     dod_pdepl_d_helmholtz_2d_free(&solver);

   The derivatives are central differences of second order, so that errors fall with the square of
   the intervals. Threads may share a committed solver. The results are those of
   dod/pdepl_drivers.h. */
#ifndef DOD_PDEPL_H
#define DOD_PDEPL_H

#include <dod/pdepl_drivers.h>

DOD_BEGIN_C

typedef struct {
  double from[3], to[3]; /* the box */
  int64_t intervals[3];  /* a grid has one point more along each axis, x fastest */
  /* For each axis the letters of its two ends: d for a given value, n for a given derivative,
     outwards; pp for a periodic axis, whose last point repeats the first and isn't read. Beyond an
     n end stands the value on its other side plus 2 h g, for an interval h and the derivative g. */
  const char* ends;
  double q;
  const double* x; /* helmholtz_nonuniform_3d: the points of the first axis */
} dod_pdepl_problem;

typedef struct dod_pdepl_solver dod_pdepl_solver;

/* helmholtz_2d, helmholtz_3d and helmholtz_nonuniform_3d solve on boxes.
   sph_p solves on the whole sphere: x is the longitude from 0 to 2 pi, y the angle from the pole,
   from 0 to pi, and only `intervals` and q count. sph_np solves on a part of it that `from` and
   `to` bound, with given values all around.

   `boundary` has two arrays for each axis, with the values or derivatives for each grid point of
   the side where it begins and of that where it ends; a null array, or a null `boundary`, stands
   for zeros.

   Where nothing fixes a constant in u, u is 0 on average on the last side of the last axis (for the
   non-uniform grid the first axis; on the sphere at the last pole), or on the points before it if
   that axis is periodic, and of f the constant is left out that no u can have.

   With a negative q waves may solve the equation without f. The status is then DOD_PDEPL_SINGULAR,
   and nothing tells how much of them u has. */
/* clang-format off */
#define DOD_PDEPL_FOR_EACH_SOLVER(M)                   \
  M(s, float, helmholtz_2d) M(d, double, helmholtz_2d) \
  M(s, float, helmholtz_3d) M(d, double, helmholtz_3d) \
  M(s, float, sph_p) M(d, double, sph_p)               \
  M(s, float, sph_np) M(d, double, sph_np)             \
  M(s, float, helmholtz_nonuniform_3d)
/* clang-format on */

#define DOD_PDEPL_DECLARE(p, R, name)                                                 \
  DOD_EXPORT int32_t dod_pdepl_##p##_##name##_init(dod_pdepl_solver** solver,         \
                                                   const dod_pdepl_problem* problem); \
  DOD_EXPORT int32_t dod_pdepl_##p##_##name##_commit(dod_pdepl_solver* solver);       \
  DOD_EXPORT int32_t dod_pdepl_##p##_##name(const dod_pdepl_solver* solver, R* f,     \
                                            const R* const* boundary);                \
  DOD_EXPORT int32_t dod_pdepl_##p##_##name##_free(dod_pdepl_solver** solver);
DOD_PDEPL_FOR_EACH_SOLVER(DOD_PDEPL_DECLARE)
#undef DOD_PDEPL_DECLARE

DOD_END_C

#endif
