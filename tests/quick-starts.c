// Node starts a program with `fork`, which first copies the tables of all the memory that the process has: in a test
// process that is most of what a start costs. Here the child borrows the memory until its program runs, as with `vfork`.
// Until then it does only Node's own few steps, and what these change is put back: the environment, and the frame of the
// function that called.

#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <pthread.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#define FRAME_MAX 4096

// The compiler sees no call of these, since only the assembler code below calls them, and would leave them out.
#define CALLED __attribute__((used, visibility("hidden")))

static pid_t (*whole_fork)(void);
static int is_node;

static pthread_mutex_t turn = PTHREAD_MUTEX_INITIALIZER;
static char **environment;
static char *frame;
static size_t frame_size;
static char frame_before[FRAME_MAX];

__attribute__((constructor)) static void prepare(void) {
  whole_fork = (pid_t(*)(void))dlsym(RTLD_NEXT, "fork");
  is_node = strcmp(program_invocation_short_name, "node") == 0;
  // The programs that this process starts don't load the library.
  if (is_node) unsetenv("LD_PRELOAD");
}

CALLED int borrow(char *from, char *to) {
  if (!is_node || to <= from || to - from > FRAME_MAX) return 0;
  pthread_mutex_lock(&turn);
  environment = environ;
  frame = from;
  frame_size = to - from;
  memcpy(frame_before, from, frame_size);
  return 1;
}

CALLED long give_back(long result) {
  memcpy(frame, frame_before, frame_size);
  environ = environment;
  pthread_mutex_unlock(&turn);
  if (result >= 0) return result;
  errno = (int)-result;
  return -1;
}

CALLED long fork_whole(void) { return whole_fork(); }

// The child overwrites the way back too, so a register keeps it (58: vfork).
__asm__(
    ".text\n"
    ".globl fork\n"
    ".type fork, @function\n"
    "fork:\n"
    "  leaq 8(%rsp), %rdi\n"
    "  movq %rbp, %rsi\n"
    "  subq $8, %rsp\n"
    "  call borrow\n"
    "  addq $8, %rsp\n"
    "  testl %eax, %eax\n"
    "  jz fork_whole\n"
    "  popq %rdi\n"
    "  movl $58, %eax\n"
    "  syscall\n"
    "  pushq %rdi\n"
    "  testq %rax, %rax\n"
    "  jz 1f\n"
    "  movq %rax, %rdi\n"
    "  jmp give_back\n"
    "1:\n"
    "  ret\n"
    ".size fork, .-fork\n");
