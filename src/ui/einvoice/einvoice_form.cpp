/*
 * Lets the user fill in an invoice as e-invoice fields, while the document itself stays with the
 * document editor. document_changed reads it into record_ when the form is shown, and
 * record_changed passes edits back at once if the invoice is still editable. For a final invoice
 * the edits stay in record_ until save_additions stores them apart. open_ tells which case
 * applies, known_form_ and known_parties_ remember what was last exchanged with the editor, and
 * showing_ silences the callbacks while fields are being filled. Checks run on a timer that each
 * change restarts, and before output.
 */
#include "ui/einvoice/einvoice_form.h"

#include "einvoice/outgoing/additions.h"
#include "einvoice/xrechnung/kosit.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_export.h"
#include "sales/form/form_rules.h"
#include "sales/form/snapshot_builder.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/einvoice/cards/adjustments_card.h"
#include "ui/einvoice/cards/attachments_card.h"
#include "ui/einvoice/cards/delivery_cards.h"
#include "ui/einvoice/cards/header_card.h"
#include "ui/einvoice/cards/party_cards.h"
#include "ui/einvoice/cards/payment_card.h"
#include "ui/einvoice/cards/section_help.h"
#include "ui/einvoice/cards/totals_card.h"
#include "ui/einvoice/check_report.h"
#include "ui/einvoice/form_checks.h"
#include "ui/einvoice/output_dialogs.h"
#include "ui/einvoice/record_import.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/window_log.h"
#include "ui/widgets/positions/allowance_dialog.h"
#include "ui/widgets/positions/positions_table.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QHideEvent>
#include <QMenu>
#include <QPushButton>
#include <QScopedValueRollback>

