// The notice that every module's version record carries.
#pragma once

namespace nyxe {

constexpr char kLegalNotice[] = "Copyright the Nyxe authors. All rights reserved.";

} // namespace nyxe
