/*
 * Registers pipes that are ready to read with Expect and has each worker log its letter, so that
 * the log shows who was served and in which order. A worker's answer decides what becomes of it:
 * it is dropped, rests until SetEvents, stays, or ends the run.
 */
#include <backup_common/kit/expect.h>
#include <gtest/gtest.h>
#include <libaxo/axoproc.h>
#include <poll.h>
#include <unistd.h>

using backup2::Expect;

namespace {

/// Notes each call, and answers as it is told.
struct Worker {
  Worker(std::string& log, char name, Expect::Result* answer) : log(log), name(name), answer(answer) {}
  Expect::Result* Do(ResHandle) {
    log += name;
    if (then) then();
    return answer;
  }

  std::string& log;
  char name;
  Expect::Result* answer;
  std::function<void()> then;
};

TEST(Expect, ServesWhoIsReadyUntilAWorkerEndsIt) {
  std::string log;
  std::vector<axo_proc::Pipe> pipes(4);
  // Nobody reads this byte, so each pipe stays readable, and a worker missing from the log was
  // passed over by Expect itself.
  for (auto& pipe : pipes) ASSERT_EQ(write(pipe.write_side(), "x", 1), 1);
  Expect expect;
  EXPECT_NO_FATAL_FAILURE(expect.Run(-1));  // nobody to wait for

  const auto add = [&](int pipe, char name, Expect::Result* answer) {
    auto worker = std::make_shared<Worker>(log, name, answer);
    expect.Add(pipes[pipe].read_side(), POLLIN, worker, &Worker::Do);
    return worker;
  };
  add(0, 'c', Expect::erClose);
  add(1, 's', Expect::erSuspend);
  const auto last = add(2, 'l', Expect::erOk);
  expect.Run(0);
  EXPECT_EQ(log, "csl");
  expect.Run(0);
  // 'c' is closed and 's' suspended, so the second pass adds a single "l".
  EXPECT_EQ(log, "csll");

  expect.SetEvents(pipes[1].read_side(), POLLIN);
  last->answer = Expect::erFinish;
  last->then = [&] { add(3, 'n', Expect::erOk); };  // its turn comes in the next pass
  log.clear();
  expect.Run(-1);
  EXPECT_EQ(log, "sl");
}

}  // namespace
