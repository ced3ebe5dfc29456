/*
 * Shows received documents as a list with details, for the books or the inbox, and passes what the
 * user does to the commands. A reload reads the receipts and builds their rows, show_listing puts
 * both in place, select keeps a copy of the chosen receipt, and read_details fetches its payments,
 * report and check. Jumps from elsewhere are stored in target_ and followed once the next listing
 * is shown. Rows point into receipts_ by index, so the two must change together. An open metadata
 * editor holds the selection on its document until it is closed or the document leaves the list.
 */
#include "ui/finance/incoming/receipts_page.h"

#include "einvoice/incoming/stored_checks.h"
#include "finance/bank/bank_links.h"
#include "finance/incoming/receipt_changes.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/vendor_proposal.h"
#include "sales/files/artifact_store.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/finance/incoming/einvoice_import.h"
#include "ui/finance/incoming/metadata_editor.h"
#include "ui/finance/incoming/missing_report.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QMenu>
#include <QPushButton>
#include <QShowEvent>
#include <QTabWidget>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

using finance::Receipt;

namespace {

const Logger LOG("incoming_docs");

constexpr int PAYMENTS_HEIGHT = 194;

std::vector<ColumnDef> payment_columns()
{
    return {{.id = "date", .label = "Datum", .sortable = false},
        {.id = "purpose", .label = "Verwendungszweck", .sortable = false, .stretch = true, .is_main = true},
        {.id = "amount", .label = "Zugeordnet", .anchor = Anchor::right, .sortable = false, .is_main = true}};
}

Json payment_row(const Json& link, const Json& document)
{
    // The booking date tells whether the linked transaction was found. Without it the link is
    // still shown, with the id in place of the purpose, for instance "Transaktion nicht gefunden
    // (id=42)", so that the user can select and remove it.
    const bool exists = !get(link, "booking_date").is_null();
    return {{"id", get(link, "id")}, {"bank_transaction_id", get(link, "bank_transaction_id")},
        {"date", text_or(text_at(link, "booking_date"), "—")},
        {"purpose",
            exists ? text_at(link, "purpose")
                   : fmt::format("Transaktion nicht gefunden (id={})",
                       text_or(text_at(link, "bank_transaction_id"), "unbekannt"))},
        {"amount", finance::receipt_amount_text(get(link, "mapped_amount"), document)}};
}

}

// What is read of a document once it is selected.
struct ReceiptsPage::Details {
    // Gathered apart from the page by the reading half of read_details and handed over in one
    // piece. The defaults describe a document about which nothing is known.
    std::vector<Json> payments;
    bool can_make_vendor = false;
    std::string report;
    std::optional<einvoice::FileCheck> check;
};

ReceiptsPage::ReceiptsPage(AppContext& app, ReceiptsMode mode, QWidget* parent)
    : FinancePage(parent), app_(app), mode_(mode), commands_(app, this),
      list_(named(
          new DocumentListView(receipt_columns(mode),
              {.multi_select = mode == ReceiptsMode::inbox,
                  .header_text = mode == ReceiptsMode::inbox ? "E-Rechnungs-Eingänge" : "Eingangsbelege",
                  .search_placeholder = "Suche Lieferant, Belegnr, Dateiname, Notiz...",
                  .search_width = 260,
                  .search_inline_with_header = true,
                  .filter_defs = receipt_filters(mode)}),
          "receipts"))
{
    setObjectName(mode == ReceiptsMode::inbox ? "einvoice_inbox" : "receipts_page");
    auto* column = new QVBoxLayout(this);
    // The tab "Finanzen" brings the page's margins along.
    if (mode == ReceiptsMode::inbox)
        column->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_PAGE);
    else
        column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_CARD);
    // The tools and the panel come before the callbacks and before show_selected at the end, which
    // already uses their buttons, labels and lists.
    column->addWidget(build_tools());
    column->addWidget(new ListPanes(list_, build_panel()), 1);
    list_->on_select = [this](const std::vector<Json>& rows) { select(rows); };
    list_->on_double_click = [this](const Json&) {
        // A copy goes to the command, because selected_ may be replaced while it runs.
        if (selected_)
            look_at(Receipt(*selected_), &ReceiptCommands::open_file);
    };
    // Narrows the list to the vendor of the current target; an empty number lets every row pass.
    // The row's index is looked up in receipts_, so rows of an older listing would meet the wrong
    // receipt or make at() throw.
    list_->set_filter_fn([this](const Json& row) {
        return target_.vendor_number.empty()
            || trimmed_at(receipts_.at(row["index"].get<size_t>()).document, "vendor_number")
            == target_.vendor_number;
    });
    if (mode == ReceiptsMode::inbox)
        list_->set_filter("finance_code", einvoice::PENDING_ACCEPTANCE);
    // A single shot with no delay runs once control is back in the event loop. That leaves time
    // for a navigation payload to arrive first and stop it.
    arrival_.setSingleShot(true);
    connect(&arrival_, &QTimer::timeout, this, guarded("receipts.arrival", [this] { arrive(); }));
    show_selected();
}

