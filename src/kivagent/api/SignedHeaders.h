#pragma once

#include <boost/beast/http/fields.hpp>

#include "agentapi/APIAuthenticator.h"

namespace kiv {

// Whether the headers carry a date of the last or next five minutes, and a signature of it and of the encrypted body.
bool areSignedHeaders(const boost::beast::http::fields& headers, const APIAuthenticator& authenticator,
                      ByteView encryptedBody = {});

}  // namespace kiv
