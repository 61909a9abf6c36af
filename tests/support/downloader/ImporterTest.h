#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>

#include <gmock/gmock.h>

#include "client/core/jobs/PageKeys.h"
#include "client/core/tag_rules/TagRules.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/FileStore.h"
#include "tests/support/downloader/TestSiteDefinitions.h"

namespace tarvel::client {

class ServicesManager;

// Leaves all tags as they are.
class NoTagRules : public TagRules {
    Tags CollapseTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags ExpandTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags FilterCensoredTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags FilterExistingTags(const ServiceKey&, const Tags& tags) const override { return tags; }
};

// All that importers work with, without a controller: a real database, file store, scheduler and network engine, and
// the test site with its definitions. Parsed tags go to "my tags". Time stands still unless the test lets it pass.
class ImporterTest : public FileStore {
protected:
    ImporterTest();
    ~ImporterTest() override;

    // Lets time pass quickly, and delivers topics, until the condition holds. Gives up after two real minutes.
    [[nodiscard]] bool RunUntil(const std::function<bool()>& condition);
    double tick_length_ = 0.125;  // the seconds by which it passes at once

    // Does the work on another thread while time passes. The second tells that thread to shut down once the site has a
    // request for the pattern, which it does not answer.
    void RunWhileTimePasses(const std::function<void()>& work);
    void InterruptAt(const std::string& pattern, const std::function<void()>& work);

    bool IsInLibrary(const Hash& hash);
    std::set<std::string> GetTags(const Hash& hash);
    void ChangeLegacyOptions(const std::function<void(LegacyOptions&)>& change);

    // The object as the next start of the client would load it.
    template <class T>
    static std::shared_ptr<T> Reload(const T& object) {
        return CreateFromString<T>(object.DumpToString());
    }

    struct Host : ImporterHost {
        PageKeys pages;
        bool PageAlive(const Bytes& key) override { return pages.PageAlive(key) || key.size() != 32; }
        bool PageClosedButNotDestroyed(const Bytes& key) override { return pages.PageClosedButNotDestroyed(key); }
        void WaitUntilViewFree() override { wait_until_view_free(); }
        std::function<void()> wait_until_view_free = [] {};
    } importer_host_;
    const Bytes page_key_ = importer_host_.pages.AcquirePageKey();
    std::vector<Hash> presented_;  // to that page, so far

    test::ShownErrors shown_;
    test::TestSite site_;
    GUGKeyAndName gug_;
    JobSchedulers schedulers_{workers_};
    std::shared_ptr<ServicesManager> services_;
    std::shared_ptr<NetworkEngine> engine_;

private:
    void Tick();

    std::unique_ptr<TagRules> tag_rules_;
    std::unique_ptr<ScopedImportContext> context_;
};

}  // namespace tarvel::client
