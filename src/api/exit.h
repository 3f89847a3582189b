#pragma once

namespace nyxe {

// OpenCV and drivers are ours to use until the process ends: they destroy what they stand on then, and a capture that
// still runs would crash the process on its way out. When the main thread ends the process, captures are ended before
// all of that. For other threads this call sees to it, as far as their things exist by now: what is registered last
// goes first. So call it again when more of them were set up.
bool stop_captures_at_exit();

} // namespace nyxe
