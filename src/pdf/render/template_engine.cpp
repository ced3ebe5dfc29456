#include "pdf/render/template_engine.h"

#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "pdf/render/template_expression.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

using namespace templates;

constexpr int MAX_INCLUDE_DEPTH = 8;

using Node = std::function<void(Scope&, std::string&)>;
using Nodes = std::vector<Node>;

void run(const Nodes& nodes, Scope& scope, std::string& out)
{
    for (const auto& node : nodes)
        node(scope, out);
}

struct Tag {
    enum class Kind { text, output, block, end };

    Kind kind = Kind::end;
    std::string_view content;
    int line = 1;
};

// Cuts a template into text and tags. The line end after a block tag and the blanks between the start of the
// line and a block tag belong to the tag; a minus inside a tag takes all white space on its side.
class Tags {
public:
    explicit Tags(std::string_view source) : rest_(source) { }

    Tag next()
    {
        while (true) {
            if (!pending_) {
                const auto text = text_before_tag();
                if (!text.empty())
                    return {Tag::Kind::text, text, line_};
            }
            if (rest_.empty())
                return {Tag::Kind::end, {}, line_};
            pending_ = false;
            const char sign = rest_[1];
            const auto tag = take_tag(sign);
            if (sign != '#')
                return tag;
        }
    }

private:
    static constexpr const char* BLANKS = " \t\r\n";

    std::string_view text_before_tag()
    {
        size_t start = rest_.find('{');
        while (start != std::string_view::npos
            && (start + 1 >= rest_.size()
                || std::string_view("{%#").find(rest_[start + 1]) == std::string_view::npos))
            start = rest_.find('{', start + 1);
        const auto text = rest_.substr(0, start);
        rest_.remove_prefix(text.size());
        pending_ = !rest_.empty();
        auto shown = text;
        if (trim_next_)
            shown.remove_prefix(std::min(shown.find_first_not_of(BLANKS), shown.size()));
        trim_next_ = false;
        if (pending_ && rest_.size() > 2 && rest_[2] == '-')
            shown = shown.substr(0, shown.find_last_not_of(BLANKS) + 1);
        else if (pending_ && rest_[1] != '{')
            shown = without_indentation(shown);
        line_ += static_cast<int>(std::count(text.begin(), text.end(), '\n'));
        return shown;
    }

    std::string_view without_indentation(std::string_view text) const
    {
        const auto last = text.find_last_not_of(" \t");
        if (last == std::string_view::npos)
            return at_line_start_ ? std::string_view() : text;
        return text[last] == '\n' ? text.substr(0, last + 1) : text;
    }

    Tag take_tag(char sign)
    {
        const char close[] = {sign == '{' ? '}' : sign, '}'};
        const auto end = rest_.find(std::string_view(close, 2), 2);
        if (end == std::string_view::npos)
            throw TemplateError(fmt::format("Zeile {}: ein Tag ist nicht geschlossen", line_));
        auto content = rest_.substr(2, end - 2);
        rest_.remove_prefix(end + 2);
        trim_next_ = content.ends_with('-');
        const Tag tag{sign == '%' ? Tag::Kind::block : Tag::Kind::output, inner(content), line_};
        line_ += static_cast<int>(std::count(content.begin(), content.end(), '\n'));

        at_line_start_ = sign != '{' && (rest_.starts_with('\n') || rest_.starts_with("\r\n"));
        if (at_line_start_) {
            rest_.remove_prefix(rest_.find('\n') + 1);
            ++line_;
        }
        return tag;
    }

    static std::string_view inner(std::string_view content)
    {
        if (content.starts_with('-'))
            content.remove_prefix(1);
        if (content.ends_with('-'))
            content.remove_suffix(1);
        return content;
    }

    std::string_view rest_;
    int line_ = 1;
    bool pending_ = false; // `rest_` begins with a tag
    bool trim_next_ = false;
    bool at_line_start_ = true;
};

std::string read_template(const std::filesystem::path& folder, const std::string& name)
{
    if (name != from_path(to_path(name).filename()))
        throw TemplateError(fmt::format("„{}“ ist kein Dateiname", name));
    const auto content = platform::read_file(folder / to_path(name));
    if (!content.ok())
        throw TemplateError(fmt::format("{} ist nicht lesbar", name));
    return content.text;
}

// Whatever fails there names the file.
template <class Work>
auto in_file(const std::string& name, Work work)
{
    try {
        return work();
    } catch (const TemplateError& error) {
        throw TemplateError(fmt::format("{}, {}", name, error.what()));
    }
}

class Parser {
public:
    Parser(const std::string& source, const Library& library, const std::filesystem::path& folder, int depth)
        : tags_(source), library_(library), folder_(folder), depth_(depth)
    {
    }

    Nodes parse()
    {
        try {
            auto nodes = nodes_until({});
            return nodes;
        } catch (const TemplateError& error) {
            throw TemplateError(fmt::format("Zeile {}: {}", tag_.line, error.what()));
        }
    }

private:
    // Reads up to the block tag that begins with one of the words; `closing_` then stands behind that word.
    Nodes nodes_until(std::initializer_list<std::string_view> ends)
    {
        Nodes nodes;
        while (true) {
            tag_ = tags_.next();
            switch (tag_.kind) {
            case Tag::Kind::end:
                if (ends.size() > 0)
                    throw TemplateError(fmt::format("„{}“ fehlt", *(ends.end() - 1)));
                return nodes;
            case Tag::Kind::text:
                nodes.push_back(
                    [text = std::string(tag_.content)](Scope&, std::string& out) { out += text; });
                break;
            case Tag::Kind::output:
                nodes.push_back(output());
                break;
            case Tag::Kind::block: {
                ExpressionParser words(tag_.content, library_);
                closing_ = words.name();
                if (std::find(ends.begin(), ends.end(), closing_) != ends.end()) {
                    closing_words_ = std::make_unique<ExpressionParser>(std::move(words));
                    return nodes;
                }
                nodes.push_back(block(closing_, words));
            }
            }
        }
    }

