import { expect, it } from "vitest";
import { type RepoTabFacts, repoTabs } from "./repo-tabs";

const PUBLIC: RepoTabFacts = {
  pageSuffix: "",
  isPrivate: false,
  rights: { releases: false, settings: false },
  hasCi: false,
  hasReleases: false,
  openIssues: 2,
  openPrs: 0,
};

it.each<[string, Partial<RepoTabFacts>, string]>([
  ["a stranger", {}, "[Code] Issues PRs | About"],
  [
    "a maintainer",
    { rights: { releases: true, settings: true } },
    "[Code] Issues PRs | Releases About Settings",
  ],
  ["software and CI", { hasCi: true, hasReleases: true }, "[Code] Issues PRs | Actions Releases About"],
  ["a page opened before CI is known", { pageSuffix: "/actions" }, "Code Issues PRs | [Actions] About"],
  ["a folder", { pageSuffix: "/tree/main/issues" }, "[Code] Issues PRs | About"],
  ["an issue", { pageSuffix: "/issues/1a" }, "Code [Issues] PRs | About"],
  ["a private repository", { isPrivate: true, hasReleases: true }, "[Code] Issues PRs | About"],
])("shows the tabs for %s", (_, facts, expected) => {
  const { first, more } = repoTabs({ ...PUBLIC, ...facts });
  const text = (tabs: typeof first) =>
    tabs.map(({ label, active }) => (active ? `[${label}]` : label)).join(" ");
  expect(`${text(first)} | ${text(more)}`).toBe(expected);
});