namespace orvedo::ui {

namespace {

const Logger LOG("einvoice_form");

// Widths in pixels from which arrange uses three or two columns: 1360 gives three, 1359 and 900
// two, 899 one.
constexpr int THREE_COLUMNS = 1360;
constexpr int TWO_COLUMNS = 900;
// Each change restarts the timer, so the checks run once typing has paused this long.
constexpr int CHECK_MS = 400;
constexpr const char* USUAL_VERSION = "3.0.2"; // while no bundle is active

// The 3.0.2 in xrechnung-3.0.2-bundle-2026-01-31.
std::string version_in(const std::string& bundle_id)
{
    // The second part is the version; an id without a hyphen, such as an empty one, gives
    // USUAL_VERSION.
    const auto parts = split(bundle_id, "-");
    return parts.size() > 1 ? parts[1] : USUAL_VERSION;
}

QString title_of(const FormChoices& choices)
{
    if (choices.zugferd)
        return "ZUGFeRD — Formular";
    return "XRechnung " + to_qt(version_in(einvoice::get_validator_info().xrechnung_version)) + " - Formular";
}

bool is_typed_over(const sales::PartyForms& parties)
{
    // An empty name means that nothing stored was filled in, so there is nothing the party could
    // have been typed over.
    const auto differs = [](const auto& form, const auto& filled) {
        return !filled.database.name.empty() && form != filled.database;
    };
    return differs(parties.buyer, parties.filled_buyer) || differs(parties.company, parties.filled_company);
}

struct LogNames {
    const char* step;
    const char* source;
};

// What write_output logs: it appends _START, _CONTEXT and _END to the step, as in
// XR_XML_GENERATE_START, and puts "xrechnung_tab." before the source.
LogNames log_names(einvoice::OutputKind kind)
{
    switch (kind) {
    case einvoice::OutputKind::xrechnung:
        return {"XR_XML_GENERATE", "generate_xml"};
    case einvoice::OutputKind::zugferd_xml:
        return {"ZF_XML_GENERATE", "generate_zugferd_xml"};
    case einvoice::OutputKind::zugferd_pdf:
        break;
    }
    return {"ZF_PDFA_GENERATE", "generate_zugferd_pdf"};
}

const char* log_word(OutputEnd end, einvoice::OutputKind kind)
{
    switch (end) {
    case OutputEnd::rules_missing:
        return "generator_not_available";
    case OutputEnd::faulty:
        return "pre_validation_failed";
    case OutputEnd::preceding_missing:
        return "missing_preceding_reference_for_384";
    case OutputEnd::no_document:
        return "no_active_document";
    case OutputEnd::no_invoice:
        return "doc_type_not_invoice";
    case OutputEnd::not_saved:
        return "not_saved";
    case OutputEnd::attachments_refused:
        return "attachments_refused";
    case OutputEnd::no_file_chosen:
        return "cancelled_save_dialog";
    case OutputEnd::ran:
        break;
    }
    return kind == einvoice::OutputKind::xrechnung ? "kosit_gate_started" : "delegated";
}

// The fields of a section, then what stands in its head. The lists of drop-downs are windows of their own.
std::vector<QWidget*> tab_stops(Card* card)
{
    std::vector<QWidget*> stops;
    // The body comes first, so the fields precede the help button in the head. A widget with a
    // focus proxy is left out because the proxy takes the focus in its place, and setTabOrder
    // needs widgets of one window.
    for (auto* part : {card->body()->parentWidget(), card->head()->parentWidget()})
        for (auto* widget : part->findChildren<QWidget*>())
            if ((widget->focusPolicy() & Qt::TabFocus) && !widget->focusProxy()
                && widget->window() == card->window())
                stops.push_back(widget);
    return stops;
}

}

EInvoiceForm::EInvoiceForm(AppContext& app, FormChoices& choices)
    : app_(app), choices_(choices), fields_([this] { record_changed(); }),
      line_adjustments_(std::make_unique<LineAllowanceChargeDialog>(this))
{
    setObjectName("einvoice_form");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    build_title_row(column);
    build_sections();
    column->addWidget(area_, 1);
    check_.setSingleShot(true);
    check_.setInterval(CHECK_MS);
    connect(&check_, &QTimer::timeout, this, guarded("einvoice.check", [this] { show_findings(); }));
    // These three need the title row and the cards built above. They start the form with an empty
    // record; the editor's document is first read once the form is visible.
    choices_changed();
    show_document(make_record({}, {}));
    show_editable();
}

EInvoiceForm::~EInvoiceForm()
{
    // The table is a child and is deleted by the QWidget base, after record_ and the other members
    // are gone. A change it reported then would reach them through this callback.
    positions_->on_change = nullptr;
}

void EInvoiceForm::build_title_row(QVBoxLayout* column)
{
    auto* box = new QWidget;
    auto* row = new FlowLayout(box, GAP);
    title_ = named(make_label({}, TextRole::page_title), "form_title");
    notice_ = named(make_label({}, TextRole::muted), "form_notice");
    notice_->setWordWrap(true);
    notice_->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP);
    begin_title_row(row, title_, GAP_PAGE);
    // Not put into commands_, so it stays enabled without an open document and a record can still
    // be imported.
    more_ = make_icon_button("more_commands", "…", "Weitere Aktionen", Tone::quiet, Place::bar);
    connect(more_, &QPushButton::clicked, this, guarded("einvoice.more", [this] {
        QMenu menu(this);
        menu.addAction(
            "CDM-JSON laden…", this, guarded("einvoice.import_record", [this] { import_record(); }));
        menu.exec(below(*more_));
    }));
    row->addWidget(more_);
    add_command(
        row, "clear_form", "Formular leeren", [this] { clear_form(); },
        "Alle Felder zurücksetzen (neue leere Rechnung)");
    auto* save_button = add_command(row, "save_form", "Speichern", [this] { save(); });
    add_command(row, "check_form", "Vorprüfung", [this] { show_check(); });
    write_xml_ = add_command(row, "write_xml", "XML erzeugen", [this] { generate_xml(); });
    write_cii_ = add_command(
        row, "write_cii", "CII XML", [this] { generate_zugferd_xml(); },
        "Nur CII-XML erzeugen (ohne PDF-Embedding)");
    write_pdf_ = add_command(
        row, "write_pdf", "PDF-A erzeugen", [this] { generate_zugferd_pdf(); },
        "ZUGFeRD Hybrid PDF-A erzeugen (CII + Validierung + PDF)");
    for (auto* next_step : {write_xml_, write_pdf_})
        set_tone(next_step, Tone::normal, Emphasis::filled);
    press_on_save_key(save_button, this);
    column->addWidget(box);
    column->addWidget(notice_);
}

