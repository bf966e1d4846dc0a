#pragma once

#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>
#include <QWidget>
#include <vector>

#include "KivMonitor/MonitorState.h"
#include "KivMonitor/desktop/Commands.h"

namespace kiv {

// Takes the menu's place on desktops whose panel shows no icons. Closing it only minimises it: there would be no way to
// open it again.
class MonitorWindow final : public QWidget {
 public:
  explicit MonitorWindow(Commands commands);

  void draw(const MonitorState& state, bool canOpenKiv);

 private:
  class Row;
  void closeEvent(QCloseEvent* event) override;

  const Commands commands_;
  QVBoxLayout* rowsLayout_;
  QScrollArea* scrollArea_;
  std::vector<Row*> rows_;
  QWidget* insteadOfPlans_;
  QLabel *line_, *paused_;
  QPushButton *enterAppPassword_, *openKiv_, *pause_, *resume_;
};

}  // namespace kiv
