#pragma once

#include "foundation/json.h"
#include "sales/document/document_records.h"
#include "sales/related/document_papers.h"
#include "ui/widgets/look/info_line.h"

#include <string>
#include <vector>

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::ui {

// What is known of the selected document beyond its row in the list.
struct DocumentInfo {
    Json row; // null: nothing is selected
    std::vector<InfoLine> lines;
    std::vector<sales::LinkedDocument> links;
    std::vector<sales::DocumentAttachment> attachments;
    std::string attachments_error; // why they could not be read
    sales::DocumentPapers papers;
};

// Reads several tables and files: call it on a worker.
DocumentInfo read_document_info(
    const sales::SalesRepository& repository, const database::SQLiteStore* store, const Json& row);

}
