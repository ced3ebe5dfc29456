/*
 * Builds the DATEV card from tables of rows, each tied by its settings key to a field that
 * SettingsFields makes; the flag, the fees and the two legacy fields are added by hand. The
 * buttons work on the record behind the fields: the test values go into its form and are then
 * shown, and the preflight gets its block from it. The slots hold a reference to the
 * SettingsFields, which therefore has to live as long as the card.
 */
#include "ui/settings/datev_card.h"

#include "exports/datev/preflight.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "ui/settings/settings_fields.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// One row of the form. With codes the field is a choice among them, without codes it is a text
// line. Texts that a row leaves out are empty strings and not null, and add_line relies on that
// when it looks at the first character of advice.
struct Line {
    const char* key; // below "datev.extf700", or a whole place
    const char* caption;
    const char* placeholder = "";
    const char* hint = "";
    QStringList codes = {};
    const char* advice = ""; // on the field, where the caption's hint doesn't serve for both
};

// The rows are built at the first call and then kept, so the returned reference stays valid and
// later cards use the same list.
const std::vector<Line>& left_lines()
{
    static const std::vector<Line> lines{
        {"advisor_number", "Beraternr.:", "Von Steuerberater / DATEV",
            "DATEV Beraternummer. Wird üblicherweise von Ihrer Kanzlei vorgegeben.", {},
            "Keine automatische Vorgabe. Bei Bedarf können Sie Testwerte einsetzen."},
        {"account_length", "Sachkontenlänge:", "", "Länge der DATEV Sachkonten. Typisch 4 bis 8 Stellen.", {},
            "Preflight prüft, ob der Wert plausibel numerisch ist."},
        {"encoding_mode", "Encoding:", "", "", {"utf8_bom", "cp1252"}},
        {"belegfeld1_maxlen", "Belegfeld1 MaxLen:", "", "Maximale Länge für Belegfeld 1 im DATEV-Export.", {},
            "Zu kurze Werte können zu Kürzungen oder Normalisierung führen."},
        {"revenue_accounts_by_vat/19.0", "Erlöskonto 19,0%:", "",
            "Sachkonto für den jeweiligen Umsatzsteuersatz im DATEV-Export."},
        {"revenue_accounts_by_vat/0.0", "Erlöskonto 0,0%:", "",
            "Sachkonto für den jeweiligen Umsatzsteuersatz im DATEV-Export."},
    };
    return lines;
}

// The order here is only the order on the screen. The rows aren't paired with those of left_lines,
// which is why the lists may differ in length: six on the left, five here.
const std::vector<Line>& right_lines()
{
    static const std::vector<Line> lines{
        {"client_number", "Mandantnr.:", "Von Steuerberater / DATEV",
            "DATEV Mandantennummer. Kommt ebenfalls von Steuerberater oder DATEV.", {},
            "Leer lassen, bis die echte Nummer vorliegt. Preflight meldet fehlende Werte."},
        {"debtor_start_number", "Debitor Start:", "",
            "Startbereich für automatisch vergebene Debitorenkonten.", {},
            "Der Startwert sollte zu Ihrem DATEV-Kontenrahmen passen."},
        {"belegdatum_format", "Belegdatum:", "", "", {"ddMM", "ddMMyy", "ddMMyyyy"}},
        {"belegfeld1_strategy", "Overflow-Strategie:", "",
            "normalize_stable kürzt/normiert deterministisch. error_on_overflow blockiert stattdessen.",
            {"normalize_stable", "error_on_overflow"}, "Empfohlen: normalize_stable für robuste Exporte."},
        {"revenue_accounts_by_vat/7.0", "Erlöskonto 7,0%:", "",
            "Sachkonto für den jeweiligen Umsatzsteuersatz im DATEV-Export."},
    };
    return lines;
}

// Each FormColumn is laid out by itself. The common minimum keeps the fields of separate columns
// in line, as long as no caption needs more room.
constexpr int CAPTION_WIDTH = 150;

// Puts the prefix before the key, so "advisor_number" becomes "datev.extf700.advisor_number", and
// asks SettingsFields for a field under that place. A key that lies outside the prefix can't be
// added through here.
void add_line(SettingsFields& fields, FormColumn* column, const Line& line)
{
    const auto place = "datev.extf700." + std::string(line.key);
    QWidget* field = nullptr;
    if (line.codes.isEmpty()) {
        auto* edit = fields.line(place.c_str());
        edit->setAlignment(Qt::AlignLeft); // accounts and numbers of the tax office are no amounts
        edit->setPlaceholderText(line.placeholder);
        field = edit;
    } else {
        field = fields.choice(place.c_str(), line.codes);
    }
    // The field shows the advice and the caption the hint; without advice both show the hint.
    // "Beraternr.:" has two different tooltips, "Erlöskonto 19,0%:" the same one twice, and
    // "Encoding:" none.
    field->setToolTip(*line.advice ? line.advice : line.hint);
    auto* caption = column->add(line.caption, field);
    caption->setMinimumWidth(CAPTION_WIDTH);
    caption->setToolTip(line.hint);
}

