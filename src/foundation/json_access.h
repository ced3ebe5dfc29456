#pragma once

#include "foundation/json.h"

#include <initializer_list>

// Reading nested records that other versions and other programs have written: no reader throws, whatever
// type a value has. Three questions about absence are asked, and they differ:
//   missing: the key is not there (null is there);
//   unset:   missing, null, "", 0, false, {} or [] (blanks are set);
//   empty:   missing, null, blank text, {} or [] (0 and false are not empty).
namespace orvedo {

bool is_missing(const Json& record, std::string_view key);
bool is_unset(const Json& value);
bool is_empty(const Json& value);

// The member, or null when the record is no object or lacks it.
const Json& get(const Json& record, std::string_view key);
// The value at keys joined by points ("payment.bank.iban"), or null.
const Json& get_path(const Json& record, std::string_view path);

// A value as text: texts as they are, numbers in their shortest form, booleans as "true" and "false",
// everything else as the fallback.
std::string as_text(const Json& value, std::string_view fallback = {});
// Numbers, booleans and texts that are numbers in the form "12.50"; everything else as the fallback.
double as_number(const Json& value, double fallback = 0.0);
int as_int(const Json& value, int fallback = 0);
// The text as a value, null when it is empty.
Json text_or_null(const std::string& text);
// The truth value: everything that is set is true.
bool as_flag(const Json& value);

std::string text_at(const Json& record, std::string_view path, std::string_view fallback = {});
// The same without white space at both ends.
std::string trimmed_at(const Json& record, std::string_view path);
double number_at(const Json& record, std::string_view path, double fallback = 0.0);
bool flag_at(const Json& record, std::string_view path);

// The text of the first path whose value is set; empty when none is.
std::string first_text(const Json& record, std::initializer_list<std::string_view> paths);

// An empty list or object where the value has another type: safe to loop over.
const Json& list_at(const Json& record, std::string_view path);
const Json& object_at(const Json& record, std::string_view path);

// The object under that key, put there in place of anything else.
Json& ensure_object(Json& record, std::string_view key);
Json& ensure_list(Json& record, std::string_view key);
// Stores the value at the path; objects on the way are created, other values in the way replaced.
void set_path(Json& record, std::string_view path, Json value);
void set_path_if_empty(Json& record, std::string_view path, const Json& value);
void set_if_missing(Json& record, std::string_view key, Json value);

}
