#pragma once

#include "database/store.h"
#include "foundation/json.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"

#include <string>
#include <vector>

// The documents that can be picked for an export, as a list shows them.
namespace orvedo::ui {

struct DocumentChoice {
    const char* label;
    const char* code;
};
inline constexpr DocumentChoice DOCUMENT_TYPES[]
    = {{"Alle", ""}, {"Rechnung", sales::DocumentType::INVOICE}, {"Angebot", sales::DocumentType::OFFER},
        {"Auftragsbestätigung", sales::DocumentType::OC}, {"Mahnung", "DUNNING"}};
inline constexpr DocumentChoice DOCUMENT_STATUSES[] = {{"Alle", ""}, {"Entwurf", "DRAFT"}, {"Final", "FINAL"},
    {"Archiviert", "ARCHIVED"}, {"Storniert", "CANCELED"}};

struct SelectionRows {
    std::vector<Json> rows;
    std::vector<std::string> years; // of all documents of the type, latest first
};

// Of one type, or of all for an empty one. Throws when they cannot be read.
SelectionRows read_selection_rows(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& doc_type,
    const sales::ArchiveFilter& filter);

}
