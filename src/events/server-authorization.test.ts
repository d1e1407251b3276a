/*
 * Checks that the header keeps text beyond Latin letters, that an upload permission outlasts a
 * slow transfer and clock differences, and that a signer's answer passes only when it is what was
 * asked.
 */
import { finalizeEvent, generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { describe, expect, it } from "vitest";
import {
  authorizationHeader,
  blossomAuthorization,
  httpAuthorization,
  isHttpAuthorization,
} from "./server-authorization";

const key = generateSecretKey();
const pubkey = getPublicKey(key);
const url = "https://git.example/repo.git";

describe("authorization of requests", () => {
  it("carries file names in any script", () => {
    const event = finalizeEvent(blossomAuthorization("Upload 設計図.pdf", "ab".repeat(32), 12), key);
    const header = authorizationHeader(event);
    const json = Buffer.from(header.replace(/^Nostr /, ""), "base64").toString("utf8");
    expect(JSON.parse(json).content).toBe("Upload 設計図.pdf");
  });

  // At 50,000 bytes a second, 300,000,000 bytes add 6000 seconds to the basic 60, while 40,000
  // bytes round down to no extra.
  it.each([
    [40_000, 60],
    [300_000_000, 6060],
  ])(
    "lets a file of %i bytes be sent for %i seconds, with clocks up to 15 minutes apart",
    (size, seconds) => {
      const { created_at, tags } = blossomAuthorization("Upload", "ab".repeat(32), size);
      const expiration = Number(tags.find(([name]) => name === "expiration")?.[1]);
      const now = Date.now() / 1000;
      expect(created_at).toBeLessThanOrEqual(now - 15 * 60);
      expect(expiration).toBeGreaterThan(now + seconds + 15 * 60 - 5);
    },
  );

  it("accepts only what was asked of the signer", () => {
    const asked = httpAuthorization(url);
    // Each altered template is signed anew, so it is refused for its contents and not for its
    // signature.
    const accepts = (template: typeof asked) =>
      isHttpAuthorization(finalizeEvent(template, key), url, pubkey);
    expect(accepts(asked)).toBe(true);
    expect(accepts({ ...asked, created_at: asked.created_at - 90 })).toBe(false);
    expect(accepts({ ...asked, content: "x" })).toBe(false);
    expect(accepts({ ...asked, tags: [...asked.tags, ["u", "https://other.example"]] })).toBe(false);
    const signed = finalizeEvent(asked, key);
    expect(isHttpAuthorization(signed, url, "cd".repeat(32))).toBe(false);
    // The spread also copies the mark by which nostr-tools remembers a verified event, so this
    // holds only if the signature is checked afresh.
    expect(isHttpAuthorization({ ...signed, sig: "0".repeat(128) }, url, pubkey)).toBe(false);
  });
});
