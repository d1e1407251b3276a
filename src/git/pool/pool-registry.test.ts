/*
 * Checks when two requests for a pool get the same object and when a new one is made. The registry
 * outlives each test, so the first test's pools are still registered during the second; the
 * differing repository name and access scope keep them apart. Within a test, later expectations
 * build on earlier calls, so their order matters.
 */
import { expect, test } from "vitest";
import { forgetPrivateMemory } from "@/device/private-memory";
import type { GitAuthorizationProvider } from "../access/git-authorization";
import { getOrCreateGitServerPool } from "./pool-registry";

const [a, b, c] = ["a", "b", "c"].map((host) => `https://${host}.example/garden.git`) as [
  string,
  string,
  string,
];
const urlsOf = (pool: ReturnType<typeof getOrCreateGitServerPool>) => [...pool.getState().urls.keys()];

test("one repository shares its servers while its list grows; two that name the same server never do", () => {
  const garden = getOrCreateGitServerPool({ cloneUrls: [a], repository: "garden" });
  expect(getOrCreateGitServerPool({ cloneUrls: [a, b], repository: "garden" })).toBe(garden);
  // Matches only because the call before added b to the pool's known URLs; the first list, [a],
  // shares nothing with [b].
  expect(getOrCreateGitServerPool({ cloneUrls: [b], repository: "garden" })).toBe(garden);
  expect(urlsOf(garden)).toEqual([a, b]);
  const fork = getOrCreateGitServerPool({ cloneUrls: [a, c], repository: "fork" });
  expect(fork).not.toBe(garden);
  expect(urlsOf(garden)).toEqual([a, b]);

  const nameless = getOrCreateGitServerPool({ cloneUrls: [a, b] });
  expect([garden, fork]).not.toContain(nameless);
  // Without a repository name the whole set has to match, in whatever order; overlap isn't enough.
  expect(getOrCreateGitServerPool({ cloneUrls: [b, a] })).toBe(nameless);
  expect(getOrCreateGitServerPool({ cloneUrls: [b] })).not.toBe(nameless);

  garden.dispose();
  expect(getOrCreateGitServerPool({ cloneUrls: [a, b], repository: "garden" })).not.toBe(garden);
});

test("private pools are each account's own, and end with its session", () => {
  const open = (pubkey: string, ...cloneUrls: string[]) => {
    const accessScope = `private:${pubkey}:1:${cloneUrls.join("|")}`;
    const authorizationProvider: GitAuthorizationProvider = {
      accessScope,
      canAuthorize: () => true,
      getAuthorization: async () => "",
      invalidateAuthorization: () => {},
    };
    return getOrCreateGitServerPool({ cloneUrls, authorizationProvider, repository: "diary" });
  };
  const [ada, ben] = [open("ada", a), open("ben", a)];
  expect(ada).not.toBe(ben);
  expect(open("ada", a)).toBe(ada);
  // The longer list changes the access scope too, and private pools never match on mere overlap.
  expect(open("ada", a, b)).not.toBe(ada);
  forgetPrivateMemory("ada");
  expect([ada.isDisposed, ben.isDisposed]).toEqual([true, false]);
  expect(open("ada", a)).not.toBe(ada);
});
