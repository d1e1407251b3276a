import { expect, test } from "vitest";
import { splitMarkdown } from "./markdown-parts";

const lines = (text: string) => `${text}\n`.repeat(9_000 / text.length);

test("long texts are cut before headings that stand for themselves, and keep the addresses of their links", () => {
  const address = "[home]: https://x.example";
  const sections = [
    `# One\n${lines("words")}`,
    `# Two\n\`\`\`\n# no heading\n${lines("# code")}\`\`\`\n<details>\n\n# Within\n\n</details>\n${address}\n`,
    `## Three\n${lines("- [home]")}`,
  ];
  const parts = splitMarkdown(sections.join(""));
  expect(parts.map((part) => part.split("\n")[0])).toEqual(["# One", "# Two", "## Three"]);
  expect(parts.every((part) => part.endsWith(`\n\n${address}`))).toBe(true);
  expect(splitMarkdown(`${sections.join("")}[^1]`)).toHaveLength(1);
});
