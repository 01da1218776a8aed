/*
 * Throws the exception being handled once more and sorts it by its type, so a call outside a
 * handler would end in std::terminate.
 */
#include "tessal/platform/error.h"

#include <new>
#include <stdexcept>

namespace tessal {

std::uint32_t CodeOfCurrentException() noexcept {
  try {
    throw;
  } catch (const Error& error) {
    return error.code();
  } catch (const std::bad_alloc&) {
    return CodeOf(ErrorKind::Resource);
  } catch (const std::length_error&) {
    return CodeOf(ErrorKind::Resource);
  } catch (...) {
    return CodeOf(ErrorKind::Internal);
  }
}

}  // namespace tessal
