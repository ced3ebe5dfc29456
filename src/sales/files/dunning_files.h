#pragma once

#include <filesystem>
#include <string>

// The copies of dunning letters that the program keeps beside its other artifacts.
namespace orvedo::sales {

std::filesystem::path dunning_letters_dir();
// The stored path may be that of another workstation or of a team checkout: the file is looked for by its
// name first. Empty when it is gone; one outside the program's folders is not looked at and may be gone.
std::filesystem::path find_dunning_letter(const std::string& stored_path);
// Tells a team checkout, if there is one, that the letter belongs to it. Answers why that failed.
std::string journal_dunning_letter(const std::filesystem::path& letter, const std::string& invoice_id);

}
