/* Users, groups, limits and folders of master and workers; the daemon's start; owners and rights of unix sockets.

   Only a master that runs as root can change users. Limits that fail stop the master, but not a worker; everything that takes rights away has to work
   in both. The master looks up all names: a worker may already see another root folder, where its own user writes the files that tell them. */
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <limits.h>
#include <poll.h>
#include <pwd.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/acl.h>
#include <sys/apparmor.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "ext/date/date.h"
#include "ext/session/session.h"
#include "sapi/ruk/ruk.h"

namespace {

constexpr int as_system_error = RUK_ERROR | RUK_SYSTEM_ERROR;
/// Logs what failed, and gives the result of that.
#define failed(flags, ...) (ruk_error_log(flags, __VA_ARGS__), -1)

// Null and empty text both count as not configured, so a directive that is set to nothing has the
// same effect as one that is missing.
bool filled(const char* text) { return text && *text; }
/// Numbers that no user or group can have are names, which nobody has either.
bool is_number(const char* text) { return !text[strspn(text, "0123456789")] && strtoul(text, nullptr, 10) < UINT_MAX; }

/// Soft and hard limit alike; -1 means unlimited. True when there is nothing to set, too.
bool set_limit(int resource, int value)
{
    // 1024 becomes the pair 1024/1024 and -1 becomes infinity. A value of 0 never reaches
    // setrlimit: the check below returns first, and the inherited limit stays.
    rlim_t limit = value < 0 ? RLIM_INFINITY : static_cast<rlim_t>(value);
    rlimit limits = { limit, limit };
    return !value || !setrlimit(static_cast<__rlimit_resource>(resource), &limits);
}

/// Systems have not minded this limit for long, but whatever a worker starts inherits it, and only root can take it off.
constexpr rlim_t worker_mark = rlim_t(1) << 40;

constexpr char files_failed[]
    = "failed to set rlimit_files for this pool. Please check your system limits or decrease rlimit_files. setrlimit(RLIMIT_NOFILE, %d)";
constexpr char core_failed[]
    = "failed to set rlimit_core for this pool. Please check your system limits or decrease rlimit_core. setrlimit(RLIMIT_CORE, %d)";

/// The process that starts the daemon: waits for the master's verdict and ends with it.
[[noreturn]] void wait_for_master(int pipe)
{
    ruk_error_log(RUK_DEBUG, "The calling process is waiting for the master process to ping via fd=%d", pipe);
    pollfd waiting = { pipe, POLLIN, 0 };
    // The exit status stays 70 on each path but one: a verdict of exactly 1 that was read from the
    // pipe.
    int ready, verdict = 0, status = 70;
    // A signal does not end the wait but starts it again, with the full 10000 milliseconds.
    while ((ready = poll(&waiting, 1, 10000)) < 0 && errno == EINTR) { }
    if (ready < 0)
        ruk_error_log(as_system_error, "failed to select");
    else if (!ready)
        ruk_error_log(RUK_ERROR, "the master process didn't send back its status (via the pipe to the calling process)");
    else if (ssize_t length = read(pipe, &verdict, sizeof verdict); length < 0)
        ruk_error_log(as_system_error, "failed to read from pipe");
    else if (!length)
        ruk_error_log(RUK_ERROR, "no data have been read from pipe");
    else if (verdict != 1)
        ruk_error_log(RUK_DEBUG, "The master process returned an error !");
    else {
        ruk_error_log(RUK_DEBUG, "I received a valid acknowledge from the master process, I can exit without error");
        status = 0;
    }
    ruk_cleanup_run_all(RUK_END_STARTER);
    exit(status);
}

// Returns 0 in the new process alone, which keeps the writing end of the pipe for the verdict. The
// process that called it ends inside wait_for_master, and comes back with -1 if there could be no
// pipe or no fork.
int become_daemon()
{
    if (pipe(ruk_globals.report_pipe)) return failed(as_system_error, "failed to create pipe");
    pid_t pid = fork();
    if (pid < 0) return failed(as_system_error, "failed to daemonize");
    if (pid) {
        // While the starter held a writing end itself, the pipe would never come to its end. With
        // it closed, a master that dies without a verdict wakes poll at once, and read returns 0
        // instead of the wait running into its timeout.
        close(ruk_globals.report_pipe[1]);
        wait_for_master(ruk_globals.report_pipe[0]);
    }
    close(ruk_globals.report_pipe[0]);
    return 0;
}

// The entry lies in static memory of the C library that the next lookup may overwrite, so the pool
// gets copies of its own.
void remember_user(ruk_pool* pool, const passwd* user)
{
    pool->user = strdup(user->pw_name);
    pool->home = strdup(user->pw_dir);
}

/// All groups that the worker's user is in, and the pool's own.
int find_groups(ruk_pool* pool)
{
    const char* user = pool->config->user;
    // This call is expected to fail: without room for a list it just writes the needed number into
    // group_count, which has to be 0 before, as there is no array to fill. The pool's group counts
    // even if the user is no member of it: with set_gid 50 and a user who is in group 33, the
    // number is 2 and the second call fills in both.
    getgrouplist(user, pool->set_gid, nullptr, &pool->group_count); // tells how many there are
    pool->groups = static_cast<gid_t*>(calloc(pool->group_count, sizeof(gid_t)));
    if (pool->groups && getgrouplist(user, pool->set_gid, pool->groups, &pool->group_count) >= 0) return 0;
    return failed(as_system_error, "[pool %s] cannot get the groups of user '%s'", pool->config->name, user);
}

} // namespace

