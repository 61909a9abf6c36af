#include "tests/support/gui/WindowTest.h"

#include "client/gui/widgets/windows/MainWindow.h"

namespace tarvel::test {

wxFrame* WindowTest::main_frame() {
    return context().main_window()->GetFrame();
}

wxFrame* WindowTest::NewFrame() {
    return new wxFrame(main_frame(), wxID_ANY, "test", wxDefaultPosition, wxDefaultSize,
                       wxDEFAULT_FRAME_STYLE | wxFRAME_FLOAT_ON_PARENT);
}

void WindowTest::Show(wxWindow* window, wxSize size) {
    wxWindow* frame = wxGetTopLevelParent(window);
    auto* sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(window, wxSizerFlags(1).Expand());
    frame->SetSizer(sizer);
    wxSize best = sizer->GetMinSize();
    if (window->GetSizer()) best.IncTo(window->GetSizer()->GetMinSize());  // a scrolled panel asks for less
    best.IncTo({200, 50});
    best.DecTo({1340, 720});
    size.SetDefaults(best);
    frame->SetClientSize(size);
    frame->Move(0, 0);
    frame->Show();
    CheckLayout(*frame);
}

void WindowTest::Restart(TestClient::Wait wait) {
    client_.reset();
    client_.emplace(folder_.path(), wait);
}

}  // namespace tarvel::test
