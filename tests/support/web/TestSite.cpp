#include "tests/support/web/TestSite.h"

#include <algorithm>
#include <cstdio>
#include <random>
#include <ranges>
#include <sstream>
#include <zlib.h>

#include <fmt/format.h>
#include <openssl/sha.h>

#include "foundation/base/Clock.h"
#include "foundation/base/serialisation/Json.h"
#include "foundation/base/text/PercentEncoding.h"

namespace tarvel::test {

namespace {

constexpr int MAX_FILES_PER_POST = 100;
constexpr const char* LOGIN_TOKEN = "t0k3n";

std::string ToBigEndian(uint32_t value) {
    return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
            static_cast<char>(value)};
}

std::string MakePNGChunk(const std::string& type, const std::string& data) {
    std::string checked = type + data;
    auto crc = crc32(0, reinterpret_cast<const Bytef*>(checked.data()), static_cast<uInt>(checked.size()));
    return ToBigEndian(static_cast<uint32_t>(data.size())) + checked + ToBigEndian(static_cast<uint32_t>(crc));
}

WebAnswer MakePage(const std::string& title, const std::string& body) {
    return {.content_type = "text/html; charset=utf-8",
            .body = fmt::format("<!DOCTYPE html>\n<html><head><title>{}</title></head>\n<body>\n{}</body></html>\n",
                                title, body)};
}

}  // namespace

std::string MakeTestPicture(int number) {
    constexpr int BLOCKS = 4;
    constexpr int BLOCK_SIZE = 16;
    constexpr int SIZE = BLOCKS * BLOCK_SIZE;
    std::mt19937 random(static_cast<unsigned>(number));
    std::string pixels;
    for (int block_row = 0; block_row < BLOCKS; ++block_row) {
        std::string row(1, '\0');  // the filter type
        for (int block = 0; block < BLOCKS; ++block) {
            std::string colour = ToBigEndian(static_cast<uint32_t>(random())).substr(1);
            for (int x = 0; x < BLOCK_SIZE; ++x) row += colour;
        }
        for (int y = 0; y < BLOCK_SIZE; ++y) pixels += row;
    }
    uLongf size = compressBound(pixels.size());
    std::string packed(size, '\0');
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(pixels.data()),
             pixels.size());
    packed.resize(size);
    std::string header = ToBigEndian(SIZE) + ToBigEndian(SIZE) + std::string("\x08\x02\0\0\0", 5);  // 8-bit RGB
    return fmt::format("\x89PNG\r\n\x1a\n{}{}{}", MakePNGChunk("IHDR", header), MakePNGChunk("IDAT", packed),
                       MakePNGChunk("IEND", ""));
}

TestSite::TestSite() {
    Handle("*", [this](const WebRequest& request) { return Answer(request); });
}

TestSite::~TestSite() {
    Stop();
}

int TestSite::AddPost(Post post) {
    if (!post.time) post.time = GetNow() - 3600;
    Lock lock(site_lock_);
    int number = static_cast<int>(posts_.size()) + 1;
    posts_[number] = std::move(post);
    return number;
}

int TestSite::AddPosts(int count, const Post& post) {
    int last = 0;
    for (int i = 0; i < count; ++i) last = AddPost(post);
    return last;
}

int TestSite::AddThread(std::string title) {
    Lock lock(site_lock_);
    threads_[++last_thread_] = std::move(title);
    return last_thread_;
}

void TestSite::DeleteThread(int thread) {
    Lock lock(site_lock_);
    threads_.erase(thread);
}

void TestSite::SetPostsPerPage(int count) {
    Lock lock(site_lock_);
    posts_per_page_ = count;
}

void TestSite::RequireLogin(bool required) {
    Lock lock(site_lock_);
    login_required_ = required;
}

void TestSite::EndSessions() {
    Lock lock(site_lock_);
    ++session_;
}

std::string TestSite::GetGalleryURL(const std::string& tags, int page) const {
    return GetURL(fmt::format("/gallery?page={}&tags={}", page, PercentEncode(tags, "+")));
}

std::string TestSite::GetFileListURL(const std::string& tags) const {
    return GetURL(fmt::format("/files?page=1&tags={}", PercentEncode(tags, "+")));
}

std::string TestSite::GetPostURL(int post) const {
    return GetURL(fmt::format("/post/{}", post));
}

std::string TestSite::GetFileURL(int post, int index) const {
    return GetURL(fmt::format("/file/{}/{}.png", post, index));
}

std::string TestSite::GetThreadURL(int thread) const {
    return GetURL(fmt::format("/thread/{}", thread));
}

std::string TestSite::GetFile(int post, int index) {
    return MakeTestPicture(post * MAX_FILES_PER_POST + index);
}

Hash TestSite::GetFileHash(int post, int index) {
    std::string file = GetFile(post, index);
    unsigned char digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(file.data()), file.size(), digest);
    return {digest, sizeof(digest)};
}

