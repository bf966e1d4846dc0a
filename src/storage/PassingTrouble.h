#pragma once

#include "core/base/Error.h"

namespace kiv {

// Whether the same request may succeed later. Then its failure says nothing about the object that was asked for, and
// nobody may call that damaged. For some of these errors, isTransientError() is false: they aren't worth trying again
// at once.
inline bool isPassingTrouble(const Error& error) {
  if (error.code() == code::kNotMounted || error.code() == code::kConnectionLost) return true;
  // Of services other than S3, the codes of refused requests are HTTP statuses.
  if (error.code() == 408 || error.code() == 429 || (error.code() >= 500 && error.code() <= 599)) return true;
  return error.isTransientError() && !error.isRefusalByS3();
}

}  // namespace kiv
