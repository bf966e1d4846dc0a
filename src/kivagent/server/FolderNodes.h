#pragma once

#include "kivagent/server/KivServer.h"

// The folders of this computer, for clients that let their user choose some. Any thread but the main queue.
//
// A node is {"name", "path", "diskIdentifier", "mountPoint", "relativePath", "isDirectory", "hasChildren"}.
namespace kiv {

// The volumes and the saved network shares.
Result<Json> rootFolderNodes(KivServer& server);
// What lies in a directory, and the node of one path. It is named by "path", or by "diskIdentifier" or "mountPoint"
// with "relativePath".
Result<Json> folderNodes(KivServer& server, const Json& place);
Result<Json> folderNode(KivServer& server, const Json& place);
// The same directory as a storage location would list it: items by name.
Result<Json> itemsInDirectory(KivServer& server, const Json& place);

}  // namespace kiv