WebAnswer TestSite::Answer(const WebRequest& request) {
    Lock lock(site_lock_);
    std::string path = request.path;
    if (path == "/login") return AnswerLogin(request);
    bool is_private = path.starts_with("/private/");
    if (is_private) path.erase(0, path.find('/', 1));
    if ((is_private || login_required_) && request.GetCookie("session") != std::to_string(session_)) {
        return WebAnswer::Status(403);
    }

    int number = 0;
    int index = 0;
    auto matches = [&](const char* format) { return std::sscanf(path.c_str(), format, &number, &index) >= 1; };
    if (path == "/") return MakePage("test site", "<a href=\"/login\">log in</a>\n");
    if (path == "/gallery" || path == "/files") return AnswerGallery(request);
    if (matches("/thread/%d")) return AnswerThread(number);
    if (matches("/post/%d") && posts_.contains(number)) return MakePage(path, RenderPost(number));
    if (matches("/api/post/%d") && posts_.contains(number)) return AnswerAPIPost(number);
    if (matches("/thumb/%d")) return {.content_type = "image/png", .body = MakeTestPicture(-number)};
    if (matches("/file/%d/%d") && posts_.contains(number) && index < posts_.at(number).num_files) {
        return {.content_type = "image/png", .body = GetFile(number, index)};
    }
    return WebAnswer::Status(404);
}

WebAnswer TestSite::AnswerLogin(const WebRequest& request) {
    if (request.method == "GET") {
        WebAnswer form = MakePage("log in", fmt::format("<form method=\"post\" action=\"/login\">"
                                                        "<input type=\"hidden\" name=\"token\" value=\"{}\">"
                                                        "<input name=\"username\"><input name=\"password\"></form>\n",
                                                        LOGIN_TOKEN));
        form.headers = {{"Set-Cookie", "visitor=1; Path=/"}};
        return form;
    }
    if (!request.GetCookie("visitor") || request.GetArgument("token") != LOGIN_TOKEN ||
        request.GetArgument("username") != USERNAME || request.GetArgument("password") != PASSWORD) {
        return WebAnswer::Status(403);
    }
    WebAnswer answer = WebAnswer::Redirect("/");
    answer.headers.emplace_back("Set-Cookie", fmt::format("session={}; Path=/; Max-Age=8640000", session_));
    return answer;
}

WebAnswer TestSite::AnswerGallery(const WebRequest& request) const {
    std::string search = request.GetArgument("tags").value_or("");
    std::istringstream words(search);
    std::vector<std::string> tags{std::istream_iterator<std::string>(words), {}};
    int page = std::stoi(request.GetArgument("page").value_or("1"));

    std::string body;
    int found = 0;
    for (auto entry = posts_.rbegin(); entry != posts_.rend(); ++entry) {
        const Post& post = entry->second;
        auto has_tag = [&](const std::string& tag) { return std::ranges::count(post.tags, tag) > 0; };
        if (post.thread || !std::ranges::all_of(tags, has_tag)) continue;
        if (found++ / posts_per_page_ + 1 != page) continue;
        if (request.path.ends_with("/files")) {
            body += fmt::format("<div class=\"post\">\n{}<a class=\"source\" href=\"/post/{}\"></a></div>\n",
                                RenderPost(entry->first), entry->first);
        } else {
            body +=
                fmt::format("<a class=\"post\" href=\"/post/{0}\"><img src=\"/thumb/{0}.png\"></a>\n", entry->first);
        }
    }
    if (found > page * posts_per_page_) {
        std::ranges::replace(search, ' ', '+');
        body += fmt::format("<a class=\"next\" href=\"?tags={}&amp;page={}\">next</a>\n", PercentEncode(search, "+"),
                            page + 1);
    }
    return MakePage("gallery", body);
}

WebAnswer TestSite::AnswerThread(int thread) const {
    if (!threads_.contains(thread)) return WebAnswer::Status(404);
    std::string body;
    for (const auto& [number, post] : posts_) {
        if (post.thread == thread) body += fmt::format("<div class=\"post\">\n{}</div>\n", RenderPost(number));
    }
    return MakePage(threads_.at(thread), body);
}

WebAnswer TestSite::AnswerAPIPost(int number) const {
    const Post& post = posts_.at(number);
    JsonList files;
    for (int i = 0; i < post.num_files; ++i) {
        files.push_back(JsonMap{{"url", GetFileURL(number, i)}, {"sha256", GetFileHash(number, i).ToHex()}});
    }
    JsonMap info{{"id", number}, {"tags", ToJson(post.tags)}, {"created", *post.time}, {"files", files}};
    return {.content_type = "application/json", .body = DumpJson(info)};
}

std::string TestSite::RenderPost(int number) const {
    const Post& post = posts_.at(number);
    std::string html;
    for (int i = 0; i < post.num_files; ++i) {
        html +=
            fmt::format("<a class=\"file\" href=\"/file/{0}/{1}.png\"><img src=\"/thumb/{0}.png\"></a>\n", number, i);
    }
    html += "<ul>";
    for (const std::string& tag : post.tags) html += fmt::format("<li class=\"tag\">{}</li>", tag);
    html += fmt::format("</ul>\n<time data-timestamp=\"{}\"></time>\n<span class=\"sha256\">{}</span>\n", *post.time,
                        GetFileHash(number).ToHex());
    return html;
}

}  // namespace tarvel::test
