// A plug-in for qemu-arm: counts the instructions of a program and writes them, in millions, to its
// error stream. Debian has no header for plug-ins.

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

typedef uint64_t PluginId;
struct Block;

size_t qemu_plugin_tb_n_insns(const struct Block* block);
void qemu_plugin_register_vcpu_tb_trans_cb(PluginId id, void (*f)(PluginId, struct Block*));
void qemu_plugin_register_vcpu_tb_exec_inline(struct Block* block, int operation, void* number,
                                              uint64_t summand);
void qemu_plugin_register_atexit_cb(PluginId id, void (*f)(PluginId, void*), void* data);

int qemu_plugin_version = 1;
static uint64_t count;

static void translated(PluginId id, struct Block* block) {
    qemu_plugin_register_vcpu_tb_exec_inline(block, 0, &count, qemu_plugin_tb_n_insns(block));
}

static void ended(PluginId id, void* data) {
    fprintf(stderr, "instructions %.3f\n", (double)count / 1e6);
}

int qemu_plugin_install(PluginId id, const void* info, int argc, char** argv) {
    qemu_plugin_register_vcpu_tb_trans_cb(id, translated);
    qemu_plugin_register_atexit_cb(id, ended, NULL);
    return 0;
}