// Overwrites both pointers with new columns, so a caller can use the same two variables for a
// second pair. The first columns are not lost by that, as the layout they were added to still
// holds them. Both columns get the same share of the width, and the alignment keeps the shorter
// one at the top.
QHBoxLayout* pair_of(FormColumn*& left, FormColumn*& right)
{
    left = new FormColumn;
    right = new FormColumn;
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP_PAGE);
    row->addWidget(left, 1, Qt::AlignTop);
    row->addWidget(right, 1, Qt::AlignTop);
    return row;
}

void show_help(QWidget* parent)
{
    notify_info("DATEV Hilfe",
        "DATEV-Kurzguide\n\nBeraternummer und Mandantennummer erhalten Sie in der Regel von Ihrem "
        "Steuerberater oder direkt aus DATEV.\n\nEmpfohlener Ablauf:\n1. Werte in den Einstellungen "
        "pflegen.\n2. DATEV Preflight prüfen.\n3. Export im Export-Tab starten.",
        parent);
}

// Puts the two test numbers into the form of the record and shows the record again. A question
// comes first only if a number would be lost that is neither empty nor the test value itself.
void insert_test_values(SettingsFields& fields, QWidget* parent)
{
    constexpr const char* ADVISOR = "12345";
    constexpr const char* CLIENT = "54321";
    auto& form = fields.record().form();
    // An empty advisor number beside client 54321 gives false, and the values go in without a
    // question. Advisor 1001 gives true, whatever the client number is.
    const bool has_other = (!form.advisor_number.empty() && form.advisor_number != ADVISOR)
        || (!form.client_number.empty() && form.client_number != CLIENT);
    // The question names the present numbers, with "-" for an empty one. If the user cancels, both
    // stay as they are, since nothing has been assigned yet.
    if (has_other
        && !notify_confirm("DATEV Testwerte",
            QString("Beraternummer %1 und Mandantennummer %2 durch Testwerte ersetzen?")
                .arg(to_qt(text_or(form.advisor_number, "-")), to_qt(text_or(form.client_number, "-"))),
            parent, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true}))
        return;
    // form refers to the record's own form, so these lines change the record but not the fields on
    // the screen. show_record has to follow to bring the two together.
    form.advisor_number = ADVISOR;
    form.client_number = CLIENT;
    fields.show_record();
    notify_info("DATEV Testwerte",
        "Beraternummer 12345 und Mandantennummer 54321 wurden eingesetzt.\nBitte für produktive Exporte "
        "durch echte Werte ersetzen.",
        parent);
}

// Checks what is on the screen, stored or not.
void run_preflight(const SettingsRecord& record, QLabel* status)
{
    // The settings file is read anew at each click and handed to the record, which makes the block
    // from it. The nesting under "datev" and "extf700" repeats the path that the keys of the
    // fields have.
    const auto block = record.datev_block(SettingsStore(get_config_path()).get_all_settings());
    const auto result = exports::preflight_datev_extf700_settings({{"datev", {{"extf700", block}}}});
    const auto issues = to_qt(exports::format_datev_issues(result.blockers, result.warnings));
    const auto title = QStringLiteral("DATEV Preflight");
    // Blockers go before warnings. One blocker and three warnings set the status to "Preflight: 1
    // Blocker", while the message is made from both lists, so the warnings aren't left out there.
    if (!result.blockers.empty()) {
        status->setText(QString("Preflight: %1 Blocker").arg(result.blockers.size()));
        notify_error(title, "Blocker gefunden:\n\n" + issues, status);
    } else if (!result.warnings.empty()) {
        status->setText(QString("Preflight: %1 Warnungen").arg(result.warnings.size()));
        notify_warning(title, "Keine Blocker, aber Warnungen:\n\n" + issues, status);
    } else {
        status->setText("Preflight: OK");
        notify_info(title, "Preflight erfolgreich. Keine Blocker/Warnungen.", status);
    }
}

