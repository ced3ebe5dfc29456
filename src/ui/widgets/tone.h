#pragma once

namespace orvedo::ui {

// What a colour says. Buttons, chips and marks share it.
enum class Tone { normal, quiet, accent, info, success, warning, danger };

}