// Runs in the master for each pool, before there are workers, and leaves in the pool what
// change_user needs later: set_uid, set_gid and the list of groups. No name has to be looked up
// after the chroot. A result of -1 stops the master's start.
int ruk_unix_conf_wp(ruk_pool* pool)
{
    const ruk_pool_conf* conf = pool->config;
    // Without root the ids in the pool are left alone and the directives merely reported. The
    // worker keeps the master's user, whose name and home are remembered if he has an entry;
    // having none is no error.
    if (geteuid()) {
        const std::pair<bool, const char*> ignored[] = { { filled(conf->user), "user" }, { filled(conf->group), "group" },
            { filled(conf->chroot), "chroot" }, { conf->process_priority != RUK_PRIORITY_UNSET, "process.priority" } };
        for (const auto& [is_set, name] : ignored)
            if (is_set) ruk_error_log(RUK_NOTICE, "[pool %s] '%s' directive is ignored when RUK is not running as root", conf->name, name);
        if (const passwd* user = getpwuid(getuid())) remember_user(pool, user);
        return 0;
    }
    // A name brings the user's primary group, name and home along, a number nothing but the uid.
    // So a user of 33 without a group leaves set_gid as it was, and if that is 0, the check for
    // root below refuses the pool.
    if (filled(conf->user)) {
        if (is_number(conf->user)) {
            pool->set_uid = strtoul(conf->user, nullptr, 10);
        } else {
            const passwd* user = getpwnam(conf->user);
            if (!user) return failed(RUK_ERROR, "[pool %s] cannot get uid for user '%s'", conf->name, conf->user);
            pool->set_uid = user->pw_uid;
            pool->set_gid = user->pw_gid;
            remember_user(pool, user);
        }
    }
    // Comes after the user, so that a configured group replaces his primary one: a user with
    // primary group 33 and a configured group with gid 50 end with set_gid 50.
    if (filled(conf->group)) {
        if (is_number(conf->group)) {
            pool->set_gid = strtoul(conf->group, nullptr, 10);
        } else {
            const struct group* group = getgrnam(conf->group);
            if (!group) return failed(RUK_ERROR, "[pool %s] cannot get gid for group '%s'", conf->name, conf->group);
            pool->set_gid = group->gr_gid;
        }
    }
    // An id of 0 means root as well as not configured, and either of the two being 0 is enough to
    // refuse the pool, unless running as root was asked for.
    if (!ruk_globals.run_as_root && (!pool->set_uid || !pool->set_gid))
        return failed(RUK_ERROR, "[pool %s] please specify user and group other than root", conf->name);
    // Without a uid no list is needed: change_user returns before setgroups in the same case.
    return pool->set_uid ? find_groups(pool) : 0;
}

