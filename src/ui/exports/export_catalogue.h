#pragma once

#include "sales/worth/archive_row.h"
#include "ui/exports/export_actions.h"

// Every export that the tab offers.
namespace orvedo::ui {

ExportAction adviser_package_action(const std::string& company = {});
ExportAction audit_package_action();
ExportAction document_package_action();
ExportAction full_document_package_action(); // the same package, asked for in a dialog

// The scope says in words what the filter lets through.
ExportAction gobd_package_action(const sales::ArchiveFilter& filter, const QString& scope);
ExportAction idea_action();
ExportAction audit_zip_action();

ExportAction datev_documents_action(const std::string& company);
ExportAction datev_adviser_action(const std::string& company);

// The lists of a period; each is asked for in a dialog.
std::vector<ExportAction> payment_list_actions();
std::vector<ExportAction> invoice_list_actions(); // of one company, as the next one
ExportAction dunning_list_action();

ExportAction contact_list_action(ContactExport which);
ExportAction journal_action(
    const std::string& doc_type, const sales::ArchiveFilter& filter, const QString& suffix);
ExportAction selection_action(const std::string& doc_type, const std::vector<std::string>& ids);

}
