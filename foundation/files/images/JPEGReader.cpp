#include <csetjmp>
#include <jerror.h>
#include <jpeglib.h>
#include <numeric>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ExifOrientation.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

// A progressive picture is drawn again and again in full; honest ones take about ten rounds. Without a limit a file of
// a few kilobytes keeps a processor busy for hours.
constexpr int MAX_SCANS = 100;
constexpr int64_t MAX_PIXELS_OF_ALL_SCANS = int64_t{1} << 34;

}  // namespace

struct JPEGReader::State {
    jpeg_decompress_struct info = {};
    jpeg_error_mgr errors = {};
    jpeg_progress_mgr progress = {};
    std::jmp_buf jump;
    InputFile::Stream file;
    bool started = false;
    std::vector<uint8_t> inks;  // a row of a picture made for printing

    explicit State(InputFile::Stream opened) : file(std::move(opened)) {
        info.err = jpeg_std_error(&errors);
        info.client_data = this;
        errors.error_exit = [](j_common_ptr common) {
            std::longjmp(static_cast<State*>(common->client_data)->jump, 1);
        };
        errors.emit_message = [](j_common_ptr, int) {};
        errors.output_message = [](j_common_ptr) {};
        progress.progress_monitor = [](j_common_ptr common) {
            const auto& picture = *reinterpret_cast<j_decompress_ptr>(common);
            const int64_t pixels = int64_t{picture.image_width} * picture.image_height;
            const int scan = picture.input_scan_number;
            const bool endless = scan > MAX_SCANS || (scan > 1 && pixels * scan > MAX_PIXELS_OF_ALL_SCANS);
            if (endless) common->err->error_exit(common);
        };
    }
    ~State() { jpeg_destroy_decompress(&info); }

    // Runs calls of the library, which leaves them by longjmp: no object in them may have a destructor.
    template <class Calls>
    bool Try(Calls calls) {
        if (setjmp(jump)) return false;
        calls();
        return true;
    }
    template <class Calls>
    void Guard(Calls calls) {
        if (!Try(calls)) throw MimeException(MALFORMED_IMAGE);
    }

    void Start() {
        const bool printed = info.jpeg_color_space == JCS_CMYK || info.jpeg_color_space == JCS_YCCK;
        info.out_color_space = printed ? JCS_CMYK : JCS_RGB;
        // The exact one, whatever the library's default: perceptual hashes rest on it.
        info.dct_method = JDCT_ISLOW;
        Guard([this] { jpeg_start_decompress(&info); });
        if (printed) inks.resize(size_t{info.output_width} * 4);
        started = true;
    }
};

JPEGReader::JPEGReader(const std::filesystem::path& path) {
    InputFile file(path);
    orientation_ = FindExifOrientation(file);
    state_.reset(new State(std::move(file).MakeStream()));
    auto& info = state_->info;
    const bool readable = state_->Try([this, &info, file = state_->file.get()] {
        jpeg_create_decompress(&info);
        jpeg_stdio_src(&info, file);
        jpeg_read_header(&info, TRUE);
        needs_whole_picture_ = jpeg_has_multiple_scans(&info);
    });
    // A picture that is too large for the library still has a size to be refused by.
    if (!readable && state_->errors.msg_code != JERR_IMAGE_TOO_BIG) throw MimeException(MALFORMED_IMAGE);
    info.progress = &state_->progress;
    resolution_ = {static_cast<int>(info.image_width), static_cast<int>(info.image_height)};
}

JPEGReader::~JPEGReader() = default;

void JPEGReader::ReduceTo(Resolution wanted) {
    if (orientation_ >= 5) std::swap(wanted.width, wanted.height);
    auto& info = state_->info;
    info.scale_denom = 8;
    // Half as much again as wanted, since averaging pixels of nearly the same size would blur them.
    for (info.scale_num = 1; info.scale_num < 8; info.scale_num *= 2) {
        if (int64_t{resolution_.width} * info.scale_num * 2 >= int64_t{wanted.width} * 8 * 3 &&
            int64_t{resolution_.height} * info.scale_num * 2 >= int64_t{wanted.height} * 8 * 3) {
            break;
        }
    }
    state_->Start();
    resolution_ = {static_cast<int>(info.output_width), static_cast<int>(info.output_height)};
}

void JPEGReader::ReadRows(uint8_t* rows, int count) {
    if (!state_->started) state_->Start();
    auto& info = state_->info;
    const size_t stride = size_t{info.output_width} * 3;
    if (state_->inks.empty()) {
        state_->Guard([&info, rows, count, stride] {
            for (int done = 0; done < count;) {
                JSAMPROW pointers[16];
                const int some = std::min(count - done, 16);
                for (int i = 0; i < some; ++i) pointers[i] = rows + (done + i) * stride;
                done += static_cast<int>(jpeg_read_scanlines(&info, pointers, some));
            }
        });
        return;
    }
    for (int i = 0; i < count; ++i) {
        uint8_t* inks = state_->inks.data();
        state_->Guard([&info, inks] {
            JSAMPROW pointer = inks;
            jpeg_read_scanlines(&info, &pointer, 1);
        });
        // The values are stored as what the inks leave of the light.
        uint8_t* out = rows + i * stride;
        for (size_t x = 0; x < info.output_width; ++x, inks += 4, out += 3) {
            for (int c = 0; c < 3; ++c) out[c] = static_cast<uint8_t>(inks[3] - ((255 - inks[c]) * inks[3] >> 8));
        }
    }
}

std::vector<int> JPEGReader::GetQuantizationSums() const {
    std::vector<int> sums;
    for (const JQUANT_TBL* table : state_->info.quant_tbl_ptrs) {
        if (table) sums.push_back(std::accumulate(std::begin(table->quantval), std::end(table->quantval), 0));
    }
    return sums;
}

}  // namespace tarvel
