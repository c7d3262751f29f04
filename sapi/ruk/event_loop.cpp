/* The master's event loop: readable descriptors and timers, over epoll, poll or select.

   Events belong to whoever arms them; the loop keeps two lists that point to them. A callback may fork: the new worker leaves the loop at once,
   and nothing behind the fork runs there. */
#include <errno.h>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/epoll.h>
#include <sys/select.h>
#include <unistd.h>

#include <utility>

#include "sapi/ruk/ruk.h"

namespace {

ruk_event_queue* descriptors; // the newest first, as in `timers`
ruk_event_queue* timers;
const ruk_event_module* back_end;
constexpr int became_worker = -2;

/// Whether the process is still the master.
bool dispatch(ruk_event* event)
{
    ruk_event_dispatch(event);
    return ruk_is_master();
}

/// The result of a wait that failed: interrupted calls are no failures.
int wait_failed(const char* message)
{
    if (errno != EINTR) ruk_error_log(RUK_WARNING, "%s returns %d", message, errno);
    return -1;
}

/// Dispatches what `ready` tells of the queue's events.
template <typename Ready> int dispatch_ready(ruk_event_queue* queue, int count, Ready ready)
{
    for (ruk_event_queue *entry = queue, *next; entry; entry = next) {
        next = entry->next;
        if (ready(entry->event) && !dispatch(entry->event)) return became_worker;
    }
    return count;
}

// --- epoll
struct {
    int instance = -1;
    int size;
    epoll_event* ready;
} epoll;

int epoll_init(int maximum)
{
    if (maximum < 1) return 0;
    if ((epoll.instance = epoll_create1(EPOLL_CLOEXEC)) < 0) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "epoll: unable to initialize");
        return -1;
    }
    epoll.size = maximum;
    epoll.ready = static_cast<epoll_event*>(calloc(maximum, sizeof(epoll_event)));
    if (epoll.ready) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "epoll: unable to allocate %d events", maximum);
    return -1;
}

int epoll_clean()
{
    free(epoll.ready);
    if (epoll.instance >= 0) close(epoll.instance);
    epoll = { -1, 0, nullptr };
    return 0;
}

int epoll_wait_for_events(ruk_event_queue*, unsigned long milliseconds)
{
    int count = epoll_wait(epoll.instance, epoll.ready, epoll.size, static_cast<int>(milliseconds));
    if (count < 0) return wait_failed("epoll_wait()");
    for (int i = 0; i < count; i++)
        if (auto event = static_cast<ruk_event*>(epoll.ready[i].data.ptr); event && !dispatch(event)) return became_worker;
    return count;
}

int epoll_control(ruk_event* event, int operation, const char* name)
{
    epoll_event interest = { EPOLLIN | (event->flags & RUK_EVENT_EDGE ? EPOLLET : 0u), { event } };
    if (!epoll_ctl(epoll.instance, operation, event->descriptor, &interest)) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "epoll: unable to %s fd %d", name, event->descriptor);
    return -1;
}

int epoll_add(ruk_event* event)
{
    if (epoll_control(event, EPOLL_CTL_ADD, "add")) return -1;
    event->index = event->descriptor;
    return 0;
}

int epoll_remove(ruk_event* event)
{
    if (epoll_control(event, EPOLL_CTL_DEL, "remove")) return -1;
    event->index = -1;
    return 0;
}

// --- poll
struct {
    int size;
    int next; // the slot to try first
    pollfd* registered;
    pollfd* working; // what the call changes
} polled;

int poll_init(int maximum)
{
    if (maximum < 1) return 0;
    polled.registered = static_cast<pollfd*>(calloc(maximum, sizeof(pollfd)));
    polled.working = static_cast<pollfd*>(calloc(maximum, sizeof(pollfd)));
    if (!polled.registered || !polled.working) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "poll: unable to allocate %d events", maximum);
        return -1;
    }
    polled.size = maximum;
    polled.next = 0;
    for (int i = 0; i < maximum; i++) polled.registered[i].fd = -1;
    return 0;
}

int poll_clean()
{
    free(polled.registered);
    free(polled.working);
    polled = {};
    return 0;
}

int poll_wait(ruk_event_queue* queue, unsigned long milliseconds)
{
    if (polled.size) memcpy(polled.working, polled.registered, polled.size * sizeof(pollfd));
    int count = poll(polled.working, polled.size, static_cast<int>(milliseconds));
    if (count < 0) return wait_failed("poll()");
    if (!count) return 0;
    return dispatch_ready(queue, count, [](ruk_event* event) {
        if (event->index < 0 || event->index >= polled.size) return false;
        const pollfd& slot = polled.working[event->index];
        // A closed pipe only reports that it hung up; its reader has to see that, too.
        return slot.fd == event->descriptor && slot.revents & (POLLIN | POLLHUP | POLLERR);
    });
}

