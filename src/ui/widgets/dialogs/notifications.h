#pragma once

#include <QString>

class QPixmap;
class QWidget;

// The one way to tell the user something. Every call but `toast` returns when the user has answered; without
// a parent the message belongs to the main window.
namespace orvedo::ui {

enum class NoticeKind { info, warning, error, success };

// Before a dialog opens: over a window that nobody sees it would block the program without a sign. The source
// is for the log.
void recover_visibility(QWidget* window, const char* source);

// The round badge at the left of a message.
QPixmap notice_badge(NoticeKind kind);

void notify_info(const QString& title, const QString& msg, QWidget* parent = nullptr);
void notify_warning(const QString& title, const QString& msg, QWidget* parent = nullptr);
void notify_error(const QString& title, const QString& msg, QWidget* parent = nullptr);

struct ConfirmOptions {
    NoticeKind kind = NoticeKind::warning;
    QString ok_text = QStringLiteral("Ja");
    QString cancel_text = QStringLiteral("Nein");
    bool loses_data = false; // then Enter is a no as well
};
// True when the user chose the first button; closing the window and Escape are a no.
bool notify_confirm(
    const QString& title, const QString& msg, QWidget* parent = nullptr, const ConfirmOptions& options = {});

enum class Answer { yes, no, cancel };
struct QuestionTexts {
    QString yes = QStringLiteral("Ja");
    QString no = QStringLiteral("Nein");
    QString cancel = QStringLiteral("Abbrechen");
    Answer enter = Answer::yes; // what Enter takes: it must lose nothing
    bool is_foreseen = false; // comes with every such save: Enter may be pressed before it is there
};
// Closing the window and Escape cancel.
Answer notify_question(
    const QString& title, const QString& msg, QWidget* parent = nullptr, const QuestionTexts& texts = {});
// Before unsaved work would go: "Speichern", "Verwerfen" and "Abbrechen".
Answer ask_to_save(const QString& title, const QString& msg, QWidget* parent = nullptr);

// A short notice at the top right of the window that goes by itself.
void toast(const QString& message, NoticeKind kind = NoticeKind::info, QWidget* parent = nullptr,
    int duration_ms = 2200);

// The main window: messages without a parent belong to it.
void set_notification_root(QWidget* root);

}