namespace {

// The order matters: priority, group and supplementary groups need root's rights, and setuid gives
// those up. Any step that fails ends with -1, so that no worker goes on with half of its identity
// changed.
int change_user(const ruk_pool* pool)
{
    const ruk_pool_conf* conf = pool->config;
    if (conf->process_priority != RUK_PRIORITY_UNSET && setpriority(PRIO_PROCESS, 0, conf->process_priority))
        return failed(as_system_error, "[pool %s] Unable to set priority for this new process", conf->name);
    if (pool->set_gid && setgid(pool->set_gid)) return failed(as_system_error, "[pool %s] failed to setgid(%d)", conf->name, pool->set_gid);
    // A worker that is allowed to stay root ends here and keeps the supplementary groups that it
    // has inherited.
    if (!pool->set_uid) return 0;
    // Replaces the whole list, so that the groups which the master had as root do not stay with
    // the worker.
    if (setgroups(pool->group_count, pool->groups))
        return failed(as_system_error, "[pool %s] failed to set the groups of user '%s'", conf->name, conf->user);
    // Called by root, this sets the real, effective and saved uid together, so there is no way
    // back. The kernel also resets the dumpable flag and the signal for the parent's death here,
    // which is why ruk_unix_init_child sets both afterwards.
    if (setuid(pool->set_uid)) return failed(as_system_error, "[pool %s] failed to setuid(%d)", conf->name, pool->set_uid);
    return 0;
}

/// The new root may have no files of time zones.
void keep_time_zones(const ruk_pool_conf* conf)
{
    qel_date_keep_zone(nullptr);
    // Both lists are walked to their end, as the setting may stand in either of them or more than
    // once; each zone found is kept.
    for (const ruk_conf_pair* settings : { conf->qel_values, conf->qel_admin_values })
        for (; settings; settings = settings->next)
            if (!strcmp(settings->key, "date.timezone")) qel_date_keep_zone(settings->value);
}

int change_confinement(const ruk_pool_conf* conf)
{
    char *current, *mode, *next;
    if (aa_getcon(&current, &mode) < 0)
        return failed(as_system_error,
            "[pool %s] failed to query apparmor confinement. Please check if \"/proc/*/attr/current\" is read and writeable.", conf->name);
    int result = 0;
    // The hat is named as a child of the present profile: "ruk" with the hat "shop" gives
    // "ruk//shop".
    if (asprintf(&next, "%s//%s", current, conf->apparmor_hat) < 0) {
        // After a failure asprintf leaves the pointer undefined, and free below must not get that.
        next = nullptr;
        result = failed(as_system_error, "[pool %s] failed to allocate memory for apparmor hat change.", conf->name);
    } else if (aa_change_profile(next) < 0) {
        result = failed(as_system_error,
            "[pool %s] failed to change to new confinement (%s). Please check if \"/proc/*/attr/current\" is read and writeable and \"change_profile "
            "-> "
            "%s//*\" is allowed.",
            conf->name, next, current);
    }
    free(next);
    free(current); // `mode` points into it
    return result;
}

} // namespace

// These are the limits of the global section. Workers inherit them through fork, and a pool whose
// own value is 0 keeps them.
int ruk_unix_set_limits()
{
    const ruk_global_conf_record& conf = ruk_global_conf;
    if (!set_limit(RLIMIT_NOFILE, conf.rlimit_files)) return failed(as_system_error, files_failed, conf.rlimit_files);
    if (!set_limit(RLIMIT_CORE, conf.rlimit_core)) return failed(as_system_error, core_failed, conf.rlimit_core);
    return 0;
}

