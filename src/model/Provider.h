#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace kiv {

// What is known of one type of storage location. A new one is a row in Provider.cpp, a request in agentapi/Routes, and
// a folder in storage/ with its registration in KivServer. CONTRIBUTING.md names each step, and the tests.
struct Provider {
  std::string_view type;         // as locations carry it
  std::string_view displayName;  // for people
  int32_t number = 0;            // fixed: other releases compare it. 0: no release opens such locations any more
  std::string_view addRequest;   // the request of the local API that adds a location
  std::string_view host;         // where all customers reach it; if empty, each location has a host of its own

  bool isFolder = false;           // on a volume or a share, which the path names before a colon: "ROOT:/Backups"
  bool isPremium = false;          // the online service's own storage: it counts computers and what they store
  bool isS3Compatible = false;     // speaks S3's protocol
  bool hasFingerprint = false;     // a server with a key of its own, whose fingerprint the user accepts
  bool hasBackslashes = false;     // people know its paths with backslashes
  bool lacksChecksums = false;     // has no checksums of what it stores
  bool validatesByItself = false;  // reading is free, so that backups check old data now and then
  bool canRecover = false;         // brings removed files back
  bool readsGenerations = false;   // reads old versions of files, even of removed ones
  bool needsSmallChunks = false;   // even if a backup set asks for larger ones

  static std::span<const Provider> all();
  // An unknown type or request gives a provider without a type.
  static const Provider& ofType(std::string_view type);
  static const Provider& addedBy(std::string_view request);
};

}  // namespace kiv
