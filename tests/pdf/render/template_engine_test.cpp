/*
 * Pins down the template language: expressions, block tags, scopes, functions, includes and error
 * messages. Templates given as text go through render_text, files through render with a name
 * relative to the folder handed to the constructor. Both take a JSON record as the variables and
 * return the filled text, or throw a TemplateError that says where the mistake is. The expected
 * strings are compared exactly, so blanks and line breaks are part of the rules.
 */
#include "pdf/render/template_engine.h"

#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;

TEST(TemplateEngine, FillsExpressions)
{
    const Json record = {
        {"name", "Öhler & Söhne <GmbH>"},
        {"total", 12.5},
        {"count", 3},
        {"buyer", {{"city", "Köln"}, {"tags", {"a", "b"}}}},
        {"empty", ""},
    };
    struct {
        const char* source;
        const char* expected;
    } cases[] = {
        {"{{ name }}", "Öhler &amp; Söhne &lt;GmbH&gt;"},
        {"{{ name | safe }}", "Öhler & Söhne <GmbH>"},
        {"{{ buyer.city }}/{{ buyer['city'] }}/{{ buyer.tags[1] }}/{{ buyer.tags[-1] }}", "Köln/Köln/b/b"},
        {"{{ nobody.street.house }}|{{ nobody | default('-') }}", "|-"},
        {"{{ empty | default('x') }}{{ empty | default('x', true) }}{{ empty or 'y' }}", "xy"},
        {"{{ total * 2 + 1 }} {{ count - 1 }} {{ 7 % 4 }} {{ -count }}", "26.0 2 3 -3"},
        {"{{ 'a' ~ count ~ \"b\" }}", "a3b"},
        {"{{ 'yes' if count > 2 and not empty else 'no' }}", "yes"},
        {"{{ 'a' in buyer.tags }} {{ 'z' not in buyer.tags }} {{ 'city' in buyer }}", "true true true"},
        {"{{ nobody is defined }} {{ total is number }} {{ buyer is not string }}", "false true true"},
        {"{{ buyer.tags | join(', ') | upper }} {{ name.lower() | length }}", "A, B 20"},
        {"{{ buyer.get('zip', '?') }}", "?"},
    };
    for (const auto& [source, expected] : cases)
        EXPECT_EQ(TemplateEngine().render_text(source, record), expected) << source;
}

TEST(TemplateEngine, BlockTagsLeaveNoBlankLines)
{
    // A line holding just a tag or a comment vanishes with its indentation and line break. The
    // minus in the last tag also removes the blanks, the line break and the indentation after it,
    // which joins x and y.
    const auto* source = "<ul>\n"
                         "    {# all lines #}\n"
                         "    {% for line in lines %}\n"
                         "    {% if line.price > 5 %}\n"
                         "    <li>{{ loop.index }} {{ line.name }}</li>\n"
                         "    {% elif loop.last %}\n"
                         "    <li>last</li>\n"
                         "    {% else %}\n"
                         "    {% set seen = 1 %}\n"
                         "    {% endif %}\n"
                         "    {% else %}\n"
                         "    <li>none</li>\n"
                         "    {% endfor %}\n"
                         "</ul>{% if lines %} x{% endif -%}  \n  y\n";
    // A is dear enough for the first branch, B falls through to the silent else, and C is cheap
    // but last.
    const Json record = {{"lines",
        {{{"name", "A"}, {"price", 9}}, {{"name", "B"}, {"price", 1}}, {{"name", "C"}, {"price", 2}}}}};
    EXPECT_EQ(TemplateEngine().render_text(source, record),
        "<ul>\n    <li>1 A</li>\n    <li>last</li>\n</ul> xy\n");
    // Looping over a missing name counts as looping over nothing and takes the else of the loop.
    EXPECT_EQ(TemplateEngine().render_text(source, Json::object()), "<ul>\n    <li>none</li>\n</ul>y\n");
}

TEST(TemplateEngine, KeepsNamesOfALoopInside)
{
    // The set inside the loop is visible in the same round but must not overwrite the outer x,
    // which prints as out afterwards.
    const auto* source
        = "{% set x = 'out' %}{% for key, value in record.items() %}{% set x = value %}{{ key }}={{ x }} "
          "{% endfor %}{{ x }}";
    EXPECT_EQ(TemplateEngine().render_text(source, {{"record", {{"a", 1}, {"b", 2}}}}), "a=1 b=2 out");
}

