/**
 * Finds the highlighter's language for a file name or for the name given at a block of code. One
 * table lists both kinds of names for each language, and at load it is turned round into two maps,
 * one for each kind of lookup. The kinds stay apart because they differ: "golang" names a code
 * block but is no extension here, and "lock" is an extension but names no code block.
 */
interface LanguageNames {
  /** The extensions of its files. */
  files: string;
  /** How texts name it at their blocks of code; nothing where these stay plain. */
  texts?: string;
}

/** The highlighter's languages, and the names by which each is known. */
const LANGUAGES: Readonly<Record<string, LanguageNames>> = {
  typescript: { files: "ts", texts: "typescript ts cts mts" },
  tsx: { files: "tsx", texts: "tsx" },
  javascript: { files: "js mjs cjs", texts: "javascript js cjs mjs" },
  jsx: { files: "jsx", texts: "jsx" },
  python: { files: "py", texts: "python py" },
  rust: { files: "rs", texts: "rust rs" },
  go: { files: "go", texts: "go golang" },
  c: { files: "c h", texts: "c h" },
  cpp: { files: "cpp cc hpp", texts: "cpp c++ cc cxx hh hpp hxx" },
  java: { files: "java", texts: "java" },
  kotlin: { files: "kt", texts: "kotlin kt kts" },
  swift: { files: "swift", texts: "swift" },
  ruby: { files: "rb", texts: "ruby rb gemspec" },
  php: { files: "php", texts: "php" },
  bash: { files: "sh bash zsh env", texts: "bash sh shell zsh" },
  shellsession: { files: "", texts: "shellsession console" },
  fish: { files: "fish" },
  powershell: { files: "ps1" },
  json: { files: "json", texts: "json json5 jsonc" },
  yaml: { files: "yaml yml", texts: "yaml yml" },
  toml: { files: "toml lock", texts: "toml" },
  ini: { files: "", texts: "ini" },
  xml: { files: "xml", texts: "xml atom plist rss svg xsd xsl" },
  html: { files: "html htm", texts: "html xhtml" },
  css: { files: "css", texts: "css" },
  scss: { files: "scss sass" },
  less: { files: "less" },
  sql: { files: "sql", texts: "sql" },
  markdown: { files: "md markdown", texts: "markdown md" },
  diff: { files: "", texts: "diff patch" },
  nix: { files: "nix", texts: "nix nixos" },
  dockerfile: { files: "dockerfile", texts: "dockerfile docker" },
  makefile: { files: "makefile mk", texts: "makefile make mk" },
  svelte: { files: "svelte" },
  vue: { files: "vue" },
  lua: { files: "lua" },
  zig: { files: "zig" },
  elixir: { files: "ex exs" },
  erlang: { files: "erl" },
  haskell: { files: "hs" },
  clojure: { files: "clj" },
  r: { files: "r" },
  dart: { files: "dart" },
  hcl: { files: "tf" },
  protobuf: { files: "proto" },
  graphql: { files: "graphql gql" },
};

/**
 * Turns the table round: "yaml yml" becomes two entries that both lead to yaml. If two languages
 * listed the same name, the later one would win.
 */
function languagesBy(kind: keyof LanguageNames): ReadonlyMap<string, string> {
  const names = Object.entries(LANGUAGES).flatMap(([language, known]) =>
    (known[kind] ?? "").split(" ").map((name) => [name, language] as const),
  );
  // Splitting an empty string gives one empty name, not none. Left in, it would give a language to
  // a file whose name ends in a dot.
  return new Map(names.filter(([name]) => name !== ""));
}

const LANGUAGE_BY_EXTENSION = languagesBy("files");
const LANGUAGE_BY_NAME = languagesBy("texts");

/** The highlighter's language for a file; "text" when it knows none. */
export function languageForFilename(name: string): string {
  const lower = name.toLowerCase();
  // Covers "Dockerfile.dev", whose extension says nothing; "dev.Dockerfile" is found by its
  // extension below.
  if (lower === "dockerfile" || lower.startsWith("dockerfile.")) return "dockerfile";
  if (lower === "makefile" || lower === "gnumakefile") return "makefile";
  // Without a dot lastIndexOf gives -1, so the slice starts at 0 and the whole name is looked up:
  // "go" is go. ".env" gives "env" and so bash, while "archive.tar.gz" gives "gz", which is
  // unknown.
  return LANGUAGE_BY_EXTENSION.get(lower.slice(lower.lastIndexOf(".") + 1)) ?? "text";
}

/** The highlighter's language for a block of code within a text, by the name given there. */
export function languageForCodeBlock(name: string): string | undefined {
  // Unlike the lookup for files, an unknown name gives undefined, so callers can tell it from a
  // known one.
  return LANGUAGE_BY_NAME.get(name.toLowerCase());
}
