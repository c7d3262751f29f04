#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <string>

#include "Vorn/api/paths.h"
#include "Vorn/base/alloc.h"
#include "main/paths.h"

namespace {

std::string resolve(const std::string& path, int mode)
{
    virtual_cwd_state state = { _estrdup(""), 0 };
    const std::string result = virtual_file_ex(&state, path.c_str(), nullptr, mode) == 0 ? state.path : "-";
    _efree(state.path);
    return result;
}

TEST(Paths, WithoutLookingAtFiles)
{
    const struct {
        const char *path, *resolved;
    } cases[] = { { "/a/./b//c/", "/a/b/c/" }, { "/..", "/" }, { "/../..", "/" }, { "/a/../../b", "/b" }, { "a/..", "." }, { "./", "./" },
        { "../x", "../x" }, { "../../x", "../../x" }, { "./..", ".." }, { "a/../..", ".." }, { "a/../../../b", "../../b" }, { "", "-" } };
    for (const auto& [path, resolved] : cases) EXPECT_EQ(resolve(path, PATH_MODE_LEXICAL), resolved) << path;
}

struct folder_of_links : testing::Test {
    char folder[32] = "/tmp/qel-paths-XXXXXX";
    std::string at(const std::string& name) { return std::string(folder) + "/" + name; }
    void link(const std::string& target, const std::string& name) { ASSERT_EQ(symlink(target.c_str(), at(name).c_str()), 0); }
    void SetUp() override
    {
        ASSERT_TRUE(mkdtemp(folder));
        ASSERT_EQ(mkdir(at("real").c_str(), 0777), 0);
        link("real", "1");
        for (int i = 2; i <= 33; i++) link(std::to_string(i - 1), std::to_string(i));
        link("/none/there", "dangling");
        virtual_cwd_globals.cache_limit = 0;
        virtual_cwd_globals.cache_ttl = 120;
    }
    void TearDown() override
    {
        realpath_cache_clean();
        for (int i = 1; i <= 33; i++) unlink(at(std::to_string(i)).c_str());
        unlink(at("dangling").c_str());
        rmdir(at("real").c_str());
        rmdir(folder);
    }
};

TEST_F(folder_of_links, FollowsThirtyTwoOfThem)
{
    EXPECT_EQ(resolve(at("32/"), PATH_MODE_STRICT), at("real"));
    EXPECT_EQ(resolve(at("33"), PATH_MODE_STRICT), "-");
    EXPECT_EQ(resolve(at("1/../1/new/file"), PATH_MODE_LENIENT), at("real/new/file"));
    EXPECT_EQ(resolve(at("1/new"), PATH_MODE_STRICT), "-");
    EXPECT_EQ(resolve(at("dangling/.."), PATH_MODE_LENIENT), "/none");
    EXPECT_EQ(virtual_cwd_globals.cache_bytes, 0);
}

TEST_F(folder_of_links, CachesWhatExists)
{
    virtual_cwd_globals.cache_limit = 1000;
    EXPECT_EQ(resolve(at("dangling"), PATH_MODE_LENIENT), "/none/there");
    EXPECT_EQ(resolve(at("dangling"), PATH_MODE_STRICT), "-");
    resolve(at("1"), PATH_MODE_STRICT);
    const realpath_cache_entry* entry = realpath_cache_lookup(at("1").c_str(), at("1").size(), 1);
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->realpath, at("real"));
    EXPECT_TRUE(entry->is_dir);
    const int64_t full = virtual_cwd_globals.cache_limit = virtual_cwd_globals.cache_bytes;
    resolve(at("2"), PATH_MODE_STRICT);
    EXPECT_EQ(virtual_cwd_globals.cache_bytes, full); // nothing is thrown out for it
    EXPECT_FALSE(realpath_cache_lookup(at("1").c_str(), at("1").size(), INT64_MAX)); // expired
    realpath_cache_clean();
    EXPECT_EQ(virtual_cwd_globals.cache_bytes, 0);
}

/// Two thousand components, each a level of recursion.
TEST(Paths, OfTheGreatestLength)
{
    std::string path;
    while (path.size() < 4092) path += "/a";
    EXPECT_EQ(resolve(path, PATH_MODE_LENIENT), path);
    EXPECT_EQ(resolve(path + "/aaa", PATH_MODE_LENIENT), "-");
}

TEST(Paths, PasswordsOfUrlsAreHidden)
{
    const struct {
        const char *url, *shown;
    } cases[] = { { "http://joe:secret@host/~ann@home", "http://joe:...@host/~ann@home" }, { "http://joe:a@b@host", "http://joe:...@host" },
        { "ftp://joe:@host/x", "ftp://joe:...@host/x" }, { "compress.zlib://http://joe:a@host/x", "compress.zlib://http://joe:...@host/x" },
        { "http://host:80/@types/a:b", "http://host:80/@types/a:b" }, { "http://joe@host?to=a:b@c", "http://joe@host?to=a:b@c" },
        { "a:b@c", "a:b@c" } };
    for (const auto& [url, shown] : cases) {
        char* text = qel_strip_url_passwd(_estrdup(url));
        EXPECT_STREQ(text, shown);
        _efree(text);
    }
}

} // namespace
