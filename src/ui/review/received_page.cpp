/*
 * Shows one received invoice, lets the user take in, check, decide on and save it, and keeps the
 * widgets in step with it. Reading, taking in and checking run as jobs whose callbacks come back
 * to the page; document_ is what is shown, wanted_ the id last asked for, and running_ the ids
 * being checked. The user may switch documents while a job runs, so callbacks compare ids before
 * they touch what is shown. A change in the store comes in through on_received_document_changed(),
 * which reads the document again. show_verdict() derives the state of the buttons from these
 * fields and has to follow a change to them.
 */
#include "ui/review/received_page.h"

#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/page.h"
#include "einvoice/incoming/view_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/review/latest_list.h"
#include "ui/review/received_actions.h"
#include "ui/review/received_preview.h"
#include "ui/review/received_results.h"
#include "ui/review/received_texts.h"
#include "ui/review/verdict_card.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QFileInfo>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>

namespace orvedo::ui {

namespace fs = std::filesystem;

namespace {

const Logger LOG("received_invoices");

// From this page width on, preview and results stand side by side.
constexpr int WIDE = 1280;
constexpr const char* WAIT_FOR_CHECK = "⏳ Validierung läuft... (ca. 15-20s)";

// A card whose content touches its frame.
Card* make_full_card(const QString& title, QWidget* content)
{
    auto* card = new Card(title);
    card->body()->setContentsMargins(1, 0, 1, 1);
    card->body()->addWidget(content, 1);
    return card;
}

}

// Builds the widgets from the inside out and connects the verdict card's buttons. The list of
// latest invoices exists only on the page for XML, so latest_ must be tested before use.
ReceivedInvoicePage::ReceivedInvoicePage(AppContext& app, ReceivedKind kind, QWidget* parent)
    : QWidget(parent), app_(app), kind_(kind), verdict_(new VerdictCard),
      columns_(new QBoxLayout(QBoxLayout::LeftToRight)), results_(new ReceivedResults(kind))
{
    setObjectName(kind == ReceivedKind::xrechnung ? "received_xrechnung" : "received_zugferd");
    auto* results = new QVBoxLayout;
    results->setSpacing(GAP_CARD);
    results->addWidget(
        make_full_card(kind == ReceivedKind::xrechnung ? "Ergebnis & Report" : "Ergebnis", results_), 3);
    if (kind_ == ReceivedKind::xrechnung)
        results->addWidget(build_latest(), 2);
    columns_->setSpacing(GAP_CARD);
    // The preview reports its progress through the status line of this page. The callback uses
    // status_, which build_title_row() creates further down, so it must not be called before that.
    preview_ = new ReceivedPreview(app, kind, [this](const QString& text) { set_status(text); });
    columns_->addWidget(preview_, 2);
    columns_->addLayout(results, 3);

    auto* page = new QWidget;
    auto* rows = new QVBoxLayout(page);
    rows->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    rows->setSpacing(GAP_CARD);
    rows->addWidget(verdict_);
    rows->addLayout(columns_, 1);
    auto* area = new QScrollArea; // a small window has no room for all of it
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->setWidget(page);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(build_title_row());
    column->addWidget(area, 1);
    connect(verdict_->accept, &QPushButton::clicked, this,
        guarded("received.accept", [this] { decide(release_for_finance); }));
    connect(verdict_->reject, &QPushButton::clicked, this,
        guarded("received.reject", [this] { decide(reject_for_finance); }));
    connect(verdict_->open_vendor, &QPushButton::clicked, this,
        guarded("received.open_vendor", [this] { open_vendor(app_, document_); }));
    connect(verdict_->take_over_vendor, &QPushButton::clicked, this,
        guarded("received.take_over_vendor", [this] { take_over_vendor(app_, document_); }));
    // Has to stay last: it fills the preview, the results, the status line and the buttons, which
    // all have to exist by then.
    on_runtime_repo_rebind();
}

// Jobs may still be running when the page goes. They hold their own share of the flag, so they can
// read it after the page is gone and take it as their sign to cancel.
ReceivedInvoicePage::~ReceivedInvoicePage()
{
    *closing_ = true;
}

const char* ReceivedInvoicePage::source_type() const
{
    return kind_ == ReceivedKind::xrechnung ? "EINV_XML" : "ZUGFERD_PDF";
}

QWidget* ReceivedInvoicePage::build_title_row()
{
    const bool is_xml = kind_ == ReceivedKind::xrechnung;
    auto* row = make_title_row();
    row->addWidget(make_label(
        is_xml ? "Eingehende XRechnung prüfen" : "Eingehende ZUGFeRD-Rechnung prüfen", TextRole::page_title));
    row->addSpacing(GAP_CARD);
    status_ = named(new CutLabel("muted"), "received_status");
    row->addWidget(status_, 1);
    choose_ = add_command(
        row, "choose_file", is_xml ? "XML auswählen" : "PDF auswählen", [this] { choose_file(); });
    check_ = add_command(row, "check_file", is_xml ? "Validieren (KoSIT)" : "Prüfen", [this] { check(); });
    // Created for both kinds and merely hidden for PDF files, so show_verdict() can switch it
    // without asking which page it is on.
    view_ = add_command(row, "view_menu", "Anzeigen ▾", [this] { show_view_menu(); });
    view_->setVisible(is_xml);
    open_ = add_command(row, "open_menu", "Öffnen ▾", [this] { show_open_menu(); });
    return row->parentWidget();
}

// The name serves twice: it names the button and is handed to guarded() together with the action.
QPushButton* ReceivedInvoicePage::add_command(
    QHBoxLayout* row, const char* name, const QString& text, std::function<void()> action)
{
    auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
    connect(button, &QPushButton::clicked, this, guarded(name, std::move(action)));
    row->addWidget(button);
    return button;
}

QWidget* ReceivedInvoicePage::build_latest()
{
    latest_ = new LatestList;
    // The row carries only the id; open_document() reads the rest from the store, and ignores an
    // id that is not there or came in as another kind.
    connect(latest_, &QListWidget::itemActivated, this,
        guarded(
            "received.latest", [this](QListWidgetItem* item) { open_document(LatestList::id_of(*item)); }));
    return make_full_card("Verlauf", latest_);
}

void ReceivedInvoicePage::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    arrange();
}