QPushButton* ReceiptsPage::add_button(QLayout* row, QPushButton* button, std::function<void()> run)
{
    // Each button made here runs its action through guarded, under one common name.
    connect(button, &QPushButton::clicked, this, guarded("receipts.action", std::move(run)));
    row->addWidget(button);
    return button;
}

QWidget* ReceiptsPage::build_tools()
{
    auto* tools = new QWidget;
    auto* row = new QHBoxLayout(tools);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    const auto make = [](const char* name, const char* label, Tone tone = Tone::normal) {
        return make_button(name, label, tone, Emphasis::soft, Place::bar);
    };
    add_button(row, make("reload", "Aktualisieren"), [this] { reload(); });
    if (mode_ == ReceiptsMode::inbox) {
        add_button(row, make("import_einvoices", "E-Rechnungen importieren…"),
            [this] { import_einvoices(app_, this); });
        // These two exist in the inbox alone, which is why code shared by both modes tests them
        // before use.
        accept_all_ = add_button(row, make("accept_selected", "Freigeben", Tone::success),
            [this] { commands_.accept(selected_receipts()); });
        reject_all_ = add_button(row, make("reject_selected", "Ablehnen", Tone::quiet),
            [this] { commands_.reject(selected_receipts()); });
    } else {
        add_button(row, make("add_receipt", "Beleg hinzufügen..."), [this] {
            // The id is set before the reload, so that follow_target can select the new document
            // when the listing is shown. An empty id leads nowhere.
            target_.document_id = commands_.add_receipt(); // its data come next
            reload();
        });
        add_button(
            row, make("missing_report", "Missing-Beleg-Report", Tone::quiet), [this] { open_report(); });
    }
    row->addStretch();
    row->addWidget(vendor_filter_ = named(make_label({}, TextRole::muted), "vendor_filter"));
    return tools;
}

QWidget* ReceiptsPage::build_panel()
{
    constexpr const char* FINDINGS = "Prüfergebnis";
    const bool has_checks = mode_ == ReceiptsMode::inbox;
    panel_ = named(new ArtifactPreviewPanel({.enable_report = !has_checks,
                       .extra_custom_tabs = has_checks ? QStringList{FINDINGS} : QStringList()}),
        "preview");
    if (has_checks) {
        findings_ = named(new FindingsList, "findings");
        findings_->setColumnHidden(2, true); // the place in the file: what is wrong needs the room
        // The tab is fetched by the very name under which it was announced to the panel above, so
        // both must use the same constant.
        panel_->get_tab(FINDINGS)->layout()->addWidget(findings_);
    }
    auto* card = make_preview_card(panel_);
    auto* details = panel_->get_details_frame();
    details->setSpacing(GAP);
    auto* head = new FlowLayout(nullptr, GAP);
    auto* title = make_label("Beleg-Details & Aktionen", TextRole::card_title);
    title->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    head->addWidget(title);
    more_ = add_button(head, make_button("more_actions", "Weitere ▾", Tone::quiet), [this] { show_menu(); });
    more_->setMinimumWidth(120);
    details->addLayout(head);
    details->addWidget(lines_ = new InfoGrid);
    if (mode_ == ReceiptsMode::inbox)
        details->addWidget(build_decision());
    details->addWidget(make_line());
    details->addWidget(build_payments());
    details->addStretch();
    return card;
}

