#include "KivMonitor/desktop/MonitorWindow.h"

#include <QApplication>
#include <QCloseEvent>
#include <QPainter>
#include <algorithm>
#include <chrono>

#include "KivMonitor/desktop/Images.h"

namespace kiv {
namespace {

constexpr int kWidth = 440, kMargin = 18, kSign = 20, kGap = 14, kMostRows = 6;

QPushButton* newButton(const QString& text, QWidget* parent) {
  auto* const button = new QPushButton(text, parent);
  const auto width = [button](const QString& shown) { return button->fontMetrics().horizontalAdvance(shown); };
  button->setMinimumWidth(std::max(width("Pause Backups…"), width(text)) + 24);  // alike, with room at both ends
  return button;
}

}  // namespace

// One plan: sign, name and two lines at the left, one button at the right, a fine rule below.
class MonitorWindow::Row final : public QWidget {
 public:
  Row(const Commands& commands, int64_t planDbId) : planDbId(planDbId), button_(newButton("Stop", this)) {
    // The button changes its meaning at once: the rest of a double click must not undo what the first click did.
    connect(button_, &QPushButton::pressed, [this] {
      const std::chrono::milliseconds interval(QApplication::doubleClickInterval());
      isRest_ = std::chrono::steady_clock::now() - lastClick_ < interval;
    });
    connect(button_, &QPushButton::clicked, [this, &commands] {
      lastClick_ = std::chrono::steady_clock::now();
      if (!isRest_) (item_.canStop ? commands.stop : commands.start)(this->planDbId);
    });
    button_->resize(button_->minimumWidth(), button_->sizeHint().height());
    setFixedHeight(3 * lineHeight() + 2 * kGap + 1);
    button_->move(kWidth - kMargin - button_->width(), (height() - button_->height()) / 2);
  }

  void draw(const BackupMenuItem& item) {
    item_ = item;
    button_->setText(item.canStop ? "Stop" : "Back Up Now");
    QStringList lines{QString::fromStdString(item.title)};
    for (const auto& line : {item.status, item.secondLine})
      if (line) lines.push_back(QString::fromStdString(*line));
    setAccessibleName(lines.join('\n'));
    const auto isCut = [this](const QString& line) { return fontMetrics().horizontalAdvance(line) > textWidth(); };
    setToolTip(std::ranges::any_of(lines, isCut) ? lines.join('\n').toHtmlEscaped().replace('\n', "<br>") : "");
    update();
  }

  const int64_t planDbId;

 private:
  int textWidth() const { return button_->x() - kMargin - kSign - 2 * kGap; }
  int lineHeight() const { return fontMetrics().lineSpacing() + 2; }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const int lines = 1 + item_.status.has_value() + item_.secondLine.has_value();
    QRect place(kMargin + kSign + kGap, (height() - lines * lineHeight()) / 2, textWidth(), lineHeight());
    drawSign(painter, QRectF(kMargin, place.center().y() + 1 - kSign / 2, kSign, kSign), item_, palette());

    QFont semiBold = font();
    semiBold.setWeight(QFont::DemiBold);
    painter.setFont(semiBold);
    painter.drawText(place, Qt::AlignVCenter, elidedTitle(item_, painter.fontMetrics(), place.width()));
    painter.setFont(font());
    painter.setOpacity(kSoftText);
    for (const auto& line : {item_.status, item_.secondLine}) {
      if (!line) continue;
      place.translate(0, lineHeight());
      painter.drawText(place, Qt::AlignVCenter,
                       painter.fontMetrics().elidedText(QString::fromStdString(*line), Qt::ElideRight, place.width()));
    }

    painter.setOpacity(0.15);
    painter.fillRect(kMargin, height() - 1, kWidth - 2 * kMargin, 1, palette().color(QPalette::WindowText));
  }

  BackupMenuItem item_;
  QPushButton* const button_;
  std::chrono::steady_clock::time_point lastClick_;
  bool isRest_ = false;
};

