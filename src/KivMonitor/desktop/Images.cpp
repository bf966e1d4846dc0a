#include "KivMonitor/desktop/Images.h"

#include <QPainterPath>
#include <QPalette>

namespace kiv {
namespace {

constexpr QColor kRunning(53, 132, 196), kErrors(217, 130, 43), kFine(76, 154, 98);

// All images are drawn on a grid of 16 by 16.
void drawExclamationMark(QPainter& painter) {
  painter.setPen(Qt::NoPen);
  painter.setBrush(Qt::white);
  painter.drawRoundedRect(QRectF(7, 3, 2, 6.5), 0.7, 0.7);
  painter.drawRoundedRect(QRectF(7, 11, 2, 2), 0.7, 0.7);
}

void drawLine(QPainter& painter, const QPolygonF& points) {
  painter.setPen(QPen(Qt::white, 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.setBrush(Qt::NoBrush);
  painter.drawPolyline(points);
}

void drawArrow(QPainter& painter, double top) {
  drawLine(painter, {{4.5, 13}, {11.5, 13}});
  drawLine(painter, {{8, 9.5}, {8, top}});
  drawLine(painter, {{4.75, top + 3.25}, {8, top}, {11.25, top + 3.25}});
}

}  // namespace

QIcon statusImage(std::string_view name) {
  const bool isWarning = name == "MonitorWarning";
  const bool isBusy = name.starts_with("MonitorBusy");
  QIcon icon;
  for (const int size : {16, 22, 24, 32, 48, 64}) {
    QPixmap image(size, size);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(size / 16., size / 16.);
    painter.setPen(Qt::NoPen);
    painter.setBrush(isWarning ? kErrors : kRunning);
    painter.drawRoundedRect(QRectF(0, 0, 16, 16), 4, 4);
    if (isWarning)
      drawExclamationMark(painter);
    else
      drawArrow(painter, isBusy ? 2.75 + 0.9 * (name.back() - '0') : 2.75);
    painter.end();
    icon.addPixmap(image);
  }
  return icon;
}

void drawSign(QPainter& painter, const QRectF& place, const BackupMenuItem& item, const QPalette& palette) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(place.topLeft());
  painter.scale(place.width() / 16, place.height() / 16);
  const QRectF ring(1.25, 1.25, 13.5, 13.5);
  QColor pale = palette.color(QPalette::WindowText);
  pale.setAlphaF(0.15F);
  switch (item.sign) {
    case BackupMenuItem::Sign::none:
    case BackupMenuItem::Sign::running:
      painter.setPen(QPen(pale, 2));
      painter.drawEllipse(ring);
      painter.setPen(QPen(kRunning, 2, Qt::SolidLine, Qt::FlatCap));
      if (item.sign == BackupMenuItem::Sign::running)
        painter.drawArc(ring, 90 * 16, -static_cast<int>(item.progress * 360 * 16));
      break;
    case BackupMenuItem::Sign::errors:
      painter.setPen(Qt::NoPen);
      painter.setBrush(kErrors);
      painter.drawEllipse(QRectF(0, 0, 16, 16));
      drawExclamationMark(painter);
      break;
    case BackupMenuItem::Sign::fine:
      painter.setPen(Qt::NoPen);
      painter.setBrush(kFine);
      painter.drawEllipse(QRectF(0, 0, 16, 16));
      drawLine(painter, {{4.5, 8.3}, {7, 10.8}, {11.5, 5.6}});
      break;
  }
  painter.restore();
}

QString elidedTitle(const BackupMenuItem& item, const QFontMetrics& metrics, int width) {
  const QString errors = QString::fromStdString(item.title.substr(item.name.size()));
  return metrics.elidedText(QString::fromStdString(item.name), Qt::ElideRight,
                            width - metrics.horizontalAdvance(errors)) +
         errors;
}

}  // namespace kiv
