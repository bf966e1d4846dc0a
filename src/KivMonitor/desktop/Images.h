#pragma once

#include <QIcon>
#include <QPainter>
#include <string_view>

#include "KivMonitor/MonitorState.h"

namespace kiv {

// The icon in the panel: a badge with an arrow that rises out of a line. While a backup runs the arrow shrinks and
// grows through "MonitorBusy1" to "MonitorBusy4"; "MonitorWarning" has an exclamation mark.
QIcon statusImage(std::string_view name);

// The sign at the left of a plan: a ring that fills, or a disc.
void drawSign(QPainter& painter, const QRectF& place, const BackupMenuItem& item, const QPalette& palette);

// Cuts a long name, not the number of errors behind it.
QString elidedTitle(const BackupMenuItem& item, const QFontMetrics& metrics, int width);

}  // namespace kiv
