#pragma once

#include "foundation/json.h"

#include <array>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// Document numbers from a template per document type, such as "AN-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}".
// The types are named "invoice", "offer" and "oc" here.
namespace orvedo::sales {

struct NumberingContext {
    std::string doc_type;
    std::string customer_number;
    std::string tool_number;
    std::string project_number;
    std::string date_issue; // 2026-01-31; today for any other text
    std::string stage;
    std::vector<std::pair<std::string, std::string>> custom_fields; // the first two feed CUSTOM1 and CUSTOM2
    std::string source_offer; // its number gives the tool when none is named
    long long at_least = 1; // where the counter begins when it lags behind the stored documents
};

// A number without its running part.
struct NumberFrame {
    std::string before;
    std::string after;
    bool is_counted = false; // false: the template gives one number only
    bool counts_stages = false; // the running part is the context's stage, not the counter
};

struct NumberFields {
    std::string prefix;
    std::string year;
    std::string customer;
    std::string tool;
    std::string counter_or_stage;
};

struct CounterStatistics {
    size_t total_counters = 0;
    std::map<std::string, long long> by_doc_type;
    std::map<std::string, long long> by_year;
    std::map<std::string, long long> by_customer;
    std::map<std::string, long long> by_tool;
};

struct TemplateSet {
    std::string name;
    std::string invoice;
    std::string offer;
    std::string oc;
};

// Templates and counters of this user and workstation. Numbers are proposals: the caller tests them against
// the stored documents, and a rejected one leaves a gap.
class Numbering {
public:
    // Reads both files of the data folder once.
    Numbering();
    explicit Numbering(std::filesystem::path data_folder);

    // False while a file that cannot be read stands in the way: nothing is stored then.
    bool is_writable() const { return config_writable_ && counters_writable_; }
    // The user has templates of his own, which could not be read: numbers follow the default ones.
    bool defaults_apply() const { return defaults_apply_; }

    std::string generate_number(const NumberingContext& context);
    NumberFrame frame(const NumberingContext& context) const;
    // What the next number would be; nothing is counted.
    std::string get_next_counter_preview(const NumberingContext& context) const;
    // The same with a template that is not stored.
    std::string preview_template(const std::string& text, const NumberingContext& context) const;

    std::string get_template(const std::string& doc_type) const;
    // False when the template names an unknown placeholder; nothing changes then.
    bool set_template(const std::string& doc_type, const std::string& text);
    std::map<std::string, std::string> get_all_templates() const;
    void reset_to_defaults();
    std::string export_config() const;
    bool import_config(const std::string& config_json);

    CounterStatistics get_counter_statistics() const;
    void reset_counters();

private:
    void load_config();
    void load_counters();
    void save_config();
    void save_counters();
    void save(const char* name, const Json& content, bool writable);

    std::filesystem::path folder_;
    Json config_;
    std::map<std::string, long long> counters_;
    bool defaults_apply_ = false;
    bool config_writable_ = true;
    bool counters_writable_ = true;
};

struct TemplateVariable {
    const char* name;
    const char* description; // German
};

const std::array<TemplateVariable, 12>& get_available_variables();
bool is_valid_template(const std::string& text);
// Nothing when the number does not follow the default templates.
std::optional<NumberFields> extract_fields_from_number(const std::string& number);
// The ready-made sets that the configuration offers.
const std::vector<TemplateSet>& get_template_sets();

// The instance that the whole process shares.
Numbering& shared_numbering();
// The next number reads templates and counters anew.
void reset_numbering_cache();

}