    // Names its line when it fails while the letter is filled.
    Expression last_expression(ExpressionParser& words) const
    {
        auto value = words.expression();
        words.expect_end();
        return [value, line = tag_.line](Scope& scope) {
            try {
                return value(scope);
            } catch (const TemplateError& error) {
                throw TemplateError(fmt::format("Zeile {}: {}", line, error.what()));
            }
        };
    }

    Node output()
    {
        ExpressionParser words(tag_.content, library_);
        auto value = last_expression(words);
        return [value](Scope& scope, std::string& out) {
            const auto result = value(scope);
            const auto text = as_text(result.json());
            out += result.is_markup() ? text : escape_html(text);
        };
    }

    Node block(const std::string& word, ExpressionParser& words)
    {
        if (word == "if")
            return condition(words);
        if (word == "for")
            return loop(words);
        if (word == "set")
            return assignment(words);
        if (word == "include")
            return inclusion(words);
        throw TemplateError(fmt::format("„{}“ ist kein Befehl", word));
    }

    Node condition(ExpressionParser& words)
    {
        auto holds = last_expression(words);
        auto then = nodes_until({"elif", "else", "endif"});
        Nodes otherwise;
        if (closing_ == "elif") {
            const auto next = std::move(closing_words_);
            otherwise.push_back(condition(*next));
        } else if (closing_ == "else") {
            otherwise = nodes_until({"endif"});
        }
        return [holds, then, otherwise](Scope& scope, std::string& out) {
            run(as_flag(holds(scope).json()) ? then : otherwise, scope, out);
        };
    }

    Node loop(ExpressionParser& words)
    {
        std::vector<std::string> names{words.name()};
        while (words.accept(","))
            names.push_back(words.name());
        words.expect("in");
        auto items = last_expression(words);
        auto body = nodes_until({"else", "endfor"});
        Nodes otherwise;
        if (closing_ == "else")
            otherwise = nodes_until({"endfor"});
        return [names, items, body, otherwise](Scope& scope, std::string& out) {
            const auto list = items(scope);
            if (list.json().empty() || !list.json().is_array())
                return run(otherwise, scope, out);
            int index = 0;
            const int length = static_cast<int>(list.json().size());
            for (const auto& item : list.json()) {
                const auto former = scope.enter();
                ++index;
                scope.set("loop",
                    Json{{"index", index}, {"index0", index - 1}, {"first", index == 1},
                        {"last", index == length}, {"length", length}});
                if (names.size() == 1)
                    scope.set(names[0], Value::refer(item));
                else
                    for (size_t i = 0; i < names.size(); ++i)
                        scope.set(
                            names[i], item.is_array() && i < item.size() ? Value::refer(item[i]) : Value());
                run(body, scope, out);
                scope.leave(former);
            }
        };
    }

    Node assignment(ExpressionParser& words)
    {
        const auto name = words.name();
        words.expect("=");
        auto value = last_expression(words);
        return [name, value](Scope& scope, std::string&) { scope.set(name, value(scope)); };
    }

    Node inclusion(ExpressionParser& words)
    {
        const Json nothing;
        Scope scope(nothing);
        const auto name = as_text(words.expression()(scope).json());
        words.expect_end();
        if (depth_ >= MAX_INCLUDE_DEPTH)
            throw TemplateError(fmt::format("{} bindet sich selbst ein", name));
        const auto source = read_template(folder_, name);
        const auto nodes
            = in_file(name, [&] { return Parser(source, library_, folder_, depth_ + 1).parse(); });
        return
            [nodes, name](Scope& scope, std::string& out) { in_file(name, [&] { run(nodes, scope, out); }); };
    }

    Tags tags_;
    const Library& library_;
    const std::filesystem::path& folder_;
    int depth_;
    Tag tag_;
    std::string closing_;
    std::unique_ptr<ExpressionParser> closing_words_;
};

}

const Json& TemplateArguments::operator[](size_t index) const
{
    static const Json nothing;
    return index < values_.size() ? *values_[index] : nothing;
}

TemplateEngine::TemplateEngine(std::filesystem::path folder)
    : folder_(std::move(folder)), filters_(common_filters())
{
}

std::string TemplateEngine::render(
    const std::string& file_name, const Json& record, const std::string& record_name) const
{
    return in_file(
        file_name, [&] { return render_text(read_template(folder_, file_name), record, record_name); });
}

std::string TemplateEngine::render_text(
    const std::string& source, const Json& record, const std::string& record_name) const
{
    const Library library{functions_, filters_};
    const auto nodes = Parser(source, library, folder_, 0).parse();
    Scope scope(record);
    if (!record_name.empty() && is_missing(record, record_name))
        scope.set(record_name, Value::refer(record));
    std::string out;
    run(nodes, scope, out);
    return out;
}

}