QWidget* ReceiptsPage::build_decision()
{
    auto* box = new QWidget;
    auto* row = new FlowLayout(box, GAP);
    auto* title = make_label("Finanzen-Entscheidung", TextRole::section_title);
    title->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    row->addWidget(title);
    // The selection is dereferenced without a test here and in the button below. That rests on
    // refresh_buttons, which enables them only while a receipt is selected.
    accept_ = add_button(row, make_button("accept", "Freigeben", Tone::normal, Emphasis::filled),
        [this] { commands_.accept({*selected_}); });
    reject_ = add_button(
        row, make_button("reject", "Ablehnen", Tone::quiet), [this] { commands_.reject({*selected_}); });
    for (auto* button : {accept_, reject_})
        button->setMinimumWidth(106);
    return box;
}

QWidget* ReceiptsPage::build_payments()
{
    auto* box = new QWidget;
    box->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(make_label("Verknüpfte Bankbuchungen", TextRole::card_title));
    payments_
        = named(new DocumentListView(payment_columns(),
                    {.show_search = false, .show_status = false, .empty_text = "Keiner Buchung zugeordnet."}),
            "payments");
    payments_->setFixedHeight(PAYMENTS_HEIGHT);
    column->addWidget(payments_);
    auto* buttons = new FlowLayout(nullptr, GAP);
    unlink_ = add_button(buttons, make_button("unlink_payment", "Verknüpfung lösen", Tone::danger), [this] {
        // Copies: the list may be read anew while a question is open.
        const auto receipt = *selected_;
        const auto rows = payments_->get_selected();
        // With no payment selected the command gets a null Json in its place.
        commands_.unlink(receipt, rows.empty() ? Json() : rows.front());
    });
    link_ = add_button(buttons,
        make_button("link_payment", "Mit Bankbuchung verknüpfen...", Tone::normal, Emphasis::filled),
        [this] { commands_.find_payment(Receipt(*selected_)); });
    column->addLayout(buttons);
    // Payments belong to the books, not to the inbox.
    unlink_->setVisible(mode_ == ReceiptsMode::books);
    link_->setVisible(mode_ == ReceiptsMode::books);
    return box;
}

void ReceiptsPage::enter_at(const FinanceTarget& target)
{
    // A visit without a target gives the user his own filters back. One with a target sets them
    // aside, so that they cannot hide what he was sent to, and for waiting receipts shows the
    // unlinked ones.
    if (!target.names_something())
        list_->take_choices_back();
    else if (target.filter == FinanceFilter::waiting)
        list_->set_choices_aside({{"unlinked", true}});
    else
        list_->set_choices_aside();
    // The vendor filter reads target_, so it must be set before the reload brings new rows.
    target_ = target;
    if (!target.document_id.empty())
        clear_selection();
    vendor_filter_->setText(
        contact_filter_text(target.vendor_number, text_or(target.contact_name, "Lieferant")));
    reload();
}

void ReceiptsPage::on_received_document_changed(const std::string& id)
{
    // A hidden page reads nothing and just remembers the id; arrive makes it the document to
    // select. If several change meanwhile, the last one counts.
    if (!isVisible()) {
        changed_elsewhere_ = id;
    } else {
        // The buttons go dead after the reload has been asked for, and refresh_buttons revives
        // them when the listing is shown or has failed to load.
        reload();
        for (auto* button : {accept_, reject_, accept_all_, reject_all_})
            if (button) // until the new state is there a second click decides nothing
                button->setEnabled(false);
    }
    if (report_)
        report_->reload();
}

