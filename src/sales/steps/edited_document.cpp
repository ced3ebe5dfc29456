#include "sales/steps/edited_document.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/archive_row.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_identity.h"
#include "sales/document/lifecycle.h"
#include "sales/form/adjustments.h"
#include "sales/form/prepayments.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <utility>

namespace orvedo::sales {

bool EditedDocument::can_edit() const
{
    return state_.active && sales::can_edit(form_.current_doc_type, form_.status);
}

bool EditedDocument::is_issued() const
{
    return state_.active && !form_.last_saved_snapshot_id.empty() && !can_edit();
}

void EditedDocument::open(EditorForm form, const SalesRepository* repository)
{
    begin(std::move(form));
    database_ = repository ? repository->db_path() : std::filesystem::path();
}

void EditedDocument::begin(EditorForm form)
{
    form_ = std::move(form);
    state_ = {.active = true};
    named_invoice_ = {};
}

void EditedDocument::close(EditorForm empty)
{
    form_ = std::move(empty);
    state_ = {};
}

void EditedDocument::mark_changed()
{
    state_.dirty = state_.active;
}

void EditedDocument::forget_stored_version()
{
    form_.current_doc_id.clear();
    form_.last_saved_snapshot_id.clear();
    form_.last_saved_doc_number.clear();
    mark_changed();
}

void EditedDocument::set_saved(const SnapshotSaveReceipt& receipt, const SalesRepository& repository)
{
    form_.current_doc_id = receipt.doc_id;
    form_.last_saved_snapshot_id = receipt.snapshot_id;
    form_.last_saved_doc_number = trimmed(form_.doc_number);
    form_.doc_thread_id = receipt.thread_id;
    form_.status = receipt.status;
    state_ = {.active = true};
    database_ = repository.db_path();
}

EditedDocument::NamedInvoice EditedDocument::read_named_invoice(const SalesRepository& repository) const
{
    if (form_.current_doc_type != DocumentType::INVOICE)
        return {};
    const auto named = find_issued_invoice(repository, trimmed(form_.invoice_preceding_number));
    if (!named)
        return {};
    NamedInvoice invoice{extract_archive_row(*named, DocumentType::INVOICE).date, {}, {}};
    if (form_.invoice_variant == "CANCELLATION_INVOICE")
        invoice.cancelled = *named;
    if (form_.invoice_variant == "CANCELLATION_INVOICE" || form_.invoice_variant == "CORRECTION_INVOICE")
        invoice.down_payments = restore_prepayments(list_at(*named, "prepayments"), form_.currency);
    return invoice;
}

bool EditedDocument::follow_named_invoice(const SalesRepository& repository)
{
    const auto now = read_named_invoice(repository);
    const auto before = std::exchange(named_invoice_, now);
    const auto follow = [](auto& field, const auto& former, const auto& present) {
        return (field.empty() || field == former) && std::exchange(field, present) != present;
    };
    const bool has_other_date = follow(form_.invoice_preceding_date, before.date, now.date);
    const bool has_other_amounts = !now.cancelled.is_null() && keep_printed_adjustments(form_, now.cancelled);
    return follow(form_.prepay_rows, before.down_payments, now.down_payments) || has_other_date
        || has_other_amounts;
}

std::optional<Json> EditedDocument::follow(const SalesRepository& repository)
{
    const auto& id = form_.current_doc_id;
    if (!state_.active || id.empty())
        return {};
    if (repository.db_path() != database_)
        return follow_into(repository);
    if (!repository.document_exists(form_.current_doc_type, id)) {
        if (!repository.read_only())
            forget_stored_version(); // it was deleted: what stands here is all that is left of it
        return {};
    }
    // Else the next save asks which version counts.
    auto stored = is_saved() ? repository.load_document(form_.current_doc_type, id) : std::nullopt;
    const bool is_newer = stored
        && (text_at(*stored, "meta.snapshot_id") != form_.last_saved_snapshot_id
            || validate_status(form_.current_doc_type, document_status(*stored)) != form_.status);
    return is_newer ? std::move(stored) : std::nullopt;
}

// Another database may hold another document under that number, or none. What cannot be written may be a
// passing binding: the document then stays as it is.
std::optional<Json> EditedDocument::follow_into(const SalesRepository& other)
{
    if (other.read_only())
        return {};
    database_ = other.db_path();
    const auto stored = other.load_document(form_.current_doc_type, form_.current_doc_id);
    if (!stored || text_at(*stored, "meta.snapshot_id") != form_.last_saved_snapshot_id)
        forget_stored_version();
    return {};
}

}
