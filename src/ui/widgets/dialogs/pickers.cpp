/*
 * Asks the user for one thing at a time, a date, a file to save to, an option or a line of text,
 * and returns when the dialog has closed. A cancelled file question gives an empty text, the
 * others an empty optional. The option and text dialogs are put together by add_question() and
 * then add_answers(), in this order, because the second extends the layout that the first creates.
 * The folder of the last saved file goes through the settings, so ask_save_file() can start there
 * in a later run.
 */
#include "ui/widgets/dialogs/pickers.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/time.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("pickers");

constexpr Setting<std::string> LAST_SAVE_FOLDER{"ui.last_save_folder"};
// The year list reaches 20 years to each side of the opening date but stays within these bounds:
// 2026 offers 2006 to 2046, 1980 offers 1970 to 2000.
constexpr int FIRST_YEAR = 1970;
constexpr int LAST_YEAR = 2100;
constexpr int YEARS_AROUND = 20;

// The calendar resolves "last" for the given year, so February has 29 days in 2024 and 28 in 2026.
int days_in_month(int year, int month)
{
    const std::chrono::year_month_day_last last = std::chrono::year(year) / month / std::chrono::last;
    return static_cast<int>(static_cast<unsigned>(last.day()));
}

QString two_digits(int number)
{
    return QStringLiteral("%1").arg(number, 2, 10, QLatin1Char('0'));
}

// Three lists for day, month and year, where the days on offer depend on the other two. Only OK
// fills result_text_; an accepted dialog with an empty result therefore means that the date was
// cleared.
class DatePickerDialog final : public QDialog {
public:
    DatePickerDialog(QWidget* parent, const QString& title, Date date, bool allow_clear)
        : QDialog(parent), day_(named(new QComboBox, "day")), month_(named(new QComboBox, "month")),
          year_(named(new QComboBox, "year"))
    {
        setObjectName(QStringLiteral("date_picker"));
        setWindowTitle(title);
        const int year = static_cast<int>(date.year());
        for (int month = 1; month <= 12; ++month)
            month_->addItem(two_digits(month));
        for (int y = std::max(FIRST_YEAR, year - YEARS_AROUND); y <= std::min(LAST_YEAR, year + YEARS_AROUND);
             ++y)
            year_->addItem(QString::number(y));
        show_date(date);
        // activated comes only from a choice of the user, not from changes made in code, so
        // show_date() has to call offer_days() itself.
        connect(month_, &QComboBox::activated, this, [this] { offer_days(); });
        connect(year_, &QComboBox::activated, this, [this] { offer_days(); });

        auto* fields = new QHBoxLayout;
        fields->setSpacing(GAP);
        fields->addWidget(captioned(QStringLiteral("Tag"), day_), 1);
        fields->addWidget(captioned(QStringLiteral("Monat"), month_), 1);
        fields->addWidget(captioned(QStringLiteral("Jahr"), year_), 1);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_PAGE);
        column->setSizeConstraint(QLayout::SetFixedSize);
        column->addLayout(fields);
        column->addLayout(make_buttons(allow_clear));
    }

    const QString& result_text() const { return result_text_; }

