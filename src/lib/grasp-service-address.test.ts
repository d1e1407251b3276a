/*
 * Checks that the many spellings of a service address lead to one canonical text, and that URLs,
 * comparisons and the checks of typed input follow from it. The first table also sends each result
 * through its endpoint and back.
 */
import { describe, expect, it } from "vitest";
import {
  canonicalGraspServiceAddress,
  graspCloneUrl,
  graspServiceDomain,
  graspServiceEndpoint,
  graspServiceHttpUrl,
  graspServiceListIncludes,
  graspServiceWsUrl,
  isValidGraspServiceAddress,
  uniqueGraspServiceAddresses,
} from "./grasp-service-address";

describe("canonical GRASP service addresses", () => {
  it.each([
    ["Git.Example.com/team/", "git.example.com/team"],
    ["wss://git.example.com/", "git.example.com"],
    ["https://git.example.com", "git.example.com"],
    ["wss://git.example.com:443", "git.example.com"],
    ["git.example.com:8443", "git.example.com:8443"],
    ["ws://git.example.com", "http://git.example.com"],
    ["http://git.example.com", "http://git.example.com"],
    ["ftp://git.example.com", ""],
    ["me@git.example.com", ""],
    ["git.example.com/?x=1", ""],
    ["git.example.com/#a", ""],
    ["  ", ""],
  ])("%s is %s", (address, canonical) => {
    expect(canonicalGraspServiceAddress(address)).toBe(canonical);
    const endpoint = graspServiceEndpoint(address);
    expect(endpoint?.serviceAddress ?? "").toBe(canonical);
    if (endpoint) expect(canonicalGraspServiceAddress(endpoint.wsUrl)).toBe(canonical);
  });

  it("gives the URLs of relay and git host", () => {
    expect(graspServiceWsUrl("http://10.0.0.1:8080")).toBe("ws://10.0.0.1:8080");
    expect(graspServiceHttpUrl("git.example.com/team")).toBe("https://git.example.com/team");
    expect(graspCloneUrl("http://10.0.0.1:8080", "npub1x", "repo")).toBe(
      "http://10.0.0.1:8080/npub1x/repo.git",
    );
    expect(() => graspServiceWsUrl("ftp://x")).toThrow("Invalid GRASP service address: ftp://x");
  });

  it("compares services, not texts", () => {
    expect(uniqueGraspServiceAddresses(["B.example", "b.example/", "ftp://x", "a.example"])).toEqual([
      "b.example",
      "a.example",
    ]);
    expect(graspServiceListIncludes("wss://b.example", ["https://B.example/"])).toBe(true);
    // Two invalid addresses both have the empty canonical text, yet must not count as the same
    // service.
    expect(graspServiceListIncludes("", ["", "b.example"])).toBe(false);
  });
});

describe("addresses people may type", () => {
  it.each([
    ["git.example.com/team", true, undefined],
    ["http://git.example.com:8080/team", true, undefined],
    ["git.example.com", true, "git.example.com"],
    ["git.example.com:8443", true, "git.example.com:8443"],
    ["http://git.example.com", true, undefined],
    ["wss://git.example.com", false, "git.example.com"],
    ["git.example.com//team", false, undefined],
    ["localhost:8080", false, undefined],
    ["10.0.0.1", false, undefined],
    ["git.example.com:0", false, undefined],
    ["git.example.c", false, undefined],
  ])("%s: valid %s, domain %s", (address, valid, domain) => {
    expect(isValidGraspServiceAddress(address)).toBe(valid);
    expect(graspServiceDomain(address)).toBe(domain);
  });
});
