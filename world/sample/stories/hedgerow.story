a1 412 ada main: Turn one folder of pages into a site
a2 409 ada main: Read a page's title from its front matter
a3 401 ben main: Escape what goes into the template
a4 396 ada main: Say what the tool is for
a5 371 chioma main: Add a guide to writing pages
a6 352 ben main: Keep addresses stable when a title changes
  The address now comes from the file's name. Titles may change after a page
  has been shared; links to it must not break.
a7 330 ada main: Draw how a page becomes HTML
b1 318 dmitri watching<a7: Build again when a file changes
b2 317 dmitri watching: Wait until the editor has finished writing
a8 316 chioma main: List the newest pages first
a9 311 ada main+watching: Merge branch 'watching'
c1 280 elif search<a9: Write a search index beside the pages
c2 278 elif search: Leave words out of the index that are on every page
a10 275 ben main: Refuse two pages with one address
a11 262 ada main+search: Merge branch 'search'
a12 201 hiro main: Show where a broken link stands
a13 150 ben main: Release 1.0
  Nothing new in this one: it says that the format of the front matter stays.
a14 96 chioma main: Write dates the way the reader's language does
a15 61 ada main: Build pages side by side
a16 33 hiro main: Accept front matter that ends in "..."
a17 12 ben main: Tell how long a build took
a18 4 ada main: Release 1.1
d1 6 elif feeds<a17: Write an Atom feed of the newest pages
d2 5 elif feeds: Put the whole text into the feed
e1 9 farid faster-index<a16: Look words up in a set
g1 10 dmitri patch/quiet<a17: Say nothing with --quiet
  Scheduled builds send a mail whenever something is printed.
g2 10 dmitri patch/quiet: Mention --quiet in the readme
f1 2 hiro drafts<a18: Leave drafts out of the site
f2 1 hiro drafts: Show drafts while watching

=== README.md a1
# hedgerow
a4| 
a4| A site generator for people who write more than they configure. Point it at a
a4| folder of Markdown, get a folder of HTML. No plug-ins, no themes to install,
a4| nothing to keep up to date.
a4| 
a7| ![How a page becomes HTML](docs/pictures/flow.svg)
a7| 
-a4| Makes a site of a folder of pages.

a4| ## Use it
a4| 
```sh
npx hedgerow pages/ site/
b1| npx hedgerow --watch pages/ site/   # again whenever a file changes
g2| npx hedgerow --quiet pages/ site/   # speaks only when something is wrong
```
a5| 
a5| New here? Start with [writing pages](docs/writing-pages.md).
c1| 
c1| ## Search
c1| 
c1| Every build leaves `search.json` beside the pages. It holds each word once, with
c1| the pages it stands on:
c1| 
c1| ```json
c1| { "otter": ["/river/", "/2024/first-frost/"] }
c1| ```
c1| 
c1| | pages | index | build |
c1| | ----: | ----: | ----: |
c1| |   100 | 41 KB | 0.2 s |
c1| | 2,000 | 610 KB | 3.1 s |
d1| 
d1| ## Feed
d1| 
d1| The twenty newest pages are in `feed.atom`. Readers find it by themselves.
a13| 
a13| ## What stays
a13| 
a13| - [x] The fields of the front matter
a13| - [x] The address of a page
a13| - [ ] The HTML around it: copy `src/template.ts` if you depend on it

=== package.json a1
{
  "name": "hedgerow",
-a13|   "version": "0.1.0",
a13-a18|   "version": "1.0.0",
a18|   "version": "1.1.0",
  "type": "module",
  "bin": { "hedgerow": "src/cli.ts" },
  "license": "0BSD"
}

=== src/cli.ts a1
#!/usr/bin/env node
import { buildSite } from "./build.ts";
b1| import { watchFolder } from "./watch.ts";

-b1| const [pages, site] = process.argv.slice(2);
b1| const watching = process.argv.includes("--watch");
b1| const [pages, site] = process.argv.slice(2).filter((word) => !word.startsWith("--"));
if (!pages || !site) {
-b1|   console.error("hedgerow <folder of pages> <folder of the site>");
b1|   console.error("hedgerow [--watch] <folder of pages> <folder of the site>");
  process.exit(2);
}
a17| 
a17| const start = performance.now();
-f1| const count = await buildSite(pages, site);
f1| const count = await buildSite(pages, site, { drafts: watching });
-a17| console.log(`${count} pages`);
a17-g1| console.log(`${count} pages in ${Math.round(performance.now() - start)} ms`);
g1| if (!process.argv.includes("--quiet")) {
g1|   console.log(`${count} pages in ${Math.round(performance.now() - start)} ms`);
g1| }
b1| if (watching) watchFolder(pages, () => buildSite(pages, site));

=== src/build.ts a1
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { marked } from "marked";
a2| import { readFrontMatter } from "./front-matter.ts";
c1| import { searchIndex } from "./search-index.ts";
d1| import { atomFeed } from "./feed.ts";
import { pageTemplate } from "./template.ts";

