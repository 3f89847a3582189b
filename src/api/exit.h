#pragma once

namespace nyxe {

// OpenCV is ours to use until the process ends: it destroys what its loops stand on then, and a capture that still runs
// would crash the process on its way out. From this call on, captures are ended before that. What is registered last
// goes first, so call it when OpenCV is loaded.
bool stop_captures_at_exit();

} // namespace nyxe
