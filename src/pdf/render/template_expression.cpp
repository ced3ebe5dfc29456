#include "pdf/render/template_expression.h"

#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::pdf::templates {

namespace {

bool is_name_letter(char letter)
{
    return letter == '_' || std::isalnum(static_cast<unsigned char>(letter));
}

bool both_numbers(const Json& a, const Json& b)
{
    return a.is_number() && b.is_number();
}

std::partial_ordering compare(const Json& a, const Json& b)
{
    if (both_numbers(a, b))
        return a.get<double>() <=> b.get<double>();
    if (a.is_string() && b.is_string())
        return a.get_ref<const std::string&>() <=> b.get_ref<const std::string&>();
    return a == b ? std::partial_ordering::equivalent : std::partial_ordering::unordered;
}

bool contains(const Json& where, const Json& what)
{
    if (where.is_string())
        return what.is_string()
            && where.get_ref<const std::string&>().find(what.get_ref<const std::string&>())
            != std::string::npos;
    if (where.is_object())
        return !is_missing(where, as_text(what));
    return std::any_of(
        where.begin(), where.end(), [&](const Json& item) { return compare(item, what) == 0; });
}

using Comparison = bool (*)(const Json&, const Json&);
constexpr std::pair<std::string_view, Comparison> COMPARISONS[] = {
    {"==", [](const Json& a, const Json& b) { return compare(a, b) == 0; }},
    {"!=", [](const Json& a, const Json& b) { return compare(a, b) != 0; }},
    {"<=", [](const Json& a, const Json& b) { return compare(a, b) <= 0; }},
    {">=", [](const Json& a, const Json& b) { return compare(a, b) >= 0; }},
    {"<", [](const Json& a, const Json& b) { return compare(a, b) < 0; }},
    {">", [](const Json& a, const Json& b) { return compare(a, b) > 0; }},
    {"in", [](const Json& a, const Json& b) { return contains(b, a); }},
};

using Test = bool (*)(const Json&);
constexpr std::pair<std::string_view, Test> TESTS[] = {
    {"defined", [](const Json& value) { return !value.is_null(); }},
    {"undefined", [](const Json& value) { return value.is_null(); }},
    {"none", [](const Json& value) { return value.is_null(); }},
    {"string", [](const Json& value) { return value.is_string(); }},
    {"number", [](const Json& value) { return value.is_number(); }},
    {"mapping", [](const Json& value) { return value.is_object(); }},
    {"sequence", [](const Json& value) { return value.is_array(); }},
    {"iterable", [](const Json& value) { return value.is_structured() || value.is_string(); }},
    {"even", [](const Json& value) { return as_int(value) % 2 == 0; }},
    {"odd", [](const Json& value) { return as_int(value) % 2 != 0; }},
};

Json number_result(double result, bool whole)
{
    return whole ? Json(static_cast<long long>(result)) : Json(result);
}

Json calculate(char sign, const Json& a, const Json& b)
{
    if (sign == '+' && a.is_string() && b.is_string())
        return a.get_ref<const std::string&>() + b.get_ref<const std::string&>();
    const double left = number_of(a);
    const double right = number_of(b);
    const bool whole = a.is_number_integer() && b.is_number_integer();
    switch (sign) {
    case '+':
        return number_result(left + right, whole);
    case '-':
        return number_result(left - right, whole);
    case '*':
        return number_result(left * right, whole);
    default:
        if (right == 0.0)
            throw TemplateError("Division durch null");
        if (sign == '/')
            return left / right;
        return number_result(left - right * std::floor(left / right), whole);
    }
}

const Json& item_of(const Json& owner, const Json& key)
{
    static const Json nothing;
    if (owner.is_array() && key.is_number()) {
        const auto index = as_int(key) + (as_int(key) < 0 ? static_cast<int>(owner.size()) : 0);
        return index >= 0 && index < static_cast<int>(owner.size()) ? owner[index] : nothing;
    }
    return key.is_string() ? get(owner, key.get_ref<const std::string&>()) : nothing;
}

std::string unescaped(std::string_view literal)
{
    std::string text;
    for (size_t i = 0; i < literal.size(); ++i) {
        if (literal[i] == '\\' && i + 1 < literal.size())
            text += literal[++i] == 'n' ? '\n' : literal[i];
        else
            text += literal[i];
    }
    return text;
}

}

double number_of(const Json& value)
{
    if (value.is_string())
        if (const auto text = trimmed(value.get_ref<const std::string&>());
            !text.empty() && !parse_number(text))
            throw TemplateError(fmt::format("„{}“ ist keine Zahl", text));
    return as_number(value);
}

Value Scope::find(std::string_view name) const
{
    for (auto variable = variables_.rbegin(); variable != variables_.rend(); ++variable)
        if (variable->first == name)
            return variable->second;
    return Value::refer(get(record_, name));
}

