#pragma once

#include "einvoice/bundles/schema_tree.h"
#include "einvoice/model/terms.h"

#include <algorithm>
#include <deque>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// What both syntaxes share: values are laid at the places that the table of terms names, and the schema gives
// the order in which they are written.
namespace orvedo::einvoice {

struct XmlElement;

// A place, taken apart once.
struct XmlStep {
    std::string name; // "cac:TaxScheme"
    std::string key; // with its predicate: elements of one name that differ by it stand side by side
    std::vector<std::pair<std::vector<XmlStep>, std::string>> fixed; // what the predicate demands
    bool is_attribute = false;
};
using XmlPlace = std::vector<XmlStep>;

// Of a place in the table of terms, which is a literal of the program.
const XmlPlace& parsed_place(const char* place);

struct XmlElement {
    const XmlStep* step = nullptr;
    std::string text;
    std::vector<std::pair<std::string_view, std::string>> attributes;
    std::vector<XmlElement*> children;
    bool may_be_empty = false;
};

struct XmlTarget {
    Syntax syntax = Syntax::UBL;
    Profile profile = Profile::en16931;
    std::string currency; // for amounts that name one
};

class XmlLayout {
public:
    explicit XmlLayout(XmlTarget target);

    XmlElement& root() { return root_; }

    // The element at that place, made when missing.
    XmlElement& at(XmlElement& from, const char* place);
    // A further element there, also when one exists.
    XmlElement& add(XmlElement& from, const char* place);
    void set(XmlElement& from, const char* place, std::string_view text, Kind kind = Kind::text);

    // Lays all terms of a group that the profile carries; `from` is the group's own element.
    template <class Group>
    void put(XmlElement& from, const TermGroup<Group>& terms, const Group& group,
        std::initializer_list<std::string_view> except = {})
    {
        for (const auto& term : terms.terms)
            if (const auto* place = term.place(target_.syntax); place && term.lowest <= target_.profile)
                if (std::ranges::find(except, term.number) == except.end())
                    set(from, place, text_of(group, term), term.kind);
    }

    template <class Group>
    void put_at(XmlElement& from, const TermGroup<Group>& terms, const Group& group)
    {
        if (is_filled(group, terms))
            put(at(from, terms.place(target_.syntax)), terms, group);
    }

    template <class Group>
    void put_each(XmlElement& from, const TermGroup<Group>& terms, const std::vector<Group>& groups)
    {
        for (const auto& group : groups)
            put(add(from, terms.place(target_.syntax)), terms, group);
    }

    // The document in UTF-8. Throws std::runtime_error when the schema has no place for an element.
    std::string write(const SchemaOrder& order) const;

private:
    template <class Group>
    std::string text_of(const Group& group, const Term<Group>& term) const
    {
        return std::visit(
            [&](auto member) -> std::string {
                if constexpr (std::is_same_v<decltype(member), std::string Group::*>)
                    return group.*member;
                else
                    return group.*member ? number_text(*(group.*member), term.kind) : std::string();
            },
            term.member);
    }

    static std::string number_text(const Decimal& number, Kind kind);
    XmlElement& child(XmlElement& from, const XmlStep& step, bool always_new);

    XmlTarget target_;
    std::deque<XmlElement> elements_;
    XmlElement root_;
};

}
