#pragma once

#include "client/gui/manage/services/ReviewServiceBox.h"

// The small boxes of "review services" that say what a service holds.

namespace tarvel::client {

// "20 files are rated", say; empty for a service that holds no content of the user's.
std::string DescribeServiceCounts(ServiceType service_type, std::map<ServiceInfo, int64_t> counts);

class ReviewNameBox : public ReviewServiceBox {
public:
    ReviewNameBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ShowService() override;

    BetterStaticText* text_;
};

// Shows one line that is made of the service's counts in the database.
class ReviewCountsBox : public ReviewServiceBox {
protected:
    ReviewCountsBox(wxWindow* parent, GUIContext& context, ServicePtr service, std::string_view title);

    void AddButton(wxWindow* button);  // at the end of the line

private:
    void ShowService() override;

    BetterStaticText* text_;
    BetterBoxSizer* row_;
};

class ReviewFilesBox : public ReviewCountsBox {
public:
    ReviewFilesBox(wxWindow* parent, GUIContext& context, ServicePtr service);
};

class ReviewTagsBox : public ReviewCountsBox {
public:
    ReviewTagsBox(wxWindow* parent, GUIContext& context, ServicePtr service);
};

class ReviewRatingsBox : public ReviewCountsBox {
public:
    ReviewRatingsBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ClearRatings(const char* command, const char* description);
};

class ReviewCombinedLocalFilesBox : public ReviewServiceBox {
public:
    ReviewCombinedLocalFilesBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ClearDeletedFilesRecord();
};

class ReviewTrashBox : public ReviewServiceBox {
public:
    ReviewTrashBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ClearTrash();
};

}  // namespace tarvel::client
