#include "platform/runtime/FileLock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

namespace tovi::test {
namespace {

TEST(FileLockTest, HasOneHolderAndCanBeTakenFromAnEndedProcess) {
  const String folder = GenerateFileName(TempFolder(), u"lock-", {}), path = JoinPath(folder, u"thing.lock");
  ASSERT_EQ(MakeFolder(folder), S_OK);
  {
    FileLock first, second;
    EXPECT_EQ(first.TryAcquire(path), S_OK);
    EXPECT_EQ(second.TryAcquire(path), S_FALSE);
    first.Release();
    EXPECT_FALSE(FileExists(path));
    EXPECT_EQ(second.TryAcquire(path), S_OK);
  }
  EXPECT_FALSE(FileExists(path));

  const pid_t child = fork();  // ends without releasing the lock
  if (child == 0) {
    FileLock lock;
    _exit(lock.TryAcquire(path) == S_OK ? 0 : 1);
  }
  int status = 1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_TRUE(FileExists(path));

  std::atomic<int> holders{0}, turns{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      for (int turn = 0; turn < 20;) {
        FileLock lock;
        if (lock.TryAcquire(path) != S_OK) continue;
        EXPECT_EQ(++holders, 1);
        --holders;
        ++turns;
        ++turn;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(turns, 80);
  EXPECT_TRUE(std::filesystem::is_empty(ToNative(folder)));
  std::filesystem::remove_all(ToNative(folder));
}

}  // namespace
}  // namespace tovi::test
