#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

class TextCtrl;

// Collects a namespace, and a regex that finds its subtags in file paths. OK needs a namespace and a valid regex.
class DialogInputNamespaceRegex : public Dialog {
public:
    explicit DialogInputNamespaceRegex(wxWindow* parent, std::string_view tag_namespace = {},
                                       std::string_view regex = {});

    std::pair<std::string, std::string> GetInfo() const;  // the namespace and the regex

private:
    bool CanOK() override;

    TextCtrl* namespace_;
    TextCtrl* regex_;
};

}  // namespace tarvel::client