export interface Page {
  address: string;
  title: string;
a8|   date?: Date;
f1|   draft: boolean;
  html: string;
}

f1| export interface BuildOptions {
f1|   /** Whether pages that aren't finished are written, too. */
f1|   drafts: boolean;
f1| }
f1| 
a6| /** "2024/first frost.md" becomes "/2024/first-frost/": it never depends on the title. */
a6| export function addressOf(file: string): string {
a6|   const name = file.replace(/(index)?\.md$/, "").replace(/\s+/g, "-").toLowerCase();
a6|   return `/${name}/`.replace(/\/+/g, "/");
a6| }
a6| 
async function readPage(folder: string, file: string): Promise<Page> {
  const text = await readFile(join(folder, file), "utf8");
-a2|   return { address: `/${file.replace(/\.md$/, "")}/`, title: file, html: await marked(text) };
a2|   const { fields, body } = readFrontMatter(text);
a2|   return {
a2-a6|     address: `/${(fields.title ?? file).toLowerCase().replace(/\W+/g, "-")}/`,
a6|     address: addressOf(file),
a2|     title: fields.title ?? file,
a8|     date: fields.date ? new Date(fields.date) : undefined,
f1|     draft: fields.draft === "true",
a2|     html: await marked(body),
a2|   };
}

a10| /** Two files can't share an address: the second would silently replace the first. */
a10| function refuseTwins(pages: Page[]): void {
a10|   const seen = new Map<string, Page>();
a10|   for (const page of pages) {
a10|     const twin = seen.get(page.address);
a10|     if (twin) throw new Error(`"${twin.title}" and "${page.title}" both want ${page.address}`);
a10|     seen.set(page.address, page);
a10|   }
a10| }
a10| 
-f1| export async function buildSite(source: string, target: string): Promise<number> {
f1| export async function buildSite(source: string, target: string, options: BuildOptions): Promise<number> {
  const files = (await readdir(source, { recursive: true })).filter((name) => name.endsWith(".md"));
-a15|   const pages: Page[] = [];
-a15|   for (const file of files) pages.push(await readPage(source, file));
a15-f1|   const pages = await Promise.all(files.map((file) => readPage(source, file)));
f1|   const written = await Promise.all(files.map((file) => readPage(source, file)));
f1|   const pages = written.filter((page) => options.drafts || !page.draft);
a10|   refuseTwins(pages);
a8|   pages.sort((a, b) => (b.date?.getTime() ?? 0) - (a.date?.getTime() ?? 0));
  for (const page of pages) {
    const file = join(target, page.address, "index.html");
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, pageTemplate(page, pages));
  }
c1|   await writeFile(join(target, "search.json"), JSON.stringify(searchIndex(pages)));
d1|   await writeFile(join(target, "feed.atom"), atomFeed(pages.slice(0, 20)));
  return pages.length;
}

=== src/template.ts a1
import type { Page } from "./build.ts";

