#pragma once

#include <string_view>

// Why an invoice did not leave the program, in the words that the user reads.
namespace orvedo::einvoice {

enum class Failure {
    none,
    cancelled,
    incomplete,
    rejected, // by the official rules
    rules_not_run,
    bundle_missing,
    bundle_damaged,
    bundle_unprepared,
    validator_not_run,
    pack_missing,
    pack_damaged,
    profile_missing,
    profile_not_for_customers,
    guideline_missing,
    java_missing,
    java_failed,
    saxon_missing,
    verapdf_missing,
    verapdf_slow,
    verapdf_broken,
    attachment_not_pdfa,
    attachment_not_pdf,
    letter_not_pdfa,
    letter_not_made,
    letter_not_kept,
    pdfa_failed,
    not_written,
    unexpected,
};

// The window that helps.
enum class Remedy { none, bundles, packs, verapdf };

struct FailureText {
    Failure failure;
    std::string_view code; // for logs and support
    const char* title;
    const char* text;
    const char* next_step = "";
    Remedy remedy = Remedy::none;
};

const FailureText& describe(Failure failure);
// Of a code that the parts below have given; `otherwise` for one that is in no table.
Failure failure_of(std::string_view code, Failure otherwise);

}
