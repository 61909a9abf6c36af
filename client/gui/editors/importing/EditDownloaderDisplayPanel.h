#pragma once

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/downloader/domains/URLClass.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

struct DownloaderDisplay {
    std::set<Bytes> gug_keys;        // the generators in the first list of the downloader selector
    std::set<Bytes> url_class_keys;  // the classes whose URLs the media viewer shows
};

// Chooses which gallery URL generators and URL classes are displayed.
class EditDownloaderDisplayPanel : public EditPanel<DownloaderDisplay> {
public:
    EditDownloaderDisplayPanel(wxWindow* parent, const std::vector<GUGPtr>& gugs,
                               const std::vector<URLClassPtr>& url_classes, const DownloaderDisplay& display);

    DownloaderDisplay GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    class KeyList;

    KeyList* gugs_;
    KeyList* url_classes_;
};

}  // namespace tarvel::client
