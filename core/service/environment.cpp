// Time and environment.
#include <dod/core/serv.h>

#include <chrono>
#include <cstdlib>
#include <cstring>

double dod_serv_dsecnd() {
  using namespace std::chrono;
  return duration<double>(steady_clock::now().time_since_epoch()).count();
}

// A value that does not fit is cut, so that the length returned is always that of the text stored.
int32_t dod_serv_getenv(const char* name, char* value, int32_t size) {
  const char* text = std::getenv(name);
  if (!text || size < 1) return 0;
  const size_t length = strnlen(text, size - 1);
  std::memcpy(value, text, length);
  value[length] = '\0';
  return static_cast<int32_t>(length);
}
