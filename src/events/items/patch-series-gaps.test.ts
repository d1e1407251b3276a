/*
 * Checks how many patches a series lacks, first by the numbers in the subjects alone, then with
 * commits that link neighbours. Nothing is left out in these cases, so a gap means patches that
 * never came.
 */
import { expect, test } from "vitest";
import { PATCH_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { patchEvent } from "./patch-event";
import { missingPatches } from "./patch-series-gaps";

// From 01/12 to 12/12, 12 - 1 - 1 = 10 are missing, and 2 shown make 12. Between 2/2 and 1/1 the
// totals differ, so each mailing is counted by itself, and both are whole.
test.each([
  ["a patch alone", ["[PATCH]"], undefined],
  ["a whole series", ["[PATCH v2 0/2]", "[PATCH v2 1/2]", "[PATCH v2 2/2]"], undefined],
  [
    "a series without its middle",
    ["[PATCH 01/12]", "[PATCH 12/12]"],
    { missing: 10, total: 12, areInDoubt: false },
  ],
  ["only a cover letter", ["[PATCH 0/3]"], { missing: 3, total: 3, areInDoubt: false }],
  ["a whole series with another patch", ["[PATCH 1/2]", "[PATCH 2/2]", "[PATCH 1/1]"], undefined],
])("%s", (_, prefixes, expected) => {
  const series = prefixes.map((prefix) =>
    patchEvent(
      sampleEvent({ kind: PATCH_KIND, content: `From: Elif <e@x>\nSubject: ${prefix} Plant oaks\n` }),
    ),
  );
  expect(missingPatches({ chain: series, leftOut: [] })).toEqual(expected);
});

test.each([
  ["were sent one by one", ["[PATCH]", "[PATCH 2/2]"], undefined],
  ["are what is left of an older version, and newer ones", ["[PATCH 1/3]", "[PATCH v2 1/1]"], undefined],
  ["lack the end of what was sent", ["[PATCH]", "[PATCH 2/3]"], { missing: 1, total: 3, areInDoubt: false }],
])("patches that stand on each other's commits, and %s", (_, prefixes, expected) => {
  // Each patch stands on the commit before it, so no gap is counted between them. After the last,
  // 2/3 still lacks 3 - 2 = 1.
  const series = prefixes.map((prefix, i) =>
    patchEvent(
      sampleEvent({
        kind: PATCH_KIND,
        content: `Subject: ${prefix} Plant oaks\n`,
        tags: [
          ["commit", `${i}`],
          ["parent-commit", `${i - 1}`],
        ],
      }),
    ),
  );
  expect(missingPatches({ chain: series, leftOut: [] })).toEqual(expected);
});
