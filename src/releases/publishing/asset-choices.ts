/** The entry of a list of choices that stands for a text of one's own. */
export const CUSTOM_CHOICE = "custom";

export const RELEASE_CHANNELS = ["main", "beta", "nightly", "dev"];

/**
 * Also decides whether the editor shows the Android fields, so the list, the guess by file ending
 * and that comparison have to share this one value.
 */
export const ANDROID_PACKAGE_TYPE = "application/vnd.android.package-archive";

/**
 * Suggestions, not a limit: the editor takes a custom type too. Each type that is inferred from a
 * file ending is in here, as is the fallback "application/octet-stream".
 */
export const RELEASE_ASSET_MIME_TYPES = [
  ANDROID_PACKAGE_TYPE,
  "application/vnd.apple.ipa",
  "application/x-apple-diskimage",
  "application/vnd.apple.installer+xml",
  "application/x-msi",
  "application/vnd.appimage",
  "application/vnd.flatpak",
  "application/x-executable",
  "application/x-mach-binary",
  "application/vnd.microsoft.portable-executable",
  "application/vnd.debian.binary-package",
  "application/x-rpm",
  "application/zip",
  "application/gzip",
  "application/x-tar",
  "application/octet-stream",
  "application/pgp-signature",
  "application/json",
  "application/wasm",
  "text/plain",
];

export const RELEASE_PLATFORMS = [
  "android-arm64-v8a",
  "android-armeabi-v7a",
  "android-x86",
  "android-x86_64",
  "darwin-arm64",
  "darwin-x86_64",
  "linux-aarch64",
  "linux-x86_64",
  "linux-armv7l",
  "linux-riscv64",
  "windows-aarch64",
  "windows-x86_64",
  "ios-arm64",
  "freebsd-x86_64",
  "freebsd-aarch64",
  "wasm32",
  "wasm64",
  "wasi-wasm32",
  "wasi-wasm64",
];

export const RELEASE_ASSET_VARIANTS = ["installer", "portable", "offline", "minimal", "full", "debug"];

/**
 * Split from text so that the numbers stay strings and keep their leading zero: "01", not 1.
 */
export const APPLICATION_NIP_SUGGESTIONS = [..."01 05 07 09 19 22 34 44 46 57 65 82 94".split(" ")];
