#pragma once

#include <SQLiteCpp/SQLiteCpp.h>

namespace orvedo::database {

// Older files know a document by the running number of its row. Where its type has the business number only
// once, the document is called by that from now on, and what refers to it follows. What was renamed stands in
// the temporary table `renamed_documents` (`doc_type`, `former`, `doc_id`) as long as the connection lives.
void name_documents_by_number(SQLite::Database& db);

}