a3| const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
a3| 
a3| export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => entities[sign] ?? sign);
a3| 
a14| const writtenDate = (date: Date) => date.toLocaleDateString(undefined, { dateStyle: "long" });
a14| 
export function pageTemplate(page: Page, all: Page[]): string {
-a3|   const links = all.map((other) => `<li><a href="${other.address}">${other.title}</a></li>`);
a3|   const links = all.map((other) => `<li><a href="${other.address}">${escapeHtml(other.title)}</a></li>`);
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
d1| <link rel="alternate" type="application/atom+xml" href="/feed.atom">
-a3| <title>${page.title}</title>
a3| <title>${escapeHtml(page.title)}</title>
<nav><ul>${links.join("")}</ul></nav>
-a8| <main>${page.html}</main>`;
a8-a14| <main>${page.date ? `<time>${page.date.toDateString()}</time>` : ""}${page.html}</main>`;
a14| <main>${page.date ? `<time>${writtenDate(page.date)}</time>` : ""}${page.html}</main>`;
}

=== src/front-matter.ts a2
export interface FrontMatter {
  fields: Partial<Record<string, string>>;
  body: string;
}

/** The lines between two "---" at the top of a page, each "name: value". */
export function readFrontMatter(text: string): FrontMatter {
-a16|   const match = /^---\n([\s\S]*?)\n---\n/.exec(text);
a16|   // YAML lets a document end in "..." as well, and some editors write it.
a16|   const match = /^---\r?\n([\s\S]*?)\r?\n(?:---|\.\.\.)\r?\n/.exec(text);
  if (!match?.[1]) return { fields: {}, body: text };
  const fields: FrontMatter["fields"] = {};
  for (const line of match[1].split("\n")) {
    const colon = line.indexOf(":");
    if (colon > 0) fields[line.slice(0, colon).trim()] = line.slice(colon + 1).trim();
  }
  return { fields, body: text.slice(match[0].length) };
}

=== src/watch.ts b1
import { watch } from "node:fs";

b2| /** Editors write a file in several steps; a build in between would find half of it. */
b2| const pause = 80;
b2| 
export function watchFolder(folder: string, build: () => Promise<number>): void {
-b2|   watch(folder, { recursive: true }, () => void build());
b2|   let timer: NodeJS.Timeout | undefined;
b2|   watch(folder, { recursive: true }, () => {
b2|     clearTimeout(timer);
b2|     timer = setTimeout(() => void build(), pause);
b2|   });
}

=== src/search-index.ts c1
import type { Page } from "./build.ts";

const wordsOf = (html: string) =>
-e1|   [...new Set(html.replace(/<[^>]+>/g, " ").toLowerCase().match(/\p{L}{3,}/gu) ?? [])];
e1|   new Set(html.replace(/<[^>]+>/g, " ").toLowerCase().match(/\p{L}{3,}/gu));

/** Each word with the addresses of the pages it stands on. */
export function searchIndex(pages: Page[]): Record<string, string[]> {
-e1|   const index: Record<string, string[]> = {};
e1|   const index = new Map<string, string[]>();
  for (const page of pages) {
    for (const word of wordsOf(page.html)) {
-e1|       index[word] = [...(index[word] ?? []), page.address];
e1|       const addresses = index.get(word);
e1|       if (addresses) addresses.push(page.address);
e1|       else index.set(word, [page.address]);
    }
  }
-c2|   return index;
c2-e1|   const isEverywhere = (addresses: string[]) => addresses.length > pages.length / 2;
c2-e1|   return Object.fromEntries(Object.entries(index).filter(([, addresses]) => !isEverywhere(addresses)));
e1|   const isEverywhere = (addresses: string[]) => addresses.length > pages.length / 2;
e1|   return Object.fromEntries([...index].filter(([, addresses]) => !isEverywhere(addresses)));
}

=== src/feed.ts d1
import type { Page } from "./build.ts";
import { escapeHtml } from "./template.ts";

export function atomFeed(pages: Page[]): string {
  const entries = pages.map(
    (page) => `  <entry>
    <id>${page.address}</id>
    <title>${escapeHtml(page.title)}</title>
    <updated>${(page.date ?? new Date(0)).toISOString()}</updated>
d2|     <content type="html">${escapeHtml(page.html)}</content>
  </entry>`,
  );
  return `<feed xmlns="http://www.w3.org/2005/Atom">\n${entries.join("\n")}\n</feed>\n`;
}

=== src/links.ts a12
import type { Page } from "./build.ts";

/** Every link to a page that isn't there, with the page it stands on. */
export function brokenLinks(pages: Page[]): { on: string; to: string }[] {
  const addresses = new Set(pages.map((page) => page.address));
  return pages.flatMap((page) =>
    [...page.html.matchAll(/href="(\/[^"#?]*)/g)]
      .map(([, to = ""]) => ({ on: page.address, to }))
      .filter(({ to }) => !addresses.has(to)),
  );
}

=== docs/writing-pages.md a5
# Writing pages

A page is a Markdown file. What stands between two lines of dashes at its top is
about the page, the rest is the page:

```markdown
---
title: First frost
date: 2024-11-02
f1| draft: true
---

The puddles had lids this morning.
```

| field | what it does |
| --- | --- |
| `title` | stands in the list of pages and in the browser's tab |
a8| | `date` | sorts the list, newest first |
f1| | `draft` | keeps the page at home until you take the line out |

a6| The page's address comes from the file: `2024/first frost.md` is served at
a6| `/2024/first-frost/`. Rename a page's title as often as you like.
a6| 
a12| ## When a link leads nowhere
a12| 
a12| The build tells you the page and the link, and goes on.

=== docs/pictures/flow.svg a7
<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 150" font-family="sans-serif" font-size="15">
  <rect width="640" height="150" rx="8" fill="#f3f6ee"/>
  <g fill="#fff" stroke="#5c7a3a" stroke-width="2">
    <rect x="24" y="45" width="130" height="60" rx="6"/>
    <rect x="255" y="45" width="130" height="60" rx="6"/>
    <rect x="486" y="45" width="130" height="60" rx="6"/>
  </g>
  <g fill="none" stroke="#8b2874" stroke-width="3">
    <path d="M160 75h82m-9-8 9 8-9 8M391 75h82m-9-8 9 8-9 8"/>
  </g>
  <g fill="#2d3b1e" text-anchor="middle">
    <text x="89" y="80">first-frost.md</text>
    <text x="320" y="80">template</text>
    <text x="551" y="80">index.html</text>
  </g>
</svg>

=== LICENSE a4
Permission to use, copy, modify, and/or distribute this software for any purpose
with or without fee is hereby granted.

The software is provided "as is" and the author disclaims all warranties with
regard to this software.
