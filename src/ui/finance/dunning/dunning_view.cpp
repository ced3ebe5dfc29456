/*
 * Shows the dunning list next to a panel with the selected invoice, its PDF, its last letter and
 * its history. reload reads the list on a worker and show_listing puts it in place; a selection
 * then runs through select and read_letters to show_letters, with another read on a worker in
 * between. selected_ holds an invoice id and is looked up in items_ whenever the item is needed,
 * so it survives a new list. The two commands that create letters end in show_next, which reads
 * the list again. make_tools has to run before enter_at, which writes to the label made there.
 */
#include "ui/finance/dunning/dunning_view.h"

#include "finance/dunning/dunning_settings.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/related/invoice_files.h"
#include "ui/contracts/stored_document.h"
#include "ui/finance/dunning/dunning_dialog.h"
#include "ui/finance/dunning/dunning_letter_step.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr const char* LETTER = "Mahnung";
constexpr const char* HISTORY = "Historie";

// On a worker.
DunningView::Letters read_letters_of(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& invoice_id)
{
    DunningView::Letters letters;
    // The reason matters only when no path came back, and its prefix picks one of two hints. With
    // a path the hint stays empty, which clears the label in show_letters.
    const auto [pdf, reason] = sales::resolve_outgoing_invoice_pdf_path_strict(&repository, invoice_id);
    if (pdf)
        letters.invoice_pdf = from_path(*pdf);
    else
        letters.hint = reason.starts_with("pdf_artifact")
            ? "Kein kanonischer PDF-Artefaktpfad vorhanden."
            : "Kein kanonischer PDF-Artefaktlink für diese Rechnung verfügbar.";
    // The history is read whether or not the invoice PDF was found.
    letters.events = finance::DunningEvents(store).get_history(invoice_id);
    return letters;
}

}

DunningView::DunningView(AppContext& app, QWidget* parent)
    : FinancePage(parent), app_(app),
      list_(named(new DocumentListView(dunning_columns(),
                      {.header_text = "Mahnliste",
                          .search_placeholder = "Suche Rechnung, Kunde, Grund...",
                          .search_width = 420,
                          .search_inline_with_header = true,
                          .filter_defs = dunning_filters()}),
          "dunning_list"))
{
    setObjectName("dunning");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    // build_panel creates panel_, lines_, hint_, history_ and the buttons, so it must run before
    // the first select.
    row->addWidget(new ListPanes(list_, build_panel()));
    list_->on_select = [this](const std::vector<Json>& rows) { select(rows); };
    // Set before on_filters_changed is assigned, so that this first choice does not start a read
    // while the page is being built.
    list_->set_filter("filter_mode", dunning_mode_text(finance::DunningMode::candidates));
    list_->on_filters_changed = [this](const FilterState&, const std::string&) {
        reload();
        return true;
    };
    // Nothing was selected before, so this just disables the buttons and shows the line for an
    // empty selection.
    select({});
}

QWidget* DunningView::build_panel()
{
    PreviewPanelOptions options;
    options.pdf_tab_name = "Originalrechnung";
    options.enable_xml = false;
    options.enable_report = false;
    options.extra_pdf_tabs = {{LETTER, "Noch keine Mahnung vorhanden"}};
    options.extra_custom_tabs = {HISTORY};
    panel_ = named(new ArtifactPreviewPanel(options), "preview");
    auto* card = make_preview_card(panel_);

    auto* details = panel_->get_details_frame();
    details->setSpacing(GAP);
    details->addWidget(make_label("Mahn-Details & Aktionen", TextRole::card_title));
    details->addWidget(lines_ = new InfoGrid);
    auto* buttons = new FlowLayout(nullptr, GAP);
    // Each button made through this helper lands in commands_, which select enables and disables
    // as a whole. One added in another way would stay enabled without an invoice.
    const auto add = [&](QPushButton* button, auto action) {
        connect(button, &QPushButton::clicked, this, guarded("dunning.command", std::move(action)));
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        buttons->addWidget(button);
        commands_.push_back(button);
    };
    // The flag makes the next show_letters report an empty history. Reads that follow a mere
    // selection leave it unset and stay silent.
    add(make_button("refresh_history", "Historie aktualisieren", Tone::quiet), [this] {
        tells_of_empty_history_ = true;
        read_letters();
    });
    add(make_button("open_last_letter", "Letzte Mahnung öffnen", Tone::quiet),
        [this] { open_last_letter(); });
    add(make_button("standard_letter", "Standardmahnung", Tone::normal, Emphasis::filled),
        [this] { send_standard_letter(); });
    add(make_button("adjust_letter", "Mahnung anpassen", Tone::quiet), [this] { adjust_letter(); });
    details->addLayout(buttons);
    details->addWidget(hint_ = named(make_label({}, TextRole::caption), "pdf_hint"));
    hint_->setWordWrap(true);
    details->addStretch();

    history_ = named(new DocumentListView(dunning_history_columns(),
                         {.show_search = false, .show_status = false, .empty_text = "Noch keine Mahnung."}),
        "history");
    // The path comes from the "pdf" key that dunning_history_rows adds to each row.
    history_->on_double_click = [this](const Json& row) { open_letter(text_at(row, "pdf")); };
    auto* page = panel_->get_tab(HISTORY)->layout();
    page->addWidget(make_label("Mahn-Historie", TextRole::section_title));
    page->addWidget(history_);
    return card;
}