void ReceiptsPage::on_runtime_repo_rebind()
{
    // Empties the page at once, so that no receipt of the former store can be acted on while the
    // new one is read. A jump still waiting is dropped with it.
    show_listing({});
    enter();
}

// The editor asks as it does when the user closes it.
bool ReceiptsPage::confirm_leaving(const QString&)
{
    // A close that the editor refuses gives false, and the page is not left.
    return !editor_ || editor_->close();
}

void ReceiptsPage::apply_navigation_payload(const NavigationPayload& payload)
{
    // The payload takes the place of the ordinary arrival. If the timer still fired, arrive would
    // enter or reload the page a second time.
    arrival_.stop();
    changed_elsewhere_.clear();
    const auto action = text_at(payload, "action");
    const bool no_xml = action.ends_with("inbox_no_xml");
    // Both actions show pending documents; the first narrows them to those without an XML
    // attachment, the second leaves the validation open. Any other action keeps the filters as
    // they are.
    if (no_xml || action.ends_with("inbox_review"))
        list_->set_choices_aside({{"finance_code", einvoice::PENDING_ACCEPTANCE},
            {"validation_code", no_xml ? "NO_XML_ATTACHMENT" : ""}});
    target_ = {.document_id = trimmed_at(payload, "incoming_id")};
    if (!target_.document_id.empty())
        clear_selection();
    reload();
}

// The tab "Finanzen" says when its pages are entered, the inbox finds out by itself. Who is sent there, or
// back, gets his payload first.
void ReceiptsPage::showEvent(QShowEvent* event)
{
    FinancePage::showEvent(event);
    // Spontaneous events come from the window system, such as when a minimised window is restored,
    // and are no arrival.
    if (mode_ == ReceiptsMode::inbox && !event->spontaneous())
        arrival_.start(0);
}

void ReceiptsPage::arrive()
{
    // The remembered visit is used up here. If it is still the current one, the user was only
    // looking at a document and the list is just refreshed; an empty value never equals a visit
    // and leads to a full entry.
    if (std::exchange(looks_in_, std::nullopt) == app_.visit())
        reload();
    else
        enter();
    // Set after the entry, because enter_at replaces target_ and would lose the id. The remembered
    // id is cleared even when an open editor keeps it from being followed.
    if (const auto id = std::exchange(changed_elsewhere_, {}); !editor_)
        target_.document_id = id;
}

// A look at a document is no way out of the list.
void ReceiptsPage::look_at(const Receipt& receipt, void (ReceiptCommands::*show)(const Receipt&))
{
    (commands_.*show)(receipt);
    // A command that leaves this page visible needs no way back, so the visit is noted only when
    // the page has gone out of sight.
    if (!isVisible())
        looks_in_ = app_.visit();
}

void ReceiptsPage::reload()
{
    const auto store = app_.repositories().repo();
    if (!store)
        return show_listing({});
    // The reading half holds copies of the store handle and the mode and touches no member of the
    // page; members change in the two functions that take the answer.
    list_reader_.ask([store, mode = mode_] { return read_listing(*store, mode); },
        [this](Listing& listing) { show_listing(std::move(listing)); },
        [this](const std::exception& error) {
            // The log gets the kind of error, while its reason is shown to the user alone.
            log_safe_event("incoming_docs_load_failed",
                {{"error_type", sanitize_exception(error).name},
                    {"error_code", "list_incoming_documents_failed"}});
            // Needed after a failure too, since a changed document may have left the decision
            // buttons disabled.
            refresh_buttons();
            notify_error("Fehler", QString("Belege konnten nicht geladen werden: ") + reason_of(error), this);
        });
}

ReceiptsPage::Listing ReceiptsPage::read_listing(const database::SQLiteStore& store, ReceiptsMode mode)
{
    Listing listing{finance::read_receipts(store), {}};
    LOG.info("incoming_docs.list_len={}", listing.receipts.size());
    // Must come before the rows are built. Their index is the place in the remaining receipts: of
    // five receipts with two removed, the rows get 0, 1 and 2.
    std::erase_if(listing.receipts, [&](const Receipt& receipt) { return !belongs_to(mode, receipt); });
    for (const auto& receipt : listing.receipts)
        listing.rows.push_back(receipt_row(receipt, listing.rows.size(), mode));
    return listing;
}

