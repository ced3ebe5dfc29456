/*
 * Lets the user adjust one dunning letter before it is produced. The constructor builds the
 * widgets and calls load_stage, which fills them with the defaults of the selected stage. Each
 * later edit of the deadline, a claim or the interest mode runs show_total, which collects the raw
 * texts through form, has read_form check them, marks the wrong ones and shows the new sum. send
 * reads the fields once more and passes the terms on to send_dunning_letter.
 */
#include "ui/finance/dunning/dunning_dialog.h"

#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/finance/dunning/dunning_letter_step.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalBlocker>

namespace orvedo::ui {

namespace {

using finance::InterestMode;

constexpr int FIELD_WIDTH = 130;

QLineEdit* make_field(const char* name, Qt::Alignment alignment = Qt::AlignLeft)
{
    auto* field = named(new QLineEdit, name);
    field->setFixedWidth(FIELD_WIDTH);
    field->setAlignment(alignment);
    return field;
}

QPlainTextEdit* make_text(const char* name, int height)
{
    auto* text = named(new QPlainTextEdit, name);
    text->setMinimumHeight(height);
    // Tab moves on to the next field instead of being typed into the letter.
    text->setTabChangesFocus(true);
    return text;
}

QWidget* side_by_side(std::initializer_list<QWidget*> widgets)
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    for (auto* widget : widgets)
        row->addWidget(widget);
    // Takes up the spare width, so that the widgets stay together at the left.
    row->addStretch();
    return box;
}

}

// The widgets are made in the initializer list because build_head and build_form place them; the
// layouts there give them their parent. The parameter invoice has been moved from by then, so the
// body has to read invoice_.
DunningDialog::DunningDialog(AppContext& app, Invoice invoice, QWidget* parent)
    : QDialog(parent), app_(app), invoice_(std::move(invoice)), settings_(finance::read_dunning_settings()),
      total_(named(make_label({}, TextRole::total), "total")), stage_(named(new QComboBox, "stage")),
      deadline_(make_field("deadline")), fee_(make_field("fee", Qt::AlignRight)),
      interest_mode_(named(new QComboBox, "interest_mode")),
      interest_(make_field("interest", Qt::AlignRight)),
      interest_days_(named(make_label({}, TextRole::muted), "interest_days")),
      intro_(make_text("intro_text", 130)), closing_(make_text("closing_text", 70))
{
    setObjectName("dunning_dialog");
    setWindowTitle("Mahnungsdokument anpassen");
    resize(760, 540);
    // Entries run from 1 to LAST_STAGE, so stage 2 stands at index 1. invoice_.stage must lie in
    // that range to select an entry.
    for (int stage = 1; stage <= finance::LAST_STAGE; ++stage)
        stage_->addItem(QString::number(stage), stage);
    stage_->setCurrentIndex(invoice_.stage - 1);
    interest_mode_->addItem("Aus", int(InterestMode::off));
    // The mode is stored as item data because positions shift: without the amount entry the annual
    // rate stands at index 1, with it at index 2.
    if (settings_.allow_interest_amount)
        interest_mode_->addItem(to_qt("Betrag (" + invoice_.currency + ")"), int(InterestMode::amount));
    interest_mode_->addItem("Zinssatz p.a. (%)", int(InterestMode::annual_rate));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
    column->setSpacing(GAP_CARD);
    column->addWidget(build_head());
    column->addWidget(build_form(), 1);
    column->addWidget(build_buttons());

    // activated comes from the user's choice alone, so setting an index in code does not start
    // these handlers. textChanged below also comes from setText.
    connect(stage_, &QComboBox::activated, this, guarded("dunning.stage", [this] { load_stage(); }));
    connect(interest_mode_, &QComboBox::activated, this, [this] { show_total(); });
    for (auto* field : {deadline_, fee_, interest_})
        connect(field, &QLineEdit::textChanged, this, [this] { show_total(); });
    load_stage();
}

QWidget* DunningDialog::build_head()
{
    auto* box = new QFrame;
    box->setProperty("role", "section");
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    row->setSpacing(GAP_PAGE * 2);
    // Puts a caption above its value. total_ goes in empty and gets its text from show_total.
    const auto add = [&](const char* caption, QLabel* value, Qt::Alignment alignment) {
        auto* column = new QVBoxLayout;
        column->setSpacing(0);
        column->addWidget(make_label(caption, TextRole::caption), 0, alignment);
        column->addWidget(value, 0, alignment);
        row->addLayout(column);
    };
    add("Rechnung",
        make_label(to_qt(invoice_.number + " | " + text_or(invoice_.customer, "Unbekannt")),
            TextRole::section_title),
        Qt::AlignLeft);
    row->addStretch();
    add("Offener Betrag",
        make_label(
            to_qt(invoice_.open_amount.to_fixed(2) + " " + invoice_.currency), TextRole::section_title),
        Qt::AlignRight);
    add("Gesamtforderung", total_, Qt::AlignRight);
    return box;
}

