#include "client/gui/widgets/lists/ListBoxEvent.h"

namespace tarvel::client {

wxDEFINE_EVENT(EVT_LIST_BOX, wxCommandEvent);

}  // namespace tarvel::client