// Everything after become_daemon runs in the daemon itself, so the session, the priority and
// master_pid belong to the process that stays. A result of -1 means that the master must not
// start.
int ruk_unix_init_main()
{
    const ruk_global_conf_record& conf = ruk_global_conf;
    // Before the fork, so that a limit that fails is still reported by the process that was
    // started.
    if (ruk_unix_set_limits()) return -1;
    if (conf.daemonize && ruk_globals.is_reload)
        ruk_msg_set_launched(); // a daemon that reloads is one already
    else if (conf.daemonize && become_daemon())
        return -1;
    // Fails without harm, and changes nothing, when the process leads its group already, as one
    // started in the foreground from a shell usually does. A forked daemon does not, and leaves
    // the terminal here.
    setsid();
    if (conf.process_priority != RUK_PRIORITY_UNSET) {
        if (geteuid())
            ruk_error_log(RUK_NOTICE, "'process.priority' directive is ignored when RUK is not running as root");
        else if (setpriority(PRIO_PROCESS, 0, conf.process_priority))
            return failed(as_system_error, "Unable to set priority for the master process");
    }
    // Root's workers change their user, which closes their memory. Where all have one user, scripts could write code into it, and into the master's.
    if (geteuid()) prctl(PR_SET_DUMPABLE, 0, 0, 0, 0);
    // Has to follow the fork in become_daemon: each worker compares this number with its parent's.
    ruk_globals.master_pid = getpid();
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        if (ruk_unix_conf_wp(pool)) return -1;
        if (pool->set_uid) qel_session_make_folder(pool->set_uid, pool->set_gid);
    }
    return 0;
}

// The order is the point here. Raising hard limits and chroot need root and come before
// change_user; the folder is entered with the user's rights; the flags that setuid resets are set
// after it; the new confinement comes last, since it may forbid any of the steps before. Limits
// that fail are logged, most other failures give -1.
int ruk_unix_init_child(ruk_pool* pool)
{
    setsid(); // away from the terminal that the master may have been started in
    const ruk_pool_conf* conf = pool->config;
    // Asked once at the start: after change_user geteuid would give another answer, but the
    // decision about the slow log below still depends on what the worker was before.
    bool is_root = !geteuid();
    // files_failed is the longer of the two texts. A number has at most 11 characters and takes
    // the place of the two of "%d", so 16 more are enough for both.
    char message[sizeof files_failed + 16];
    if (!set_limit(RLIMIT_NOFILE, conf->rlimit_files)) {
        snprintf(message, sizeof message, files_failed, conf->rlimit_files);
        ruk_error_log(as_system_error, "[pool %s] %s", conf->name, message);
    }
    if (!set_limit(RLIMIT_CORE, conf->rlimit_core)) {
        snprintf(message, sizeof message, core_failed, conf->rlimit_core);
        ruk_error_log(as_system_error, "[pool %s] %s", conf->name, message);
    }
    const rlimit mark = { worker_mark, worker_mark };
    // This is what ruk_comes_from_worker looks for. The hard limit is lowered along with the soft
    // one, as a process could raise a soft limit again by itself.
    setrlimit(RLIMIT_LOCKS, &mark);
    bool jailed = is_root && filled(conf->chroot);
    // Has to happen before the chroot, while the system's files can still be reached.
    if (jailed) keep_time_zones(conf);
    if (jailed) {
        // The folder is opened first and then entered through its descriptor, so the folder that
        // was opened is the one that becomes the root. With fchdir before chroot the working
        // folder lies inside the new root; one left outside would be a way out of it.
        const int folder = ruk_open_pool_folder(conf->chroot);
        if (folder < 0 || fchdir(folder) || chroot(".")) return failed(as_system_error, "[pool %s] failed to chroot(%s)", conf->name, conf->chroot);
        close(folder);
    }
    if (is_root && change_user(pool)) return -1;
    // As the user: a folder that is closed to him is closed to his scripts.
    char current[PATH_MAX];
    if (filled(conf->chdir)) {
        if (chdir(conf->chdir)) return failed(as_system_error, "[pool %s] failed to chdir(%s)", conf->name, conf->chdir);
    } else if ((jailed || !getcwd(current, sizeof current) || chdir(current)) && chdir("/"))
        ruk_error_log(RUK_WARNING | RUK_SYSTEM_ERROR, "[pool %s] failed to chdir(/)", conf->name);
    // A master without root has closed its own memory before the fork, and workers inherit that.
    // For the slow log it has to be opened again, as a process without root's rights cannot look
    // into one that is closed.
    const bool is_looked_into = !is_root && conf->request_slowlog_timeout;
    if ((conf->process_dumpable || is_looked_into) && prctl(PR_SET_DUMPABLE, 1, 0, 0, 0) < 0)
        ruk_error_log(as_system_error, "[pool %s] failed to prctl(PR_SET_DUMPABLE)", conf->name);
    // Not before the change of user, which would end it. The master may have gone just now.
    prctl(PR_SET_PDEATHSIG, SIGQUIT, 0, 0, 0);
    // Had the master ended before the prctl above, no signal would ever come. The worker then has
    // another parent already, which this comparison finds.
    if (getppid() != ruk_globals.master_pid) return failed(RUK_ERROR, "[pool %s] there is no master any more", conf->name);
    return filled(conf->apparmor_hat) ? change_confinement(conf) : 0;
}

