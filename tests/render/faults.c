// Preloaded before a program's libraries, this makes one of its calls fail: FAULT="write 7" the seventh write, and
// "write 7+" also all later ones. FAULT_COUNTS is a file to which the number of calls of each kind is written. System
// calls are intercepted in the kernel's interface, whichever library makes them, and allocations of a page or more in
// the C library's.
#define _GNU_SOURCE
#include <errno.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <stddef.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

static const struct {
  const char* name;
  int reason;
} kinds[] = {{"write", ENOSPC}, {"read", EIO}, {"open", EMFILE}, {"allocation", ENOMEM}, {"crash", ENOMEM}};
enum { WRITE, READ, OPEN, ALLOCATION, CRASH, KINDS };

static const struct {
  unsigned number;
  int kind;
} calls[] = {{SYS_write, WRITE},  {SYS_writev, WRITE}, {SYS_pwrite64, WRITE}, {SYS_ftruncate, WRITE}, {SYS_read, READ},
             {SYS_pread64, READ}, {SYS_readv, READ},   {SYS_open, OPEN},      {SYS_openat, OPEN}};
enum { CALLS = sizeof calls / sizeof *calls };

static int counts[KINDS], failingKind = -1, firstFailing, failsForEver;

static int Fails(int kind) {
  const int count = __atomic_add_fetch(&counts[kind], 1, __ATOMIC_RELAXED);
  return kind == failingKind && (count == firstFailing || (failsForEver && count > firstFailing));
}

// Marks the handler's own calls: this is their sixth argument, which none of them uses.
static const unsigned passes = 0x5eed5eed;

// Excludes messages, and the pipes to which sanitizers write to test whether memory is accessible.
static int IsOutput(int descriptor) {
  struct stat status;
  return descriptor > STDERR_FILENO && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

static void Handle(int signal, siginfo_t* about, void* context) {
  (void)signal;
  greg_t* const values = ((ucontext_t*)context)->uc_mcontext.gregs;
  const int errorBefore = errno;
  int kind = 0;
  for (int i = 0; i < CALLS; ++i)
    if (calls[i].number == (unsigned)about->si_syscall) kind = calls[i].kind;
  if ((kind != WRITE || IsOutput((int)values[REG_RDI])) && Fails(kind)) {
    values[REG_RAX] = -kinds[kind].reason;
  } else {
    const long result = syscall(about->si_syscall, values[REG_RDI], values[REG_RSI], values[REG_RDX], values[REG_R10],
                                values[REG_R8], passes);
    values[REG_RAX] = result < 0 ? -errno : result;
  }
  errno = errorBefore;
}

__attribute__((constructor)) static void Start(void) {
  char kind[16] = "", plus = 0;
  if (getenv("FAULT")) sscanf(getenv("FAULT"), "%15s %d%c", kind, &firstFailing, &plus);
  failsForEver = plus == '+';

  const struct sigaction action = {.sa_sigaction = Handle, .sa_flags = SA_SIGINFO | SA_NODEFER | SA_RESTART};
  sigaction(SIGSYS, &action, NULL);
  struct sock_filter filter[CALLS + 5] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(struct seccomp_data, args[5])),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, passes, CALLS + 1, 0),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(struct seccomp_data, nr)),
      [CALLS + 3] = BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
      [CALLS + 4] = BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_TRAP),
  };
  for (int i = 0; i < CALLS; ++i)
    filter[i + 3] = (struct sock_filter)BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, calls[i].number, CALLS - i, 0);
  const struct sock_fprog program = {CALLS + 5, filter};
  if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 || prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0)
    _exit(99);

  for (int i = 0; i < KINDS; ++i) {
    counts[i] = 0;
    if (strcmp(kind, kinds[i].name) == 0) failingKind = i;
  }
}

__attribute__((destructor)) static void End(void) {
  failingKind = -1;
  FILE* const file = getenv("FAULT_COUNTS") ? fopen(getenv("FAULT_COUNTS"), "w") : NULL;
  for (int i = 0; file && i < KINDS; ++i) fprintf(file, "%s %d\n", kinds[i].name, counts[i]);
  if (file) fclose(file);
}

void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* old, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

// A "crash" simulates a fault of the program itself, long after an unimportant allocation failed.
static int IsRefused(size_t size) {
  if (size < 4096) return 0;
  if (Fails(CRASH)) {
    errno = ENOMEM;
    *(volatile int*)NULL = 0;
  }
  if (!Fails(ALLOCATION)) return 0;
  errno = ENOMEM;
  return 1;
}
void* malloc(size_t size) { return IsRefused(size) ? NULL : __libc_malloc(size); }
void* calloc(size_t count, size_t size) { return IsRefused(count * size) ? NULL : __libc_calloc(count, size); }
void* realloc(void* old, size_t size) { return IsRefused(size) ? NULL : __libc_realloc(old, size); }
void* aligned_alloc(size_t alignment, size_t size) { return IsRefused(size) ? NULL : __libc_memalign(alignment, size); }
int posix_memalign(void** out, size_t alignment, size_t size) {
  void* const block = aligned_alloc(alignment, size);
  if (block) *out = block;
  return block ? 0 : ENOMEM;
}