// Buttons made here go into commands_, which show_editable switches on and off together. The name
// also serves as the label of the guarded slot.
QPushButton* EInvoiceForm::add_command(
    QLayout* row, const char* name, const QString& text, std::function<void()> action, const QString& tooltip)
{
    auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
    button->setToolTip(tooltip);
    connect(button, &QPushButton::clicked, this, guarded(name, std::move(action)));
    row->addWidget(button);
    commands_.push_back(button);
    return button;
}

Card* EInvoiceForm::make_positions_card()
{
    auto* card = new Card("7. Positionen (inkl. Line Allowances/Charges)");
    card->head()->addWidget(make_section_help("Positionen",
        {"Position ID", "Artikelname", "Menge", "Einheit", "Nettobetrag (Position)", "Steuerkategorie",
            "Steuersatz"}));
    positions_ = new PositionsTable;
    positions_->set_rabatte_zuschlage_tab(line_adjustments_.get());
    positions_->on_change = [this] {
        // record_changed tests showing_ too, but by then record_ would already hold what the table
        // reports in the middle of being filled.
        if (showing_)
            return;
        record_.form.positions = positions_->get_data();
        record_changed();
    };
    card->body()->addWidget(positions_);
    card->body()->addStretch(1);
    return card;
}

void EInvoiceForm::build_sections()
{
    const FormSection section{app_, choices_, record_, fields_, [this] { record_changed(); }};
    header_ = new HeaderCard(section);
    seller_ = new SellerCard(section);
    buyer_ = new BuyerCard(section);
    payment_ = new PaymentCard(section);
    delivery_ = new DeliveryCard(section);
    references_ = new ReferencesCard(section);
    positions_card_ = make_positions_card();
    totals_ = new TotalsCard;
    prepayments_ = new PrepaymentsCard;
    adjustments_ = new AdjustmentsCard(section);
    attachments_ = new AttachmentsCard(section);

    area_ = new ScrollPage;
    area_->widget()->setObjectName("einvoice_fields");
    // The cards need their place in the widget tree before the tab order is set, as setTabOrder
    // links only widgets of the same window.
    for (Card* card : cards())
        card->setParent(area_->widget());
    arrange();
    // Links each stop to the one before it across all cards: A, B, C give the pairs A-B and B-C,
    // and the first has no partner. The order follows cards(), not the columns, so it is the same
    // at each width.
    QWidget* last = nullptr;
    for (Card* card : cards())
        for (auto* stop : tab_stops(card))
            if (auto* before = std::exchange(last, stop))
                setTabOrder(before, stop);
}

std::vector<Card*> EInvoiceForm::cards() const
{
    // The order counts: it is the tab order and the order of the sections in a single column. A
    // card left out here would get no parent in build_sections.
    return {header_, seller_, buyer_, payment_, delivery_, references_, positions_card_, totals_,
        prepayments_, adjustments_, attachments_};
}

void EInvoiceForm::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    arrange();
}

