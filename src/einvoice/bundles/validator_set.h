#pragma once

#include "einvoice/bundles/bundle_files.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

// The official validator of a bundle, a Java program with its scenarios, copied to a fixed layout below the
// bundle's artefacts.
namespace orvedo::einvoice {

struct ValidatorError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The program that a bundle brings. Its digest is shown before the bundle is activated, since it will be run.
struct ValidatorProgram {
    std::filesystem::path jar;
    std::string sha256;
};
std::optional<ValidatorProgram> find_validator_program(const BundleFiles& bundle);

struct ValidatorSet {
    std::filesystem::path folder;
    std::filesystem::path jar;
    std::filesystem::path scenarios; // scenarios.xml
};

// Copies program and scenarios of the bundle into `artefacts/validator` and says what it does. A set that is
// there already is replaced only by a complete one. Throws ValidatorError.
void materialize_validator(const BundleFiles& bundle, const std::filesystem::path& artefacts,
    const std::function<void(const std::string&)>& say);

// The set as it was copied; nothing when it is missing or incomplete. Throws ValidatorError when the program
// has changed since.
std::optional<ValidatorSet> find_validator_set(const std::filesystem::path& artefacts);

}
