import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import { unified } from "unified";
import { expect, test } from "vitest";
import { splitMarkdown } from "./markdown-parts";

const lines = (text: string) => `${text}\n`.repeat(9_000 / text.length);

test("long texts are cut before headings that stand for themselves", () => {
  const sections = [
    `# One\n${lines("words")}`,
    `# Two\n\`\`\`\n# no heading\n${lines("# code")}\`\`\`\n<details>\n\nA --> B\n\n# Within\n\n</details>\n`,
    `## Three\n${lines("- item")}`,
  ];
  const parts = splitMarkdown(sections.join(""));
  expect(parts.map((part) => part.split("\n")[0])).toEqual(["# One", "# Two", "## Three"]);
  expect(splitMarkdown(`${sections.join("")}[^1]`)).toHaveLength(1);
});

const reader = unified().use(remarkParse).use(remarkGfm).use(remarkRehype);

/** What a reader sees: every text, and where its link leads. */
function seen(text: string): string[] {
  const found: string[] = [];
  const visit = (node: { value?: unknown; children?: unknown; properties?: unknown }, href: unknown) => {
    if (typeof node.value === "string" && node.value.trim()) found.push(`${node.value.trim()} ${href ?? ""}`);
    const properties: { href?: unknown } = node.properties ?? {};
    for (const child of Array.isArray(node.children) ? node.children : [])
      visit(child, properties.href ?? href);
  };
  visit(reader.runSync(reader.parse(text)), undefined);
  return found;
}

test.each([
  ["a sentence that looks like an address", "[Warning]: never run this as root."],
  ["a word behind a line of text", "Mind the\n[one]: word\n\n[one]"],
  ["an address on the next line", "[home]:\n  https://x.example"],
  ["two addresses for one label", "[home]: https://x.example\n[Home]: https://y.example"],
  ["a title", '[home]: <https://x.example> "At home"'],
])("a text read part by part shows what it shows as a whole: %s", (_, special) => {
  const section = (name: string, end = "") =>
    `## ${name}\n\n${lines("words")}\n[home] and [warning] and [one]\n${end}\n`;
  const text = `${section("A")}${special}\n\n${section("B")}${section("C", "```\nan open end")}`;
  const parts = splitMarkdown(text);
  expect(parts.length).toBeGreaterThan(1);
  expect(parts.flatMap(seen)).toEqual(seen(text));
});
