/* The threaders of the statistics routines (qst) and of the data-fitting routines (df), which
 * behave alike. */
#ifndef DOD_STATISTICS_H
#define DOD_STATISTICS_H

#include <dod/types.h>

/* What the threaders call, with an iteration or a thread, the thread, the team's size and the
 * context. */
typedef void (*dod_threader_callback)(int64_t item, int64_t thread, int64_t threads,
                                      int64_t context);

#define DOD_DECLARE_THREADERS(prefix)                                               \
  /* The iterations 0 to n - 1; in the ordered form a callback may call ordered. */ \
  DOD_EXPORT void prefix##for (int64_t n, int64_t threads, int64_t context,         \
                               dod_threader_callback callback);                     \
  DOD_EXPORT void prefix##for_ordered(int64_t n, int64_t threads, int64_t context,  \
                                      dod_threader_callback callback);              \
  /* Once on every thread. */                                                       \
  DOD_EXPORT void prefix##sections(int64_t threads, int64_t context,                \
                                   dod_threader_callback callback);                 \
  /* Passes the four words on when the iteration's turn has come. */                \
  DOD_EXPORT void prefix##ordered(int64_t a, int64_t b, int64_t c, int64_t d,       \
                                  dod_threader_callback callback);                  \
  DOD_EXPORT int64_t prefix##get_num_threads_limit(void);

DOD_BEGIN_C
DOD_DECLARE_THREADERS(dod_qst_serv_threader_)
DOD_DECLARE_THREADERS(dod_df_serv_threader_)
DOD_END_C

#endif