void ReceivedInvoicePage::arrange()
{
    const bool wide = width() >= WIDE;
    verdict_->set_wide(wide);
    // The preview was added first, so BottomToTop puts the results above it in a narrow window. At
    // a width of 1280 both stand side by side, at 1279 they are stacked.
    columns_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::BottomToTop);
}

// What was shown belongs to another database.
void ReceivedInvoicePage::on_runtime_repo_rebind()
{
    // Resets the page to the state without a document, after a change of database as well as after
    // the shown document was deleted. The reads and the wanted id go first, so that nothing of the
    // old document counts any more.
    documents_.forget();
    wanted_.clear();
    is_reading_ = is_opening_ = false;
    // The record keeps the source type even without a document, because is_pdf() reads it from
    // there and would otherwise take the PDF page for one of XML.
    document_ = {.record = {{"source_type", source_type()}}};
    problem_.clear();
    show_another_document();
    set_status(kind_ == ReceivedKind::xrechnung ? "Status: bereit" : "Noch kein PDF ausgewählt.");
    // The empty id matches no document, so this only fills the list of latest invoices.
    on_received_document_changed({});
}

void ReceivedInvoicePage::on_received_document_changed(const std::string& id)
{
    const auto store = app_.repositories().repo();
    if (!store)
        return;
    // Compared with wanted_ and not with document_.id, so that a change arriving while the
    // document is still being read leads to a fresh read as well.
    if (!id.empty() && id == wanted_)
        read_document(id);
    // Listed on a worker. The lambda holds its own share of the store, which thus lives until the
    // list is read.
    if (latest_)
        lists_.ask([store] { return read_latest(*store, "EINV_XML"); },
            [this](const std::vector<ReceivedEntry>& entries) { latest_->show_entries(entries); });
}

// Returns false when there is no store, or no document of that id and of this page's kind.
// take_in_file() relies on this to pass a file on to the other page.
bool ReceivedInvoicePage::open_document(const std::string& incoming_id)
{
    const auto store = app_.repositories().repo();
    const auto id = trimmed(incoming_id);
    if (!store || !is_received_as(*store, id, source_type()))
        return false;
    // Tells the callback in read_document() that this is a newly opened document and not a fresh
    // read of the one on show.
    is_opening_ = true;
    set_status("Status: ⏳ Datei wird gelesen...");
    read_document(id);
    return true;
}

