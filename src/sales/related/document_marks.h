#pragma once

#include "sales/files/artifact_store.h"

#include <map>
#include <string>
#include <utility>

namespace orvedo::sales {

class SalesRepository;

// What exists beside a stored document, as lists mark it.
struct DocumentMarks {
    ArtifactFlags files;
    bool has_links = false;
    int attachments = 0;
    bool has_series = false; // a recurring series starts from it
};

// By document type and id; documents without any mark are missing.
using DocumentMarksIndex = std::map<std::pair<std::string, std::string>, DocumentMarks>;

// One query for each sort of mark, however many documents there are. What cannot be read is left out: a list
// without marks is still a list.
DocumentMarksIndex read_document_marks(const SalesRepository& repository);

}
