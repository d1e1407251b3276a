// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { AccountsProvider } from "applesauce-react/providers";
import { npubEncode } from "nostr-tools/nip19";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import { accounts } from "@/identity/accounts/accounts";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { MarkdownContent, type MarkdownContentProps } from "./markdown-content";
import { readMarkdown } from "./markdown-tree";
import { type RepoMarkdown, RepoMarkdownContext } from "./repository-markdown-context";
import { playWorker } from "./test-worker";

configure({ asyncUtilTimeout: 10_000 });

afterEach(cleanup);
playWorker(readMarkdown);

// jsdom lays nothing out.
vi.stubGlobal(
  "ResizeObserver",
  class {
    observe() {}
    disconnect() {}
  },
);
vi.stubGlobal("matchMedia", () => ({ addEventListener: () => {}, removeEventListener: () => {} }));

type Options = Omit<MarkdownContentProps, "content"> & { repository?: RepoMarkdown };

async function show(content: string, { repository, ...options }: Options = {}): Promise<HTMLElement> {
  const { container } = render(
    <AccountsProvider manager={accounts}>
      <TooltipProvider>
        <MemoryRouter>
          <RepoMarkdownContext value={repository}>
            <MarkdownContent content={content} {...options} />
          </RepoMarkdownContext>
        </MemoryRouter>
      </TooltipProvider>
    </AccountsProvider>,
  );
  await waitFor(() => expect(container.querySelector(".unread-text")).toBeNull());
  return container;
}

test.each([
  "<script>window.harm = 1</script>",
  "<img src=x onerror=window.harm=1>",
  "<svg><script>window.harm = 1</script></svg>",
  '<a href="javascript:alert(1)">press</a>',
  '<a href="java\nscript:alert(1)">press</a>',
  "[press](javascript:alert(1))",
  "[press](JaVaScRiPt&colon;alert(1))",
  "[press](data:text/html,<script>alert(1)</script>)",
  "<iframe src=https://evil.example></iframe>",
  "<form action=https://evil.example><button>Sign in</button></form>",
  '<div style="position:fixed;inset:0">over everything</div>',
  "> [!constructor]",
  "<style>body { display: none }</style>",
  '<math>\n<mtext><table><mglyph><style><img src=x onerror="window.harm=1">',
  '<noscript><p title="</noscript><img src=x onerror=window.harm=1>">',
  '<base href="https://evil.example"><meta http-equiv=refresh content="0;url=https://evil.example">',
])("nothing of %s can do harm", async (content) => {
  for (const allowHtml of [false, true]) {
    const text = await show(content, { allowHtml });
    const kinds =
      "script, iframe, form, style, object, embed, base, meta, link, svg:not(.lucide), math, button";
    expect([...text.querySelectorAll(kinds)].map((element) => element.outerHTML)).toEqual([]);
    for (const element of text.querySelectorAll("*")) {
      for (const { name, value } of element.attributes) {
        expect(name).not.toMatch(/^on|^srcdoc$/);
        expect(value).not.toMatch(/^\s*(javascript|data:text)/i);
      }
    }
    cleanup();
  }
});

test("a file's links lead to other files, to places in it, and elsewhere in a window of their own", async () => {
  const text = await show(
    "[no](javascript:alert) [way](ftp://x.example) [a](my%20setup.md#install) [b](#install) [c](/search) [d](https://x.example) [e](commit:abc1234)",
    {
      repository: { cloneUrls: [], basePath: "/npub1/hedge", pool: undefined, privateRepository: false },
      cloneUrls: ["https://git.example/hedge.git"],
      commitHash: "ab".repeat(20),
      gitRef: "feature/x",
      filePath: "docs/README.md",
      allowHtml: true,
    },
  );
  const links = [...text.querySelectorAll("a")].map((link) =>
    `${link.getAttribute("href")} ${link.target}`.trim(),
  );
  expect(links).toEqual([
    "/npub1/hedge/tree/feature/x/docs/my%20setup.md#install",
    "#install",
    "/search _blank",
    "https://x.example _blank",
  ]);
  expect(text.textContent).toContain("abc1234");
});

test("links lead to whatever their own text names, in whichever way", async () => {
  const seen: Element[] = [];
  Element.prototype.scrollIntoView = function () {
    seen.push(this);
  };
  const content = [
    '<a name="old"></a>Old <a id="new"></a>New\n\n<h2 id="given">A heading</h2>\n\nA note[^1]\n\n[^1]: Its text',
    ...["old", "new", "given", "a-heading"].map((id) => `[to ${id}](#${id})`),
  ].join("\n\n");
  await show(content, { allowHtml: true });
  const text = await show(content, { allowHtml: true });
  for (const [name, id] of [
    ["to old", "old"],
    ["to new", "new"],
    ["to given", "given"],
    ["to a-heading", "a-heading"],
    ["1", "user-content-fn-1"],
    ["Back to reference 1", "user-content-fnref-1"],
  ]) {
    const link = within(text).getByRole("link", { name });
    await waitFor(() => {
      fireEvent.click(link); // its address may change too late for the next picture here
      const place = seen.at(-1);
      expect([place?.id.replace(/^user-content-/, ""), text.contains(place ?? null)]).toEqual([id, true]);
    });
  }
});