// Which sections stand side by side, with their shares of the width.
void EInvoiceForm::arrange()
{
    const int columns = width() >= THREE_COLUMNS ? 3 : width() >= TWO_COLUMNS ? 2 : 1;
    // resizeEvent calls this for each new size; the rows are rebuilt just when a threshold has
    // been crossed.
    if (columns == arranged_)
        return;
    arranged_ = columns;
    using Row = std::vector<std::pair<Card*, int>>;
    std::vector<Row> rows;
    if (columns == 3)
        rows = {{{header_, 1}, {seller_, 1}, {buyer_, 1}}, {{payment_, 1}},
            {{delivery_, 1}, {references_, 1}}, {{positions_card_, 7}, {totals_, 3}}, {{prepayments_, 1}},
            {{adjustments_, 1}}, {{attachments_, 1}}};
    else if (columns == 2)
        rows = {{{header_, 1}, {seller_, 1}}, {{buyer_, 1}, {payment_, 1}}, {{delivery_, 1}},
            {{references_, 1}}, {{positions_card_, 1}}, {{totals_, 1}}, {{prepayments_, 1}},
            {{adjustments_, 1}}, {{attachments_, 1}}};
    else
        for (auto* card : cards())
            rows.push_back({{card, 1}});

    // Takes the old rows apart without touching the cards: deleting a layout item does not delete
    // its widget. The stretch at the end has no layout, so the inner loop ends at once for it.
    while (auto* row = area_->column()->takeAt(0)) {
        while (auto* item = row->layout() ? row->layout()->takeAt(0) : nullptr)
            delete item;
        delete row;
    }
    for (const auto& cards_of_row : rows) {
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP_CARD);
        for (const auto& [card, share] : cards_of_row) {
            // The size hint of a card no longer counts, so the shares decide: 7 to 3 for positions
            // and totals, whatever they contain.
            card->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
            row->addWidget(card, share);
        }
        area_->column()->addLayout(row);
    }
    area_->column()->addStretch(1);
    // At two columns the payment card has half the width, so its parts go below one another as in
    // a single column.
    payment_->set_wide(columns == 3);
    prepayments_->set_wide(columns == 3);
}

OpenDocument* EInvoiceForm::document() const
{
    auto* editor = app_.document_editor();
    return editor ? &editor->document() : nullptr;
}

EInvoiceForm::Open EInvoiceForm::what_is_open() const
{
    const auto* open = document();
    if (!open || !open->has_active_document())
        return Open::nothing;
    if (open->form().current_doc_type != sales::DocumentType::INVOICE)
        return Open::no_invoice;
    return open->can_edit() ? Open::invoice : Open::final_invoice;
}

// For support: how the form and the editor hand over to each other, and what the form writes.
void EInvoiceForm::log_step(const std::string& event, const Json& members) const
{
    if (!window_log::is_enabled())
        return;
    auto line = members;
    if (const auto* open = document())
        line.update(transfer_context(*open));
    window_log::log_window_event(event, "xrechnung_tab", line, this);
}

void EInvoiceForm::log_taken_over() const
{
    // Asked here as well as in log_step, so that the document is not built just for a log that is
    // off.
    if (window_log::is_enabled())
        log_step("XR_SYNC_FROM_EDITOR_SNAPSHOT",
            {{"doc_type", known_form_.current_doc_type},
                {"doc_id", window_log::short_id(known_form_.current_doc_id)},
                {"line_ac", window_log::summarize_line_ac(build_document().snapshot)}});
}

void EInvoiceForm::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    // Changes made while the form was hidden were skipped by document_changed, so it runs with
    // each show.
    document_changed();
}

void EInvoiceForm::hideEvent(QHideEvent* event)
{
    QWidget::hideEvent(event);
    // A spontaneous event comes from the window system, as when the window is minimised, and does
    // not count as leaving the form.
    if (reminder_ == Reminder::due && !event->spontaneous()) // when the next tab is there
        QTimer::singleShot(
            0, this, guarded("einvoice.stored_parties", [this] { remind_of_stored_parties(); }));
}

// Buyer or seller were typed over here. The stored ones stay as they are.
void EInvoiceForm::remind_of_stored_parties()
{
    // Asked again because the timer fires later: the form may be back, the window closed or
    // another document read by then.
    if (isVisible() || !window()->isVisible() || reminder_ != Reminder::due || !is_typed_over(known_parties_))
        return;
    reminder_ = Reminder::given;
    notify_info("Hinweis",
        "Stammdaten wurden im Dokument geändert.\nWenn Sie diese dauerhaft übernehmen möchten,\n"
        "bitte im Tab Stammdaten speichern.",
        window());
}

