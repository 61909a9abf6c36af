#include "client/controller/ClientGUI.h"

#include <fmt/format.h>

#include "foundation/base/text/Print.h"

namespace tarvel::client {

bool ClientGUI::AskYesNo(const Question& question) {
    DebugPrint(fmt::format("{}\n{}\n\nNobody is there to answer, so: {}.", question.title, question.text, question.no));
    return false;
}

}  // namespace tarvel::client
