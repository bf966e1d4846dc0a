#include "KivMonitor/desktop/Dialogs.h"

#include <fmt/format.h>

#include <QApplication>
#include <QDesktopServices>
#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QProgressDialog>
#include <QPushButton>
#include <QSpinBox>
#include <QTextBrowser>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>

#include "core/base/LocalFormats.h"
#include "core/base/Settings.h"
#include "core/http/HTTPTransactionImpl.h"

namespace kiv {
namespace {

constexpr int kMostMinutes = 365 * 24 * 60;

// Null when a dialog with this title is open already; that one comes to the front.
QDialog* newDialog(const QString& title) {
  for (QWidget* const open : QApplication::topLevelWidgets())
    if (open->isVisible() && open->objectName() == title) {
      open->raise();
      open->activateWindow();
      return nullptr;
    }
  auto* const dialog = new QDialog(nullptr, Qt::Dialog | Qt::WindowStaysOnTopHint);
  dialog->setObjectName(title);
  dialog->setWindowTitle(title);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  auto* const layout = new QVBoxLayout(dialog);
  layout->setContentsMargins(18, 18, 18, 18);
  layout->setSpacing(12);
  return dialog;
}

void showFront(QDialog* dialog) {
  dialog->show();
  dialog->raise();
  dialog->activateWindow();
}

// Handles the agent's answer. Success closes the dialog; with a progress dialog `above` it, success means that the
// program is about to end, and both stay. A failure closes `above`, and is shown over the dialog.
Monitor::Done answered(QDialog* dialog, QDialog* above = nullptr) {
  dialog->setEnabled(above);  // a dialog above takes the clicks anyway
  return [=, dialog = QPointer(dialog)](const Result<>& result) {
    QMetaObject::invokeMethod(qApp, [=] {
      if (!dialog) return;
      if (result && above) return;
      delete above;
      dialog->setEnabled(true);
      if (result) return dialog->accept();
      if (auto* const field = dialog->findChild<QLineEdit*>()) {  // to be typed anew
        field->setFocus();
        field->selectAll();
      }
      showAlert(QString::fromStdString(result.error().description()), dialog);
    });
  };
}

// "Cancel", and a button that asks the agent; it closes the dialog when that worked.
QPushButton* addButtons(QDialog* dialog, const char* text, std::function<void(Monitor::Done)> ask) {
  auto* const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  QPushButton* const ok = buttons->button(QDialogButtonBox::Ok);
  ok->setText(text);
  QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, [=] { ask(answered(dialog)); });
  QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
  dialog->layout()->addWidget(buttons);
  return ok;
}

// The time-out is short, because loading keeps the program from ending.
void loadReleaseNotes(QTextBrowser* notes) {
  QThreadPool::globalInstance()->start([notes = QPointer(notes)] {
    WriteBuffer page;
    HTTPTransactionImpl transaction(std::string(settings::kReleaseNotesURL), "GET", page);
    const auto loaded = transaction.executeTransaction({}, nullptr, 10);
    const bool isPage = loaded && transaction.responseCode() == 200;
    const auto text = isPage ? QString::fromUtf8(textOf(page.bytes())) : QString("The release notes can't be loaded.");
    QMetaObject::invokeMethod(qApp, [=] {
      if (notes) notes->setText(text);
    });
  });
}

}  // namespace

void showPauseDialog(int64_t minutes, std::function<void(int64_t, Monitor::Done)> pause) {
  QDialog* const dialog = newDialog("Pause Backups");
  if (!dialog) return;
  auto* const field = new QSpinBox;
  field->setRange(0, kMostMinutes);
  field->setValue(static_cast<int>(std::min<int64_t>(minutes, kMostMinutes)));
  field->selectAll();
  auto* const row = new QHBoxLayout;
  row->addWidget(new QLabel("Pause all backups for"));
  row->addWidget(field);
  row->addWidget(new QLabel("minutes"));
  row->addStretch();
  static_cast<QVBoxLayout*>(dialog->layout())->addLayout(row);
  auto* const until = new QLabel;
  dialog->layout()->addWidget(until);
  QPushButton* const ok =
      addButtons(dialog, "Pause", [=](Monitor::Done done) { pause(field->value(), std::move(done)); });

  const auto draw = [=] {
    const int chosen = field->value();
    until->setText(QString::fromStdString(chosen ? "Until " + localText(now() + std::chrono::minutes(chosen)) : ""));
    ok->setEnabled(chosen > 0);
  };
  QObject::connect(field, &QSpinBox::valueChanged, dialog, draw);
  auto* const timer = new QTimer(dialog);  // the end of the pause moves on with the clock
  QObject::connect(timer, &QTimer::timeout, dialog, draw);
  timer->start(1000);
  draw();
  showFront(dialog);
}

