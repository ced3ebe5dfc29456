#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

namespace orvedo::pdf {

// Neither a PDF nor what is in it may be larger: files come from outside, and a small one can unpack to
// gigabytes.
inline constexpr size_t LARGEST_RECEIVED_FILE = 100 * 1024 * 1024;

// The message is German, for the user.
struct UnreadablePdf : std::runtime_error {
    enum class Reason { missing, too_large, encrypted, damaged, cancelled };

    UnreadablePdf(Reason why, const std::string& message) : std::runtime_error(message), reason(why) { }

    Reason reason;
};

struct EmbeddedFile {
    std::string name; // as the PDF gives it: no path to write to
    std::string content;
};

// The invoice in a hybrid PDF: of its attachments the one with an official name, else the first XML file that
// is an invoice, else the first one. Nothing when none is XML. Throws UnreadablePdf.
std::optional<EmbeddedFile> read_embedded_invoice(
    const std::filesystem::path& pdf, const std::function<bool()>& cancelled = {});

}
