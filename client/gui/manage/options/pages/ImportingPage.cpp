#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {

void FillImportingPage(OptionGroup page) {
    OptionGroup box = page.Box("default file import options");
    const auto button = [&box](FileImportOptionsName name) {
        return box.Bind(
            new FileImportOptionsButton(box.window(), box.context(), box.options().GetDefaultFileImportOptions(name),
                                        true),
            [name](ClientOptions& options, auto value) { options.SetDefaultFileImportOptions(name, value); });
    };
    box.Rows({
        {"For 'quiet' import contexts like import folders and subscriptions:", button("quiet")},
        {"For import contexts that work on pages:", button("loud")},
    });
}

}  // namespace tarvel::client
