// What tests may ask of the stand-in for the signal processor's library of networks.
#pragma once

namespace platform {

long live_dsp_nets();

} // namespace platform
