#pragma once

#include <wx/event.h>

namespace tarvel::client {

// Queued on an editable list box or a list of tags after its contents changed.
wxDECLARE_EVENT(EVT_LIST_BOX, wxCommandEvent);

}  // namespace tarvel::client
