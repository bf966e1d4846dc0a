/*
 * Sends signed requests to one AWS service and turns its refusals into errors. The constructor
 * settles the host and the signature for one name and region, and send() completes the URL and
 * leaves the rest to CloudClient. The client works by kServiceRules, where serviceErrorOf() makes
 * an error of a reply and isPassing() tells whether such an error is transient.
 */
#include "storage/s3/AWSService.h"

#include <fmt/format.h>

#include <pugixml.hpp>

#include "storage/s3/SignatureV4.h"

namespace kiv {
namespace {

struct Refusal {
  std::string code, message;
};

// Some services answer in JSON, others in XML.
Refusal refusalOf(ByteView body) {
  // A body that isn't a JSON object is read as XML. If that fails too, both texts are empty, and
  // the error's message falls back to the status.
  if (const auto said = json::parse(body); said && said->is_object()) {
    const auto text = [&](const char* key) { return json::text(*said, key).value_or(""); };
    const std::string type = text("__type");  // "com.amazonaws.sqs#QueueDoesNotExist"
    // Without a '#', find() returns npos, and npos + 1 is 0, so the whole type is kept.
    return {type.empty() ? text("code") : type.substr(type.find('#') + 1), text("message")};
  }
  pugi::xml_document document;
  document.load_buffer(body.data(), body.size());
  const pugi::xml_node error = document.child("ErrorResponse").child("Error");
  return {error.child_value("Code"), error.child_value("Message")};
}

std::optional<Error> serviceErrorOf(const CloudRequest& request, const CloudReply& reply) {
  if (reply.isSuccess()) return {};
  const auto [code, message] = refusalOf(reply.body);
  // A 404 gets the common code for "not found", so isPassing() never sees 404 itself. The
  // service's own code goes along as "AmazonCode", which isPassing() reads.
  return Error(
             AWSService::errorDomain, reply.status == 404 ? code::kNotFound : reply.status,
             fmt::format("{}: {}", request.forLog(),
                         message.empty() ? fmt::format("the service answered with status {}", reply.status) : message))
      .with("AmazonCode", code);
}

// Errors from other domains judge themselves. A 501 is left out of the server errors because the
// service doesn't know the function, however often it is asked. Throttling may come with a status
// such as 400, hence the look at the code: "ThrottlingException" matches.
bool isPassing(const Error& error) {
  if (error.domain() != AWSService::errorDomain) return error.isTransientError();
  return error.code() == 408 || error.code() == 429 || (error.code() >= 500 && error.code() != 501) ||
         error.text("AmazonCode").value_or("").contains("Throttl");
}

constexpr CloudRules kServiceRules{
    .errorDomain = AWSService::errorDomain,
    .errorOf = serviceErrorOf,
    .isTransient = isPassing,
    .timeLimit = CloudRules::Seconds(600),
};

}  // namespace

// The host and the signature must name the same region, so both fall back to the same default.
AWSService::AWSService(std::string_view name, const StorageLocation& location, const std::string& secretAccessKey,
                       CloudServices& services)
    : url_(fmt::format("https://{}.{}.amazonaws.com", name, location.regionName.value_or("us-east-1"))),
      client_(kServiceRules, services, {},
              SignatureV4{location.username.value_or(""), secretAccessKey, location.regionName.value_or("us-east-1"),
                          std::string(name)}
                  .authorise()) {}

Result<CloudReply> AWSService::send(CloudRequest request, OpDelegate* opDelegate, DataTransferDelegate* dtd) const {
  request.url = url_ + request.url;
  request.followRedirects = false;  // a signature holds for one host
  return client_.perform(request, dtd, opDelegate);
}

}  // namespace kiv