// --- The mark of workers
bool ruk_comes_from_worker(pid_t pid)
{
    rlimit limits;
    // With null for the new limit prlimit just reads. What a worker has started can lower the mark
    // but not raise it, so anything up to 2^40 counts; an ordinary process has infinity here and
    // does not.
    if (!prlimit(pid, RLIMIT_LOCKS, nullptr, &limits)) return limits.rlim_max <= worker_mark;
    if (errno == ESRCH) return true; // no web server that waits for an answer
    char path[32], line[128]; // another user's
    // Asking prlimit about another user's process takes special rights, while this file can
    // usually be read by everybody. The pattern skips the soft limit and reads the hard one.
    // "unlimited" is no number and does not match, so the limit stays infinite and the answer is
    // false.
    snprintf(path, sizeof path, "/proc/%d/limits", pid);
    FILE* file = fopen(path, "re");
    rlim_t limit = RLIM_INFINITY;
    while (file && fgets(line, sizeof line, file) && sscanf(line, "Max file locks %*s %lu", &limit) != 1) { }
    if (file) fclose(file);
    return limit <= worker_mark;
}

// --- Owners and rights of unix sockets
namespace {

/// One more entry, with the right to read and to write.
bool add_entry(acl_t* list, acl_tag_t tag, const void* id)
{
    // The list is passed by its address because a new entry may move it in memory. The tag has to
    // be set before the qualifier, whose meaning depends on it. After a failure an unfinished
    // entry may remain, so the caller has to drop the whole list.
    acl_entry_t entry;
    acl_permset_t rights;
    return !acl_create_entry(list, &entry) && !acl_set_tag_type(entry, tag) && !acl_set_qualifier(entry, id) && !acl_get_permset(entry, &rights)
        && !acl_clear_perms(rights) && !acl_add_perm(rights, ACL_READ) && !acl_add_perm(rights, ACL_WRITE) && !acl_set_permset(entry, rights);
}

// Counts commas, not names: "www,deploy" gives 2, and so does "www,". That is enough for acl_init,
// which takes the number as a minimum, and 0 tells that no list is configured.
int count_names(const char* names) { return filled(names) ? 1 + static_cast<int>(std::count(names, names + strlen(names), ',')) : 0; }

// An unknown name is not skipped: it makes the whole list fail, and with it the resolving of the
// pool's socket.
bool add_name(acl_t* list, const char* pool, acl_tag_t tag, const char* name)
{
    bool is_user = tag == ACL_USER;
    const char* kind = is_user ? "user" : "group";
    const char* id_name = is_user ? "uid" : "gid";
    const passwd* user = is_user ? getpwnam(name) : nullptr;
    const struct group* group = is_user ? nullptr : getgrnam(name);
    if (!user && !group) {
        ruk_error_log(as_system_error, "[pool %s] cannot get %s for %s '%s'", pool, id_name, kind, name);
        return false;
    }
    id_t id = is_user ? user->pw_uid : group->gr_gid;
    ruk_error_log(RUK_DEBUG, "[pool %s] %s '%s' have %s=%d", pool, kind, name, id_name, static_cast<int>(id));
    bool added = add_entry(list, tag, &id);
    if (!added) ruk_error_log(as_system_error, "[pool %s] cannot create ACL for %s '%s'", pool, kind, name);
    return added;
}

bool add_names(acl_t* list, const char* pool, acl_tag_t tag, const char* names)
{
    if (!filled(names)) return true;
    // The configured text stays as it is. `rest` moves through the copy until it is null, while
    // `copy` keeps the start for free; if strdup fails, the loop does not run and the result is
    // false.
    char* copy = strdup(names);
    char* rest = copy;
    bool added = copy;
    while (added && rest) added = add_name(list, pool, tag, ruk_conf_next_item(&rest));
    free(copy);
    return added;
}

} // namespace