// Reads the document on a worker and shows it when it arrives. Until then document_ is still the
// old one, so is_reading_ is set and show_verdict() switches off the buttons that would act on it.
void ReceivedInvoicePage::read_document(const std::string& id)
{
    wanted_ = id;
    is_reading_ = true;
    show_verdict();
    // Everything the worker needs is copied into the lambda, so it does not touch the page's
    // fields from its own thread.
    documents_.ask([store = app_.repositories().repo(), id,
                       source = source_type()] { return read_received_document(*store, id, source); },
        [this](std::optional<ReceivedDocument>& document) {
            if (!document) // it was deleted
                return on_runtime_repo_rebind();
            is_reading_ = false;
            document_ = std::move(*document);
            // Takes the flag and clears it in one step, so the next read counts as a refresh
            // unless open_document() sets it again. A refresh leaves the preview as it is.
            std::exchange(is_opening_, false) ? begin_with_document() : show_document();
        },
        [this](const std::exception& error) {
            LOG.error("Received invoice not read: {}", error.what());
            set_status("Status: Fehler (Details im Log)");
            // The old document stays on show, so it becomes the wanted one again and later changes
            // to it are picked up. Its buttons come back with show_verdict().
            wanted_ = document_.id;
            is_reading_ = is_opening_ = false;
            show_verdict();
        });
}

void ReceivedInvoicePage::begin_with_document()
{
    // problem_ belongs to the last check and must not be carried over to another document. What
    // went wrong while reading is in document_.problem.
    problem_.clear();
    if (!document_.problem.empty())
        LOG.warning("Received invoice {}: {}", document_.id, document_.problem);
    if (document_.is_pdf())
        set_status("Datei: " + to_qt(text_at(document_.record, "source_filename")));
    else
        set_status(document_.invoice ? "Status: Daten extrahiert" : "Status: Fehler (Details im Log)");
    show_another_document();
}

void ReceivedInvoicePage::choose_file()
{
    const bool is_xml = kind_ == ReceivedKind::xrechnung;
    // Asked before the dialog, so nobody picks a file that then cannot be stored.
    if (!app_.ensure_shared_db_write_allowed("E-Rechnung aufnehmen", this))
        return;
    const auto path = QFileDialog::getOpenFileName(this,
        is_xml ? "XRechnung XML auswählen" : "Eingehende Hybrid-PDF auswählen", {},
        is_xml ? "XML (*.xml *.XML);;Alle Dateien (*)" : "PDF-Dateien (*.pdf *.PDF);;Alle Dateien (*)");
    if (path.isEmpty())
        return;
    if (is_xml)
        einvoice::log_view_step("import_selected", {{"xml_file", from_qt(QFileInfo(path).fileName())}});
    take_in_file(path_from_qt(path));
}

// Stores the file on a worker and then opens it, here or on the page for its kind. An error code
// means that nothing was taken in; a message without one is only a hint about a file that was.
void ReceivedInvoicePage::take_in_file(const fs::path& file)
{
    set_status("Status: ⏳ Datei wird aufgenommen...");
    intake_.submit(
        [store = app_.repositories().repo(), file, closing = closing_] {
            return einvoice::take_in(store, file, [closing] { return closing->load(); });
        },
        [this](const einvoice::ReceivedFile& taken) {
            if (!taken.error_code.empty()) {
                set_status("Status: ❌ Datei nicht aufgenommen");
                return notify_error("E-Rechnung aufnehmen", to_qt(taken.message), this);
            }
            // Announced before it is opened, so that the lists know of the new invoice even when
            // it belongs to the other page.
            app_.received_document_changed(taken.id);
            const bool is_here = open_document(taken.id);
            if (!is_here) // a PDF on the page of XML files, or the other way round
                if (auto* tab = app_.neighbour<EInvoiceAccess>())
                    tab->open_received(taken.id);
            // The PDF was stored, but its XML could not be had. The page shows it all the same,
            // and the user learns why there is nothing to check.
            if (is_here && kind_ == ReceivedKind::zugferd && !taken.message.empty())
                notify_warning("Incoming-PDF prüfen",
                    "Kein eingebettetes ZUGFeRD/XML gefunden oder Extraktion fehlgeschlagen.\n\n"
                        + to_qt(taken.message),
                    this);
            // Comes last and whatever page the invoice went to, since paying twice is a risk for
            // both kinds.
            if (!taken.sent_before.empty())
                app_.notify("Schon vorhanden, bitte nicht doppelt zahlen: " + to_qt(taken.sent_before),
                    Notice::warning);
        });
}