QWidget* DunningDialog::build_form()
{
    auto* reload = make_button("reload_stage", "Stufenvorgaben neu laden", Tone::quiet);
    // Picks up settings that changed while the dialog is open. load_stage then replaces whatever
    // was typed, the texts included.
    connect(reload, &QPushButton::clicked, this, guarded("dunning.reload", [this] {
        settings_ = finance::read_dunning_settings();
        load_stage();
    }));
    stage_->setFixedWidth(FIELD_WIDTH);
    auto* form = new FormColumn;
    form->add("Mahnstufe", side_by_side({stage_, reload}));
    form->add("Neue Zahlungsfrist", side_by_side({deadline_}));
    form->add(to_qt("Mahngebühr (" + invoice_.currency + ")"), side_by_side({fee_}));
    // Narrower than make_field set it, since three widgets share this row.
    interest_->setFixedWidth(88);
    form->add("Verzugszinsen", side_by_side({interest_mode_, interest_, interest_days_}));
    form->add("Einleitungstext", intro_);
    form->add("Schlusstext", closing_);
    return form;
}

QWidget* DunningDialog::build_buttons()
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    row->addStretch();
    auto* send_button
        = make_button("send_letter", "Mahnung erzeugen", Tone::normal, Emphasis::filled, Place::dialog);
    connect(send_button, &QPushButton::clicked, this, guarded("dunning.send", [this] { send(); }));
    auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
    cancel->setMinimumWidth(110);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    row->addWidget(send_button);
    row->addWidget(cancel);
    return box;
}

// Overwrites the fields with the defaults of the selected stage, so entries made for another stage
// are lost. The deadline is counted from today, and what was paid so far goes into the choice of
// the default intro.
void DunningDialog::load_stage()
{
    const auto form = form_for_stage(settings_, stage_->currentData().toInt(),
        reminder_language(app_, invoice_.id), today(), invoice_.paid);
    deadline_->setText(to_qt(form.deadline));
    fee_->setText(to_qt(form.fee));
    interest_mode_->setCurrentIndex(interest_mode_->findData(int(form.interest_mode)));
    interest_->setText(to_qt(form.interest));
    intro_->setPlainText(to_qt(form.intro_text));
    closing_->setPlainText(to_qt(form.closing_text));
    // The setText calls above have already run show_total on a half-filled form. This last run
    // sees every field filled and also covers the new interest mode, whose change in code reports
    // nothing.
    show_total();
}

// Hands over the texts as typed. Trimming and parsing are left to read_form, so that a wrong entry
// can be named and marked.
DunningForm DunningDialog::form() const
{
    return {stage_->currentData().toInt(), from_qt(deadline_->text()), from_qt(fee_->text()),
        InterestMode(interest_mode_->currentData().toInt()), from_qt(interest_->text()),
        from_qt(intro_->toPlainText()), from_qt(closing_->toPlainText())};
}

void DunningDialog::show_total()
{
    const auto entered = form();
    const auto read = read_form(entered, invoice_.open_amount, invoice_.due_date, today());
    set_invalid(deadline_, read.wrong.contains("deadline"));
    set_invalid(fee_, read.wrong.contains("fee"));
    set_invalid(interest_, read.wrong.contains("interest"));
    // With interest off, read_form skips this field, so a leftover text in it cannot count as
    // wrong.
    interest_->setEnabled(entered.interest_mode != InterestMode::off);
    interest_days_->setText(entered.interest_mode == InterestMode::annual_rate
            ? QString("Zinstage: %1").arg(read.interest_days)
            : QString());
    // The deadline has no part in the sum, so a wrong one leaves the total visible. With an
    // unreadable fee or interest the sum would not contain what was typed, hence the dash.
    const bool is_known = !read.wrong.contains("fee") && !read.wrong.contains("interest");
    total_->setText(is_known ? to_qt(read.total.to_fixed(2) + " " + invoice_.currency) : QString("—"));
}

// Reads the fields anew rather than reusing the last show_total, because the interest days depend
// on today and the dialog may have stood open overnight. A wrong field stops it without a message,
// as show_total has marked it. The dialog closes only once a letter was produced; otherwise it
// stays open with its entries.
void DunningDialog::send()
{
    const auto read = read_form(form(), invoice_.open_amount, invoice_.due_date, today());
    if (read.wrong.empty() && send_dunning_letter(app_, invoice_.id, read.terms, this))
        accept();
}

}
