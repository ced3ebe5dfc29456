/*
 * Reads from a letter's JSON context what identifies it, settles the language it is written in,
 * and files a copy of the finished PDF. The stage and invoice id that read_dunning_letter collects
 * go into the file name that keep_dunning_copy builds. The language functions work on the context
 * alone.
 */
#include "finance/dunning/dunning_letter.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/files/dunning_files.h"

#include <fmt/format.h>

namespace orvedo::finance {

namespace {

const Logger LOG("dunning_pdf");

std::string file_stamp_with_microseconds()
{
    // 2026-01-31T10:15:00.123456
    auto stamp = replace_all(replace_all(local_now_iso(), "-", ""), ":", "");
    return replace_all(replace_all(stamp, "T", "_"), ".", "_");
}

}

DunningLetter read_dunning_letter(const Json& context)
{
    DunningLetter letter;
    letter.number = text_or(text_or(first_text(context, {"dunning.dunning_number", "dunning.invoice_number"}),
                                sales::document_number(context)),
        "Unbekannt");
    // stage_level counts where stage gives no number, and 1 where neither does.
    letter.stage
        = as_int(get_path(context, "dunning.stage"), as_int(get_path(context, "dunning.stage_level"), 1));
    letter.invoice_id = text_or(text_at(context, "invoice.id"), sales::snapshot_primary_id(context));
    return letter;
}

std::string dunning_language(const Json& invoice, const std::string& of_header)
{
    return text_or(first_text(invoice, {"settings.pdf_lang", "doc.language"}), of_header);
}

void set_dunning_language(Json& context, const std::string& of_header)
{
    // Settled before anything is written, because settings.pdf_lang is itself the first source.
    // That field is then overwritten, while doc.language keeps a value that it already has.
    const auto language = dunning_language(context, of_header);
    ensure_object(context, "settings")["pdf_lang"] = language;
    set_path_if_empty(context, "doc.language", language);
}

std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter)
{
    const auto folder = sales::dunning_letters_dir();
    std::filesystem::create_directories(folder);
    const auto copy = folder
        / to_path(fmt::format("dunning_{}_stage_{}_{}.pdf", safe_segment(letter.invoice_id), letter.stage,
            file_stamp_with_microseconds()));
    platform::copy_file_with_time(pdf, copy);
    // The journal reports a failure as text, so a non-empty answer becomes an exception and the
    // caller gets no path.
    if (const auto error = sales::journal_dunning_letter(copy, letter.invoice_id); !error.empty())
        throw std::runtime_error(error);
    LOG.info("Dunning PDF internal artifact successfully written to: {}", from_path(copy));
    return copy;
}

}
