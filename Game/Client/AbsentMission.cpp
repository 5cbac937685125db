// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

[[gnu::weak]] void ItCliReset() {}
[[gnu::weak]] void TrdCliReset() {}