private:
    QHBoxLayout* make_buttons(bool allow_clear)
    {
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        const auto add = [&](const char* name, const char* text, Tone tone, Emphasis emphasis, auto act) {
            // The text is read as Latin-1, so a caption here has to be plain ASCII: the UTF-8
            // bytes of an umlaut would show as two characters.
            auto* button = make_button(name, QLatin1String(text), tone, emphasis);
            button->setMinimumWidth(80);
            connect(button, &QPushButton::clicked, this, act);
            row->addWidget(button);
            return button;
        };
        // Only moves the lists to today; the user still has to confirm with OK.
        add("today", "Heute", Tone::normal, Emphasis::soft, [this] { show_date(today()); });
        if (allow_clear)
            add("clear", "Leeren", Tone::normal, Emphasis::soft, [this] { accept(); });
        row->addSpacing(GAP_PAGE);
        add("ok", "OK", Tone::info, Emphasis::filled, [this] {
            // Day and month already carry their leading zero in the lists, so the parts join to
            // "2026-01-31" as they are.
            result_text_ = QStringLiteral("%1-%2-%3")
                               .arg(year_->currentText(), month_->currentText(), day_->currentText());
            accept();
        })->setDefault(true);
        add("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, [this] { reject(); });
        return row;
    }

    // Year and month have to be set before the days are offered, and the day comes last. Otherwise
    // 31 March could not be chosen while the list still holds the 28 days of February.
    void show_date(Date date)
    {
        const QString year = QString::number(static_cast<int>(date.year()));
        // A year outside the list is added at its end. A date in 1950 leaves only 1970 from the
        // constructor's loop, and 1950 then follows it.
        if (year_->findText(year) < 0)
            year_->addItem(year);
        year_->setCurrentText(year);
        month_->setCurrentIndex(static_cast<int>(static_cast<unsigned>(date.month())) - 1);
        offer_days();
        day_->setCurrentIndex(static_cast<int>(static_cast<unsigned>(date.day())) - 1);
    }

    // 31 January becomes the last day of February.
    void offer_days()
    {
        // The position is kept, not the text. From 31 January 2026 it is 30, February has 28 days,
        // and min(30, 27) selects "28". Going back to January stays at 28. Before the first fill
        // the index is -1, which counts as the first day.
        const int chosen = std::max(0, day_->currentIndex());
        const int days = days_in_month(year_->currentText().toInt(), month_->currentIndex() + 1);
        day_->clear();
        for (int day = 1; day <= days; ++day)
            day_->addItem(two_digits(day));
        day_->setCurrentIndex(std::min(chosen, days - 1));
    }

    QComboBox* day_;
    QComboBox* month_;
    QComboBox* year_;
    QString result_text_;
};

// The frame of a dialog that asks for one value: the question above its field, the buttons below.
void add_question(QDialog& dialog, const QString& prompt, QWidget* field)
{
    // The layout made here belongs to the dialog, and add_answers() relies on it being a
    // QVBoxLayout.
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP);
    // The dialog follows the size its content asks for, so it grows when ask_text() shows its
    // problem line.
    column->setSizeConstraint(QLayout::SetFixedSize);
    auto* label = make_label(prompt);
    label->setBuddy(field);
    field->setAccessibleName(QString(prompt).remove(':').trimmed());
    field->setMinimumWidth(280);
    column->addWidget(label);
    column->addWidget(field);
}

// OK only calls confirm, which has to accept the dialog itself. That lets ask_text() keep it open
// after a wrong answer.
template <class Confirm>
void add_answers(QDialog& dialog, Confirm confirm)
{
    auto* ok = make_button("ok", QStringLiteral("OK"), Tone::info, Emphasis::filled, Place::dialog);
    auto* cancel
        = make_button("cancel", QStringLiteral("Abbrechen"), Tone::quiet, Emphasis::soft, Place::dialog);
    ok->setDefault(true);
    QObject::connect(ok, &QPushButton::clicked, &dialog, confirm);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP_ROW);
    buttons->addStretch();
    buttons->addWidget(ok);
    buttons->addWidget(cancel);
    auto* column = static_cast<QVBoxLayout*>(dialog.layout());
    column->addSpacing(GAP);
    column->addLayout(buttons);
}

}

std::optional<QString> pick_date(
    QWidget* parent, const QString& initial_value, const QString& title, bool allow_clear)
{
    // An initial text that is no date is not reported; the dialog opens at today instead.
    const Date date = parse_date(from_qt(initial_value.trimmed())).value_or(today());
    DatePickerDialog dialog(parent ? parent->window() : nullptr,
        title.isEmpty() ? QStringLiteral("Datum wählen") : title, date, allow_clear);
    if (dialog.exec() != QDialog::Accepted)
        return {};
    return dialog.result_text();
}

QString last_save_folder()
{
    const auto folder = to_qt(SettingsStore(get_config_path()).get(LAST_SAVE_FOLDER));
    // The check for an empty text is needed because QDir takes an empty path as the current
    // directory, which exists.
    return !folder.isEmpty() && QDir(folder).exists() ? folder : QString();
}

void remember_save_folder(const QString& file)
{
    const auto folder = QFileInfo(file).absolutePath();
    try {
        // A cancelled question arrives as an empty name and leaves the stored folder alone. The
        // comparison saves writing the same folder again; when the stored one is gone,
        // last_save_folder() is empty and the new folder is written.
        if (!file.isEmpty() && folder != last_save_folder())
            SettingsStore(get_config_path()).set(LAST_SAVE_FOLDER, from_qt(folder));
    } catch (const std::exception& error) { // the file itself can be saved all the same
        LOG.warning("Ordner nicht gemerkt: {}", error.what());
    }
}