QWidget* DunningView::make_tools()
{
    const auto tools = make_list_tools(*this, [this] { reload(); });
    filter_ = tools.contact;
    return tools.box;
}

void DunningView::enter_at(const FinanceTarget& target)
{
    // Who is asked for need not be a candidate.
    if (target.names_something())
        list_->set_choices_aside({{"filter_mode",
            dunning_mode_text(target.filter == FinanceFilter::waiting ? finance::DunningMode::candidates
                                                                      : finance::DunningMode::all)}});
    else
        list_->take_choices_back();
    // Kept as a member because reload needs the customer number again at every change of the
    // filter, and show_listing needs the invoice once the worker has answered.
    target_ = target;
    filter_->setText(contact_filter_text(target.customer_number, text_or(target.contact_name, "Kunde")));
    warn_of_missing_number("Finanzen / Mahnwesen", target, this);
    if (!target.invoice_id.empty() || !target.invoice_number.empty()) {
        list_->clear_selection(); // until the invoice is there, nothing is done with the former one
        select({});
    }
    reload();
}

void DunningView::reload()
{
    // Without a store or a repository the list stays as it is.
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (!store || !repository)
        return;
    // The filter is put together in the capture, on the calling side, so that the worker touches
    // neither the list widget nor target_.
    list_reader_.ask(
        [store, repository,
            filter = finance::DunningFilter{dunning_mode_from(as_text(list_->get_filters()["filter_mode"])),
                target_.customer_number}] {
            Listing listing;
            listing.items = finance::list_dunning_items(
                *store, *repository, finance::read_dunning_settings().days(), filter);
            // The labels replace the customer names before the rows are built, so that the list,
            // the details and the dialog name the customer alike.
            const parties::CustomerLabels labels(*store);
            for (auto& item : listing.items)
                item.item.customer = labels.label(item.item.customer_number, item.item.customer);
            listing.rows = dunning_rows(listing.items, filter.mode);
            return listing;
        },
        [this](Listing& listing) { show_listing(std::move(listing)); },
        [this](const std::exception& error) {
            notify_unreadable_invoices("Fehler beim Laden der Mahnvorschläge", error, this);
        });
}

void DunningView::show_listing(Listing&& listing)
{
    // The items go in before the rows, so that a selection reported by the list from here on is
    // looked up in the new items.
    items_.swap(listing.items);
    list_->show_rows(std::move(listing.rows));
    // Taking both values out makes the request count once. A later reload, say after a letter,
    // does not jump back to this invoice.
    const auto id = std::exchange(target_.invoice_id, {});
    const auto number = std::exchange(target_.invoice_number, {});
    const auto find = [&](const char* key, const std::string& value) {
        return !value.empty()
            && list_->select_where([&](const Json& row) { return text_at(row, key) == value; });
    };
    // The id goes first and the number is tried only if the id is empty or not listed. An empty
    // value matches no row.
    if (find("id", id) || find("number", number))
        return;
    // Whoever has asked for an invoice that is paid must not remind another customer in its place.
    const bool has_asked = !id.empty() || !number.empty();
    // The first row is chosen only if no invoice was asked for and the list has no selection of
    // its own.
    if (!has_asked && list_->get_selected().empty())
        list_->select_by_index(0);
}

// The pointer leads into items_, which show_listing replaces. It must not be used after a dialog
// or anything else that lets a new list arrive.
const finance::DunningItem* DunningView::selected() const
{
    for (const auto& item : items_)
        if (item.item.id == selected_)
            return &item;
    return nullptr;
}