// Behind another tab there is nothing to do: the document is read anew when the form is shown.
void EInvoiceForm::document_changed()
{
    if (!isVisible())
        return;
    log_step("XR_SYNC_FROM_EDITOR_START");
    // The former state is kept for comparison: the same invoice may have become final meanwhile,
    // and then has to be read anew.
    const auto before = std::exchange(open_, what_is_open());
    const auto* open = document();
    const bool has_invoice = open_ == Open::invoice || open_ == Open::final_invoice;
    auto form = has_invoice ? open->form() : sales::EditorForm();
    auto parties = has_invoice ? open->parties() : sales::PartyForms();
    // What was typed here comes back unchanged.
    const bool is_new = open_ != before || form != known_form_ || parties != known_parties_;
    if (is_new) {
        // Same document in the same state: what was typed as additions is carried over and the
        // saved ones stay the yardstick. Otherwise they come from the store and the yardstick is
        // set anew below.
        const bool is_same = open_ == before && form.current_doc_id == known_form_.current_doc_id;
        if (!is_typed_over(parties)) // as in each document that has just been opened
            reminder_ = Reminder::none;
        // Set before the additions are laid over and the date is filled in, so that the next
        // comparison is with the editor's data as it was. stored_additions also needs it, as it
        // looks up known_form_.doc_number.
        known_form_ = form;
        known_parties_ = parties;
        if (open_ == Open::final_invoice)
            try {
                einvoice::lay_over(
                    is_same ? einvoice::additions_of(record_.form, record_.parties) : stored_additions(),
                    form, parties);
            } catch (const std::exception& error) { // saving would put empty ones in their place
                LOG.warning("Angaben für die E-Rechnung nicht gelesen: {}", error.what());
                // Keeps the form from being saved, since has_new_additions is false in this state.
                // The next call finds final_invoice again, which differs from unread, and so
                // repeats the attempt.
                open_ = Open::unread;
            }
        // known_form_ still has the empty date, so the first edit hands today's date to the editor
        // along with it.
        if (open_ == Open::invoice && trimmed(form.doc_date).empty())
            form.doc_date = to_iso(today()); // as saving will have it
        auto record = make_record(std::move(form), std::move(parties));
        if (open_ == Open::final_invoice) // only the contact's can be added
            record.buyer_mail_source = &parties::Customer::contact_email;
        show_document(std::move(record));
        if (!is_same)
            saved_additions_ = einvoice::additions_of(record_.form, record_.parties);
    }
    if (has_invoice && is_new)
        log_taken_over();
    log_step("XR_SYNC_FROM_EDITOR_END",
        {{"result",
            !has_invoice ? "no_active_document"
                : is_new ? "ok"
                         : "snapshot_hash_unchanged"}});
    show_editable();
    check_.start();
}

void EInvoiceForm::show_document(FormRecord record)
{
    // From here to the end of the function the fields' reports are ignored; the former value
    // returns even if something throws.
    const QScopedValueRollback showing(showing_, true);
    record_ = std::move(record);
    fields_.show_record();
    seller_->show_name();
    buyer_->show_name();
    if (positions_->get_data() != record_.form.positions)
        positions_->set_data(record_.form.positions);
    marked_rows_.clear();
    adjustments_->show_record();
    attachments_->show_record();
    refresh();
}

// What follows from the fields.
void EInvoiceForm::refresh()
{
    choices_.recipient = sales::is_for_authority(record_.form, record_.parties.buyer)
        ? einvoice::Recipient::authority
        : einvoice::Recipient::business;
    header_->refresh();
    payment_->refresh();
    const auto totals = total_up(record_);
    totals_->show_totals(totals);
    prepayments_->show_totals(totals);
}

void EInvoiceForm::record_changed()
{
    if (showing_)
        return;
    // settle and refresh run for each kind of document, the part below solely for an editable one:
    // edits to a final invoice stay in record_.
    settle(record_);
    refresh();
    check_.start();
    auto* open = document();
    if (!open || open_ != Open::invoice)
        return;
    // The reminder goes from none to due, but once given it stays given: the user is told once,
    // until document_changed finds the parties no longer typed over.
    if (record_.parties != known_parties_) {
        open->set_parties(record_.parties);
        if (reminder_ == Reminder::none)
            reminder_ = Reminder::due;
    }
    if (record_.form != known_form_)
        open->change_form([this](sales::EditorForm& form) { form = record_.form; });
    known_form_ = record_.form;
    known_parties_ = record_.parties;
    record_.form = open->form(); // dates may have followed: the next key must not bring the former ones back
}

