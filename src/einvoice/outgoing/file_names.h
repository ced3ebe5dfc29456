#pragma once

#include "einvoice/bundles/syntax.h"

#include <filesystem>
#include <string>
#include <string_view>

// What the files of an invoice are called.
namespace orvedo::einvoice {

std::string xrechnung_file_name(std::string_view document_number, Syntax syntax); // "RE-17_ubl.xml"
std::string zugferd_xml_name(std::string_view document_number, std::string_view profile);
std::string zugferd_pdf_name(std::string_view document_number, std::string_view profile);

// A new name in this folder below the program's temporary files. Files older than a week are removed.
std::filesystem::path temporary_file(
    std::string_view folder, std::string_view prefix, std::string_view extension);

}