void DunningView::select(const std::vector<Json>& rows)
{
    // After a reload the same invoice is often reported again. Its letters then stay visible until
    // the new read has answered, and only a change of the id clears them.
    const auto former = std::exchange(selected_, rows.empty() ? std::string() : text_at(rows.front(), "id"));
    if (selected_ != former) {
        // Reset before show_letters, which would otherwise take the empty Letters for the answer
        // to a refresh and tell the user that there is no history.
        tells_of_empty_history_ = false;
        // This also empties last_letter_, so that the button cannot open the letter of the invoice
        // selected before.
        show_letters({});
    }
    const auto* item = selected();
    // The item can be missing even with an id set, when items_ does not hold it; the pointer
    // serves as the condition here.
    for (auto* command : commands_)
        command->setEnabled(item);
    if (item)
        lines_->show_lines(describe_dunning_item(*item));
    else
        lines_->show_lines({{"Keine Rechnung ausgewählt.", ""}});
    read_letters();
}

void DunningView::read_letters()
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (!selected() || !store || !repository) {
        letters_reader_.forget();
        return;
    }
    // The id is copied into the task, as selected_ may change while the worker reads.
    letters_reader_.ask(
        [store, repository, id = selected_] { return read_letters_of(*store, *repository, id); },
        [this](const Letters& letters) { show_letters(letters); });
}

void DunningView::show_letters(const Letters& letters)
{
    last_letter_.clear();
    // The first GENERATED event with a path wins, and later ones are skipped. This is the latest
    // letter as long as the history comes newest first.
    for (const auto& event : letters.events)
        if (last_letter_.empty() && event.action == "GENERATED")
            last_letter_ = from_path(event.pdf);
    const auto* item = selected();
    // The events are shown in the currency of the selected item, since dunning_history_rows takes
    // it from outside.
    history_->set_data(dunning_history_rows(letters.events, item ? item->item.currency : ""));
    history_->refresh();
    panel_->load_pdf(to_qt(letters.invoice_pdf));
    panel_->load_pdf(to_qt(last_letter_), LETTER);
    hint_->setText(to_qt(letters.hint));
    // The exchange comes first in the condition, so the flag is used up by this answer even if
    // there are events.
    if (std::exchange(tells_of_empty_history_, false) && letters.events.empty())
        notify_info(HISTORY, "Bisher keine Mahnereignisse für diese Rechnung.", this);
}

// Sends without showing a form: the form for the stage is filled from the settings and the item,
// then read at once into the terms.
void DunningView::send_standard_letter()
{
    const auto* item = selected();
    if (!item)
        return;
    const auto settings = finance::read_dunning_settings();
    // A suggested stage of 0 is raised to 1, while 2 stays 2.
    auto form = form_for_stage(settings, std::max(1, item->suggestion.stage),
        reminder_language(app_, item->item.id), today(), item->item.payment.paid);
    // Overrides the interest mode that form_for_stage has chosen, so it must stand before
    // read_form.
    form.interest_mode = finance::InterestMode::off;
    const auto read = read_form(form, item->item.payment.open(), item->item.due_date, today());
    // The list may be read anew while a dialog is open.
    const auto id = item->item.id;
    // From here on the copied id is used instead of item. The list is read again only if the
    // letter went out.
    if (send_dunning_letter(app_, id, read.terms, this))
        show_next();
}

void DunningView::adjust_letter()
{
    // Asked before the item is fetched, so that the pointer is not held across this call.
    if (!app_.ensure_shared_db_write_allowed(QString("Mahnung erzeugen"), this))
        return;
    const auto* item = selected(); // the list may have been read anew
    if (!item)
        return;
    // The same lower bound of 1 holds for the stage as in send_standard_letter.
    DunningDialog dialog(app_,
        {item->item.id, item->item.number, item->item.customer, item->item.due_date, item->item.currency,
            item->item.payment.open(), std::max(1, item->suggestion.stage), item->item.payment.paid},
        this);
    if (dialog.exec() == QDialog::Accepted)
        show_next();
}

// Who works without a mouse goes on in the list: the button may have nothing left to do.
void DunningView::show_next()
{
    list_->setFocus();
    reload();
}

void DunningView::open_letter(const std::string& path)
{
    open_stored_file(
        to_path(path), this, {"Mahn-Historie", "Keine gespeicherte Mahn-PDF für diese Rechnung gefunden."});
}

void DunningView::open_last_letter()
{
    // Empty while the invoice has no generated letter; open_letter hands the text for that case
    // along with the path.
    open_letter(last_letter_);
}

}
