/*
 * Builds the JSON that the letter templates read from a document snapshot. prepare_for_rendering
 * normalises the snapshot, stops on unreadable numbers, has a context mapped and passes both to
 * build_render_snapshot, which fills gaps in a copy. The document's own values win over mapped
 * ones, except for prices of zero or less and units that look like codes.
 */
#include "pdf/letter/render_snapshot.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "pdf/letter/context_mapper.h"
#include "pdf/letter/logo.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/document_facts.h"
#include "sales/document/errors.h"
#include "sales/document/handed_out.h"
#include "sales/document/legal_name.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/stored_number.h"

namespace orvedo::pdf {

namespace {

constexpr size_t LONGEST_UNIT_CODE = 4;

// Two to four ASCII letters or digits count as a code, in either case: "C62" and "kg" pass,
// "Stunde" is too long.
bool looks_like_unit_code(const std::string& unit)
{
    const auto code = to_upper(trimmed(unit));
    return code.size() >= 2 && code.size() <= LONGEST_UNIT_CODE
        && code.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789") == std::string::npos;
}

// The mapped price steps in when the line has none, or when its own is zero or less and the mapped
// one is above zero: "0.00" gives way to 12.5, but not to 0. An own price that cannot be read as a
// number stays.
void take_price(Json& line, const Json& mapped, const char* key)
{
    const auto is_given = [](const Json& value) { return !value.is_null() && value != ""; };
    const auto& better = get(mapped, key);
    if (!is_given(better))
        return;
    const auto& own = get(line, key);
    const auto own_price = sales::stored_number(own);
    if (!is_given(own)
        || (own_price && *own_price <= Decimal()
            && sales::stored_number(better).value_or(Decimal()) > Decimal()))
        line[key] = better;
}

// A mapped unit replaces an empty one or one that looks like a code: "HUR" becomes "Stunde", while
// an own "Stunde" stays. An empty mapped unit changes nothing.
void take_unit(Json& line, const Json& mapped, const char* key)
{
    const auto own = trimmed_at(line, key);
    const auto better = trimmed_at(mapped, key);
    if (!better.empty() && (own.empty() || looks_like_unit_code(own)))
        line[key] = better;
}

void complete_lines(Json& lines, const Json& mapped_lines)
{
    if (mapped_lines.empty())
        return;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (!lines[i].is_object())
            continue;
        // Lines are paired by position alone, so the mapped list must keep the order of the
        // document. A line past its end meets null.
        const auto& mapped = i < mapped_lines.size() ? mapped_lines[i] : Json();
        if (is_missing(lines[i], "net_amount") && !is_missing(mapped, "net_amount"))
            lines[i]["net_amount"] = mapped["net_amount"];
        take_price(lines[i], mapped, "price");
        take_price(lines[i], mapped, "unit_price");
        take_unit(lines[i], mapped, "unit");
        take_unit(lines[i], mapped, "unit_code");
    }
}

void spread_due_date(Json& render)
{
    const auto due_date = sales::document_due_date(render);
    if (due_date.empty())
        return;
    // Only empty places are filled; a block that already holds another date keeps it.
    for (const auto* path : {"invoice.due_date", "payment.due_date", "due_date"})
        set_path_if_empty(render, path, due_date);

    if (const auto text = trimmed_at(render, "texts.payment_text"); !text.empty())
        render["texts"]["payment_text"] = fill_payment_text(text, due_date);
}

}

Json build_render_snapshot(const Json& snapshot, const Json& mapped_context, const std::string& doc_type)
{
    auto render = snapshot.is_object() ? snapshot : Json::object();
    const auto type = doc_type.empty() ? std::string(sales::DocumentType::INVOICE) : to_upper(doc_type);
    // These blocks must be objects before the type is written and before spread_due_date indexes
    // into "texts".
    for (const auto* block : {"meta", "doc", "invoice", "payment", "texts"})
        ensure_object(render, block);
    render["meta"]["doc_type"] = type;
    render["doc"]["type"] = type;
    render["doc"]["doc_type"] = type;
    complete_lines(ensure_list(render, "lines"), list_at(mapped_context, "lines"));
    spread_due_date(render);
    place_logo(render);
    return render;
}

Json prepare_for_rendering(const Json& snapshot, const std::string& doc_type)
{
    auto normalized = sales::normalized(snapshot);
    sales::keep_for_the_house(normalized); // templates of the user's may print whatever they find
    sales::write_legal_name(normalized);
    // A wrong sum on paper is worse than none.
    if (const auto problems = sales::unreadable_numbers(normalized); !problems.empty())
        throw sales::InvalidDocument(join(problems, "\n"));
    sales::normalize_snapshot_schema(normalized);
    const bool is_invoice = to_upper(doc_type) == sales::DocumentType::INVOICE;
    // The sales mapper gets no type argument, so the type has to stand in the snapshot before it
    // is called.
    if (!is_invoice)
        ensure_object(normalized, "meta")["doc_type"] = to_upper(doc_type);
    const PDFContextMapper mapper;
    const auto context = is_invoice ? mapper.snapshot_to_invoice_pdf_context(normalized)
                                    : mapper.snapshot_to_sales_pdf_context(normalized);
    auto render = build_render_snapshot(normalized, context, doc_type);
    // build_render_snapshot takes only the lines from the context, so the payment code is carried
    // over here.
    if (is_invoice) {
        render["qr_epc_enabled"] = flag_at(context, "qr_epc_enabled");
        render["qr_epc_data_uri"] = text_at(context, "qr_epc_data_uri");
    }
    return render;
}

}