// Turns names into ids before the socket is touched; ruk_unix_set_socket_premissions applies them.
// A list takes precedence over owner and group, whose ids then stay -1, while the mode counts in
// both cases.
int ruk_unix_resolve_socket_premissions(ruk_pool* pool)
{
    const ruk_pool_conf* conf = pool->config;
    // -1 means not configured; set_permissions then chooses what a new file would get.
    pool->socket_uid = pool->socket_gid = -1;
    // Read as octal with or without a leading zero: "0660" and "660" both give 432, which is rw
    // for owner and group.
    pool->socket_mode = filled(conf->listen_mode) ? static_cast<int>(strtoul(conf->listen_mode, nullptr, 8)) : 0660;
    if (int count = count_names(conf->listen_acl_users) + count_names(conf->listen_acl_groups)) {
        acl_t list = acl_init(count);
        if (!list) return failed(as_system_error, "[pool %s] cannot allocate ACL", conf->name);
        if (!add_names(&list, conf->name, ACL_USER, conf->listen_acl_users) || !add_names(&list, conf->name, ACL_GROUP, conf->listen_acl_groups)) {
            acl_free(list);
            return -1;
        }
        if (filled(conf->listen_owner))
            ruk_error_log(RUK_WARNING, "[pool %s] ACL set, listen.owner = '%s' is ignored", conf->name, conf->listen_owner);
        if (filled(conf->listen_group))
            ruk_error_log(RUK_WARNING, "[pool %s] ACL set, listen.group = '%s' is ignored", conf->name, conf->listen_group);
        // The pool owns the list from here on, until ruk_unix_free_socket_permissions.
        pool->socket_acl = list;
        return 0;
    }
    // As with the worker's user, a name brings its primary group along and a number does not. A
    // configured group below replaces it.
    if (filled(conf->listen_owner)) {
        if (is_number(conf->listen_owner)) {
            pool->socket_uid = atoi(conf->listen_owner);
        } else {
            const passwd* user = getpwnam(conf->listen_owner);
            if (!user) return failed(as_system_error, "[pool %s] cannot get uid for user '%s'", conf->name, conf->listen_owner);
            pool->socket_uid = static_cast<int>(user->pw_uid);
            pool->socket_gid = static_cast<int>(user->pw_gid);
        }
    }
    if (filled(conf->listen_group)) {
        if (is_number(conf->listen_group)) {
            pool->socket_gid = atoi(conf->listen_group);
        } else {
            const struct group* group = getgrnam(conf->listen_group);
            if (!group) return failed(as_system_error, "[pool %s] cannot get gid for group '%s'", conf->name, conf->listen_group);
            pool->socket_gid = static_cast<int>(group->gr_gid);
        }
    }
    return 0;
}

