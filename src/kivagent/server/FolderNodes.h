#pragma once

#include "kivagent/server/KivServer.h"

// The folders of this computer, for clients that let their user choose some. Any thread but the main queue.
//
// A node is {"name", "path", "diskIdentifier", "mountPoint", "relativePath", "isDirectory", "hasChildren"}.
namespace kiv {

// The volumes and the saved network shares.
Result<Json> rootFolderNodes(KivServer& server);
// The nodes in a directory, and the node of one path. The place has "path", or "relativePath" with "diskIdentifier" or
// "mountPoint".
Result<Json> folderNodes(KivServer& server, const Json& place);
Result<Json> folderNode(KivServer& server, const Json& place);
// The items in a directory by name, as a storage location would list them.
Result<Json> itemsInDirectory(KivServer& server, const Json& place);

}  // namespace kiv
