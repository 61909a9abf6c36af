#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {

void FillSoundPage(OptionGroup page) {
    page.Rows({{"Label for files with audio: ", page.Text("has_audio_label")}});
}

}  // namespace tarvel::client
