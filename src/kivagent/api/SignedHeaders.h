#pragma once

#include <boost/beast/http/fields.hpp>

#include "agentapi/APIAuthenticator.h"

namespace kiv {

// Whether the headers carry a signature, and a date of the last or next five minutes that is not before the given one.
bool areFreshHeaders(const boost::beast::http::fields& headers, int64_t oldest);

// Whether the signature fits the date and the encrypted body.
bool areSignedHeaders(const boost::beast::http::fields& headers, const APIAuthenticator& authenticator,
                      ByteView encryptedBody = {});

}  // namespace kiv
