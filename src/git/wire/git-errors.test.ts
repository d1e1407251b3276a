/*
 * Checks two decisions that hang on the class and wording of a failure: whether it is worth
 * another try, and whether a read should go through the CORS proxy. The failures are built by hand
 * and passed straight to the classifiers, so nothing goes over a network. A resolver remembers
 * hosts between calls, which makes the order of the marks in the last test matter.
 */
import { expect, test } from "vitest";
import { GitDataError } from "../objects/git-data-error";
import { CorsProxyResolver } from "./cors-proxy";
import {
  classifyGitError,
  classifyObjectFetchFailure,
  GitFetchError,
  GitNaturalHttpError,
  GitStatusError,
  MissingRefError,
} from "./git-errors";

// The class of a failure counts before its text: a status comes from the error's own field, and
// digits in a message say nothing. Of the statuses from 400 to 499, 429 alone is transient.
test.each([
  [new GitFetchError("", "not-git"), "permanent", "not-git"],
  [new GitNaturalHttpError(401, "Unauthorized"), "permanent", "unauthorized"],
  [new GitStatusError("", 403, ""), "permanent", "unauthorized"],
  [new GitNaturalHttpError(404, "Not Found"), "permanent", "http-error"],
  [new GitNaturalHttpError(429, "Too Many Requests"), "transient", "transient"],
  [new GitNaturalHttpError(503, "Unavailable"), "transient", "transient"],
  [new TypeError("net::ERR_CONNECTION_REFUSED"), "permanent", "network"],
  [new TypeError("net::ERR_NAME_NOT_RESOLVED"), "permanent", "network"],
  ["address unreachable", "permanent", "network"],
  // A port or an offset is no HTTP status.
  [new TypeError("the connection to git.example:443 was reset"), "transient", "transient"],
  [new GitDataError("invalid pkt-line at offset 412"), "transient", "transient"],
  [new TypeError("Failed to fetch"), "transient", "transient"],
])("%s is a %s failure of the kind %s", (failure, errorClass, kind) => {
  expect(classifyGitError(failure)).toEqual({ errorClass, kind });
});

test("tells a missing object from a server that failed to send it", () => {
  expect(classifyObjectFetchFailure(new MissingRefError())).toEqual({ missing: true });
  // An abort has to be recognised before the general rules, which would turn it into a
  // packfile-error. The GitDataError does go that way: classifyGitError finds it transient, and
  // for an object that becomes packfile-error.
  expect(
    [
      new DOMException("Aborted", "AbortError"),
      new GitDataError("cut short"),
      new GitStatusError("", 403, ""),
      new GitFetchError("", "cors-blocked"),
    ].map(classifyObjectFetchFailure),
  ).toEqual([
    { missing: false, kind: "transient" },
    { missing: false, kind: "packfile-error" },
    { missing: false, kind: "unauthorized" },
    { missing: false, kind: "cors-blocked" },
  ]);
});

test("the proxy is tried when any browser blocks a read, not when the server is down", () => {
  const resolver = new CorsProxyResolver("https://proxy.example", new Set(["closed.example"]));
  const isBlocked = (message: string) => resolver.isCorsLikeError(new TypeError(message));
  expect(
    ["Failed to fetch", "NetworkError when attempting to fetch resource.", "Load failed"].filter(isBlocked),
  ).toHaveLength(3);
  // The first message matches both patterns, so the sign of a server that is down has to win.
  expect(
    ["Failed to fetch: net::ERR_CONNECTION_REFUSED", "net::ERR_FAILED", "HTTP 500"].filter(isBlocked),
  ).toEqual([]);
});

test("the proxy serves hosts that need it, all their repositories alike", () => {
  const resolver = new CorsProxyResolver("https://proxy.example", new Set(["closed.example"]));
  expect(resolver.resolveUrl("https://closed.example/a.git")).toBe(
    "https://proxy.example/closed.example/a.git",
  );
  expect(resolver.resolveUrl("https://open.example/a.git")).toBe("https://open.example/a.git");
  resolver.markOriginNeedsProxy("https://open.example/a.git");
  // Marks go by hostname: another scheme or port finds the same mark, yet the port stays in the
  // proxied address.
  expect(resolver.resolveUrl("http://open.example:8080/b.git")).toBe(
    "https://proxy.example/open.example:8080/b.git",
  );
  resolver.markOriginDirect("https://open.example/a.git");
  // A host of the fixed set stays proxied whatever was marked for it.
  resolver.markOriginDirect("https://closed.example/a.git");
  expect(resolver.originNeedsProxy("https://open.example/a.git")).toBe(false);
  expect(resolver.originNeedsProxy("https://closed.example/a.git")).toBe(true);
  expect(resolver.originNeedsProxy("no url")).toBe(false);

  // A null base outweighs even the fixed set.
  const withoutProxy = new CorsProxyResolver(null, new Set(["closed.example"]));
  expect(withoutProxy.resolveUrl("https://closed.example/a.git")).toBe("https://closed.example/a.git");
});