void Scope::set(const std::string& name, Value value)
{
    for (size_t i = first_inner_; i < variables_.size(); ++i)
        if (variables_[i].first == name) {
            variables_[i].second = std::move(value);
            return;
        }
    variables_.emplace_back(name, std::move(value));
}

void Scope::leave(size_t former)
{
    variables_.resize(first_inner_);
    first_inner_ = former;
}

ExpressionParser::ExpressionParser(std::string_view text, const Library& library)
    : library_(library), rest_(text)
{
    advance();
}

void ExpressionParser::advance()
{
    const auto start = rest_.find_first_not_of(" \t\r\n");
    is_text_ = false;
    if (start == std::string_view::npos) {
        token_ = rest_ = {};
        return;
    }
    rest_.remove_prefix(start);

    size_t length = 1;
    if (const char quote = rest_[0]; quote == '"' || quote == '\'') {
        while (length < rest_.size() && rest_[length] != quote)
            length += rest_[length] == '\\' ? 2 : 1;
        if (length >= rest_.size())
            throw TemplateError("ein Text ohne schließendes Anführungszeichen");
        is_text_ = true;
        ++length;
    } else if (is_name_letter(rest_[0])) {
        const bool is_number = std::isdigit(static_cast<unsigned char>(rest_[0]));
        while (
            length < rest_.size() && (is_name_letter(rest_[length]) || (is_number && rest_[length] == '.')))
            ++length;
    } else if (rest_.size() > 1 && rest_[1] == '='
        && std::string_view("=!<>").find(rest_[0]) != std::string_view::npos) {
        length = 2;
    }
    token_ = rest_.substr(0, length);
    rest_.remove_prefix(length);
}

void ExpressionParser::fail() const
{
    throw TemplateError(
        token_.empty() ? "der Tag endet zu früh" : fmt::format("„{}“ gehört nicht hierher", token_));
}

bool ExpressionParser::accept(std::string_view token)
{
    if (is_text_ || token_ != token)
        return false;
    advance();
    return true;
}

void ExpressionParser::expect(std::string_view token)
{
    if (!accept(token))
        fail();
}

void ExpressionParser::expect_end()
{
    if (!at_end())
        fail();
}

std::string ExpressionParser::name()
{
    if (at_end() || is_text_ || !is_name_letter(token_[0])
        || std::isdigit(static_cast<unsigned char>(token_[0])))
        fail();
    std::string result(token_);
    advance();
    return result;
}

Expression ExpressionParser::expression()
{
    auto value = disjunction();
    if (!accept("if"))
        return value;
    auto condition = disjunction();
    auto otherwise = accept("else") ? expression() : [](Scope&) { return Value(); };
    return [value, condition, otherwise](
               Scope& scope) { return as_flag(condition(scope).json()) ? value(scope) : otherwise(scope); };
}

Expression ExpressionParser::disjunction()
{
    auto left = conjunction();
    while (accept("or"))
        left = [left, right = conjunction()](Scope& scope) {
            auto value = left(scope);
            return as_flag(value.json()) ? value : right(scope);
        };
    return left;
}

Expression ExpressionParser::conjunction()
{
    auto left = negation();
    while (accept("and"))
        left = [left, right = negation()](Scope& scope) {
            auto value = left(scope);
            return as_flag(value.json()) ? right(scope) : value;
        };
    return left;
}

Expression ExpressionParser::negation()
{
    if (!accept("not"))
        return comparison();
    return [value = negation()](Scope& scope) { return Value(!as_flag(value(scope).json())); };
}

Expression ExpressionParser::comparison()
{
    auto left = concatenation();
    if (accept("not")) {
        expect("in");
        return [left, right = concatenation()](
                   Scope& scope) { return Value(!contains(right(scope).json(), left(scope).json())); };
    }
    for (const auto& [sign, holds] : COMPARISONS)
        if (accept(sign))
            return [left, right = concatenation(), holds = holds](
                       Scope& scope) { return Value(holds(left(scope).json(), right(scope).json())); };
    return left;
}

Expression ExpressionParser::concatenation()
{
    auto left = sum();
    while (accept("~"))
        left = [left, right = sum()](Scope& scope) {
            return Value(as_text(left(scope).json()) + as_text(right(scope).json()));
        };
    return left;
}

Expression ExpressionParser::sum()
{
    auto left = product();
    while (token_ == "+" || token_ == "-") {
        const char sign = token_[0];
        advance();
        left = [left, right = product(), sign](
                   Scope& scope) { return Value(calculate(sign, left(scope).json(), right(scope).json())); };
    }
    return left;
}

Expression ExpressionParser::product()
{
    auto left = sign();
    while (token_ == "*" || token_ == "/" || token_ == "%") {
        const char operation = token_[0];
        advance();
        left = [left, right = sign(), operation](Scope& scope) {
            return Value(calculate(operation, left(scope).json(), right(scope).json()));
        };
    }
    return left;
}