Json EInvoiceForm::stored_additions() const
{
    // An error in load is passed on, because document_changed has to tell a failed read from an
    // invoice without additions.
    const auto store = app_.repositories().repo();
    return store ? einvoice::EInvoiceAdditions(*store).load(known_form_.doc_number) : Json::object();
}

bool EInvoiceForm::has_new_additions() const
{
    // Edits to an editable invoice are already in the editor's document and do not count here.
    return open_ == Open::final_invoice
        && einvoice::additions_of(record_.form, record_.parties) != saved_additions_;
}

bool EInvoiceForm::save_additions()
{
    // True means that the caller may go on, and so also covers documents without anything to
    // store; check_and_write relies on this.
    if (!has_new_additions())
        return true;
    const auto store = store_for_writing(app_, "Angaben für die E-Rechnung speichern", this);
    if (!store)
        return false;
    try {
        einvoice::EInvoiceAdditions(*store).save(
            known_form_.doc_number, einvoice::additions_of(record_.form, record_.parties));
    } catch (const std::exception& error) {
        notify_error("Fehler", "Speichern fehlgeschlagen:\n" + reason_of(error), this);
        return false;
    }
    // Moved on only after a successful save, so that additions from a failed one still count as
    // unsaved.
    saved_additions_ = einvoice::additions_of(record_.form, record_.parties);
    app_.notify("XRechnung-Datensatz gespeichert.", Notice::ok);
    return true;
}

bool EInvoiceForm::confirm_leaving(const QString& action_name)
{
    if (!has_new_additions())
        return true;
    const auto answer = ask_to_save(action_name,
        "Die Angaben für die E-Rechnung " + to_qt(known_form_.doc_number) + " sind nicht gespeichert.", this);
    // A save that fails keeps the user here, just as cancelling does.
    if (answer == Answer::yes)
        return save_additions();
    if (answer == Answer::cancel)
        return false;
    // Throws the edits away. Equal additions make has_new_additions false at once, even while the
    // form is hidden and document_changed returns early; the emptied known_form_ makes the
    // document look new, so the stored additions are loaded again.
    saved_additions_ = einvoice::additions_of(record_.form, record_.parties);
    known_form_ = {}; // what is stored comes back
    document_changed();
    return true;
}

void EInvoiceForm::show_editable()
{
    // Indexed by open_, so the order has to match the enumerators of Open: nothing, no_invoice,
    // unread, final_invoice, invoice. The empty last text hides the notice.
    constexpr const char* NOTICES[] = {"Bitte zuerst im Dokumenteditor ein Dokument öffnen oder neu anlegen.",
        "XML-Erzeugung nur für Rechnungen.",
        "Die Datenbank antwortet nicht. Bitte öffnen Sie diese Seite noch einmal, sobald die Verbindung "
        "wieder steht.",
        "Finale Rechnung: Nur die Angaben für die E-Rechnung können ergänzt werden.", ""};
    notice_->setText(QString::fromUtf8(NOTICES[size_t(open_)]));
    notice_->setVisible(!notice_->text().isEmpty());
    const bool editable = open_ == Open::invoice;
    const bool has_invoice = editable || open_ == Open::final_invoice;
    fields_.set_editable(editable ? MarkedFields::Editable::all
            : has_invoice         ? MarkedFields::Editable::additions
                                  : MarkedFields::Editable::none);
    header_->set_editable(has_invoice);
    // Looks at known_parties_, which has the buyer as the editor gave it. In record_ an addition
    // could already have filled the number.
    buyer_->set_editable(editable, trimmed(known_parties_.buyer.vat_id).empty());
    positions_->setEnabled(editable);
    adjustments_->set_editable(editable);
    attachments_->set_editable(editable);
    for (auto* command : commands_)
        command->setEnabled(has_invoice);
}

void EInvoiceForm::choices_changed()
{
    title_->setText(title_of(choices_));
    write_xml_->setVisible(!choices_.zugferd);
    write_cii_->setVisible(choices_.zugferd);
    write_pdf_->setVisible(choices_.zugferd);
    header_->show_choices();
    check_.start();
}

