/*
 * Checks the functions behind the application form without rendering anything: the order in which
 * problems are told, how tags become form text, what time a replacement gets, and how a newer
 * version is merged with unsaved typing. The applications are records built from sample events, so
 * tags are read just as the records and the form read them.
 */
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { SoftwareApplicationFactory } from "@/events/software/software-event-factories";
import { SoftwareApplication } from "@/events/software/software-records";
import { unixNow } from "@/lib/newest-first";
import {
  type ApplicationForm,
  applicationForm,
  applicationInput,
  applicationProblem,
  carryOver,
} from "./application-form";

const [ada, ben] = ["a".repeat(64), "b".repeat(64)];
/**
 * Extra tags follow the ID and the name, and the time stays at 1000 unless a test is about time.
 */
const application = (pubkey: string, appId: string, tags: string[][] = [], created_at = 1000) =>
  new SoftwareApplication(
    sampleEvent({ kind: 32267, pubkey, created_at, tags: [["d", appId], ["name", "App"], ...tags] }),
  );

it("tells the first thing that keeps an application from being published", () => {
  const mine = application(ada, "app");
  const publisher = { pubkey: ada, mayPublish: true, existingApplications: [mine], edited: undefined };
  // Valid as it stands: the padded ID is trimmed to “new”, which differs from the “app” that `ada`
  // already has.
  const form = { ...applicationForm(undefined), appId: " new ", name: "New" };
  const problem = (changes: Partial<ApplicationForm>, others = {}) =>
    applicationProblem({ ...form, ...changes }, { ...publisher, ...others });

  // More than one thing is wrong here, so the order counts too: a missing account is told before a
  // missing ID.
  expect(problem({ appId: "" }, { pubkey: undefined })).toMatch(/^Log in/);
  expect(problem({ appId: "" }, { mayPublish: false })).toMatch(/^Select a repository maintainer/);
  expect(problem({ appId: " ", name: "" })).toBe("Enter an application ID.");
  expect(problem({ name: " " })).toBe("Enter an application name.");
  expect(problem({ appId: " app" })).toBe("This account already has an application with that ID.");
  // The ID is no clash when the application that holds it is the one being edited.
  expect(problem({ appId: "app" }, { edited: mine })).toBeUndefined();
  expect(problem({ icon: "ftp://a.example/i.png", website: "x" })).toBe(
    "Enter a valid HTTP or HTTPS icon URL.",
  );
  expect(problem({ screenshots: "https://a.example/1.png\r\n\r\nftp://a.example/2.png" })).toBe(
    "Invalid screenshot URL: ftp://a.example/2.png",
  );
  expect(problem({ website: "a.example" })).toBe("Enter a valid HTTP or HTTPS website URL.");
  // `ada` has nothing called “new”, so the ID check passes and the publisher check at the very end
  // is reached.
  expect(problem({}, { edited: application(ben, "new") })).toBe(
    "Only the application publisher can edit it.",
  );
  expect(problem({ icon: " https://a.example/i.png " })).toBeUndefined();
});

it("shows addresses as another client wrote them, so that no edit loses them unseen", () => {
  const tags = [
    ["url", "garden.example"],
    ["icon", "icon.png"],
    ["image", "https://a.example/1.png"],
    ["image", "two.png"],
  ];
  expect(applicationForm(application(ada, "app", tags))).toMatchObject({
    website: "garden.example",
    icon: "icon.png",
    screenshots: "https://a.example/1.png\ntwo.png",
  });
});

it("replaces also what was saved by a computer whose clock runs ahead", async () => {
  // Dated 300 seconds after this computer's clock. The present time would be older than what has
  // to be replaced, so the new version must count on from the saved one.
  const ahead = application(ada, "app", [["a", `30617:${ada}:garden`]], unixNow() + 300);
  const input = applicationInput(applicationForm(ahead), ahead.event);
  const rewritten = await SoftwareApplicationFactory.create({
    ...input,
    repoCoordinates: [repoCoordinate(ada, "garden")],
  });
  expect(rewritten.created_at).toBe(ahead.event.created_at + 1);
});

it("takes over what another device saved meanwhile, but for what is being typed", () => {
  const before = applicationForm(application(ada, "app", [["summary", "old"]]));
  const after = applicationForm(
    application(ada, "app", [
      ["summary", "new"],
      ["license", "MIT"],
    ]),
  );
  // Only the summary differs from `before`, so it alone is kept, while the license comes from
  // `after`.
  expect(carryOver({ ...before, summary: "typed" }, before, after)).toEqual({ ...after, summary: "typed" });
  expect(carryOver(before, before, after)).toEqual(after);
});