Expression ExpressionParser::sign()
{
    if (!accept("-"))
        return postfix();
    return [value = sign()](Scope& scope) { return Value(calculate('-', 0, value(scope).json())); };
}

Expression ExpressionParser::postfix()
{
    auto value = primary();
    while (true) {
        if (accept("."))
            value = member(std::move(value));
        else if (accept("[")) {
            value = [owner = value, key = expression()](Scope& scope) {
                const auto whole = owner(scope);
                return whole.part(item_of(whole.json(), key(scope).json()));
            };
            expect("]");
        } else if (accept("|"))
            value = filtered(std::move(value));
        else if (accept("is"))
            value = tested(std::move(value));
        else
            return value;
    }
}

Expression ExpressionParser::primary()
{
    if (at_end())
        fail();
    if (is_text_) {
        const Json text = unescaped(token_.substr(1, token_.size() - 2));
        advance();
        return [text](Scope&) { return Value(text); };
    }
    if (accept("(")) {
        auto inner = expression();
        expect(")");
        return inner;
    }
    if (accept("[")) {
        std::vector<Expression> items;
        while (!accept("]")) {
            items.push_back(expression());
            if (token_ != "]")
                expect(",");
        }
        return [items](Scope& scope) {
            auto list = Json::array();
            for (const auto& item : items)
                list.push_back(item(scope).json());
            return Value(std::move(list));
        };
    }
    if (std::isdigit(static_cast<unsigned char>(token_[0]))) {
        const auto whole = parse_integer(token_);
        const auto number = parse_number(token_);
        if (!number)
            fail();
        const Json value = whole ? Json(*whole) : Json(*number);
        advance();
        return [value](Scope&) { return Value(value); };
    }

    const auto word = name();
    constexpr std::pair<std::string_view, int> CONSTANTS[]
        = {{"true", 1}, {"True", 1}, {"false", 0}, {"False", 0}, {"none", -1}, {"None", -1}};
    for (const auto& [constant, value] : CONSTANTS)
        if (word == constant)
            return [json = value < 0 ? Json() : Json(value == 1)](Scope&) { return Value(json); };
    if (accept("("))
        return call(library_.functions, word, {});
    return [word](Scope& scope) { return scope.find(word); };
}

Expression ExpressionParser::member(Expression owner)
{
    const auto key = name();
    // `name.upper()` is another way to write `name | upper`.
    if (accept("("))
        return call(library_.filters, key, {std::move(owner)});
    return [owner, key](Scope& scope) {
        const auto whole = owner(scope);
        return whole.part(get(whole.json(), key));
    };
}

Expression ExpressionParser::filtered(Expression value)
{
    const auto filter = name();
    if (filter == "safe")
        return [value](Scope& scope) { return Value::markup(as_text(value(scope).json())); };
    if (filter == "escape" || filter == "e")
        return [value](Scope& scope) { return Value::markup(escape_html(as_text(value(scope).json()))); };
    return call(
        library_.filters, filter, {std::move(value)}, accept("(") ? Arguments::follow : Arguments::none);
}

Expression ExpressionParser::tested(Expression value)
{
    const bool expected = !accept("not");
    const auto test = name();
    for (const auto& [word, holds] : TESTS)
        if (word == test)
            return [value, holds = holds, expected](
                       Scope& scope) { return Value(holds(value(scope).json()) == expected); };
    throw TemplateError(fmt::format("„{}“ ist keine Prüfung", test));
}

Expression ExpressionParser::call(const TemplateFunctions& functions, const std::string& name,
    std::vector<Expression> first, Arguments more)
{
    const auto function = functions.find(name);
    if (function == functions.end())
        throw TemplateError(fmt::format("„{}“ ist keine Funktion", name));
    const auto first_named = first.size();
    auto arguments = std::move(first);
    while (more == Arguments::follow && !accept(")")) {
        const auto& parameters = function->second.parameters;
        const auto parameter = std::find(parameters.begin(), parameters.end(), token_);
        const bool by_name = parameter != parameters.end() && !is_text_ && trimmed(rest_).starts_with('=')
            && !trimmed(rest_).starts_with("==");
        size_t place = arguments.size();
        if (by_name) {
            advance();
            expect("=");
            place = first_named + (parameter - parameters.begin());
        }
        if (arguments.size() <= place)
            arguments.resize(place + 1, [](Scope&) { return Value(); });
        arguments[place] = expression();
        if (token_ != ")")
            expect(",");
    }
    return [&body = function->second.body, arguments](Scope& scope) {
        std::vector<Value> values;
        std::vector<const Json*> pointers;
        values.reserve(arguments.size());
        for (const auto& argument : arguments) {
            values.push_back(argument(scope));
            pointers.push_back(&values.back().json());
        }
        return Value(body(TemplateArguments(std::move(pointers))));
    };
}

}
