#include <gtest/gtest.h>

#include <vector>

#include "Vorn/api/signals.h"

namespace {

std::vector<int> seen; // values sent along, in the order of arrival

void note(int signal_number, siginfo_t* info, void*) { seen.push_back(info->si_value.sival_int + 1000 * (signal_number == SIGUSR2)); }

void send(int signal_number, int value)
{
    sigval along;
    along.sival_int = value;
    sigqueue(getpid(), signal_number, along);
}

/// Signals inside a critical section wait for its end, keep their order and what came with them, and are dropped when 64 wait.
TEST(Signals, WaitForTheEndOfCriticalSections)
{
    vorn_signal_startup();
    vorn_signal_activate();
    struct sigaction action = {};
    action.sa_sigaction = note;
    action.sa_flags = SA_SIGINFO;
    vorn_sigaction(SIGUSR1, &action, nullptr);
    vorn_sigaction(SIGUSR2, &action, nullptr);

    send(SIGUSR1, 1);
    EXPECT_EQ(seen, std::vector<int>({ 1 }));
    vorn_enter_critical_section();
    vorn_enter_critical_section();
    send(SIGUSR2, 2);
    send(SIGUSR1, 3);
    vorn_leave_critical_section();
    EXPECT_EQ(seen.size(), 1u);
    vorn_leave_critical_section();
    EXPECT_EQ(seen, std::vector<int>({ 1, 1002, 3 }));

    seen.clear();
    vorn_enter_critical_section();
    for (int i = 0; i < 70; i++) send(SIGUSR1, i);
    vorn_leave_critical_section();
    EXPECT_EQ(seen.size(), size_t(VORN_SIGNAL_COUNT));
    EXPECT_EQ(seen.back(), VORN_SIGNAL_COUNT - 1);
    vorn_signal_deactivate();
}

} // namespace
