#pragma once

#include "pdf/render/template_engine.h"

#include <functional>
#include <string_view>
#include <utility>

// The inside of the template engine: expressions are compiled into functions of the scope.
namespace orvedo::pdf::templates {

// A value on its way through an expression. Parts of the record are referred to, results are owned.
class Value {
public:
    Value() = default;
    Value(Json own) : own_(std::move(own)) { }
    static Value refer(const Json& json)
    {
        Value value;
        value.referred_ = &json;
        return value;
    }
    static Value markup(std::string text)
    {
        Value value{Json(std::move(text))};
        value.is_markup_ = true;
        return value;
    }

    const Json& json() const { return referred_ ? *referred_ : own_; }
    bool is_markup() const { return is_markup_; }
    // A part of this value: it lives as long as the value, or longer.
    Value part(const Json& json) const { return referred_ ? refer(json) : Value(json); }

private:
    const Json* referred_ = nullptr;
    Json own_;
    bool is_markup_ = false;
};

// A value in a sum, 0 when it is absent. Throws TemplateError for a text that is no number.
double number_of(const Json& value);

class Scope {
public:
    explicit Scope(const Json& record) : record_(record) { }

    Value find(std::string_view name) const;
    void set(const std::string& name, Value value);

    // Names set after the mark are gone after `leave`.
    size_t enter() { return std::exchange(first_inner_, variables_.size()); }
    void leave(size_t former);

private:
    const Json& record_;
    std::vector<std::pair<std::string, Value>> variables_;
    size_t first_inner_ = 0;
};

using Expression = std::function<Value(Scope&)>;

struct Library {
    const TemplateFunctions& functions;
    const TemplateFunctions& filters;
};

// One expression and what follows it in the tag.
class ExpressionParser {
public:
    ExpressionParser(std::string_view text, const Library& library);

    Expression expression();
    std::string name();
    // Takes the word or sign when it comes next.
    bool accept(std::string_view token);
    void expect(std::string_view token);
    bool at_end() const { return token_.empty(); }
    void expect_end();

private:
    void advance();
    [[noreturn]] void fail() const;

    Expression disjunction();
    Expression conjunction();
    Expression negation();
    Expression comparison();
    Expression concatenation();
    Expression sum();
    Expression product();
    Expression sign();
    Expression postfix();
    Expression primary();
    Expression member(Expression owner);
    Expression filtered(Expression value);
    Expression tested(Expression value);
    enum class Arguments { none, follow };
    Expression call(const TemplateFunctions& functions, const std::string& name,
        std::vector<Expression> first, Arguments more = Arguments::follow);

    const Library& library_;
    std::string_view rest_;
    std::string_view token_; // empty at the end
    bool is_text_ = false; // a literal between quotes
};

}