void ReceivedInvoicePage::check()
{
    const auto store = app_.repositories().repo();
    // A document is checked once at a time, but several documents may be under check together,
    // which is why running_ holds ids and not a single flag.
    if (!store || document_.id.empty() || running_.contains(document_.id))
        return;
    // Inserted before show_verdict(), which reads it to switch off the check button and to show
    // the notice about waiting.
    running_.insert(document_.id);
    problem_.clear();
    show_verdict();
    if (!app_.may_write())
        return check_without_storing();
    checks_.submit(
        [store, id = document_.id, closing = closing_] {
            return einvoice::check_received(store, id, [closing] { return closing->load(); });
        },
        [this](const einvoice::ReceivedFile& result) {
            // An empty problem stands for success, both in checked() and in problem_.
            checked(result.id, result.error_code.empty() ? std::string() : result.message);
        });
}

// Whoever may only read can check as well: the verdict is shown and goes with the page.
void ReceivedInvoicePage::check_without_storing()
{
    // Folder and name are taken here and copied into the job, because document_ may be another one
    // by the time it runs.
    const auto folder = einvoice::drawing_folder(document_.id);
    const auto name = from_path(to_path(text_at(document_.record, "source_filename")).stem());
    checks_.submit(
        [file = document_.file, folder, name, closing = closing_] {
            fs::create_directories(folder);
            auto check = einvoice::check_file(
                file, {.folder = folder, .name = name, .cancelled = [closing] { return closing->load(); }});
            // Written on the worker too, so the callback has only to move finished text into the
            // document.
            auto report = received_report_text(check);
            return std::pair(std::move(check), std::move(report));
        },
        [this, id = document_.id](const std::pair<einvoice::FileCheck, std::string>& result) {
            const auto& [check, report] = result;
            // The result is kept only if its document is still on show and there is a verdict.
            // Otherwise an earlier check stays in place, and the message of the failed one appears
            // through problem_.
            if (document_.id == id && check.has_verdict()) {
                document_.check = check;
                document_.check_is_stored = false;
                document_.report = report;
            }
            // Before the return below, since the check is over even if the user has moved on. Left
            // in the set, the id would block further checks of that invoice.
            running_.erase(id);
            if (document_.id != id)
                return;
            problem_ = check.has_verdict() ? std::string() : check.message;
            show_document();
        });
}

// Ends a stored check. The id leaves running_ whatever is on show, but problem_ is set only for
// the shown document, so the failure of one invoice does not appear on another.
void ReceivedInvoicePage::checked(const std::string& id, const std::string& problem)
{
    running_.erase(id);
    if (id == document_.id)
        problem_ = problem;
    app_.received_document_changed(id);
    show_verdict();
    // Only after a successful check of the invoice still on show: its page is drawn and then goes
    // to the exports by way of export_page().
    if (kind_ == ReceivedKind::xrechnung && problem.empty() && id == document_.id)
        preview_->draw_page([this] { export_page(); });
    if (kind_ == ReceivedKind::zugferd)
        app_.notify(problem.empty() ? "Incoming-PDF Validierung abgeschlossen"
                                    : "Incoming-PDF Validierung mit Hinweis abgeschlossen",
            problem.empty() ? Notice::ok : Notice::warning);
}

void ReceivedInvoicePage::decide(void (*decision)(AppContext&, QWidget*, ReceivedDocument))
{
    // Kept beforehand, because the page may show another document when the decision returns. The
    // change is then announced for the invoice that was decided on.
    const auto id = document_.id;
    decision(app_, this, document_);
    // Announced after a refusal as well: the stored state may differ from what is shown, and this
    // leads to a fresh read.
    app_.received_document_changed(id);
    show_verdict();
}

