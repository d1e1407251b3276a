import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type LoneRelay, openLoneRelay } from "../../../world/lone-relay";
import {
  classifyGraspAccessPolicy,
  fetchRelayInformation,
  validateGraspServer,
} from "./grasp-server-information";
import { isPrivateGitService } from "./private-service-detection";

let lone: LoneRelay;
const describeAs = (information: Record<string, unknown>) => {
  lone.relay.conduct.information = information;
};

beforeEach(async () => {
  lone = await openLoneRelay();
});
afterEach(async () => {
  vi.useRealTimers();
  await lone.close();
});

test("only fields of the expected type are read", async () => {
  describeAs({
    name: 7,
    description: "Ours",
    supported_nips: [1, "9"],
    supported_grasps: ["GRASP-01", null],
  });
  expect(await fetchRelayInformation(lone.url)).toEqual({
    description: "Ours",
    supported_nips: [1],
    supported_grasps: ["GRASP-01"],
  });
});

test("a service that proved private is trusted; any other answer stands for two minutes", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  describeAs({ supported_grasps: ["GRASP-01"] });
  expect(await isPrivateGitService(lone.url)).toBe(false);
  describeAs({ supported_grasps: [" grasp-08 "] });
  expect(await isPrivateGitService(`${lone.url}/`)).toBe(false);
  vi.setSystemTime(Date.now() + 121_000);
  expect(await isPrivateGitService(lone.url)).toBe(true);
  lone.relay.down = true;
  expect(await isPrivateGitService(lone.url)).toBe(true);
});

test("a service that doesn't tell is no public one: the same failure comes again", async () => {
  lone.relay.down = true;
  const failure = await isPrivateGitService(lone.url).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  lone.relay.down = false;
  await expect(isPrivateGitService(lone.url)).rejects.toBe(failure);
});

test.each([
  ["Open", [], "public"],
  ["All repositories", [], "public"],
  ["Anyone may push", [], "public"],
  ["No white list here", [], "public"],
  ["Invite only", [], "curated"],
  ["Be nice", [], "unknown"],
  ["", [], "unknown"],
  ["Open", ["GRASP-08"], "private"],
])("the criteria %o of a server with %o are %s", (criteria, supported_grasps, mode) => {
  expect(classifyGraspAccessPolicy({ repo_acceptance_criteria: criteria, supported_grasps }).mode).toBe(mode);
});

test("a server that won't do is told apart from one that can't be reached", async () => {
  describeAs({ supported_grasps: ["GRASP-01"] });
  expect(await validateGraspServer(lone.url)).toBeUndefined();
  expect(await validateGraspServer(lone.url, { requiredGrasps: ["GRASP-01", "GRASP-08"] })).toBe(
    "Server does not advertise GRASP-08 support in NIP-11",
  );
  lone.relay.down = true;
  expect(await validateGraspServer(lone.url)).toMatch(/^Could not reach server/);
  expect(await validateGraspServer("ftp://x.example")).toMatch(/^Could not reach server/);
});
