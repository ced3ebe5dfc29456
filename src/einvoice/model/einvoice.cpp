/*
 * Sorts means of payment into kinds, fetches the bytes of attachments, makes their names distinct
 * and derives amounts from percentages. No state is kept between calls. make_filenames_unique
 * therefore has to get all documents of an invoice at once.
 */
#include "einvoice/model/einvoice.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <set>

namespace orvedo::einvoice {

PaymentKind payment_kind(std::string_view means_code)
{
    if (means_code == "30" || means_code == "58")
        return PaymentKind::credit_transfer;
    if (means_code == "48" || means_code == "54" || means_code == "55")
        return PaymentKind::card;
    if (means_code == "49" || means_code == "59")
        return PaymentKind::direct_debit;
    return PaymentKind::other;
}

std::string embedded_content(const SupportingDocument& document)
{
    // A file wins over content when both are set.
    if (document.file.empty())
        return document.content;
    auto content = platform::read_file(document.file);
    if (!content.ok())
        throw std::runtime_error(fmt::format(
            "Der Anhang {} kann nicht gelesen werden: {}", document.filename, from_path(document.file)));
    return std::move(content.text);
}

void make_filenames_unique(std::vector<SupportingDocument>& documents)
{
    std::set<std::string> taken;
    for (auto& document : documents) {
        if (!document.is_embedded() || document.filename.empty())
            continue;
        // Split at the last dot, so a second x.tar.gz becomes x.tar__2.gz.
        const auto dot = document.filename.rfind('.');
        const auto stem = document.filename.substr(0, dot);
        const auto extension = dot == std::string::npos ? std::string() : document.filename.substr(dot);
        // Counts up from the original stem until a name is free: with a.pdf and a__2.pdf taken,
        // A.pdf becomes A__3.pdf.
        for (int copy = 2; !taken.insert(fold(document.filename)).second; ++copy)
            document.filename = fmt::format("{}__{}{}", stem, copy, extension);
    }
}

void complete_amount(AllowanceCharge& item, const Decimal& base)
{
    // An amount of zero counts as missing, but a percentage of zero computes nothing.
    if (!item.percentage || item.percentage->is_zero() || (item.amount && !item.amount->is_zero()))
        return;
    if (!item.base_amount)
        item.base_amount = base;
    item.amount = item.base_amount->percent(*item.percentage).rounded();
}

}
