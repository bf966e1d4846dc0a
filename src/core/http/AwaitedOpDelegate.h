#pragma once

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Of work for whose end somebody waits: better an error soon than minutes of new attempts.
class AwaitedOpDelegate : public OpDelegate {};

// Work that nobody can stop is short, too.
inline bool isAwaited(const OpDelegate* delegate) {
  return !delegate || dynamic_cast<const AwaitedOpDelegate*>(delegate);
}

}  // namespace kiv
