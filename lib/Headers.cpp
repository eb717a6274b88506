// Carries a precompiled header that the components share.
