#include "client/controller/ClientGUI.h"

#include "foundation/base/text/Print.h"

namespace tarvel::client {

bool ClientGUI::AskYesNo(const Question& question) {
    DebugPrint(question.title + "\n" + question.text + "\n\nNobody is there to answer, so: " + question.no + ".");
    return false;
}

}  // namespace tarvel::client