void ReceiptsPage::show_listing(Listing&& listing)
{
    // The order counts: the receipts first, since the list's filter looks into them by index, then
    // the rows, then the selection, and last the jump, which needs all three.
    receipts_.swap(listing.receipts);
    list_->show_rows(std::move(listing.rows));
    select(list_->get_selected());
    follow_target();
}

// A jump is followed once, when its document is listed.
void ReceiptsPage::follow_target()
{
    // Both are taken out before anything else happens, so a further reload does not repeat the
    // jump. It is also lost when the document is not listed or an open editor stands in the way.
    const auto id = std::exchange(target_.document_id, {});
    const auto step = std::exchange(target_.step, FinanceStep::none);
    if (id.empty() || !may_leave(id, this))
        return;
    const auto fits = [&](const Json& row) { return text_at(row, "id") == id; };
    // Who comes back to the inbox keeps his list, even when the document has left it.
    if (!(mode_ == ReceiptsMode::inbox ? list_->select_where(fits) : list_->reveal(fits)))
        return;
    // A listed row has its receipt, as both come from one listing, so find cannot fail here. The
    // copy outlives a reload that the step may cause.
    const auto receipt = *find(id);
    if (step == FinanceStep::edit_document)
        edit_metadata(receipt);
    else if (step == FinanceStep::assign_vendor)
        commands_.assign_vendor(receipt);
}

const Receipt* ReceiptsPage::find(const std::string& id) const
{
    // The pointer leads into receipts_ and holds until the next listing is swapped in. Whoever
    // needs the receipt longer copies it.
    const auto found = std::ranges::find(receipts_, id, &Receipt::id);
    return found == receipts_.end() ? nullptr : &*found;
}

std::vector<Receipt> ReceiptsPage::selected_receipts() const
{
    std::vector<Receipt> receipts;
    for (const auto& row : list_->get_selected())
        receipts.push_back(receipts_.at(row["index"].get<size_t>()));
    return receipts;
}

// Until the document of a jump is there, nothing is done with the former one. An open editor keeps its own.
void ReceiptsPage::clear_selection()
{
    if (editor_)
        return;
    list_->clear_selection();
    select({});
}

void ReceiptsPage::select(const std::vector<Json>& rows)
{
    const auto id = rows.empty() ? std::string() : text_at(rows.front(), "id");
    // While another document is being edited, the list is led back to that one and the rest is
    // skipped. The user is told only if he chose a different row, not when the selection merely
    // became empty.
    if (editor_ && id != editor_->document_id()) {
        const auto locked = editor_->document_id();
        // A document that has left the list takes its lock along.
        if (list_->select_where([&](const Json& row) { return text_at(row, "id") == locked; })) {
            if (!id.empty())
                may_leave(id, this);
            return;
        }
    }
    const auto* receipt = find(id);
    // When the same document is selected again after a reload, its payments and report stay in
    // sight until the new ones come. For another document they would be wrong and go at once.
    if (!selected_ || !receipt || selected_->id() != receipt->id()) {
        payments_->show_rows({}); // until its own are read
        panel_->set_report_message({});
    }
    selected_ = receipt ? std::optional(*receipt) : std::nullopt;
    show_selected();
}

void ReceiptsPage::show_selected()
{
    if (selected_)
        lines_->show_lines(describe_receipt(*selected_, mode_));
    else
        lines_->show_lines({{"Bitte links einen Beleg wählen...", ""}});
    // Both answers belong to the former document. They stay false until the details are read,
    // which keeps the menu entries that depend on them disabled.
    can_make_vendor_ = false;
    has_one_payment_ = false;
    read_details();
    refresh_buttons();
}