void EInvoiceForm::refresh_names()
{
    seller_->refresh_names();
    buyer_->refresh_names();
}

// As it would leave the program now.
sales::SnapshotBuild EInvoiceForm::build_document() const
{
    const auto* open = document();
    if (!open)
        return {{}, "Es ist kein Dokument geöffnet."};
    auto build = open->build_document();
    // A final document is not changed itself; the additions go into the snapshot alone.
    if (build.ok() && open_ == Open::final_invoice)
        build.snapshot = einvoice::with_additions(
            std::move(build.snapshot), einvoice::additions_of(record_.form, record_.parties));
    return build;
}

einvoice::Findings EInvoiceForm::check() const
{
    einvoice::Findings findings;
    if (open_ == Open::invoice) {
        const auto& [form, parties] = std::tie(record_.form, record_.parties);
        for (auto& problem : sales::unreadable_fields(form))
            findings.push_back({.message = std::move(problem.message)});
        // With a term but no rule, source_of counts these as faults of the record, while those
        // above without a term count as faults of fields.
        for (const auto& [term, problem] : {std::pair("BT-27", unknown_company(form, parties)),
                 std::pair("BT-44", unknown_customer(form, parties))})
            if (!problem.empty())
                findings.push_back({.term = term, .message = problem});
    }
    if (!findings.empty()) // there is no document before they are mended
        return findings;
    const auto build = build_document();
    if (!build.ok())
        return {einvoice::Finding{.message = build.error}};
    findings = check_document(build.snapshot, choices_);
    if (open_ == Open::invoice) // an issued one keeps its discounts as they are
        for (const auto& faults : {adjustments_->faults(), check_reasons(record_.form.positions)})
            std::ranges::copy(faults, std::back_inserter(findings));
    return findings;
}

void EInvoiceForm::show_findings()
{
    const bool has_invoice = open_ == Open::invoice || open_ == Open::final_invoice;
    // Nothing to check or nobody to see it: the empty list takes away the former marks.
    if (!has_invoice || !isVisible())
        return fields_.show_findings({});
    const auto findings = check();
    fields_.show_findings(findings);
    if (const auto build = build_document(); build.ok())
        header_->show_usual_reference(
            einvoice::buyer_reference(build.snapshot, format_of(choices_, einvoice::OutputKind::xrechnung)));
    // Takes the list and leaves it empty, then resets each row marked last time, so that a mended
    // row loses its mark.
    for (const int row : std::exchange(marked_rows_, {}))
        positions_->set_row_validation_status(row, {}, Severity::neutral);
    // A finding that belongs to no position gives a negative row. If several concern one row, it
    // shows the first of them.
    for (const auto& finding : findings)
        if (const int row = position_of(finding); row >= 0 && std::ranges::count(marked_rows_, row) == 0) {
            positions_->set_row_validation_status(row, to_qt(finding.message),
                finding.severity == einvoice::Severity::error ? Severity::error : Severity::warning);
            marked_rows_.push_back(row);
        }
}

void EInvoiceForm::clear_form()
{
    auto* editor = app_.document_editor();
    if (!editor || !app_.confirm_discard_if_needed("Formular leeren"))
        return;
    editor->new_document(sales::DocumentType::INVOICE);
    app_.notify("Formular wurde geleert.", Notice::ok);
}

void EInvoiceForm::save()
{
    // Comes before the record is read, so that an entry still being typed is part of it.
    finish_typing(*this);
    if (open_ == Open::final_invoice && tell_refusals(*this))
        return;
    // A final invoice has just its additions to save, in the store; an editable one is saved by
    // the editor as a whole.
    if (open_ == Open::final_invoice && !has_new_additions())
        app_.notify("XRechnung-Datensatz bereits gespeichert.", Notice::info);
    else if (open_ == Open::final_invoice)
        save_additions();
    else if (auto* editor = app_.document_editor()) {
        editor->save();
        document_changed(); // at once: the next letter brings the whole form back into the document
    }
}

