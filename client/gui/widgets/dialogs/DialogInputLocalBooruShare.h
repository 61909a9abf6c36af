#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class NoneableSpinCtrl;
class ServiceLocalBooru;
class TextCtrl;
template <class T>
class BetterChoice;

// Collects the settings of a share of the local booru, and copies its links. EditLocalBooruShare also stores them.
class DialogInputLocalBooruShare : public Dialog {
public:
    struct Info {
        Bytes share_key;
        std::string name;
        std::string text;
        std::optional<int64_t> timeout;  // the time at which the share expires
        std::vector<Hash> hashes;
    };

    DialogInputLocalBooruShare(wxWindow* parent, GUIContext& context, Info info, bool new_share = false);

    Info GetInfo() const;

private:
    std::shared_ptr<const ServiceLocalBooru> GetBooru() const;
    void ShowTimeout();
    std::optional<int64_t> GetShownTimeLeft() const;  // seconds
    void CopyInternalLink();
    void CopyExternalLink();

    GUIContext& context_;
    const Info info_;
    TextCtrl* name_;
    TextCtrl* text_;
    NoneableSpinCtrl* expiry_number_;
    BetterChoice<int64_t>* expiry_unit_;
    std::optional<int64_t> rounded_time_left_;  // as it was shown at first
    wxWindow* copy_external_;
    WindowTasks tasks_{this};
};

// Shows the dialog, and writes the share to the database. Nullopt on cancel.
std::optional<DialogInputLocalBooruShare::Info> EditLocalBooruShare(wxWindow* parent, GUIContext& context,
                                                                    const DialogInputLocalBooruShare::Info& share,
                                                                    bool new_share = false);

// Shows why there is no link to copy, and what to do about it.
void ShowExternalLinkError(wxWindow* parent, std::exception_ptr error);

}  // namespace tarvel::client