void ReceiptsPage::read_details()
{
    const auto store = app_.repositories().repo();
    if (!selected_ || !store) {
        // With nothing selected or no store the former question is given up and each pane is
        // emptied.
        details_reader_.forget();
        payments_->show_rows({});
        panel_->clear();
        show_check({});
        return;
    }
    const auto& document = selected_->document;
    panel_->load_artifact(selected_->id(),
        {sales::KIND_INCOMING_VIS_PDF, sales::KIND_INCOMING_PDF_RAW,
            sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED, sales::KIND_XR_XML, sales::KIND_INCOMING_IMAGE_RAW},
        text_at(document, "source_type"));
    details_reader_.ask(
        [store, document, is_einvoice = selected_->is_einvoice()] {
            Details details;
            const auto id = text_at(document, "id");
            for (const auto& link : finance::BankLinks(*store).get_bank_tx_links_for_target(
                     finance::TARGET_TYPE_INCOMING_DOC, id))
                details.payments.push_back(payment_row(link, document));
            const auto vendor = vendor_prefill(*store, document);
            // Offered only for a seller with a name that is not blank and who is not yet among the
            // vendors.
            details.can_make_vendor
                = !trimmed(vendor.name).empty() && !parties::vendor_exists(parties::Vendors(*store), vendor);
            if (const auto report = finance::find_validation_report(*store, id); report && is_einvoice)
                details.report = from_path(*report);
            if (is_einvoice)
                details.check = einvoice::load_check(*store, id);
            return details;
        },
        [this](Details& details) {
            // Data can be copied from a payment only when it is clear which one is meant: with
            // none or two the menu entry stays disabled.
            has_one_payment_ = details.payments.size() == 1;
            can_make_vendor_ = details.can_make_vendor;
            payments_->show_rows(std::move(details.payments));
            show_check(details);
            if (!details.report.empty())
                panel_->load_report(details.report);
            else
                panel_->set_report_message(selected_ && selected_->is_einvoice()
                        ? "Kein Validierungsreport verfügbar"
                        : "Validierungsreport nur für E-Rechnungen verfügbar");
            // A second time after show_selected, because unlinking depends on the number of
            // payments now shown.
            refresh_buttons();
        });
}

void ReceiptsPage::show_check(const Details& details)
{
    // The books have no findings list.
    if (!findings_)
        return;
    const auto& check = details.check;
    // The headline is the assessment, else the message, else that no problems were found. A
    // missing check is told apart from one without findings.
    findings_->show_findings(check ? check->findings : einvoice::Findings(),
        check ? to_qt(text_or(check->assessment, text_or(check->message, "Keine Probleme erkannt.")))
              : "Noch nicht geprüft.");
}

void ReceiptsPage::refresh_buttons()
{
    more_->setEnabled(selected_.has_value());
    link_->setEnabled(selected_.has_value());
    unlink_->setEnabled(selected_ && payments_->shown_count() > 0);
    if (mode_ != ReceiptsMode::inbox)
        return;
    // An empty refusal means that the decision is allowed.
    const auto may_accept
        = [](const Receipt& each) { return einvoice::refusal_to_accept(each.document, each.gate).empty(); };
    const auto may_reject
        = [](const Receipt& each) { return einvoice::refusal_to_reject(each.document, each.gate).empty(); };
    const auto receipts = selected_receipts();
    accept_->setEnabled(selected_ && may_accept(*selected_));
    reject_->setEnabled(selected_ && may_reject(*selected_));
    // One suitable receipt is enough: with three selected and one that may be accepted, the button
    // is enabled.
    accept_all_->setEnabled(std::ranges::any_of(receipts, may_accept));
    reject_all_->setEnabled(std::ranges::any_of(receipts, may_reject));
}

