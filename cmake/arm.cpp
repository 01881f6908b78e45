// Stands in for what Debian's cross compiler would add to the library: that is ARMv7 code, which
// ends a program on ARMv6 as soon as it loads the library.

#include <cstdint>

extern "C" {

// Tells the destructors of this library's static objects from those of others.
[[gnu::visibility("hidden")]] extern void* __dso_handle;
void* __dso_handle = &__dso_handle;
void __cxa_finalize(void* handle);

[[gnu::destructor]] static void destroyStaticObjects() { __cxa_finalize(__dso_handle); }

// ARMv6 itself only swaps words. The compiler calls this for `std::atomic<bool>`, and may leave
// more in the arguments than a byte.
[[gnu::visibility("hidden"), gnu::weak]] std::uint32_t swapByte(
    volatile void* byte, std::uint32_t expected,
    std::uint32_t desired) __asm__("__sync_val_compare_and_swap_1");

std::uint32_t swapByte(volatile void* byte, std::uint32_t expected, std::uint32_t desired) {
    using Word [[gnu::may_alias]] = std::uint32_t;
    const auto address = reinterpret_cast<std::uintptr_t>(byte);
    auto* const word = reinterpret_cast<volatile Word*>(address & ~std::uintptr_t{3});
    const std::uint32_t shift = 8 * (address & 3);
    const std::uint32_t mask = 0xFFU << shift;
    std::uint32_t old = __atomic_load_n(word, __ATOMIC_RELAXED);
    while ((old & mask) == (expected << shift & mask)) {
        const std::uint32_t changed = (old & ~mask) | (desired << shift & mask);
        if (__atomic_compare_exchange_n(word, &old, changed, true, __ATOMIC_SEQ_CST,
                                        __ATOMIC_RELAXED)) {
            break;
        }
    }
    __atomic_thread_fence(__ATOMIC_SEQ_CST);
    return (old & mask) >> shift;
}

}  // extern "C"
