/*
 * Tests what createReleasePublisher gives, with a runner that signs as one person and collects the
 * published events in an array. Signatures are counted, and refuses decides for each event whether
 * publishing it fails, so that signing anew can be told from sending again. These variables are
 * shared and set back before each test.
 */
import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { beforeEach, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  isValidSoftwareAsset,
  SoftwareApplication,
  SoftwareRelease,
} from "@/events/software/software-records";
import type { ActionRunner } from "@/identity/accounts/action-runner";
import { person } from "../../../world/people";
import { newReleaseAssetDraft } from "./asset-draft";
import { createReleasePublisher, type ReleaseContent } from "./publish-release";
import type { PublishIfNew } from "./release-version-check";

const ada = person("ada");
const application = new SoftwareApplication(
  sampleEvent({
    kind: 32267,
    pubkey: ada.pubkey,
    tags: [
      ["d", "app"],
      ["name", "App"],
    ],
  }),
);
const uploaded = { url: "https://media.example/x", sha256: "a".repeat(64), size: 1 };
const file = (name: string, commit = "") => ({
  ...newReleaseAssetDraft(new File(["x"], name)),
  ...uploaded,
  commit,
});
const content: ReleaseContent = {
  application,
  version: "1.0",
  channel: "main",
  commit: "1".repeat(40),
  notes: "First",
  files: [file("a"), file("b", "2".repeat(40))],
  repoCoordinates: [],
  relayHint: undefined,
};

let published: NostrEvent[];
let signatures: number;
let refuses: (event: EventTemplate) => boolean;
const runner: ActionRunner = {
  run: (action, ...args) =>
    action(...args)({
      self: ada.pubkey,
      async sign(template) {
        signatures++;
        return ada.sign(template);
      },
      async publish(event) {
        // A refused event is signed and counted already, but doesn't get into published.
        if (refuses(event)) throw new Error("Storage is full");
        published.push(event);
      },
    }),
};
const isFree: PublishIfNew = (publish) => publish();

beforeEach(() => {
  published = [];
  signatures = 0;
  refuses = () => false;
});

it("publishes the files, each with what it was built from, and then the release that names them", async () => {
  const steps: string[] = [];
  await createReleasePublisher()(content, runner, isFree, (step) => steps.push(step));
  expect(steps).toEqual(["checking-version", "signing", "publishing-assets", "publishing-release"]);
  const [a, b, release] = published;
  if (!a || !b || !release) return expect.unreachable();
  expect(isValidSoftwareAsset(a)).toBe(true);
  // The first character of each commit is enough here: file a has none of its own and takes the
  // release's, all 1s, while b keeps its 2s.
  expect([a, b].map(({ tags }) => tags.find(([name]) => name === "commit")?.[1]?.[0])).toEqual(["1", "2"]);
  expect(new SoftwareRelease(release).assets.map(({ id }) => id)).toEqual([a.id, b.id]);
});

it("sends the events it has signed when it is tried again, until something is changed", async () => {
  const publish = createReleasePublisher();
  // Kind 30063 is the release, so both assets go out before the attempt fails.
  refuses = ({ kind }) => kind === 30063;
  const attempt = (changes = {}) => publish({ ...content, ...changes }, runner, isFree, () => {});
  await expect(attempt()).rejects.toThrow("Storage is full");
  const first = published.map(({ id }) => id);
  refuses = () => false;
  await attempt();
  // Two assets and one release, all signed in the first attempt; the second added none.
  expect(signatures).toBe(3);
  // Places 0 and 1 are the assets of the first attempt, 2 and 3 the same ones sent again, and 4 is
  // the release.
  expect(published.slice(2, 4).map(({ id }) => id)).toEqual(first);

  refuses = () => true;
  await expect(attempt()).rejects.toThrow();
  refuses = () => false;
  await attempt({ notes: "First of all" });
  // Success dropped the signed events, so the refused attempt signed three more, which makes 6.
  // The changed notes then made those useless, which makes 9.
  expect(signatures).toBe(9);
});

it("signs nothing when the version was taken meanwhile", async () => {
  const isTaken = async () => {
    throw new Error("taken");
  };
  await expect(createReleasePublisher()(content, runner, isTaken, () => {})).rejects.toThrow("taken");
  expect(signatures).toBe(0);
});
