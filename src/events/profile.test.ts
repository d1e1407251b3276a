/*
 * Checks which fields of a profile's JSON content are taken over, and in what form.
 */
import { expect, test } from "vitest";
import { PROFILE_KIND } from "./event-kinds";
import { readProfile } from "./profile";
import { sampleEvent } from "./sample-event";

const profileOf = (content: string) => readProfile(sampleEvent({ kind: PROFILE_KIND, content }));

test("only what has the right form is taken from a profile", () => {
  // The number and the banner object are no strings, and the displayName has nothing visible in
  // it. In the username each run of control signs becomes one space, and the outer spaces go. The
  // picture is no web address, so the trimmed image takes its place.
  const content = {
    name: 7,
    displayName: "\u200b \u3164\u2800\n",
    username: "\u202eada\n\u0000quill ",
    display_name: "Ada",
    picture: "javascript:alert(1)",
    image: " https://a.example/ada.png ",
    banner: { url: "x" },
    nip05: "ada@a.example",
  };
  expect(profileOf(JSON.stringify(content))).toEqual({
    display_name: "Ada",
    username: "ada quill",
    nip05: "ada@a.example",
    picture: "https://a.example/ada.png",
  });
  // The first two fail to parse; the others are valid JSON but not objects. Either way there is no
  // profile, not an empty one.
  for (const broken of ["", "{", "null", '"text"']) expect(profileOf(broken)).toBeUndefined();
});