/// The slot of a descriptor, beginning with the likely one; -1 stands for a free slot.
int find_slot(int likely, int descriptor)
{
    if (likely >= 0 && likely < polled.size && polled.registered[likely].fd == descriptor) return likely;
    for (int i = 0; i < polled.size; i++)
        if (polled.registered[i].fd == descriptor) return i;
    return -1;
}

int poll_add(ruk_event* event)
{
    int slot = find_slot(polled.next, -1);
    if (slot < 0) {
        ruk_error_log(RUK_ERROR, "poll: not enough space to add event (fd=%d)", event->descriptor);
        return -1;
    }
    polled.registered[slot] = { event->descriptor, POLLIN, 0 };
    event->index = slot;
    polled.next = slot + 1 < polled.size ? slot + 1 : 0;
    return 0;
}

int poll_remove(ruk_event* event)
{
    int slot = find_slot(event->index, event->descriptor);
    if (slot < 0) {
        ruk_error_log(RUK_ERROR, "poll: unable to remove event: not found (fd=%d, index=%d)", event->descriptor, event->index);
        return -1;
    }
    polled.registered[slot] = { -1, 0, 0 };
    polled.next = slot;
    event->index = -1;
    return 0;
}

// --- select
fd_set selected;

int select_init(int)
{
    FD_ZERO(&selected);
    return 0;
}

int select_wait(ruk_event_queue* queue, unsigned long milliseconds)
{
    fd_set ready = selected;
    timeval limit = { static_cast<time_t>(milliseconds / 1000), static_cast<suseconds_t>(milliseconds % 1000 * 1000) };
    int count = select(FD_SETSIZE, &ready, nullptr, nullptr, &limit);
    if (count < 0) return wait_failed("poll()");
    if (!count) return 0;
    return dispatch_ready(queue, count, [&ready](ruk_event* event) { return FD_ISSET(event->descriptor, &ready); });
}

int select_add(ruk_event* event)
{
    if (event->descriptor >= FD_SETSIZE) {
        ruk_error_log(
            RUK_ERROR, "select: not enough space in the select fd list (max = %d). Please consider using another event mechanism.", FD_SETSIZE);
        return -1;
    }
    FD_SET(event->descriptor, &selected);
    event->index = event->descriptor;
    return 0;
}

int select_remove(ruk_event* event)
{
    if (event->descriptor < FD_SETSIZE) FD_CLR(event->descriptor, &selected);
    event->index = -1;
    return 0;
}

/// The best one first.
constexpr ruk_event_module back_ends[] = {
    { "epoll", 1, epoll_init, epoll_clean, epoll_wait_for_events, epoll_add, epoll_remove },
    { "poll", 0, poll_init, poll_clean, poll_wait, poll_add, poll_remove },
    { "select", 0, select_init, nullptr, select_wait, select_add, select_remove },
};

// --- The queues
int queue_add(ruk_event_queue*& queue, ruk_event* event)
{
    for (ruk_event_queue* entry = queue; entry; entry = entry->next)
        if (entry->event == event) return 0;
    auto entry = static_cast<ruk_event_queue*>(malloc(sizeof(ruk_event_queue)));
    if (!entry) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to add the event to queue: malloc() failed");
        return -1;
    }
    *entry = { nullptr, queue, event };
    if (queue) queue->previous = entry;
    queue = entry;
    if (&queue != &descriptors || !back_end || !back_end->add(event)) return 0;
    queue = entry->next;
    if (queue) queue->previous = nullptr;
    free(entry);
    return -1;
}

int queue_remove(ruk_event_queue*& queue, ruk_event* event)
{
    ruk_event_queue* entry = queue;
    while (entry && entry->event != event) entry = entry->next;
    if (!entry) return 0;
    (entry->previous ? entry->previous->next : queue) = entry->next;
    if (entry->next) entry->next->previous = entry->previous;
    free(entry);
    return &queue == &descriptors && back_end ? back_end->remove(event) : 0;
}

void empty(ruk_event_queue*& queue)
{
    while (queue) free(std::exchange(queue, queue->next));
}

