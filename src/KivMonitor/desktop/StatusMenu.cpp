#include "KivMonitor/desktop/StatusMenu.h"

#include <QGuiApplication>
#include <algorithm>

#include "KivMonitor/desktop/Images.h"

namespace kiv {
namespace {

QPalette paletteWithReadableLines() {
  QPalette palette = QGuiApplication::palette();
  const QColor text = palette.color(QPalette::Active, QPalette::WindowText);
  const QColor background = palette.color(QPalette::Active, QPalette::Window);
  const auto mix = [](float a, float b) { return b + (a - b) * kSoftText; };
  const QColor soft = QColor::fromRgbF(mix(text.redF(), background.redF()), mix(text.greenF(), background.greenF()),
                                       mix(text.blueF(), background.blueF()));
  for (const auto role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText})
    palette.setColor(QPalette::Disabled, role, soft);
  palette.setColor(QPalette::Light, Qt::transparent);  // no shadow, which would blur these lines
  return palette;
}

}  // namespace

StatusMenu::StatusMenu(Commands commands) : commands_(std::move(commands)) {
  openKiv_ = addAction("Open Kiv", [this] { commands_.openKiv(); });
  pause_ = addAction("Pause Backups…", [this] { commands_.pause(); });
  paused_ = addAction("", [this] { commands_.resume(); });
  lineSeparator_ = addSeparator();
  line_ = addAction("", [this] { commands_.enterAppPassword(); });
}

void StatusMenu::draw(const MonitorState& state, bool canOpenKiv, bool isDrawnByPanel) {
  isDrawnByPanel_ = isDrawnByPanel;
  if (const QPalette readable = paletteWithReadableLines(); readable != palette()) setPalette(readable);
  openKiv_->setVisible(canOpenKiv);
  pause_->setVisible(!state.paused);
  paused_->setVisible(state.paused.has_value());
  for (QAction* const each : {pause_, paused_}) each->setEnabled(state.canPause);
  paused_->setText(text(state.paused.value_or("")));
  lineSeparator_->setVisible(!state.line.empty());
  line_->setVisible(!state.line.empty());
  line_->setEnabled(state.lineAsksForAppPassword);
  line_->setText(text(state.line));

  // An entry is never used again for another plan: somebody may be about to click it.
  const auto belongs = [](const Entry& entry, const BackupMenuItem& item) { return entry.planDbId == item.planDbId; };
  if (!std::ranges::equal(entries_, state.plans, belongs)) {
    entries_.clear();
    for (const auto& item : state.plans) entries_.push_back(makeEntry(item.planDbId));
  }
  for (size_t i = 0; i < entries_.size(); i++) {
    const BackupMenuItem& item = state.plans[i];
    const Entry& entry = entries_[i];
    entry.subMenu->setTitle(escaped(elidedTitle(item, fontMetrics(), longestText())));
    entry.status->setVisible(item.status.has_value());
    entry.status->setText(text(item.status.value_or("")));
    entry.secondLine->setVisible(item.secondLine.has_value());
    entry.secondLine->setText(text(item.secondLine.value_or("")));
    entry.start->setVisible(!item.canStop);
    entry.stop->setVisible(item.canStop);
  }
}

StatusMenu::Entry StatusMenu::makeEntry(int64_t planDbId) {
  Entry entry{.planDbId = planDbId,
              .separator = std::make_unique<QAction>(),
              .subMenu = std::make_unique<QMenu>(),
              .status = std::make_unique<QAction>(),
              .secondLine = std::make_unique<QAction>()};
  entry.separator->setSeparator(true);
  entry.start = entry.subMenu->addAction("Back Up Now", [this, planDbId] { commands_.start(planDbId); });
  entry.stop = entry.subMenu->addAction("Stop", [this, planDbId] { commands_.stop(planDbId); });
  entry.status->setEnabled(false);
  entry.secondLine->setEnabled(false);
  addActions({entry.separator.get(), entry.subMenu->menuAction(), entry.status.get(), entry.secondLine.get()});
  return entry;
}

int StatusMenu::longestText() const {
  return 30 * fontMetrics().height();
}

QString StatusMenu::text(const std::string& text) const {
  return escaped(fontMetrics().elidedText(QString::fromStdString(text), Qt::ElideRight, longestText()));
}

// "&" and, where the panel draws the menu, "_" would underline the next letter.
QString StatusMenu::escaped(QString shown) const {
  if (!isDrawnByPanel_) return shown.replace('&', "&&");
  // Qt makes "_" of the first "&" only.
  if (const auto first = shown.replace('_', "__").indexOf('&'); first >= 0) shown.insert(first, '&');
  return shown;
}

}  // namespace kiv
