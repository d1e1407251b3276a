import { expect, it } from "vitest";
import { mergeClassNames } from "./class-names";

it("lets the later of two conflicting utilities win, and keeps size and colour of text apart", () => {
  expect(mergeClassNames("p-2 text-sm", false, ["text-muted"], { "p-4": true })).toBe(
    "text-sm text-muted p-4",
  );
  expect(mergeClassNames("text-base text-accent", "text-on-accent")).toBe("text-base text-on-accent");
  expect(mergeClassNames("shadow-float shadow-xs")).toBe("shadow-xs");
});