void ReceiptsPage::show_menu()
{
    if (!selected_)
        return;
    // The menu runs an event loop of its own, in which the list may be read anew. Its entries
    // therefore work on this copy, the document for which it was opened.
    const auto receipt = *selected_;
    QMenu menu(this);
    const auto add = [&](const char* label, bool enabled, auto run) {
        menu.addAction(label, this, guarded("receipts.menu", [this, receipt, run] { run(receipt); }))
            ->setEnabled(enabled);
    };
    const auto command = [this](void (ReceiptCommands::*run)(const Receipt&)) {
        return [this, run](const Receipt& each) { (commands_.*run)(each); };
    };
    // Entries built with this may lead to another page and note the visit for the way back; those
    // built with `command` do not.
    const auto look = [this](void (ReceiptCommands::*show)(const Receipt&)) {
        return [this, show](const Receipt& each) { look_at(each, show); };
    };
    const bool has_vendor = !trimmed_at(receipt.document, "vendor_number").empty();
    add("Vorschau / Öffnen", true, look(&ReceiptCommands::open_file));
    add("Historie", true, command(&ReceiptCommands::show_history));
    add("Lieferant öffnen", has_vendor, command(&ReceiptCommands::open_vendor));
    add("Als neuen Lieferanten übernehmen", can_make_vendor_, command(&ReceiptCommands::make_vendor));
    menu.addSeparator();
    add("Metadaten bearbeiten…", receipt.is_manual(), [this](const Receipt& each) { edit_metadata(each); });
    add("Lieferant zuordnen…", true, command(&ReceiptCommands::assign_vendor));
    add("Daten aus Bankbuchung übernehmen…", receipt.is_manual() && has_one_payment_,
        command(&ReceiptCommands::copy_from_payment));
    if (mode_ == ReceiptsMode::inbox) {
        menu.addSeparator();
        add("Im Detail prüfen", true, look(&ReceiptCommands::open_in_einvoices));
        add("Löschen", einvoice::refusal_to_delete(receipt.document, receipt.gate).empty(),
            [this](const Receipt& each) { commands_.remove(each); });
    }
    menu.exec(below(*more_));
}

void ReceiptsPage::edit_metadata(const Receipt& receipt)
{
    if (!receipt.is_manual()) {
        notify_info(
            "Hinweis", "Metadatenbearbeitung ist in diesem Pfad für Bild/PDF-Belege vorgesehen.", this);
        return;
    }
    // Past this point an open editor belongs to this very document and is only brought to the
    // front. The store is asked for and the editing recorded just when a new editor opens.
    if (!may_leave(receipt.id(), this))
        return;
    if (!editor_) {
        const auto store = store_for_writing(app_, "Metadaten bearbeiten", this);
        if (!store)
            return;
        finance::record_editing(*store, receipt.id());
        editor_ = new MetadataEditor(app_, receipt.document, receipt.file_name, this);
        editor_->show();
    }
    editor_->raise();
    editor_->activateWindow();
}

bool ReceiptsPage::may_leave(const std::string& next_id, QWidget* parent)
{
    if (!editor_ || editor_->document_id() == next_id)
        return true;
    // Brings the editor back even if it was minimised, so that the user sees what holds him up.
    editor_->showNormal();
    editor_->raise();
    notify_info("Metadatenbearbeitung aktiv",
        "Die Metadatenbearbeitung für diesen Beleg ist noch geöffnet. Bitte zuerst speichern oder schließen.",
        parent);
    return false;
}

void ReceiptsPage::open_report()
{
    // Kept in a member while the dialog runs, so that on_received_document_changed can refresh it
    // after a step has changed a document.
    report_ = new MissingReport(app_, commands_, this);
    report_->on_step = [this](const Receipt& receipt, MissingReceiptStep step) {
        if (!may_leave(receipt.id(), this))
            return;
        // Shows the user the document in the list behind. The result does not matter, since the
        // steps work on the receipt handed over.
        list_->reveal([&](const Json& row) { return text_at(row, "id") == receipt.id(); });
        if (step == MissingReceiptStep::find_payment)
            commands_.find_payment(receipt);
        else if (step == MissingReceiptStep::edit_metadata)
            edit_metadata(receipt);
        else
            commands_.assign_vendor(receipt);
    };
    report_->exec();
    // The page is its parent and would otherwise keep each closed report until the page itself
    // ends.
    delete report_;
}

}
