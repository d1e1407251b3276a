/** The highlighter's languages, and the file extensions that each is known by. */
const EXTENSIONS_BY_LANGUAGE = {
  typescript: "ts",
  tsx: "tsx",
  javascript: "js mjs cjs",
  jsx: "jsx",
  python: "py",
  rust: "rs",
  go: "go",
  c: "c h",
  cpp: "cpp cc hpp",
  java: "java",
  kotlin: "kt",
  swift: "swift",
  ruby: "rb",
  php: "php",
  bash: "sh bash zsh env",
  fish: "fish",
  powershell: "ps1",
  json: "json",
  yaml: "yaml yml",
  toml: "toml lock",
  xml: "xml",
  html: "html htm",
  css: "css",
  scss: "scss sass",
  less: "less",
  sql: "sql",
  markdown: "md markdown",
  nix: "nix",
  dockerfile: "dockerfile",
  makefile: "makefile mk",
  svelte: "svelte",
  vue: "vue",
  lua: "lua",
  zig: "zig",
  elixir: "ex exs",
  erlang: "erl",
  haskell: "hs",
  clojure: "clj",
  r: "r",
  dart: "dart",
  hcl: "tf",
  protobuf: "proto",
  graphql: "graphql gql",
} as const;

const LANGUAGE_BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(" ").map((extension): [string, string] => [extension, language]),
  ),
);

/** The highlighter's language for a file; "text" when it knows none. */
export function languageForFilename(name: string): string {
  const lower = name.toLowerCase();
  if (lower === "dockerfile" || lower.startsWith("dockerfile.")) return "dockerfile";
  if (lower === "makefile" || lower === "gnumakefile") return "makefile";
  return LANGUAGE_BY_EXTENSION.get(lower.slice(lower.lastIndexOf(".") + 1)) ?? "text";
}