// Makes one narrow field per stage, with places that end in dunning_fee_stage1, dunning_fee_stage2
// and so on up to OWN_STAGES. The fields share one caption, so each gets its stage as an
// accessible name. That caption says "Stf 1/2/3" and has to be changed along with OWN_STAGES.
QHBoxLayout* make_flat_fees(SettingsFields& fields)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    for (int stage = 1; stage <= finance::OWN_STAGES; ++stage) {
        const auto place = "datev.extf700.dunning_fee_stage" + std::to_string(stage);
        auto* fee = fields.line(place.c_str(), 72);
        fee->setAccessibleName(QString("Pauschale Stufe %1").arg(stage));
        row->addWidget(fee);
    }
    row->addStretch();
    return row;
}

}

// The rows appear in the order in which they are added here. The card is made without a parent, so
// the caller has to put it into a layout or give it one.
Card* make_datev_card(SettingsFields& fields)
{
    auto* card = named(new Card("DATEV Export"), "datev_card");
    auto* test_values = make_button("datev_test_values", "Testwerte einsetzen", Tone::quiet);
    test_values->setToolTip("Setzt nur Testwerte für Berater- und Mandantennummer (12345 / 54321).");
    auto* help = make_icon_button("datev_help", "?", "Kurzhilfe zu DATEV", Tone::quiet);
    help->setToolTip("Berater-/Mandantennummer kommen in der Regel von Steuerberater oder DATEV. Klick für "
                     "Kurzguide und optionale Testwerte.");
    card->head()->addWidget(test_values);
    card->head()->addWidget(help);
    card->make_foldable("settings.datev", false);

    FormColumn* left = nullptr;
    FormColumn* right = nullptr;
    card->body()->addLayout(pair_of(left, right));
    for (const auto& line : left_lines())
        add_line(fields, left, line);
    for (const auto& line : right_lines())
        add_line(fields, right, line);

    // The two templates get a column over the whole width of the card, which leaves long texts
    // more room than half a card would.
    auto* texts = new FormColumn;
    add_line(fields, texts, {"booking_text_template", "Buchungstext Template:"});
    add_line(fields, texts, {"document_ref_template", "Beleg-Ref Template:"});
    card->body()->addWidget(texts);

    // From here on left and right mean a second pair of columns below the templates. A row meant
    // for the upper pair has to be added before this line.
    card->body()->addLayout(pair_of(left, right));
    left->add("", fields.flag("datev.extf700.export_dunning", "Mahnungen exportieren"))
        ->setMinimumWidth(CAPTION_WIDTH);
    add_line(fields, right, {"dunning_fee_account", "Erlöskonto Mahngeb.:"});
    // FormColumn takes a widget and not a layout, so the row of fees is wrapped in one. Without
    // the zero margins the fees would be indented against the fields above and below.
    auto* fees = new QWidget;
    fees->setLayout(make_flat_fees(fields));
    fees->layout()->setContentsMargins(0, 0, 0, 0);
    left->add("Pauschale (Stf 1/2/3):", fees)->setMinimumWidth(CAPTION_WIDTH);
    // This place and "datev_debtor_base" don't lie below "datev.extf700", so both go to
    // SettingsFields directly; add_line would put the prefix before them.
    auto* profile = fields.line("datev_profile");
    profile->setPlaceholderText("z.B. SKR03");
    left->add("Legacy Profil:", profile)->setMinimumWidth(CAPTION_WIDTH);
    auto* debtor_base = fields.line("datev_debtor_base");
    debtor_base->setReadOnly(true); // saving takes it from "Debitor Start"
    right->add("Legacy Debitor-Basis:", debtor_base)->setMinimumWidth(CAPTION_WIDTH);

    auto* foot = new QHBoxLayout;
    foot->setSpacing(GAP);
    auto* check = make_button("datev_preflight", "DATEV Preflight prüfen");
    auto* status = named(make_label("Preflight: nicht geprüft", TextRole::muted), "datev_preflight_status");
    auto* guide = make_button("datev_guide", "Kurzhilfe", Tone::quiet);
    foot->addWidget(check);
    foot->addWidget(status);
    foot->addStretch();
    foot->addWidget(guide);
    card->body()->addLayout(foot);

    QObject::connect(help, &QPushButton::clicked, card, [card] { show_help(card); });
    QObject::connect(guide, &QPushButton::clicked, card, [card] { show_help(card); });
    QObject::connect(test_values, &QPushButton::clicked, card,
        guarded("settings.datev_test", [&fields, card] { insert_test_values(fields, card); }));
    // The card is the context of the connection, so the slot ends with it. The status label sits
    // in the card's layout and lives as long, which keeps the captured pointer valid.
    QObject::connect(check, &QPushButton::clicked, card,
        guarded("settings.datev_preflight", [&fields, status] { run_preflight(fields.record(), status); }));
    return card;
}

}