MonitorWindow::MonitorWindow(Commands commands) : commands_(std::move(commands)) {
  setWindowTitle("Kiv");
  setAttribute(Qt::WA_ShowWithoutActivating);  // the window opens by itself, while somebody may be typing
  const auto button = [this](const char* text, const std::function<void()>& command) {
    auto* const made = newButton(text, this);
    connect(made, &QPushButton::clicked, command);
    return made;
  };
  openKiv_ = button("Open Kiv", commands_.openKiv);
  pause_ = button("Pause Backups…", commands_.pause);
  resume_ = button("Resume", commands_.resume);
  resume_->setMinimumWidth(80);  // beside a long text
  enterAppPassword_ = button("Enter App Password…", commands_.enterAppPassword);
  line_ = new QLabel(this);
  paused_ = new QLabel(this);
  line_->setTextFormat(Qt::PlainText);
  line_->setWordWrap(true);
  line_->setAlignment(Qt::AlignCenter);
  line_->setFixedWidth(kWidth - 2 * kMargin);
  insteadOfPlans_ = new QWidget(this);
  auto* const centred = new QVBoxLayout(insteadOfPlans_);
  centred->setContentsMargins(kMargin, 2 * kGap, kMargin, kGap);
  centred->addWidget(line_);
  centred->addWidget(enterAppPassword_, 0, Qt::AlignCenter);

  auto* const scrolled = new QWidget;
  rowsLayout_ = new QVBoxLayout(scrolled);
  rowsLayout_->setContentsMargins({});
  rowsLayout_->setSpacing(0);
  scrollArea_ = new QScrollArea;
  scrollArea_->setWidget(scrolled);
  scrollArea_->setWidgetResizable(true);
  scrollArea_->setFrameShape(QFrame::NoFrame);
  scrollArea_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  scrollArea_->setFixedWidth(kWidth);

  auto* const bottom = new QHBoxLayout;
  bottom->setContentsMargins(kMargin, kGap, kMargin, kMargin);
  bottom->addWidget(openKiv_);
  bottom->addWidget(paused_);
  bottom->addStretch();
  bottom->addWidget(pause_);
  bottom->addWidget(resume_);

  auto* const all = new QVBoxLayout(this);
  all->setContentsMargins({});
  all->setSpacing(0);
  all->setSizeConstraint(QLayout::SetFixedSize);  // as large as what it shows
  all->addWidget(scrollArea_);
  all->addWidget(insteadOfPlans_);
  all->addLayout(bottom);
}

void MonitorWindow::draw(const MonitorState& state, bool canOpenKiv) {
  openKiv_->setVisible(canOpenKiv);
  pause_->setVisible(!state.paused);
  resume_->setVisible(state.paused.has_value());
  paused_->setVisible(state.paused.has_value());
  for (QPushButton* const each : {pause_, resume_}) each->setEnabled(state.canPause);
  paused_->setText(QString::fromStdString(state.paused.value_or("")));
  insteadOfPlans_->setVisible(!state.line.empty());
  line_->setVisible(!state.lineAsksForAppPassword);
  line_->setText(QString::fromStdString(state.line));
  enterAppPassword_->setVisible(state.lineAsksForAppPassword);

  const auto belongs = [](const Row* row, const BackupMenuItem& item) { return row->planDbId == item.planDbId; };
  if (!std::ranges::equal(rows_, state.plans, belongs)) {
    for (Row* const row : rows_) delete row;
    rows_.clear();
    for (const auto& item : state.plans) {
      rows_.push_back(new Row(commands_, item.planDbId));
      rowsLayout_->addWidget(rows_.back());
    }
  }
  const int shown = std::min(static_cast<int>(rows_.size()), kMostRows);
  scrollArea_->setFixedHeight(shown ? shown * rows_[0]->height() : 0);
  for (size_t i = 0; i < rows_.size(); i++) rows_[i]->draw(state.plans[i]);
}

void MonitorWindow::closeEvent(QCloseEvent* event) {
  event->ignore();
  showMinimized();
}

}  // namespace kiv
