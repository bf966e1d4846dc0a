#pragma once

#include <string_view>

// Values that a deployment may choose. All programs of one deployment must be built with the same ones. Each is
// overridden when the build is configured:  cmake -DKIV_SUPPORT_ADDRESS=... (the names stand in CMakeLists.txt).

#ifndef KIV_VERSION
#define KIV_VERSION "7.52"
#endif
#ifndef KIV_DEFAULT_APP_PASSWORD
#define KIV_DEFAULT_APP_PASSWORD "lanterns"
#endif
#ifndef KIV_API_KEY_SALT
#define KIV_API_KEY_SALT "b46f996d7b38d36b"
#endif
#ifndef KIV_API_SHARED_SECRET
#define KIV_API_SHARED_SECRET "dbe6b216e1676053e3d1d20309033f896b2ad92d543f765147a2a7969c903559"
#endif
#ifndef KIV_LOCAL_KEY_FILE_PASSWORD
#define KIV_LOCAL_KEY_FILE_PASSWORD "marsh-heron-417"
#endif
#ifndef KIV_VUMSUITE_KEY_PASSWORD
#define KIV_VUMSUITE_KEY_PASSWORD "vumsuite-secrets-keyset"
#endif
#ifndef KIV_ADMINISTRATORS_GROUP
#define KIV_ADMINISTRATORS_GROUP "sudo"
#endif
#ifndef KIV_SUPPORT_ADDRESS
#define KIV_SUPPORT_ADDRESS ""
#endif
#ifndef KIV_RELEASE_NOTES_URL
#define KIV_RELEASE_NOTES_URL ""
#endif

namespace kiv::settings {

// The short version text of every program.
inline constexpr std::string_view kVersion = KIV_VERSION;

// What agent and clients use as the app password until somebody sets one.
inline constexpr std::string_view kDefaultAppPassword = KIV_DEFAULT_APP_PASSWORD;
// Salt of the key that is derived from the app password: 8 bytes in hex.
inline constexpr std::string_view kApiKeySalt = KIV_API_KEY_SALT;
// Shared secret of the local API.
inline constexpr std::string_view kApiSharedSecret = KIV_API_SHARED_SECRET;

// Members of this group may do what root may.
inline constexpr std::string_view kAdministratorsGroup = KIV_ADMINISTRATORS_GROUP;

// Where users can write to for help. Empty: the deployment has no such address.
inline constexpr std::string_view kSupportAddress = KIV_SUPPORT_ADDRESS;

// Password of the file with the agent's own keys. A file that exists already opens with no other.
inline constexpr std::string_view kLocalKeyFilePassword = KIV_LOCAL_KEY_FILE_PASSWORD;

// Password of the keys of the maker's other product, followed there by the computer's serial number.
inline constexpr std::string_view kVumsuiteKeyPassword = KIV_VUMSUITE_KEY_PASSWORD;

// What is new in the latest version, as text or simple HTML. Empty: the deployment publishes nothing.
inline constexpr std::string_view kReleaseNotesURL = KIV_RELEASE_NOTES_URL;

}  // namespace kiv::settings