TEST(TemplateEngine, CallsFunctionsByPositionOrName)
{
    TemplateEngine engine;
    // Arguments arrive in the order of the declared names, and one that was not given is null. The
    // function can thus index them without checking the size.
    engine.add_function("t", {{"key", "default"}, [](const TemplateArguments& a) -> Json {
                                  return a[1].is_null() ? a[0] : a[1];
                              }});
    // For a filter the piped value comes first and is not among the names, so left is a[1] and
    // right is a[2].
    engine.add_filter("pad", {{"left", "right"}, [](const TemplateArguments& a) -> Json {
                                  return (a[1].is_null() ? "" : a[1].get<std::string>())
                                      + a[0].get<std::string>()
                                      + (a[2].is_null() ? "" : a[2].get<std::string>());
                              }});
    EXPECT_EQ(
        engine.render_text("{{ t('A') }}{{ t('A', default='B') }}{{ 'x' | pad(right='>') }}", {}), "ABx&gt;");
}

TEST(TemplateEngine, CountsNoTextAsZero)
{
    const test::TemporaryAppData data;
    test::write_text(data.scratch() / "letter.html", "<p>\n{% include 'sum.html' %}");
    test::write_text(data.scratch() / "sum.html", "\n{{ 1 + amount }}");
    const TemplateEngine engine(data.scratch());
    // Text that reads as a number is counted: 1 + 12.5. The empty first line of the included file
    // is kept.
    EXPECT_EQ(engine.render("letter.html", {{"amount", "12.5"}}), "<p>\n\n13.5");
    // A missing amount adds zero, but the result is a floating-point number and prints as 1.0.
    EXPECT_EQ(engine.render("letter.html", {}), "<p>\n\n1.0");
    try {
        engine.render("letter.html", {{"amount", "viel"}});
        ADD_FAILURE();
    } catch (const TemplateError& error) {
        // The message lists the files from the outermost to the one with the mistake, and the line
        // counts within the last.
        EXPECT_STREQ(error.what(), "letter.html, sum.html, Zeile 2: „viel“ ist keine Zahl");
    }
    // The percent sign is a remainder here and never a text format, so text on its left is an
    // error, like negating or rounding a word.
    for (const auto* source : {"{{ '%.2f' % 3 }}", "{{ -'a' }}", "{{ 'a' | round }}"})
        EXPECT_THROW(engine.render_text(source, {}), TemplateError) << source;
}

TEST(TemplateEngine, IncludesOnlyFromItsFolder)
{
    const test::TemporaryAppData data;
    test::write_text(data.scratch() / "letter.html", "<{% include 'part.html' %}>");
    test::write_text(data.scratch() / "part.html", "{{ a }}");
    // A file that includes itself has to end in a TemplateError, not in an exhausted stack.
    test::write_text(data.scratch() / "loop.html", "{% include 'loop.html' %}");
    const TemplateEngine engine(data.scratch());
    EXPECT_EQ(engine.render("letter.html", {{"a", 1}}), "<1>");
    // The name passed to render obeys the folder limit too: a path that climbs out is refused.
    for (const auto* name : {"missing.html", "../scratch/part.html", "loop.html"})
        EXPECT_THROW(engine.render(name, {}), TemplateError) << name;
}

TEST(TemplateEngine, NamesTheLineOfAMistake)
{
    // The record is empty, but a missing name is no mistake in itself; each entry fails by its
    // syntax or by an unknown filter, function or tag.
    for (const auto* mistake : {"{% if a %}", "{{ a | nofilter }}", "{{ nofunction() }}", "{{ a b }}",
             "{{ 'a }}", "{% unknown %}", "{{ a", "{{ }}", "{% for a %}{% endfor %}"}) {
        try {
            TemplateEngine().render_text(std::string("one\ntwo\n") + mistake, {});
            ADD_FAILURE() << mistake;
        } catch (const TemplateError& error) {
            EXPECT_THAT(error.what(), HasSubstr("Zeile 3")) << mistake;
        }
    }
}

}