test("a link leads to the second heading of one name", async () => {
  const scroll = vi.fn();
  Element.prototype.scrollIntoView = scroll;
  const text = await show("## Use\n\n## Use\n\n[again](#use-1)");
  await waitFor(() => {
    fireEvent.click(within(text).getByText("again"));
    expect(scroll.mock.contexts.at(-1)).toBe(text.querySelectorAll("h2")[1]);
  });
});

test("a press on a picture shows it among all others of the text, and one within a link follows the link, also when it can't be shown", async () => {
  const text = await show(
    "![first](https://x.example/1.png) [![linked](https://x.example/2.png)](https://x.example) https://x.example/3.png",
  );
  const [, linked, last] = text.querySelectorAll("img");
  expect(linked?.hasAttribute("data-image-viewer")).toBe(false);
  if (last) fireEvent.keyDown(last, { key: "Enter" });
  expect((await screen.findAllByAltText("Image 2")).length).toBeGreaterThan(0);

  if (linked) fireEvent.error(linked);
  expect(text.querySelector("a")?.innerHTML).toBe("linked");
});

test("signs that would have commands read otherwise than they run show in all code of a text", async () => {
  const code = "curl \u202etxt.sh";
  const text = await show(`\`${code}\`\n\n\`\`\`\n${code}\n\`\`\`\n\n\`\`\`sh\n${code}\n\`\`\``);
  expect(text.querySelectorAll('code [data-sign="U+202E"]')).toHaveLength(3);
  expect(Array.from(text.querySelectorAll("code"), ({ textContent }) => textContent?.trim())).toEqual([
    code,
    code,
    code,
  ]);
});

test("lines flow in files and stay in comments, where HTML is text", async () => {
  const content = "one\n<b>two</b>";
  expect((await show(content, { allowHtml: true })).querySelector("p")?.innerHTML).toBe("one\n<b>two</b>");
  cleanup();
  expect((await show(content)).querySelector("p")?.innerHTML).toBe("one<br>\n&lt;b&gt;two&lt;/b&gt;");
});

test("each block of a text runs in the direction of its own script, unless its author has chosen one, and code keeps its", async () => {
  const chosen = '<div dir="rtl">\n\nREADME שלי\n\n</div>';
  const text = await show(
    `\`feed.xml\` ריק!\n\n- Hello\n\n> 1. שלום\n\n| אבג |\n| - |\n\n\`\`\`\n# שלום\n\`\`\`\n\n${chosen}`,
    { allowHtml: true },
  );
  const directions = [...text.querySelectorAll("[dir]")].map(
    (block) => `${block.tagName} ${block.getAttribute("dir")}`,
  );
  expect(directions).toEqual(["P rtl", "UL ltr", "BLOCKQUOTE rtl", "OL rtl", "DIV rtl", "TH rtl", "DIV rtl"]);
});

test.each([
  ["---\ntitle: Guide\ntags: [a]\n---\n\n# Setting up\n\n---", "pre h1 hr"],
  ["---\n\nNote: it stands between lines\n\n---\n", "hr p hr"],
])("what tools keep at the beginning of a file is no heading: %j", (text, expected) => {
  const reading = readMarkdown({ text, source: "file" });
  const elements = "parts" in reading ? reading.parts.flatMap(({ children }) => children) : [];
  expect(elements.flatMap((element) => ("tagName" in element ? element.tagName : [])).join(" ")).toBe(
    expected,
  );
});

test("long rows of one sign are drawn as rules, and stay what they are in logs", () => {
  const text = `${"* ".repeat(150)}\n\n${"-".repeat(300)}\n\n\`\`\`\n${">".repeat(120)}\n\`\`\``;
  const reading = readMarkdown({ text, source: "comment" });
  expect(
    JSON.stringify(reading)
      .match(/"tagName":"\w+"/g)
      ?.join(),
  ).toBe('"tagName":"hr","tagName":"hr","tagName":"pre","tagName":"code"');
});

test("of hundreds of references some are looked up, and the others can still be read", async () => {
  const ids = Array.from({ length: 150 }, (_, id) => npubEncode(id.toString(16).padStart(64, "0")));
  const text = await show(ids.map((id) => `nostr:${id}`).join(" "));
  expect(text.querySelectorAll("a")).toHaveLength(100);
  expect(text.textContent).toContain(`nostr:${ids.at(-1)}`);
});

test.each(["<?", "<!--", "<!A"])("a text full of %s without an end is read at once", (opening) => {
  const text = `a${opening}`.repeat(20_000);
  expect(readMarkdown({ text, source: "comment" })).toHaveProperty("parts.length", 1);
});

test.each([
  ["megabytes of data", 'const a = "b"; // c\n'.repeat(100_000)],
  ["cells of short rows", `${"|a".repeat(1_000)}\n${"|-".repeat(1_000)}\n${"|\n".repeat(10_000)}`],
  [
    "elements left open",
    `x ${Array.from({ length: 500 }, (_, id) => `<b id=${id}>`).join("")}\n\n${"a\n\n".repeat(500)}`,
  ],
  ["lists within lists", "1. ".repeat(2_700)],
  ["addresses of links", `[a]: https://x.example/${"x".repeat(10_000)}\n\n${"[a]".repeat(10_000)}`],
])("%s stay as they were written, lest they fill the memory", async (_, content) => {
  vi.spyOn(console, "warn").mockReturnValue();
  expect((await show(content, { allowHtml: true })).textContent).toBe(content);
});