namespace {

/// Adds the configured entries to those that the owner, the group and the mode make.
int extend_list(const ruk_pool* pool, const char* socket)
{
    const ruk_pool_conf* conf = pool->config;
    acl_t list = acl_get_file(socket, ACL_TYPE_ACCESS);
    if (!list) return failed(as_system_error, "[pool %s] failed to read the ACL of the socket '%s'", conf->name, conf->listen_address);
    int result = 0;
    acl_entry_t entry, copy;
    auto wanted = static_cast<acl_t>(pool->socket_acl);
    // acl_get_entry gives 1 for an entry and 0 at the end. The pool's own list is merely read, so
    // it can be applied again to another socket.
    for (int next = ACL_FIRST_ENTRY; !result && acl_get_entry(wanted, next, &entry) == 1; next = ACL_NEXT_ENTRY)
        if (acl_create_entry(&list, &copy) || acl_copy_entry(copy, entry))
            result = failed(as_system_error, "[pool %s] failed to add entry to the ACL of the socket '%s'", conf->name, conf->listen_address);
    // Named users and groups need a mask, which is calculated from the entries: with mode 0600 and
    // one named user it becomes rw, and the file then shows 0660 although its group has no rights.
    // acl_valid also refuses a user or group that is named twice.
    if (!result && (acl_calc_mask(&list) || acl_valid(list) || acl_set_file(socket, ACL_TYPE_ACCESS, list)))
        result = failed(as_system_error, "[pool %s] failed to write the ACL of the socket '%s'", conf->name, conf->listen_address);
    if (!result) ruk_error_log(RUK_DEBUG, "[pool %s] ACL of the socket '%s' is set", conf->name, conf->listen_address);
    acl_free(list);
    return result;
}

int set_permissions(const ruk_pool* pool, const std::string& folder, int descriptor)
{
    const ruk_pool_conf* conf = pool->config;
    struct stat socket, parent;
    // Everything below works on the file behind the descriptor, so this check holds even if the
    // name leads elsewhere by then. The folder is needed for its group and its default list.
    if (fstat(descriptor, &socket) || !S_ISSOCK(socket.st_mode) || stat(folder.c_str(), &parent))
        return failed(RUK_ERROR, "[pool %s] '%s' is no socket any more", conf->name, conf->listen_address);
    // What is not configured is as in a new file, whatever an earlier configuration has set.
    const uid_t owner = pool->socket_uid != -1 ? static_cast<uid_t>(pool->socket_uid) : geteuid();
    // Follows the kernel's rule for new files: in a folder with the setgid bit they get the
    // folder's group, elsewhere that of the process.
    const gid_t group = pool->socket_gid != -1 ? static_cast<gid_t>(pool->socket_gid) : parent.st_mode & S_ISGID ? parent.st_gid : getegid();
    // Nothing is changed when both fit already, so a master without root needs no right for it.
    // The empty path makes fchownat act on the descriptor itself, which plain fchown refuses for
    // one opened with O_PATH.
    if ((socket.st_uid != owner || socket.st_gid != group) && fchownat(descriptor, "", owner, group, AT_EMPTY_PATH))
        return failed(as_system_error, "[pool %s] failed to chown() the socket '%s'", conf->name, conf->listen_address);

    // Such a descriptor does not serve fchmod or the ACL functions either. This path leads them to
    // the same file without going through the socket's name again.
    const std::string path = "/proc/self/fd/" + std::to_string(descriptor);
    const mode_t mode = pool->socket_mode & 0777;
    // A size of 0 asks for the length alone. A folder with a default list has given the socket its
    // rights, and then neither that list nor the mode is touched.
    const bool folder_decides = getxattr(folder.c_str(), "system.posix_acl_default", nullptr, 0) > 0;
    // Succeeds if there was a list, perhaps from an earlier configuration. The group bits read
    // before were then its mask and not the group's rights, so the mode is set again even if it
    // looks right.
    const bool had_list = !folder_decides && !removexattr(path.c_str(), "system.posix_acl_access");
    if (!folder_decides && (had_list || (socket.st_mode & 0777) != mode) && chmod(path.c_str(), mode))
        return failed(as_system_error, "[pool %s] failed to chmod() the socket '%s'", conf->name, conf->listen_address);
    return pool->socket_acl ? extend_list(pool, path.c_str()) : 0;
}

} // namespace

int ruk_unix_set_socket_premissions(ruk_pool* pool, const char* path)
{
    // The folder's owner may put a link or another file in the place of the socket: what is changed is what has been looked at.
    const ruk_firm_path firm(path);
    // A socket cannot be opened in the usual way, but O_PATH gives a handle to it without
    // connecting. With O_NOFOLLOW a link is opened as the link itself, which set_permissions then
    // refuses as no socket.
    const int descriptor = open(firm.text.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    if (descriptor < 0) return failed(as_system_error, "[pool %s] failed to find the socket '%s'", pool->config->name, path);
    // The slash stays at the end: "/run/ruk/web.sock" gives "/run/ruk/", and a socket right below
    // the root gives "/" instead of an empty text.
    const int result = set_permissions(pool, firm.text.substr(0, firm.text.rfind('/') + 1), descriptor);
    close(descriptor);
    return result;
}

void ruk_unix_free_socket_permissions(ruk_pool* pool)
{
    if (pool->socket_acl) acl_free(pool->socket_acl);
    // Makes a second call harmless and keeps set_permissions from using a list that is gone.
    pool->socket_acl = nullptr;
}
