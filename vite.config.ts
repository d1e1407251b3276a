import { execFileSync } from "node:child_process";
import { copyFileSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";
import { defaultClientConditions } from "vite";
import { defineConfig } from "vitest/config";
import { codeFiles, preloadByAddress } from "./tools/code-files.ts";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

function buildId(): string {
  try {
    return execFileSync("git", ["rev-parse", "--short=7", "HEAD"], { encoding: "utf8", stdio: "pipe" })
      .trim()
      .slice(0, 7);
  } catch {
    return "0000000"; // built from an unpacked archive
  }
}

/** `--mode world` builds the client for the outside world in small: only the addresses of the hosts differ. */
function worldServices(): Plugin {
  const shipped = at("./src/device/built-in-services.ts");
  return {
    name: "world-services",
    enforce: "pre",
    async resolveId(source, importer) {
      if (!source.endsWith("/built-in-services")) return null;
      const target = await this.resolve(source, importer, { skipSelf: true });
      return target?.id === shipped ? at("./world/built-in-services.ts") : target;
    },
  };
}

/** Hosts that serve files only answer deep links with this document, and the client then finds the page. */
function notFoundDocument(): Plugin {
  return {
    name: "not-found-document",
    apply: "build",
    writeBundle: ({ dir = "dist" }) => copyFileSync(`${dir}/index.html`, `${dir}/404.html`),
  };
}

export default defineConfig(({ command, mode }) => ({
  plugins: [
    mode === "world" && worldServices(),
    react(),
    tailwindcss(),
    preloadByAddress(),
    notFoundDocument(),
  ],
  resolve: {
    // RxJS comes for browsers without classes, too, and Vite would take that.
    ...(command === "build" && { conditions: ["es2015", ...defaultClientConditions] }),
    alias: [
      { find: "@", replacement: at("./src") },
      { find: /^nostr-tools$/, replacement: at("./tools/nostr-tools-in-use.ts") },
      { find: /^debug$/, replacement: at("./tools/no-debug-log.ts") },
      // Its way for browsers needs a document, which the worker that reads Markdown has not.
      {
        find: /^decode-named-character-reference$/,
        replacement: at("./node_modules/decode-named-character-reference/index.js"),
      },
      // Three libraries bring the same code along, each its own copy.
      {
        find: /^@noble\/hashes\/(\w+)$/,
        replacement: at("./node_modules/@noble/curves/node_modules/@noble/hashes/esm/$1.js"),
      },
      { find: /^@scure\/base$/, replacement: at("./node_modules/@scure/base/index.js") },
    ],
  },
  define: {
    __BUILD_ID__: JSON.stringify(buildId()),
    __BUILD_DATE__: JSON.stringify(new Date().toISOString().slice(0, 10)),
    __APP_VERSION__: JSON.stringify(JSON.parse(readFileSync(at("./package.json"), "utf8")).version),
  },
  build: {
    target: "es2022",
    sourcemap: true,
    chunkSizeWarningLimit: 900,
    rolldownOptions: {
      output: codeFiles,
      // They don't say so themselves; without this, signers come along that nobody here can use.
      treeshake: {
        moduleSideEffects: [{ test: /applesauce-(accounts|core|relay|signers)\b/, sideEffects: false }],
      },
    },
  },
  test: {
    include: ["src/**/*.test.{ts,tsx}", "world/**/*.test.ts", "tools/**/*.test.ts"],
    environment: "node",
    restoreMocks: true,
    setupFiles: "tools/patient-tests.ts",
    // A busy machine may take seconds for what is otherwise done at once.
    testTimeout: 15_000,
    expect: { poll: { timeout: 8000 } },
  },
}));