void ReceivedInvoicePage::save_page()
{
    if (document_.xml.empty())
        return set_status("Status: ❌ XML-Datei nicht gefunden");
    const auto page = preview_->page();
    // Without a page it is drawn first and this method then runs again, now with a page. If the
    // drawing failed the page is still empty, and the user gets the reason instead of another
    // attempt.
    if (page.empty())
        return preview_->draw_page([this] { preview_->page().empty() ? tell_problem() : save_page(); });
    // Id and page are held in locals because the dialog stays open for as long as the user likes,
    // and the document on show may change meanwhile.
    const auto id = document_.id;
    const auto target = ask_save_file(this,
        {"Als PDF speichern...", to_qt(proposed_page_file(document_)), "PDF (*.pdf);;Alle Dateien (*)",
            ".pdf"});
    if (target.isEmpty())
        return;
    try {
        // Whoever may only read still gets his copy; without a store it is just not noted in the
        // history.
        const auto store = app_.may_write() ? app_.repositories().repo() : nullptr;
        save_received_page(store.get(), id, page, path_from_qt(target));
        set_status("Status: ✅ PDF gespeichert (" + QFileInfo(target).fileName() + ")");
        notify_info("PDF erstellt", "PDF erfolgreich erstellt:\n" + target, this);
    } catch (const std::exception& error) {
        notify_error("PDF-Fehler", "PDF konnte nicht gespeichert werden:\n" + reason_of(error), this);
    }
}

void ReceivedInvoicePage::tell_problem()
{
    // The missing Java runtime gets a title of its own, since the user can remedy that himself,
    // unlike a failed drawing.
    const auto& problem = preview_->problem();
    problem == einvoice::JAVA_NEEDED
        ? notify_error("Java Runtime erforderlich", problem, this)
        : notify_error("PDF-Fehler", "PDF konnte nicht erstellt werden:\n" + problem, this);
}

// Whoever has checked an invoice finds its page among his exports.
void ReceivedInvoicePage::export_page()
{
    // The drawing may have failed, and then there is nothing to export.
    if (preview_->page().empty())
        return;
    const auto store = app_.may_write() ? app_.repositories().repo() : nullptr;
    // The job gets copies of the document and the page path, so the copy belongs to the checked
    // invoice even if another is opened before it is written.
    checks_.submit(
        [store, document = document_, page = preview_->page()] {
            const auto target = proposed_page_file(document);
            save_received_page(store.get(), document.id, page, target);
            return target;
        },
        [this](const fs::path& target) {
            set_status("Status: ✅ PDF gespeichert (" + to_qt(target.filename()) + ")");
        });
}

// What is known already is shown, not checked again.
void ReceivedInvoicePage::open_in_validator()
{
    auto* tab = app_.neighbour<EInvoiceAccess>();
    // Without a check there is nothing to hand over, so the validator gets the XML file itself.
    if (!document_.check)
        return app_.open_validator_for_file(document_.xml, false);
    // The rules of the check choose the view and the file. A PDF checked by pack opens in the
    // ZUGFeRD view as a PDF; with other rules its XML opens in the KoSIT view.
    const bool by_pack = document_.check->rules == einvoice::Rules::pack;
    if (tab)
        tab->show_check(by_pack ? EInvoiceView::zugferd_validator : EInvoiceView::kosit_validator,
            document_.is_pdf() && by_pack ? document_.file : document_.xml, *document_.check);
}

void ReceivedInvoicePage::show_view_menu()
{
    // The menu lives on the stack, as exec() returns only after it has closed.
    QMenu menu(this);
    menu.addAction("XRechnung-Visualisierung", this,
        guarded("received.view", [this] { preview_->choose(PreviewKind::text); }));
    menu.addAction(
            "PDF-Vorschau", this, guarded("received.view", [this] { preview_->choose(PreviewKind::page); }))
        ->setEnabled(!preview_->page().empty());
    menu.addAction("Visualisierung-Vorschau", this,
            guarded("received.view", [this] { preview_->choose(PreviewKind::text); }))
        ->setEnabled(preview_->has_text());
    menu.exec(below(*view_));
}

