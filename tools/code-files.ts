import type { Plugin, Rolldown } from "vite";
import { askEarly } from "../src/app/early-questions/ask-early.ts";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services.ts";

// Into which files the built code is cut, and which of them an address needs first. Every file costs a question to the
// server, and on the device to its store.

const landingPage = "src/discovery/home/landing-page.tsx";
const readingPages = [
  "src/app/repository-frame/repo-layout.tsx",
  "src/markdown/markdown-content.tsx",
  "src/code/files/code-page.tsx",
];
/** Pages that links often lead to as well. */
const laterPages = {
  commits: "src/code/history/commits-page.tsx",
  commit: "src/code/history/commit-page.tsx",
  issues: "src/issues/lists/issues-page.tsx",
  issue: "src/issues/issue/issue-page.tsx",
  home: "src/discovery/home/home-dashboard.tsx",
};

/** The code that an address shows first, by the modules that begin it; of all patterns that fit. */
const firstShown: readonly [address: RegExp, modules: readonly string[]][] = [
  [/^\/(landing)?$/, [landingPage]],
  [
    /^\/npub1[^/]+$/,
    ["src/discovery/identifier-router/nip19-page.tsx", "src/discovery/profile/user-profile-page.tsx"],
  ],
  [/^\/[^/]+\/./, ["src/app/repository-frame/repo-layout.tsx", "src/markdown/markdown-content.tsx"]],
  [/^\/[^/]+(\/[^/]+){1,2}$|\/tree\//, ["src/code/files/code-page.tsx"]],
  [/\/commits(\/|$)/, ["src/code/history/commits-page.tsx"]],
  [/\/commit\//, ["src/code/history/commit-page.tsx"]],
];

/** Libraries whose index hands on hundreds of parts, of which each user takes a few by name. */
const libraryIndex =
  /node_modules.(lucide-react.dist.esm.(lucide-react|icons.index)|radix-ui.dist.index)\.mjs$/;

/** An icon may have several names, which only the index tells: `History` lies in `rotate-ccw-clock.mjs`. */
function usersByName(part: string, index: string, context: Rolldown.ChunkingContext): string[] {
  const { code, importers = [] } = context.getModuleInfo(index) ?? {};
  const file = part.match(/(react-[a-z-]+).dist.index\.mjs$/)?.[1] ?? part.match(/[^\\/]+$/)?.[0];
  const handedOn = code?.split("\n").find((line) => new RegExp(`/${file}["']`).test(line)) ?? "";
  const isNamed = new RegExp(`\\b(${handedOn.match(/\b[A-Z]\w*/g)?.join("|")})\\b`);
  return importers.filter(
    (user) => !libraryIndex.test(user) && isNamed.test(context.getModuleInfo(user)?.code ?? ""),
  );
}

const users = new Map<string, string[]>();

/** The modules that import this one; asked for it by name where an index stands between. */
function usersOf(module: string, context: Rolldown.ChunkingContext): string[] {
  const known = users.get(module);
  if (known) return known;
  const found = (context.getModuleInfo(module)?.importers ?? []).flatMap((next) =>
    libraryIndex.test(next) ? usersByName(module, next, context) : [next],
  );
  users.set(module, found);
  return found;
}

/** Which modules a page can't start without, by the module that begins it. */
const neededBy = new Map<string, Map<string, boolean>>();

function isNeededBy(page: string, module: string, context: Rolldown.ChunkingContext): boolean {
  const verdicts = neededBy.get(page) ?? new Map<string, boolean>();
  neededBy.set(page, verdicts);
  const known = verdicts.get(module);
  if (known !== undefined) return known;
  const reached = new Set([module]);
  for (const user of reached) for (const next of usersOf(user, context)) reached.add(next);
  const isNeeded = [...reached].some((user) => user.endsWith(`/${page}`));
  verdicts.set(module, isNeeded);
  return isNeeded;
}

/** Whether the file holds the code that every page starts with. */
function isStart({ moduleIds }: Pick<Rolldown.RenderedChunk, "moduleIds">): boolean {
  return moduleIds.some((module) => module.endsWith("/src/app/start.ts"));
}

const atStart: Partial<Rolldown.CodeSplittingGroup> = { tags: ["$initial"], minShareCount: 1 };

/** What several pages share lies in a few large files; strangers at the front page fetch nothing of other pages. */
export const codeFiles: Rolldown.OutputOptions = {
  chunkFileNames: (chunk) => `assets/${isStart(chunk) ? "start" : chunk.name.replace(/~.*/, "")}-[hash].js`,
  // Shared files may need each other: classes must stand before others extend them, whichever file comes first.
  strictExecutionOrder: true,
  codeSplitting: {
    minShareCount: 2,
    groups: [
      // Compiled at the same time.
      {
        ...atStart,
        name: "react",
        test: /node_modules.(react|react-dom|react-router|scheduler)\b/,
        priority: 4,
      },
      {
        ...atStart,
        name: "nostr",
        test: /node_modules.(@noble|@scure|applesauce|nostr-tools|rxjs)\b/,
        priority: 3,
      },
      { ...atStart, name: "start", priority: 2 },
      {
        debugName: "common",
        name: (module, context) => (isNeededBy(landingPage, module, context) ? "common" : null),
        priority: 1,
      },
      {
        debugName: "reading",
        name: (module, context) =>
          readingPages.some((page) => isNeededBy(page, module, context)) ? "reading" : null,
      },
      // What the same of these pages need lies together, and what that needs in turn by the same rule: so each of them
      // fetches little else.
      {
        debugName: "later pages",
        name: (module, context) =>
          Object.entries(laterPages)
            .flatMap(([name, page]) => (isNeededBy(page, module, context) ? [name] : []))
            .join("-") || null,
        includeDependenciesRecursively: false,
      },
      {
        name: "shared",
        test: /^(?!.*(@shikijs.langs|emoji-picker-react))/,
        entriesAware: true,
        entriesAwareMergeThreshold: 12_000,
      },
    ],
  },
};

/**
 * Lets the browser fetch the code of the page that an address names alongside the code that starts the client, which
 * asks for it only once it runs itself.
 */
export function preloadByAddress(): Plugin {
  return {
    name: "preload-by-address",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler(_, { bundle = {}, chunk: start }) {
        const chunks = Object.values(bundle).filter((file) => file.type === "chunk");
        const filesOf = (first: Rolldown.OutputChunk): string[] => {
          const files = new Set([first.fileName]);
          for (const name of files) {
            const chunk = chunks.find(({ fileName }) => fileName === name);
            for (const file of [...(chunk?.imports ?? []), ...(chunk?.viteMetadata?.importedCss ?? [])])
              files.add(file);
          }
          return [...files];
        };
        const atStart = start ? filesOf(start) : [];
        const table = firstShown.map(([address, modules]) => {
          const files = modules.flatMap((module) => {
            const first = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith(`/${module}`));
            if (!first) throw new Error(`${module} has no file of its own that could be fetched ahead`);
            return filesOf(first);
          });
          const further = new Set(files.filter((file) => !atStart.includes(file)));
          return `[${address}, ${JSON.stringify([...further].map((file) => `/${file}`))}]`;
        });
        const script = `
      const files = [
        ${table.join(",\n        ")}
      ].flatMap(([address, files]) => (address.test(location.pathname) ? files : []));
      for (const href of new Set(files)) {
        const kind = href.endsWith(".css") ? { rel: "preload", as: "style" } : { rel: "modulepreload" };
        const file = { href, crossOrigin: "", referrerPolicy: "origin" }; // as the rest of the document will ask for them
        document.head.append(Object.assign(document.createElement("link"), kind, file));
      }
    `;
        return [
          {
            tag: "script",

            children: `(${askEarly})(${JSON.stringify(DEFAULT_GIT_INDEX_RELAYS)});{${script}}`,
            injectTo: "head-prepend",
          },
        ];
      },
    },
  };
}