/// How long to wait: until just after the earliest timer is due, at most a second without timers.
unsigned long next_timeout()
{
    timeval now, left;
    ruk_clock_get(&now);
    const ruk_event* earliest = nullptr;
    for (ruk_event_queue* entry = timers; entry; entry = entry->next)
        if (!earliest || timercmp(&entry->event->due, &earliest->due, <)) earliest = entry->event;
    if (!earliest || !timercmp(&earliest->due, &now, >)) return 1000;
    timersub(&earliest->due, &now, &left);
    return left.tv_sec * 1000 + left.tv_usec / 1000 + 1;
}

/// Runs what is due. Whether the process is still the master.
bool run_timers()
{
    for (ruk_event_queue *entry = timers, *next; entry; entry = next) {
        next = entry->next;
        ruk_event* event = entry->event;
        timeval now;
        ruk_clock_get(&now);
        if (timercmp(&event->due, &now, >)) continue;
        if (event->flags & RUK_EVENT_PERSISTENT)
            timeradd(&now, &event->frequency, &event->due);
        else
            queue_remove(timers, event); // before its callback, which may arm it again
        if (!dispatch(event)) return false;
    }
    return true;
}

} // namespace

int ruk_event_fill(ruk_event* event, int descriptor, int flags, ruk_event_callback callback, void* argument)
{
    if (!event || !callback || descriptor < -1) return -1;
    *event = {};
    event->descriptor = descriptor;
    event->callback = callback;
    event->argument = argument;
    event->flags = flags;
    event->index = -1;
    return 0;
}

int ruk_event_arm(ruk_event* event, unsigned long milliseconds)
{
    if (!event) return -1;
    event->index = -1;
    if (event->flags & RUK_EVENT_READ) {
        event->kind = RUK_EVENT_READ;
        return queue_add(descriptors, event);
    }
    event->kind = RUK_EVENT_TIMEOUT;
    event->frequency = { static_cast<time_t>(milliseconds / 1000), static_cast<suseconds_t>(milliseconds % 1000 * 1000) };
    timeval now;
    ruk_clock_get(&now);
    timeradd(&now, &event->frequency, &event->due);
    return queue_add(timers, event);
}

int ruk_event_disarm(ruk_event* event)
{
    if (!event) return -1;
    return queue_remove(event->index >= 0 ? descriptors : timers, event);
}

void ruk_event_dispatch(ruk_event* event)
{
    if (event->callback) event->callback(event, event->kind, event->argument);
}

int ruk_event_pre_init(const char* mechanism)
{
    for (const ruk_event_module& candidate : back_ends) {
        if (mechanism && strcasecmp(candidate.name, mechanism)) continue;
        back_end = &candidate;
        return 0;
    }
    ruk_error_log(RUK_ERROR, "event mechanism '%s' is not available on this system", mechanism);
    return -1;
}

const char* ruk_event_backend_name() { return back_end ? back_end->name : nullptr; }
int ruk_event_edge_capable() { return back_end ? back_end->edge_triggered : 0; }

int ruk_event_init_main()
{
    int maximum = 1; // the signals' socket
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (pool->config->catch_workers_output && pool->config->pm_max_children > 0) maximum += 2 * pool->config->pm_max_children;
    if (!back_end || back_end->init(maximum)) {
        ruk_error_log(RUK_ERROR, "Unable to initialize the event module %s", back_end ? back_end->name : "");
        return -1;
    }
    ruk_error_log(RUK_DEBUG, "event module is %s and %d fds have been reserved", back_end->name, maximum);
    return ruk_cleanup_register(RUK_END_ALL, ruk_event_release, nullptr);
}

void ruk_event_release(int, void*)
{
    empty(timers);
    if (back_end && back_end->clean) back_end->clean();
    empty(descriptors);
}

void ruk_event_loop(int start_failed)
{
    static ruk_event signals;
    if (!ruk_is_master()) return;
    ruk_event_fill(&signals, ruk_signals_get_fd(), RUK_EVENT_READ, ruk_got_signal, nullptr);
    ruk_event_arm(&signals, 0);
    if (ruk_globals.heartbeat > 0) ruk_pctl_heartbeat(nullptr, 0, nullptr);
    if (!start_failed) {
        ruk_pctl_perform_idle_server_maintenance(nullptr, 0, nullptr);
        ruk_error_log(RUK_DEBUG, "%zu bytes have been reserved in SHM", ruk_shm_reserved);
        ruk_error_log(RUK_NOTICE, "ready to handle connections");
        ruk_systemd_heartbeat(nullptr, 0, nullptr);
    }
    while (ruk_is_master()) {
        int count = back_end->wait(descriptors, next_timeout());
        if (count == became_worker) return;
        if (count > 0) ruk_error_log(RUK_DEBUG, "event module triggered %d events", count);
        if (!run_timers()) return;
    }
}
