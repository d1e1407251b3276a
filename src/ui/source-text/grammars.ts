/*
 * Loads syntax grammars from Shiki on demand. Two tables pair each language name with a function
 * that imports its module; they are merged into one map, from which loadGrammar picks. The common
 * names are also exported as a list.
 */
import type { LanguageRegistration } from "shiki/core";

/**
 * A function rather than a promise, so that nothing is fetched until a language is asked for. The
 * paths are written out in full because bundlers need literal ones to split each grammar into a
 * chunk of its own.
 */
type Grammar = () => Promise<{ default: LanguageRegistration[] }>;

/** The grammars that most repositories need. */
const COMMON = {
  typescript: () => import("shiki/langs/typescript.mjs"),
  javascript: () => import("shiki/langs/javascript.mjs"),
  tsx: () => import("shiki/langs/tsx.mjs"),
  jsx: () => import("shiki/langs/jsx.mjs"),
  json: () => import("shiki/langs/json.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  bash: () => import("shiki/langs/bash.mjs"),
  shell: () => import("shiki/langs/shell.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  c: () => import("shiki/langs/c.mjs"),
  cpp: () => import("shiki/langs/cpp.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  ruby: () => import("shiki/langs/ruby.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  kotlin: () => import("shiki/langs/kotlin.mjs"),
  nix: () => import("shiki/langs/nix.mjs"),
  dockerfile: () => import("shiki/langs/dockerfile.mjs"),
  makefile: () => import("shiki/langs/makefile.mjs"),
  xml: () => import("shiki/langs/xml.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
  scss: () => import("shiki/langs/scss.mjs"),
} satisfies Record<string, Grammar>;

/**
 * These load in the same way as the common ones, but are missing from the exported list.
 */
const OTHERS = {
  fish: () => import("shiki/langs/fish.mjs"),
  powershell: () => import("shiki/langs/powershell.mjs"),
  less: () => import("shiki/langs/less.mjs"),
  svelte: () => import("shiki/langs/svelte.mjs"),
  vue: () => import("shiki/langs/vue.mjs"),
  lua: () => import("shiki/langs/lua.mjs"),
  zig: () => import("shiki/langs/zig.mjs"),
  elixir: () => import("shiki/langs/elixir.mjs"),
  erlang: () => import("shiki/langs/erlang.mjs"),
  haskell: () => import("shiki/langs/haskell.mjs"),
  clojure: () => import("shiki/langs/clojure.mjs"),
  r: () => import("shiki/langs/r.mjs"),
  dart: () => import("shiki/langs/dart.mjs"),
  hcl: () => import("shiki/langs/hcl.mjs"),
  protobuf: () => import("shiki/langs/protobuf.mjs"),
  ini: () => import("shiki/langs/ini.mjs"),
  shellsession: () => import("shiki/langs/shellsession.mjs"),
  graphql: () => import("shiki/langs/graphql.mjs"),
} satisfies Record<string, Grammar>;

/**
 * Names only: reading this list loads no grammar.
 */
export const CODE_HIGHLIGHT_LANGUAGES: readonly string[] = Object.keys(COMMON);

/**
 * A Map, not a plain object, so that a name like "constructor" finds nothing instead of an
 * inherited member. A key in both tables would take its loader from OTHERS.
 */
const GRAMMARS = new Map<string, Grammar>(Object.entries({ ...COMMON, ...OTHERS }));

/** The grammar of a language and those it is built on; none for plain text and unknown names. */
export async function loadGrammar(language: string): Promise<LanguageRegistration[]> {
  // For "text" the map has no loader, so undefined is awaited and the result is an empty array. A
  // failed import is not caught here: it rejects, and the caller has to deal with it.
  return (await GRAMMARS.get(language)?.())?.default ?? [];
}