void showAppPasswordDialog(std::function<void(std::string, Monitor::Done)> set) {
  QDialog* const dialog = newDialog("Enter App Password");
  if (!dialog) return;
  auto* const text = new QLabel("The backups of this computer are protected by an app password.");
  text->setWordWrap(true);
  auto* const field = new QLineEdit;
  field->setEchoMode(QLineEdit::Password);
  field->setMinimumWidth(320);
  dialog->layout()->addWidget(text);
  dialog->layout()->addWidget(field);
  QPushButton* const ok =
      addButtons(dialog, "Connect", [=](Monitor::Done done) { set(field->text().toStdString(), std::move(done)); });
  ok->setEnabled(false);
  QObject::connect(field, &QLineEdit::textChanged, dialog, [=] { ok->setEnabled(!field->text().isEmpty()); });
  field->setFocus();
  showFront(dialog);
}

void showUpdateDialog(const std::string& version, UpdateCommands commands) {
  QDialog* const dialog = newDialog(QString::fromStdString("Kiv " + version));
  if (!dialog) return;
  auto* const offered = new QLabel(QString::fromStdString(fmt::format("Kiv version {} is available.", version)));
  QFont semiBold = offered->font();
  semiBold.setWeight(QFont::DemiBold);
  offered->setFont(semiBold);
  dialog->layout()->addWidget(offered);
  dialog->layout()->addWidget(
      new QLabel(QString::fromStdString(fmt::format("You have version {}.", settings::kVersion))));

  auto* const bottom = new QHBoxLayout;
  if (!settings::kReleaseNotesURL.empty()) {
    auto* const notes = new QTextBrowser;
    notes->setOpenExternalLinks(true);
    notes->setMinimumSize(520, 260);
    notes->document()->setDocumentMargin(12);
    dialog->layout()->addWidget(notes);
    loadReleaseNotes(notes);
    auto* const browser = new QPushButton("Open in Browser");
    browser->setAutoDefault(false);
    browser->setMinimumWidth(browser->sizeHint().width() + 16);
    QObject::connect(browser, &QPushButton::clicked,
                     [] { QDesktopServices::openUrl(QUrl(QString::fromUtf8(settings::kReleaseNotesURL))); });
    bottom->addWidget(browser);
  }
  auto* const buttons = new QDialogButtonBox;
  const auto add = [&](const char* text, QDialogButtonBox::ButtonRole role, auto clicked) {
    QPushButton* const button = buttons->addButton(text, role);
    button->setMinimumWidth(button->sizeHint().width() + 16);
    QObject::connect(button, &QPushButton::clicked, dialog, clicked);
    return button;
  };
  add("Skip This Version", QDialogButtonBox::DestructiveRole, [=] { commands.skip(answered(dialog)); });
  add("Remind Me Later", QDialogButtonBox::RejectRole, [dialog] { dialog->reject(); });
  add("Install Update", QDialogButtonBox::AcceptRole, [=] {
    auto* const progress = new QProgressDialog("Installing Kiv update...", "", 0, 0, dialog);
    progress->setWindowTitle("Kiv");
    progress->setCancelButton(nullptr);
    progress->setWindowModality(Qt::WindowModal);
    progress->show();
    commands.install(answered(dialog, progress));  // success replaces the monitor
  })->setFocus();
  bottom->addWidget(buttons);
  static_cast<QVBoxLayout*>(dialog->layout())->addLayout(bottom);
  showFront(dialog);
}

void showAlert(const QString& message, QWidget* parent) {
  auto* const alert = new QMessageBox(QMessageBox::Warning, "Kiv", message, QMessageBox::Ok, parent);
  alert->setTextFormat(Qt::PlainText);
  alert->setAttribute(Qt::WA_DeleteOnClose);
  alert->setWindowFlag(Qt::WindowStaysOnTopHint);
  alert->open();
}

}  // namespace kiv
