import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { forgetPrivateMemory } from "@/device/private-memory";
import { person } from "../../../world/people";
import {
  createGitAuthorizationProvider,
  getOrCreateAuthorizationProvider,
  UnverifiedPrivateGitRootError,
} from "./git-authorization";

const ada = person("ada");
const root = "https://git.example/team/garden.git";

const signEvent = vi.fn(async (template: EventTemplate): Promise<NostrEvent> => ada.sign(template));
const signer = { getPublicKey: async () => ada.pubkey, signEvent };

beforeEach(() => {
  vi.useFakeTimers();
  signEvent.mockClear();
});
afterEach(() => vi.useRealTimers());

test("one signature serves every spelling of a root for 55 seconds, and everyone who asks meanwhile", async () => {
  const provider = createGitAuthorizationProvider(ada.pubkey, signer, [`${root}/`]);
  const spellings = [root, `${root}/`, "https://ada:secret@GIT.example/team/garden.git?service=x#y"];
  const tokens = await Promise.all(spellings.map((url) => provider.getAuthorization(url)));
  expect(new Set(tokens).size).toBe(1);
  vi.advanceTimersByTime(54_000);
  expect(await provider.getAuthorization(root)).toBe(tokens[0]);
  expect(signEvent).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(2000);
  await provider.getAuthorization(root);
  expect(signEvent).toHaveBeenCalledTimes(2);
  provider.invalidateAuthorization(root);
  await provider.getAuthorization(root);
  expect(signEvent).toHaveBeenCalledTimes(3);
});

test("nothing is signed for another repository, whatever its address looks like", async () => {
  const provider = createGitAuthorizationProvider(ada.pubkey, signer, [root]);
  for (const url of [
    `${root}/info/refs`,
    "https://git.example/team/pond.git",
    "http://git.example/team/garden.git",
  ]) {
    expect(provider.canAuthorize(url)).toBe(false);
    await expect(provider.getAuthorization(url)).rejects.toThrow(UnverifiedPrivateGitRootError);
  }
  expect(provider.canAuthorize("git@git.example:team/garden.git")).toBe(false);
  expect(signEvent).not.toHaveBeenCalled();
});

test("a signer that signs something else is refused, and asked again next time", async () => {
  const provider = createGitAuthorizationProvider(ada.pubkey, signer, [root]);
  signEvent.mockImplementationOnce(async (template) => ada.sign({ ...template, tags: [["u", root]] }));
  await expect(provider.getAuthorization(root)).rejects.toThrow("invalid private Git authorization event");
  await expect(provider.getAuthorization(root)).resolves.toMatch(/^Nostr /);
});

test("who gives up waits no longer, but the signature still serves the next", async () => {
  const provider = createGitAuthorizationProvider(ada.pubkey, signer, [root]);
  let approve = () => {};
  signEvent.mockImplementationOnce(async (template) => {
    await new Promise<void>((resolve) => (approve = resolve));
    return ada.sign(template);
  });
  const controller = new AbortController();
  const waiting = provider.getAuthorization(root, controller.signal);
  controller.abort(new Error("left the page"));
  await expect(waiting).rejects.toThrow("left the page");
  approve();
  await provider.getAuthorization(root);
  expect(signEvent).toHaveBeenCalledTimes(1);
});

test("a session shares its provider; another session, and the same one after logging out, never do", () => {
  const other = "https://git.example/team/pond.git";
  const provide = (roots: string[], generation: string) =>
    getOrCreateAuthorizationProvider(ada.pubkey, signer, roots, generation);
  const first = provide([root, other], "1");
  expect(provide([`${other}/`, root], "1")).toBe(first);
  expect(provide([root, other], "2")).not.toBe(first);
  expect(provide([root], "1")).not.toBe(first);
  forgetPrivateMemory(ada.pubkey);
  expect(provide([root, other], "1")).not.toBe(first);
});
