#include "client/controller/ClientGUI.h"

#include "foundation/base/Print.h"

namespace tarvel::client {

void ClientGUI::ShowMessage(const std::string& title, const std::string& text) {
    DebugPrint(title + "\n" + text);
}

bool ClientGUI::AskYesNo(const Question& question) {
    DebugPrint(question.title + "\n" + question.text + "\n\nNobody is there to answer, so: " + question.no + ".");
    return false;
}

}  // namespace tarvel::client
