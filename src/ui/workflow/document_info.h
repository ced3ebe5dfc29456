#pragma once

#include "foundation/json.h"
#include "ui/widgets/look/info_line.h"

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

// What is known of the selected document beyond its row in the list. Paths are empty without a file.
struct DocumentInfo {
    std::vector<InfoLine> lines;
    std::filesystem::path pdf;
    std::filesystem::path dunning_pdf;
    std::filesystem::path hybrid_pdf;
};

DocumentInfo read_document_info(const sales::SalesRepository& repository, const Json& row);

}
