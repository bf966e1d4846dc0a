#pragma once

#include <QMenu>
#include <memory>
#include <vector>

#include "KivMonitor/MonitorState.h"
#include "KivMonitor/desktop/Commands.h"

namespace kiv {

// The menu of the icon in the panel. Many panels draw it themselves, from what Qt tells them over D-Bus. It changes in
// place, also while it is open.
class StatusMenu final : public QMenu {
 public:
  explicit StatusMenu(Commands commands);

  void draw(const MonitorState& state, bool canOpenKiv, bool isDrawnByPanel);

 private:
  struct Entry;
  Entry makeEntry(int64_t planDbId);
  int longestText() const;
  QString text(const std::string& text) const;
  QString escaped(QString shown) const;

  const Commands commands_;
  bool isDrawnByPanel_ = false;
  QAction *openKiv_, *pause_, *paused_, *lineSeparator_, *line_;
  std::vector<Entry> entries_;
};

// The items of one plan in the menu. Destroying them takes them out of it.
struct StatusMenu::Entry {
  int64_t planDbId;
  std::unique_ptr<QAction> separator;
  std::unique_ptr<QMenu> subMenu;  // its own action is the plan's item
  std::unique_ptr<QAction> status, secondLine;
  QAction *start, *stop;
};

}  // namespace kiv