void EInvoiceForm::write_output(einvoice::OutputKind kind)
{
    const auto names = log_names(kind);
    const std::string step = names.step;
    const Json source{{"source", std::string("xrechnung_tab.") + names.source}};
    const auto format = format_of(choices_, kind);
    log_step("WINDOW_STATE_BEFORE", source);
    log_step(step + "_START");
    log_step(step + "_CONTEXT", {{"syntax", einvoice::to_text(format.syntax)}});
    // The step gets its _END also when a std::exception stops the run; the exception then travels
    // on to the guarded slot of the button.
    try {
        log_step(step + "_END", {{"result", log_word(check_and_write(format), kind)}});
    } catch (const std::exception& error) {
        log_step(step + "_END", {{"result", "exception"}, {"error", first_characters(error.what(), 240)}});
        throw;
    }
    log_step("WINDOW_STATE_AFTER", source);
}

// Nothing is saved before the rules are there and our own check has nothing to object to. A final invoice
// leaves with what stands here.
OutputEnd EInvoiceForm::check_and_write(const einvoice::OutputFormat& format)
{
    finish_typing(*this);
    if (!can_write_output(app_, this, format))
        return OutputEnd::rules_missing;
    auto findings = check();
    // Refused entries join the list before has_errors is asked. As they have neither rule nor
    // term, source_of takes them for faults of form fields.
    for (const auto& refusal : take_refusals(*window()))
        findings.push_back({.message = from_qt(refusal)});
    // Warnings do not stop the output. Additions are stored first, and if that fails no file is
    // written.
    if (!has_errors(findings))
        return save_additions() ? write_output_file(app_, this, format) : OutputEnd::not_saved;
    // Marks the fields now instead of waiting for the timer, so that focus_first_fault finds the
    // current marks.
    show_findings();
    show_findings_dialog(this, build_check_report(findings));
    fields_.focus_first_fault();
    // Changes just the word in the log, not what the user sees.
    const bool lacks_preceding = std::ranges::count(findings, "BR-DE-26", &einvoice::Finding::rule) > 0;
    return lacks_preceding ? OutputEnd::preceding_missing : OutputEnd::faulty;
}

// A file in the format of the e-invoice record becomes a new invoice.
void EInvoiceForm::import_record()
{
    const auto path
        = QFileDialog::getOpenFileName(this, "CDM-JSON laden", {}, "JSON-Dateien (*.json);;Alle Dateien (*)");
    auto* editor = app_.document_editor();
    if (path.isEmpty() || !editor || !app_.confirm_discard_if_needed("CDM-JSON laden"))
        return;
    const auto file = read_json_file(path_from_qt(path));
    try {
        if (!file.ok())
            throw einvoice::InvalidRecord(file.error);
        // Converted before new_document is called, so that an unusable file leaves the open
        // document as it is.
        auto [form, parties] = to_invoice(einvoice::einvoice_from_json(file.value));
        editor->new_document(sales::DocumentType::INVOICE);
        editor->document().set_parties(parties);
        editor->document().change_form([&form](sales::EditorForm& open) { open = std::move(form); });
        app_.notify("CDM-JSON geladen!", Notice::ok);
    } catch (const std::exception& error) {
        const auto log = log_failed_import(path_from_qt(path), error);
        notify_error("Fehler",
            "Fehler beim Laden:\n" + reason_of(error) + (log.empty() ? "" : "\n\nDebug-Log: " + to_qt(log)),
            this);
    }
}

void EInvoiceForm::show_check()
{
    finish_typing(*this);
    show_findings();
    const auto build = build_document();
    // The final check needs a snapshot; if none can be built its list stays empty, and check()
    // supplies the errors.
    const auto final_check
        = build.ok() ? run_final_check(this, build.snapshot, choices_) : einvoice::Findings();
    auto findings = check();
    // The rules forbid an invented unit, but the validator of XRechnung lets it pass, and so does the export.
    for (auto& finding : findings)
        if (finding.rule == "BR-CL-23")
            finding.severity = einvoice::Severity::error;
    for (const auto& refusal : take_refusals(*window()))
        findings.push_back({.message = from_qt(refusal)});
    show_findings_dialog(this, build_check_report(findings, final_check));
    fields_.focus_first_fault();
}

}
