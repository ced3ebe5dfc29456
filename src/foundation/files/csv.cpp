#include "foundation/files/csv.h"

#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <optional>
#include <utility>

namespace orvedo {

namespace {

constexpr char QUOTE = '"';

class Reader {
public:
    Reader(std::string_view text, char separator) : text_(text), separator_(separator) { }

    std::vector<CsvRow> read()
    {
        std::vector<CsvRow> rows;
        while (at_ < text_.size())
            rows.push_back(row());
        return rows;
    }

private:
    CsvRow row()
    {
        CsvRow row{{}, line_};
        if (ends_line()) {
            skip_line_end();
            return row;
        }
        row.fields.push_back(field());
        while (at_ < text_.size() && text_[at_] == separator_) {
            ++at_;
            row.fields.push_back(field());
        }
        skip_line_end();
        return row;
    }

    std::string field()
    {
        std::string value;
        if (at_ < text_.size() && text_[at_] == QUOTE)
            value = quoted();
        // Also what stands between a closing quote and the separator, as in: "Löwen" GmbH;
        const auto begin = at_;
        while (!ends_line() && text_[at_] != separator_)
            ++at_;
        return value.append(text_.substr(begin, at_ - begin));
    }

    std::string quoted()
    {
        const auto first_line = line_;
        std::string value;
        for (++at_; at_ < text_.size(); ++at_) {
            if (text_[at_] == QUOTE) {
                ++at_;
                if (at_ >= text_.size() || text_[at_] != QUOTE)
                    return value;
            }
            value += text_[at_];
            line_ += text_[at_] == '\n' || (text_[at_] == '\r' && !text_.substr(at_ + 1).starts_with('\n'));
        }
        throw CsvError(fmt::format("Zeile {}: Ein Anführungszeichen wird nicht geschlossen.", first_line));
    }

    bool ends_line() const { return at_ >= text_.size() || text_[at_] == '\n' || text_[at_] == '\r'; }

    void skip_line_end()
    {
        at_ += text_.substr(at_).starts_with("\r\n") ? 2 : 1;
        ++line_;
    }

    std::string_view text_;
    char separator_;
    size_t at_ = 0;
    size_t line_ = 1;
};

// How often each candidate stands in each line, and how often beside a quoted field.
class SeparatorCount {
public:
    SeparatorCount(std::string_view sample, std::string_view candidates) : candidates_(candidates)
    {
        std::vector<size_t> counts(candidates.size());
        bool quoted = false;
        bool blank = true;
        for (size_t at = 0; at < sample.size(); ++at) {
            const char letter = sample[at];
            if (!quoted && (letter == '\n' || letter == '\r')) {
                if (!blank)
                    lines_.push_back(std::exchange(counts, std::vector<size_t>(candidates.size())));
                blank = true;
                continue;
            }
            blank = false;
            if (letter == QUOTE) {
                const size_t outside = quoted ? at + 1 : at - 1;
                if (outside < sample.size() && is_candidate(sample[outside]))
                    ++beside_quotes_[sample[outside]];
                quoted = !quoted;
            } else if (!quoted && is_candidate(letter)) {
                ++counts[candidates.find(letter)];
            }
        }
        if (lines_.empty() && !blank)
            lines_.push_back(counts); // other last lines may be cut off
    }

    std::optional<char> beside_quotes() const
    {
        const auto most
            = std::ranges::max_element(beside_quotes_, {}, [](const auto& entry) { return entry.second; });
        return most == beside_quotes_.end() ? std::nullopt : std::optional(most->first);
    }

    // The share of lines that hold the candidate as often as most lines do.
    double regularity(char candidate) const
    {
        std::map<size_t, size_t> frequencies;
        for (const auto& counts : lines_)
            ++frequencies[counts[candidates_.find(candidate)]];
        const auto usual
            = std::ranges::max_element(frequencies, {}, [](const auto& entry) { return entry.second; });
        return usual == frequencies.end() || usual->first == 0
            ? 0.0
            : static_cast<double>(usual->second) / static_cast<double>(lines_.size());
    }

private:
    bool is_candidate(char letter) const { return candidates_.find(letter) != std::string_view::npos; }

    std::string_view candidates_;
    std::vector<std::vector<size_t>> lines_;
    std::map<char, size_t> beside_quotes_;
};

}

std::vector<CsvRow> read_csv(std::string_view text, char separator)
{
    return Reader(text, separator).read();
}

char detect_csv_separator(std::string_view text, std::string_view candidates)
{
    constexpr size_t SAMPLE = 2048;
    constexpr double NEARLY_EVERY_LINE = 0.9;
    constexpr std::string_view PREFERRED = ",\t;"; // where two are equally regular
    const auto sample = text.substr(0, SAMPLE);
    const SeparatorCount count(sample, candidates);
    if (const auto separator = count.beside_quotes())
        return *separator;
    char best = 0;
    double best_regularity = NEARLY_EVERY_LINE;
    for (const char candidate : PREFERRED) {
        if (candidates.find(candidate) == std::string_view::npos)
            continue;
        const double regularity = count.regularity(candidate);
        if (regularity > best_regularity || (best == 0 && regularity == best_regularity)) {
            best = candidate;
            best_regularity = regularity;
        }
    }
    if (best != 0)
        return best;
    for (const char candidate : candidates)
        if (sample.find(candidate) != std::string_view::npos)
            return candidate;
    return ';';
}

void append_csv_row(std::string& csv, const std::vector<std::string>& fields, const CsvFormat& format)
{
    const char special[] = {format.separator, QUOTE, '\r', '\n'};
    for (const auto& field : fields) {
        if (&field != &fields.front())
            csv += format.separator;
        const bool plain = field.find_first_of(special, 0, sizeof special) == std::string::npos;
        csv += plain ? field : csv_quoted(field);
    }
    csv += format.line_end;
}

std::string csv_quoted(std::string_view field)
{
    return '"' + replace_all(std::string(field), "\"", "\"\"") + '"';
}

}
