#pragma once

#include "client/gui/manage/options/OptionGroup.h"

// The pages of the options dialog, each in a file of its own. A function fills an empty page.

namespace tarvel::client {

void FillColoursPage(OptionGroup page);
void FillConnectionPage(OptionGroup page);
void FillDefaultSystemPredicatesPage(OptionGroup page);
void FillDownloadingPage(OptionGroup page);
void FillDuplicatesPage(OptionGroup page);
void FillExternalProgramsPage(OptionGroup page);
void FillFileViewingStatisticsPage(OptionGroup page);
void FillFilesAndTrashPage(OptionGroup page);
void FillGUIPage(OptionGroup page);
void FillGUIPagesPage(OptionGroup page);
void FillImportingPage(OptionGroup page);
void FillMaintenancePage(OptionGroup page);
void FillMediaPage(OptionGroup page);
void FillRegexFavouritesPage(OptionGroup page);
void FillSortCollectPage(OptionGroup page);
void FillSoundPage(OptionGroup page);
void FillSpeedAndMemoryPage(OptionGroup page);
void FillTagPresentationPage(OptionGroup page);
void FillTagSuggestionsPage(OptionGroup page);
void FillTagsPage(OptionGroup page);
void FillThumbnailsPage(OptionGroup page);

}  // namespace tarvel::client
