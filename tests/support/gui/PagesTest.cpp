#include "tests/support/gui/PagesTest.h"

#include <fmt/ranges.h>

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::test {

namespace {

std::string Describe(const client::PagesNotebook& notebook, const client::Page* current) {
    std::vector<std::string> names;
    for (client::NotebookTab* tab : notebook.GetPages()) {
        auto* nested = dynamic_cast<client::PagesNotebook*>(tab);
        names.push_back(nested ? fmt::format("{}[{}]", tab->GetPageName(), Describe(*nested, current))
                               : fmt::format("{}{}", tab->GetPageName(), tab == current ? "*" : ""));
    }
    return fmt::format("{}", fmt::join(names, ", "));
}

std::atomic<bool> database_is_held{false};

}  // namespace

client::Page* PagesTest::NewPage(const std::string& name, const std::vector<Hash>& hashes) {
    client::Page* page =
        notebook().NewPageQuery({client::LOCAL_FILE_SERVICE_KEY, hashes, {}, name}, {.on_deepest_notebook = true});
    if (!page || !WaitFor([&] { return page->IsInitialised(); })) throw std::runtime_error("The page did not open.");
    return page;
}

std::string PagesTest::DescribeTabs() {
    return Describe(notebook(), frame().GetCurrentPage());
}

void PagesTest::RunCommand(const std::string& action) {
    EXPECT_TRUE(frame().ProcessApplicationCommand(client::ApplicationCommand(action))) << action;
}

void PagesTest::ChooseFromMenuBar(client::MenuName name, const std::vector<std::string>& path) {
    auto get_menu = [&] { return frame().menu_bar().GetMenu(name); };
    ASSERT_TRUE(WaitFor([&] { return get_menu() && FindMenuItem(*get_menu(), path); })) << path.back();
    ChooseMenuItem(*get_menu(), path);
}

// The database's thread builds the objects that it reads, so an object whose factory waits holds it.
DatabaseHold::DatabaseHold(client::GUIContext& context) {
    constexpr int TYPE = SERIALISABLE_TYPE_PERIODIC;  // the client has no class for it
    RegisterSerialisable(TYPE, [](std::string) -> SerialisablePtr {
        database_is_held = true;
        database_is_held.wait(true);
        return std::make_shared<SerialisableList>();
    });
    context.db().Write(client::action::write_serialisable,
                       {TYPE, std::nullopt, SerialisableList::SERIALISABLE_VERSION, JsonList()});
    context.workers().CallToThread("hold", [&db = context.db()] { db.Read(client::action::serialisable, TYPE); });
    EXPECT_TRUE(WaitFor([] { return database_is_held.load(); }));
}

DatabaseHold::~DatabaseHold() {
    database_is_held = false;
    database_is_held.notify_all();
}

}  // namespace tarvel::test
