#include "client/core/stored/DefaultImageboards.h"

#include <fmt/format.h>

#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

namespace {

// The site, and the public key by which its forms ask for a captcha. Another site's go here.
constexpr const char* SITE = "boards.example.org";
constexpr const char* CAPTCHA_KEY = "0000000000000000000000000000000000000000";

enum Form { COMMON, TYPICAL, ANONYMOUS, SPOILERS };

struct Board {
    const char* name;
    Form form = TYPICAL;
    int max_mebibytes = 3;
    std::vector<Mime> mimes = {IMAGE_GIF, IMAGE_PNG, IMAGE_JPEG};
};

const std::vector<Board>& GetBoards() {
    static const std::vector<Board> boards = {
        {"advice", ANONYMOUS},
        {"animals"},
        {"animated pictures", TYPICAL, 4, {IMAGE_GIF}},
        {"animation", SPOILERS},
        {"architecture"},
        {"astronomy"},
        {"bicycles"},
        {"birds"},
        {"board games"},
        {"books", SPOILERS},
        {"cars"},
        {"cartoons", SPOILERS},
        {"chess"},
        {"cinema", SPOILERS},
        {"coins"},
        {"comics", SPOILERS},
        {"computers"},
        {"cooking"},
        {"crafts"},
        {"critique", TYPICAL, 4},
        {"dance"},
        {"design"},
        {"documents", TYPICAL, 8, {APPLICATION_PDF}},
        {"drawing"},
        {"fashion"},
        {"fish"},
        {"flowers"},
        {"gardens"},
        {"history"},
        {"insects"},
        {"instruments"},
        {"landscapes", TYPICAL, 4},
        {"languages"},
        {"libraries"},
        {"maps", TYPICAL, 8},
        {"mathematics"},
        {"models"},
        {"music"},
        {"origami", TYPICAL, 8, {IMAGE_GIF, IMAGE_PNG, IMAGE_JPEG, APPLICATION_PDF}},
        {"paintings"},
        {"papercraft", TYPICAL, 8, {IMAGE_GIF, IMAGE_PNG, IMAGE_JPEG, APPLICATION_PDF}},
        {"photography", TYPICAL, 4},
        {"posters"},
        {"questions", ANONYMOUS, 2},
        {"radio"},
        {"requests", COMMON, 2},
        {"science"},
        {"ships"},
        {"sports"},
        {"stamps"},
        {"textures", TYPICAL, 4},
        {"trains"},
        {"travel"},
        {"video games", SPOILERS},
        {"wallpapers", TYPICAL, 8},
    };
    return boards;
}

std::vector<Imageboard::FormField> MakeFormFields(Form form) {
    std::vector<Imageboard::FormField> fields = {{"resto", FIELD_THREAD_ID, "thread_id", true}};
    const bool is_editable = form != ANONYMOUS;
    if (form != COMMON) fields.emplace_back("name", FIELD_TEXT, "", is_editable);
    fields.emplace_back("email", FIELD_TEXT, "", true);
    if (form != COMMON) fields.emplace_back("sub", FIELD_TEXT, "", is_editable);
    fields.emplace_back("pwd", FIELD_PASSWORD, "", true);
    fields.emplace_back("recaptcha_response_field", FIELD_VERIFICATION_RECAPTCHA, CAPTCHA_KEY, true);
    fields.emplace_back("com", FIELD_COMMENT, "", true);
    fields.emplace_back("upfile", FIELD_FILE, "", true);
    fields.emplace_back("mode", FIELD_TEXT, "regist", false);
    if (form == SPOILERS) fields.emplace_back("spoiler/on", FIELD_CHECKBOX, "False", true);
    return fields;
}

}  // namespace

std::map<std::string, std::vector<Imageboard>> GetDefaultImageboards() {
    constexpr int SECONDS_BETWEEN_POSTS = 75;
    std::vector<Imageboard> result;
    for (const Board& board : GetBoards()) {
        std::string folder = board.name;
        for (char& c : folder) c = c == ' ' ? '-' : c;
        Imageboard::Restrictions restrictions{{RESTRICTION_MAX_FILE_SIZE, board.max_mebibytes << 20},
                                              {RESTRICTION_ALLOWED_MIMES, board.mimes}};
        if (folder == "wallpapers") {
            restrictions[RESTRICTION_MIN_RESOLUTION] = std::pair(700, 700);
            restrictions[RESTRICTION_MAX_RESOLUTION] = std::pair(10000, 10000);
        }
        result.emplace_back(board.name, fmt::format("https://{}/{}/post", SITE, folder), SECONDS_BETWEEN_POSTS,
                            MakeFormFields(board.form), std::move(restrictions));
    }
    return {{SITE, std::move(result)}};
}

}  // namespace tarvel::client
