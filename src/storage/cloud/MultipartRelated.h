#pragma once

#include <fmt/format.h>

#include <string>

#include "core/base/Json.h"
#include "core/crypto/Random.h"
#include "core/http/HTTPTransactionImpl.h"

namespace kiv {

// One body for an object and the JSON that describes it, as Google's services take both. The object isn't copied.
class MultipartRelated final {
 public:
  explicit MultipartRelated(const Json& metadata)
      : boundary_(stringWithRandomUUID()),
        head_(fmt::format("--{0}\nContent-Type: application/json; charset=UTF-8\n\n{1}\n"
                          "--{0}\nContent-Type: binary/octet-stream\n\n",
                          boundary_, json::writeIndented(metadata))),
        tail_(fmt::format("\n--{}--\n", boundary_)) {}

  std::string contentType() const { return fmt::format("multipart/related; boundary=\"{}\"", boundary_); }
  HTTPBody around(ByteView object) const { return HTTPBody(bytesOf(head_), object, bytesOf(tail_)); }

 private:
  const std::string boundary_, head_, tail_;
};

}  // namespace kiv
