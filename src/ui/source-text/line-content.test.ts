/*
 * Draws one line in each of the ways `lineContent` knows and checks that characters which change
 * the text direction are named in `data-sign` while the text stays whole.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { lineContent } from "./line-content";

const line = "if (isAdmin\u202e /* \u2066) { end */";
const tokens = [{ content: line.slice(0, 4) }, { content: line.slice(4), color: "red" }];

// The mark from 2 to 14 crosses the token border at 4 and holds U+202E, at index 11. `pieceRows:
// 1` forces pieces even for this short line.
test.each([
  ["plain", { tokens: undefined }],
  ["coloured", { tokens }],
  ["with its changes marked", { tokens, marks: [[2, 14]] as const }],
  ["in pieces", { tokens: undefined, pieceRows: 1 }],
])("signs that reorder code are seen in a line %s, and stay in its text", (_, options) => {
  const shown = renderToStaticMarkup(lineContent(line, { wrap: true, pieceRows: 0, ...options }));
  expect(shown.match(/(?<=data-sign=")[^"]+/g)).toEqual(["U+202E", "U+2066"]);
  expect(shown.replace(/<[^>]+>/g, "")).toBe(line);
});
