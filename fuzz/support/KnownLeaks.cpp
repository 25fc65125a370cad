// The leak sanitizer asks for this. Fontconfig loses some bytes of its configuration, once.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }
