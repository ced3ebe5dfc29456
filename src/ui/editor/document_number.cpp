#include "ui/editor/document_number.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/document/numbering.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("document_editor");

constexpr int MAX_STAGES = 10000;
constexpr int MAX_DIGITS = 9;

// Invoices of one job are counted: the stage goes on from the invoice before.
struct Stage {
    int next = 1;
    size_t width = 2;

    std::string text() const { return fmt::format("{:0{}}", next, width); }
};

Stage first_stage(const sales::EditorForm& form)
{
    for (const auto& number : {trimmed(form.invoice_preceding_number), trimmed(form.doc_number)}) {
        const auto last_other = number.find_last_not_of("0123456789");
        auto digits = last_other == std::string::npos ? number : number.substr(last_other + 1);
        if (digits.empty())
            continue;
        if (digits.size() > MAX_DIGITS)
            digits = digits.substr(digits.size() - MAX_DIGITS);
        int value = 1;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        return {std::max(value, 1), std::max<size_t>(digits.size(), 2)};
    }
    return {};
}

sales::NumberingContext numbering_context(const DocumentEditor& editor)
{
    const auto& form = editor.form();
    sales::NumberingContext context;
    context.doc_type = to_lower(form.current_doc_type);
    context.customer_number = editor.parties().buyer.customer_number;
    context.tool_number = form.tool_number;
    context.project_number = form.project_ref;
    context.date_issue = trimmed(form.doc_date).empty() ? to_iso(today()) : form.doc_date;
    return context;
}

// Passes over the stages taken so far without using up a number for each. A template that does not name the
// stage counts by itself.
void skip_taken_stages(
    Stage& stage, sales::NumberingContext context, const sales::SalesRepository& repository)
{
    const sales::AdvancedSalesNumbering numbering;
    std::string last;
    for (int i = 0; i < MAX_STAGES; ++i, ++stage.next) {
        context.stage = stage.text();
        const auto number = numbering.get_next_counter_preview(context);
        if (number == last || !repository.document_exists(DocumentType::INVOICE, number))
            return;
        last = number;
    }
}

std::string next_number(
    const sales::NumberingContext& context, const std::string& stage, const std::string& source_offer)
{
    const auto& [type, customer, tool, project, date, unused, fields] = context;
    if (type == "offer")
        return sales::generate_offer_number(customer, tool, project, date);
    if (type == "oc")
        return sales::generate_oc_number(customer, tool, project, date, source_offer);
    return type == "invoice" ? sales::generate_invoice_number(customer, tool, project, stage, date) : "";
}

std::string fallback_number(const std::string& doc_type)
{
    constexpr std::pair<const char*, const char*> PREFIXES[]
        = {{DocumentType::INVOICE, "RE"}, {DocumentType::OFFER, "AN"}, {DocumentType::OC, "AB"}};
    std::string prefix = "DOC";
    for (const auto& [type, letters] : PREFIXES)
        if (doc_type == type)
            prefix = letters;
    return prefix + "-" + replace_all(file_stamp(), "_", "-");
}

std::string find_free_number(DocumentEditor& editor, const sales::SalesRepository& repository)
{
    const auto doc_type = editor.form().current_doc_type;
    const auto context = numbering_context(editor);
    auto stage = first_stage(editor.form());
    if (doc_type == DocumentType::INVOICE)
        skip_taken_stages(stage, context, repository);
    std::string number;
    const auto free = repository.first_free_number(doc_type, [&] {
        number = next_number(context, stage.text(), trimmed(editor.form().source_offer));
        ++stage.next;
        return number;
    });
    if (free)
        return *free;
    if (number.empty())
        return fallback_number(doc_type);
    notify_warning("Nummerierung",
        "Die generierte Nummer '" + to_qt(number)
            + "' existiert bereits.\n\nEs konnte keine freie Folgenummer gefunden werden.\nBitte prüfen Sie "
              "die "
              "Nummerierungskonfiguration.",
        &editor);
    return fallback_number(doc_type);
}

}

bool generate_number(DocumentEditor& editor)
{
    try {
        const auto repository = editor.app().repositories().sales_repo();
        if (!repository)
            throw std::runtime_error("Es ist keine Datenbank geöffnet.");
        const auto number = find_free_number(editor, *repository);
        editor.change_form([&](sales::EditorForm& form) { form.doc_number = number; });
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Generieren der Nummer: {}", error.what());
        notify_error("Nummerierung",
            QString("Es konnte nicht geprüft werden, welche Nummern frei sind:\n%1").arg(error.what()),
            &editor);
        return false;
    }
}

}
