/*
 * Each public method turns its arguments into form parameters for send(), which posts them to AWS
 * and picks one element out of the XML answer. A topic has to exist before the other calls, since
 * subscribe() and deleteTopic() take the ARN that createTopic() returned. A failed request ends
 * the method with its error.
 */
#include "kivagent/archive/SNS.h"

#include <fmt/format.h>

#include <pugixml.hpp>

#include "core/base/Text.h"

namespace kiv {

Result<std::string> SNS::send(const std::string& action, std::map<std::string, std::string> parameters,
                              const std::string& name, OpDelegate* opDelegate) const {
  parameters.insert({{"Action", action}, {"Version", "2010-03-31"}});
  const std::string body = wwwFormURLEncodedString(parameters);
  const CloudReply reply = TRY(service_.send({.method = "POST",
                                              .url = "/",
                                              .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                                              .body = bytesOf(body)},
                                             opDelegate));
  pugi::xml_document document;
  // Pugixml's null nodes give empty texts, so when a name is given, a body that isn't XML ends in
  // the "not found" error below.
  document.load_buffer(reply.body.data(), reply.body.size());
  std::string value = document.first_child().child((action + "Result").c_str()).child_value(name.c_str());
  // With an empty name, as from deleteTopic(), no value is wanted and an empty text is a success.
  if (value.empty() && !name.empty())
    return fail(errorDomain, -1, fmt::format("{} not found in {} response", name, action));
  return value;
}

Result<std::string> SNS::createTopic(const std::string& name, OpDelegate* opDelegate) const {
  return send("CreateTopic", {{"Name", name}}, "TopicArn", opDelegate);
}

Result<std::string> SNS::subscribe(const std::string& queueArn, const std::string& topicArn,
                                   OpDelegate* opDelegate) const {
  return send("Subscribe", {{"TopicArn", topicArn}, {"Protocol", "sqs"}, {"Endpoint", queueArn}}, "SubscriptionArn",
              opDelegate);
}

Result<> SNS::deleteTopic(const std::string& topicArn, OpDelegate* opDelegate) const {
  TRY(send("DeleteTopic", {{"TopicArn", topicArn}}, "", opDelegate));
  return {};
}

}  // namespace kiv