void ReceivedInvoicePage::show_open_menu()
{
    // Without a check an empty one stands in. Its paths name no files, so the entries for reports
    // are switched off and need no test of their own.
    const auto check = document_.check.value_or(einvoice::FileCheck());
    // The HTML report is preferred, as it is easier to read; the XML one takes its place when
    // there is no HTML file.
    const auto report = is_file(check.report_html) ? check.report_html : check.report_xml;
    struct Entry {
        const char* text;
        bool enabled;
        std::function<void()> open;
    };
    // The path passed in is used only when there is no report file.
    const auto open_report = [this, report](const std::filesystem::path& otherwise) {
        app_.open_file(to_qt(is_file(report) ? report : otherwise));
    };
    const Entry archive{"Archiv öffnen", !document_.file.empty(),
        [this] { app_.open_file(to_qt(document_.file.parent_path())); }};
    const Entry validator{"Details im Validator", !document_.xml.empty(), [this] { open_in_validator(); }};
    const auto open_xml = [this] { open_foreign_xml(app_, document_.xml, this); };
    // The order and choice of entries differ by kind. Some of the lambdas refer to locals of this
    // method, which works because the chosen entry is triggered within menu.exec(), before they go
    // out of scope.
    const std::vector<Entry> entries = document_.is_pdf()
        ? std::vector<Entry>{archive, {"XML öffnen", !document_.xml.empty(), open_xml},
            {"SVRL öffnen", is_file(check.svrl), [&] { open_report(check.svrl); }},
            {"Summary öffnen", is_file(report), [&] { open_report({}); }}, validator}
        : std::vector<Entry>{{"Prüfbericht öffnen", is_file(report), [&] { open_report({}); }},
            {"Roh-XML öffnen", !document_.xml.empty(), open_xml}, validator,
            {"Als PDF speichern...", !document_.id.empty(), [this] { save_page(); }}, archive};
    QMenu menu(this);
    for (const auto& entry : entries)
        menu.addAction(QString::fromUtf8(entry.text), this, guarded("received.open", entry.open))
            ->setEnabled(entry.enabled);
    menu.exec(below(*open_));
}

void ReceivedInvoicePage::set_status(const QString& text)
{
    status_->show_text(text);
}

// For a document that was not on show before: the preview starts anew as well. show_document()
// leaves it alone, so a fresh read after a check or a decision does not disturb what the user is
// looking at.
void ReceivedInvoicePage::show_another_document()
{
    preview_->show_document(document_);
    results_->show_another_document(document_);
    show_verdict();
}

void ReceivedInvoicePage::show_document()
{
    show_verdict();
    results_->show_document(document_);
}

// Brings the card and the buttons in line with document_, problem_, running_ and is_reading_. It
// only reads these fields, so it may be called as often as needed.
void ReceivedInvoicePage::show_verdict()
{
    // The card still shows the old document, so nothing may act on it. choose_ stays usable, so
    // the user can pick another file without waiting.
    if (is_reading_) {
        for (auto* button : {verdict_->accept, verdict_->reject, verdict_->open_vendor,
                 verdict_->take_over_vendor, check_, view_, open_})
            button->setEnabled(false);
        return;
    }
    const bool running = running_.contains(document_.id);
    const bool has_file = !document_.file.empty();
    const bool has_invoice = !document_.xml.empty();
    using LastCheck = VerdictCard::LastCheck;
    // A running check hides the problem of an earlier one. LastCheck::done also stands for a
    // document that nobody has checked yet.
    verdict_->show_document(document_,
        running                 ? LastCheck::running
            : !problem_.empty() ? LastCheck::failed
                                : LastCheck::done);
    verdict_->set_notice(
        running ? QString::fromUtf8(WAIT_FOR_CHECK) : to_qt(problem_), running ? Tone::info : Tone::danger);
    // It is the XML that gets checked, so a PDF without one cannot be, although it can still be
    // opened.
    check_->setEnabled(has_invoice && !running);
    for (auto* button : {view_, open_})
        button->setEnabled(has_file);
    // One filled button: the next step.
    set_tone(choose_, Tone::normal, document_.id.empty() ? Emphasis::filled : Emphasis::soft);
    // With no document only the choice of a file is filled, with an unchecked one only the check.
    // Once there is a check, or while one is running, neither of the two is.
    set_tone(
        check_, Tone::normal, check_->isEnabled() && !document_.check ? Emphasis::filled : Emphasis::soft);
}

}
