#pragma once

#include "einvoice/model/einvoice.h"
#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

namespace orvedo::ui {

// An e-invoice record as a new invoice that has never been stored.
struct ImportedInvoice {
    sales::EditorForm form;
    sales::PartyForms parties;
};
// Embedded files are stored with the program's own attachments. Throws when one cannot be written.
ImportedInvoice to_invoice(einvoice::EInvoice record);

// Tells support why a file could not be opened, and answers where; empty when that could not be written.
std::filesystem::path log_failed_import(const std::filesystem::path& file, const std::exception& error);

}
