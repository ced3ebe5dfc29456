#pragma once

#include "finance/bank/statement_import.h"

#include <string>

// What the user reads around the import of account statements.
namespace orvedo::ui {

struct ImportNotice {
    enum class Kind { success, info, warning, error };
    Kind kind = Kind::success;
    std::string title;
    std::string text;
};
ImportNotice import_notice(const finance::ImportResult& result);

// A file as the generic profile reads it, and what is said about formats.
std::string sample_statement_csv();
std::string import_help();

}
