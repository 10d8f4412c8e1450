/*
 * Node.js starts each program by fork(), which copies the tables of all its memory, though the copy only starts the
 * other program and is gone. On virtual machines that is most of the time that a short git command takes. Here the
 * copy shares the memory while Node.js waits for it, as posix_spawn() does it.
 */
#include <stdlib.h>

/* As in C's own vfork(), the return address stays in a register: the copy overwrites the place on the stack. */
__asm__(
    ".globl fork\n"
    ".type fork, @function\n"
    "fork:\n"
    "  pop %rdi\n"
    "  mov environ@GOTPCREL(%rip), %rsi\n"
    "  mov (%rsi), %rdx\n"
    "  mov $58, %eax\n" /* vfork */
    "  syscall\n"
    "  push %rdi\n"
    "  test %eax, %eax\n"
    "  je 1f\n"
    /* The copy has set the other program's environment. */
    "  mov environ@GOTPCREL(%rip), %rsi\n"
    "  mov %rdx, (%rsi)\n"
    "1: ret\n");

/* Programs that go on after fork() need the real one. */
__attribute__((constructor)) static void stay_here(void) { unsetenv("LD_PRELOAD"); }
