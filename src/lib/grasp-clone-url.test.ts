/*
 * Runs clone URLs through the recogniser, the parser and the service address, first those that
 * must be accepted, then those that all lookups must refuse. One npub, encoded here with a valid
 * checksum, serves both tables.
 */
import { npubEncode } from "nostr-tools/nip19";
import { describe, expect, it } from "vitest";
import {
  getGraspCloneUrlHost,
  getGraspServiceAddress,
  isGraspCloneUrl,
  parseGraspCloneUrl,
} from "./grasp-clone-url";

const npub = npubEncode("ab".repeat(32));

describe("GRASP clone URLs", () => {
  it.each([
    [`https://git.example/${npub}/repo.git`, "", "git.example"],
    [`https://Git.example:8443/${npub}/repo.git/`, "", "git.example:8443"],
    [`https://git.example/git/${npub}/group/repo.git`, "/git", "git.example/git"],
    [`http://git.example/${npub}/repo.git`, "", "http://git.example"],
  ])("%s", (url, servicePath, service) => {
    expect(isGraspCloneUrl(url)).toBe(true);
    expect(parseGraspCloneUrl(url)).toEqual({ npub, servicePath });
    expect(getGraspServiceAddress(url)).toBe(service);
  });

  it.each([
    `https://git.example/${npub}/.git`,
    `https://git.example/${npub}/repo`,
    `https://git.example/${npub.slice(0, -1)}q/repo.git`,
    "https://git.example/owner/repo.git",
    `git@git.example:${npub}/repo.git`,
    `ssh://git.example/${npub}/repo.git`,
  ])("%s is none", (url) => {
    expect(isGraspCloneUrl(url)).toBe(false);
    expect(getGraspCloneUrlHost(url)).toBeUndefined();
    // This lookup skips isGraspCloneUrl: the ssh address yields nothing here because
    // canonicalGraspServiceAddress knows no such scheme and its empty text becomes undefined.
    expect(getGraspServiceAddress(url)).toBeUndefined();
  });
});
