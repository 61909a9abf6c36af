#pragma once

#include <vector>

#include "client/gui/widgets/windows/Frames.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

// Shows keys that the user must write down, and saves them to a file. It shows itself, and deletes itself when closed.
class ShowKeys : public Frame {
public:
    enum class Kind { REGISTRATION, ACCESS };

    ShowKeys(Kind kind, const std::vector<Bytes>& keys);

    static void Post(Kind kind, std::vector<Bytes> keys);  // opens one from any thread
};

}  // namespace tarvel::client
