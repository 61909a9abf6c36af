#include "client/core/jobs/PopupReporter.h"

#include <system_error>
#include <thread>

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/video/FFMPEGProgram.h"
#include "foundation/runtime/database/DiskFull.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

// Only used on the GUI thread.
static PopupReporter* newest_reporter = nullptr;

PopupReporter::PopupReporter(Publisher& publisher) {
    newest_reporter = this;
    auto show_exception = [&publisher, window_thread = std::this_thread::get_id()](std::exception_ptr error) {
        ShowExceptionClient(publisher, error);
        // A loop that fails again and again must not flood the user; a window must not freeze.
        if (std::this_thread::get_id() != window_thread) Sleep(1);
    };
    SetShowHooks({[&publisher](std::string_view text) { ShowTextClient(publisher, text); }, show_exception});
}

PopupReporter::~PopupReporter() {
    if (newest_reporter == this) SetShowHooks({});
}

// The first line says what happened, or announces the next one; the trace has the rest, for those who look closer.
static std::string GetSummary(const std::string& text) {
    size_t end = text.find('\n');
    if (text.substr(0, end).ends_with(':')) end = text.find('\n', text.find_first_not_of('\n', end));
    return text.substr(0, end);
}

// What a person, another machine or a disk has caused says all in its text. A trace would make it look like a fault of
// the program.
static bool NeedsNoTrace(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (const VetoException&) {
    } catch (const NetworkException&) {
    } catch (const std::system_error&) {
    } catch (const FFMPEGFaultException&) {
    } catch (const DiskFullException&) {
    } catch (const TarvelException& exception) {
        return std::string_view(exception.GetKind()) == TarvelException().GetKind();
    } catch (...) {
        return false;
    }
    return true;
}

static JobKeyPtr MakeReport(std::string text) {
    auto job_key = std::make_shared<JobKey>();
    job_key->SetVariable(popup_text_1, std::move(text));
    job_key->SetVariable(popup_text_mergable, true);
    return job_key;
}

void ShowTextClient(Publisher& publisher, std::string_view text) {
    const JobKeyPtr job_key = MakeReport(std::string(text));
    Print(text);
    publisher.pub(topic::message, job_key);
}

void ShowExceptionClient(Publisher& publisher, std::exception_ptr error) {
    try {
        if (error) std::rethrow_exception(error);
        return;
    } catch (const ShutdownException&) {
        return;
    } catch (...) {
    }
    const ErrorDescription description = DescribeError(error);
    const std::string summary = GetSummary(description.text);
    const JobKeyPtr job_key = MakeReport(summary);
    if (NeedsNoTrace(error)) {
        job_key->SetVariable(popup_traceback, summary == description.text ? "" : description.text);
    } else {
        job_key->SetVariable(popup_title, description.kind);
        job_key->SetVariable(popup_traceback, description.trace);
    }
    DebugPrint("Exception:\n" + description.trace);
    publisher.pub(topic::message, job_key);
}

void ReportShutdownException(const ShowAndWait& show, std::exception_ptr error) {
    const std::string text =
        "A serious error occurred while trying to exit the program. Its traceback may be shown next. It should have "
        "also been written to client.log. You may need to quit the program from task manager.";
    const std::string trace = DescribeError(error).trace;
    DebugPrint(fmt::format("{}\n{}", text, trace));
    if (!show) return;
    show("shutdown error", text);
    show("shutdown error", trace);
}

}  // namespace tarvel::client