QString ask_save_file(QWidget* parent, const FileQuestion& question)
{
    // A proposal that is only a name stands in the last folder.
    const auto typed = QFileDialog::getSaveFileName(
        parent, question.title, QDir(last_save_folder()).filePath(question.proposal), question.filter);
    // Remembered before the question about replacing, so the folder is kept even when the user
    // declines there.
    remember_save_folder(typed);
    // The file dialog has itself asked about replacing the name as typed. The ending is compared
    // without case, so "Rechnung.PDF" stays as it is.
    if (typed.isEmpty() || typed.endsWith(question.suffix, Qt::CaseInsensitive))
        return typed;
    // "Rechnung" becomes "Rechnung.pdf", a name the file dialog did not ask about, hence the
    // second question. Declining it counts as cancelling.
    const QFileInfo file(typed + question.suffix);
    const bool may_write = !file.exists()
        || notify_confirm(question.title,
            "Diese Datei ist schon vorhanden und wird ersetzt:\n" + file.fileName(), parent,
            {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true});
    return may_write ? file.filePath() : QString();
}

std::optional<QString> ask_option_dialog(QWidget* parent, const OptionQuestion& question)
{
    // Blank options are dropped before counting, so "A" and " " are a single option. The answer is
    // the trimmed text, which can differ from the caller's entry.
    QStringList options;
    for (const QString& option : question.options) {
        if (!option.trimmed().isEmpty())
            options << option.trimmed();
    }
    // With no option left the answer is the same as after cancelling, even with always_ask.
    if (options.isEmpty() || (options.size() == 1 && !question.always_ask))
        return options.isEmpty() ? std::nullopt : std::optional(options.first());

    QDialog dialog(parent ? parent->window() : nullptr);
    dialog.setObjectName(QStringLiteral("option_picker"));
    dialog.setWindowTitle(question.title.isEmpty() ? QStringLiteral("Auswahl") : question.title);
    auto* choice = named(new QComboBox, "option");
    choice->addItems(options);
    // indexOf() gives -1 for an initial value that is not on the list; the first option is chosen
    // then.
    choice->setCurrentIndex(std::max<int>(0, static_cast<int>(options.indexOf(question.initial.trimmed()))));
    add_question(
        dialog, question.prompt.isEmpty() ? QStringLiteral("Bitte auswählen:") : question.prompt, choice);
    add_answers(dialog, [&dialog] { dialog.accept(); });
    choice->setFocus();
    if (dialog.exec() != QDialog::Accepted)
        return {};
    return choice->currentText();
}

std::optional<QString> ask_text(QWidget* parent, const TextQuestion& question)
{
    QDialog dialog(parent ? parent->window() : nullptr);
    dialog.setObjectName(QStringLiteral("text_prompt"));
    dialog.setWindowTitle(question.title);
    auto* field = named(new QLineEdit(question.initial), "answer");
    if (question.is_secret)
        field->setEchoMode(QLineEdit::Password);
    field->selectAll();
    auto* problem = named(make_label({}, TextRole::caption), "problem");
    problem->setWordWrap(true);
    problem->hide();
    // Used for the check and for the result, so both see the same text. Three blanks count as
    // empty, but as a secret they are a valid answer.
    const auto answer = [&] { return question.is_secret ? field->text() : field->text().trimmed(); };

    add_question(dialog, question.prompt, field);
    // Added between question and answers, so that the problem stands below the field and above the
    // buttons.
    dialog.layout()->addWidget(problem);
    add_answers(dialog, guarded("text_prompt", [&] {
        // The empty answer is handled first, so question.problem is never called with one.
        const auto text = answer().isEmpty() ? QStringLiteral("Bitte eine Eingabe machen.")
            : question.problem               ? question.problem(answer())
                                             : QString();
        if (text.isEmpty())
            return dialog.accept();
        problem->setText(text);
        problem->show();
        set_invalid(field, true);
        field->setFocus();
    }));
    field->setFocus();
    // The field belongs to the dialog, which lives until this function returns, so it can still be
    // read after closing.
    return dialog.exec() == QDialog::Accepted ? std::optional(answer()) : std::nullopt;
}

}
