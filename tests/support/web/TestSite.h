#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::test {

// A small PNG image. Each number gives another one, and always the same.
std::string MakeTestPicture(int number);

// A small image board for downloader tests. WebServer says how to add pages and make any of them fail. Thread-safe.
//
//   /gallery?tags=cat&page=1   the posts with all those tags, newest first: <a class="post" href="/post/7">, and
//                              <a class="next" href="…"> while there are more
//   /files?tags=cat&page=1     the same search; for each post a <div class="post"> that holds what its page holds, and
//                              <a class="source" href="/post/7">
//   /post/7                    <a class="file" href="/file/7/0.png"><img src="/thumb/7.png"></a> for each file,
//                              <li class="tag">, <time data-timestamp>, <span class="sha256"> of the first file
//   /api/post/7                {"id", "tags": […], "created", "files": [{"url", "sha256"}]}
//   /file/7/0.png              the first file of post 7
//   /thread/1                  <title>, and for each post a <div class="post"> that holds what its page holds
//   /login                     GET: a form with <input name="token"> and the cookie "visitor". POST with that cookie,
//                              "token", "username" and "password": the cookie "session", or status 403
//   /private/…                 the same pages, but status 403 without the cookie "session"
class TestSite : public WebServer {
public:
    static constexpr const char* USERNAME = "alice";
    static constexpr const char* PASSWORD = "p&ss+w%rd #1";

    struct Post {
        std::vector<std::string> tags = {};
        std::optional<int64_t> time = {};  // default: an hour before it is added, by the programs' clock
        int num_files = 1;
        std::optional<int> thread = {};
    };

    TestSite();
    ~TestSite();

    // Posts and threads are numbered from 1. AddPosts returns the number of the last one.
    int AddPost(Post post);
    int AddPosts(int count, const Post& post);
    int AddThread(std::string title);
    void DeleteThread(int thread);

    void SetPostsPerPage(int count);   // 5 at first
    void RequireLogin(bool required);  // for all pages but "/login"
    void EndSessions();                // cookies that were given out no longer count

    std::string GetGalleryURL(const std::string& tags, int page = 1) const;
    std::string GetFileListURL(const std::string& tags) const;
    std::string GetPostURL(int post) const;
    std::string GetFileURL(int post, int index = 0) const;
    std::string GetThreadURL(int thread) const;
    static std::string GetFile(int post, int index = 0);
    static Hash GetFileHash(int post, int index = 0);

private:
    WebAnswer Answer(const WebRequest& request);
    WebAnswer AnswerLogin(const WebRequest& request) REQUIRES(site_lock_);
    WebAnswer AnswerGallery(const WebRequest& request) const REQUIRES(site_lock_);
    WebAnswer AnswerThread(int thread) const REQUIRES(site_lock_);
    WebAnswer AnswerAPIPost(int number) const REQUIRES(site_lock_);
    std::string RenderPost(int number) const REQUIRES(site_lock_);

    mutable Mutex site_lock_;
    std::map<int, Post> posts_ GUARDED_BY(site_lock_);
    std::map<int, std::string> threads_ GUARDED_BY(site_lock_);  // to their titles
    int last_thread_ GUARDED_BY(site_lock_) = 0;
    int posts_per_page_ GUARDED_BY(site_lock_) = 5;
    bool login_required_ GUARDED_BY(site_lock_) = false;
    int session_ GUARDED_BY(site_lock_) = 1;
};

}  // namespace tarvel::test
