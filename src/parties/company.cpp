/*
 * Maps companies to and from JSON and merges typed changes into a stored one. One list of text
 * fields, made from `OTHER_FIELDS` and `COMPANY_FIELDS`, serves both directions, and without its
 * first entries it is also the list of table columns. The flag `small_business` is no text and is
 * handled separately in each function.
 */
#include "parties/company.h"

#include "foundation/text.h"

#include <vector>

namespace orvedo::parties {

namespace {

// What no form shows. The first ones are no columns of the profile table.
constexpr size_t NO_COLUMNS = 2;
constexpr TextField<Company> OTHER_FIELDS[] = {
    {"profile_name", &Company::profile_name},
    {"company_profile_id", &Company::company_profile_id},
    {"address", &Company::address},
    {"country", &Company::country},
    {"contact_email", &Company::contact_email},
    {"contact_phone", &Company::contact_phone},
    {"bank", &Company::bank},
};

std::span<const TextField<Company>> all_fields()
{
    // Built once and kept for good, since the returned spans point into it.
    static const auto fields = [] {
        std::vector<TextField<Company>> all(std::begin(OTHER_FIELDS), std::end(OTHER_FIELDS));
        for (const auto& field : COMPANY_FIELDS)
            all.push_back({field.column, field.member});
        return all;
    }();
    return fields;
}

}

std::span<const TextField<Company>> company_columns()
{
    return all_fields().subspan(NO_COLUMNS);
}

Company company_from_json(const Json& record)
{
    auto fields = record;
    // Older callers use the register's own name.
    set_path_if_empty(fields, "register", get(record, "commercial_register"));
    fields.erase("commercial_register");
    fields.erase("small_business");
    auto company = record_from_json(fields, all_fields());
    // The field list reads the postcode from "zip"; "postcode" counts only when that is empty.
    company.postcode = text_or(company.postcode, text_at(record, "postcode"));
    company.small_business = flag_at(record, "small_business");
    return company;
}

Json to_json(const Company& company)
{
    auto json = record_to_json(company, all_fields());
    json["small_business"] = company.small_business;
    return json;
}

// Compares `typed` with `known`, not with `kept`, so a change saved meanwhile survives. If the
// phone was known as 1, is still typed as 1 and is now kept as 2, it stays 2. White space at the
// ends is no change, and members outside the columns, such as the row number, come from `kept`.
Company changes_on(const Company& kept, const Company& known, const Company& typed)
{
    auto company = kept;
    for (const auto& field : company_columns())
        if (trimmed(typed.*field.member) != trimmed(known.*field.member))
            company.*field.member = typed.*field.member;
    if (typed.small_business != known.small_business)
        company.small_business = typed.small_business;
    return company;
}

}
