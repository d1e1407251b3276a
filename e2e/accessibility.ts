import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { AxeResults, Result } from "axe-core";
import type { Page } from "playwright-core";
import { inFirefox } from "./firefox";
import { eventually } from "./journey";

declare global {
  interface Window {
    axe: { run(options: { resultTypes: ["violations"] }): Promise<AxeResults> };
  }
}

const axeSource = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

function describe(finding: Result): string {
  const places = finding.nodes
    .slice(0, 5)
    .map((node) => `  ${node.html.slice(0, 160)}\n    ${node.failureSummary?.replace(/\s*\n\s*/g, " ")}`);
  return [`${finding.help} (${finding.id}, ${finding.nodes.length}x)`, ...places].join("\n");
}

async function findProblems(page: Page): Promise<string[]> {
  const { violations } = await page.evaluate(() => window.axe.run({ resultTypes: ["violations"] }));
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .map((finding) => describe(finding));
}

/** Fails when the page, as it stands, shuts someone out; looks at it light and dark. */
export async function expectAccessible(page: Page): Promise<void> {
  if (inFirefox) return; // it crashes from axe-core on some pages
  await page.evaluate(axeSource);
  // A colour caught halfway through its transition would count as too faint.
  await page.addStyleTag({ content: "* { transition: none !important; animation: none !important; }" });
  const findings: string[] = [];
  for (const theme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme: theme });
    await page.evaluate((dark) => document.documentElement.classList.toggle("dark", dark), theme === "dark");
    // Code is coloured anew a moment after the theme has changed.
    await eventually(async () => {
      const problems = await findProblems(page);
      if (problems.length > 0) throw new Error(problems.join(`\n${theme}: `));
    }).catch((error: Error) => findings.push(`${theme}: ${error.message}`));
  }
  if (findings.length > 0) throw new Error(`Not accessible: ${page.url()}\n${findings.join("\n")}`);
}
