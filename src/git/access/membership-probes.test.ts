import { mkdtemp, rm } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type Door, openDoor } from "../../../world/doors";
import { GraspServer } from "../../../world/grasp-server";
import { answer, type Host } from "../../../world/host";
import { person } from "../../../world/people";
import { createGitAuthorizationProvider } from "./git-authorization";
import {
  gitServerRelayUrl,
  probeGraspMembership,
  probeMembership,
  probeMembershipOverHttp,
  probePrivateRelayAuth,
} from "./membership-probes";

vi.stubGlobal("WebSocket", WebSocket);

const [ada, ben] = [person("ada"), person("ben")];
const signerOf = (someone: typeof ada) => ({
  getPublicKey: async () => someone.pubkey,
  signEvent: vi.fn(async (template: Parameters<typeof ada.sign>[0]) => someone.sign(template)),
});

let folder: string;
let service: GraspServer;
let host: Host;
let door: Door;
let root: string;
let relayUrl: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "membership-"));
  service = new GraspServer("127.0.0.1", folder, new Set([ada.pubkey]));
  host = service;
  door = await openDoor("plain", () => host);
  root = `http://127.0.0.1:${door.port}/${ada.npub}/garden.git`;
  relayUrl = `ws://127.0.0.1:${door.port}`;
});
afterEach(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});

const provide = (signer = signerOf(ada), pubkey = ada.pubkey) =>
  createGitAuthorizationProvider(pubkey, signer, [root]);

test("a service passes that turns strangers away and lets its member in", async () => {
  const signer = signerOf(ada);
  await probeMembership(`${root}/`, relayUrl, provide(signer), signer); // the repository isn't there yet: 404
  await service.git.repository(`${ada.npub}/garden.git`);
  await probeGraspMembership(root, provide());
});

test("a service that turns the account away says so", async () => {
  const signer = signerOf(ben);
  await expect(probeGraspMembership(root, provide(signer, ben.pubkey))).rejects.toThrow(
    "did not accept this account as a private GRASP member (authenticated GET returned 403)",
  );
  await expect(probePrivateRelayAuth(relayUrl, signer)).rejects.toThrow(/NIP-42|restricted|auth-required/);
});

test("a service in trouble isn't said to turn the account away", async () => {
  service.git.conduct.status = 503;
  await expect(probeGraspMembership(root, provide())).rejects.toThrow("is in trouble (it returned 503)");
  service.git.conduct.status = undefined;
});

test("a relay that answers strangers is not private", async () => {
  service.relay.conduct.admits = "everybody";
  const signer = signerOf(ada);
  await expect(probePrivateRelayAuth(relayUrl, signer)).rejects.toThrow(
    "did not reject an anonymous repository request with a NIP-42 challenge",
  );
  expect(signer.signEvent).not.toHaveBeenCalled();
});

const challenge = (value: string) => ({ "www-authenticate": value });
test.each<[string, (response: ServerResponse, request: IncomingMessage) => void]>([
  ["serves strangers", (response) => answer(response, 200, "")],
  ["explains itself", (response) => answer(response, 401, "Members only", challenge('Nostr method="GET"'))],
  ["wants a password", (response) => answer(response, 401, "", challenge('Basic realm="git"'))],
  ["wants another method", (response) => answer(response, 401, "", challenge('Nostr method="POST"'))],
  ["only resembles one", (response) => answer(response, 401, "", challenge('Nostrum method="GET"'))],
  ["sends elsewhere", (response) => answer(response, 302, "", { location: "/other" })],
])("nothing is signed for a server that %s", async (_what, respond) => {
  host = { down: false, request: (request, response) => respond(response, request) };
  const signer = signerOf(ada);
  await expect(probeGraspMembership(root, provide(signer))).rejects.toThrow();
  expect(signer.signEvent).not.toHaveBeenCalled();
});

test("all who ask share one probe, which goes on when one gives up; a failed one is made again", async () => {
  const provider = provide();
  const controller = new AbortController();
  const first = probeMembershipOverHttp(root, provider, controller.signal);
  const second = probeMembershipOverHttp(`${root}/`, provider);
  controller.abort();
  await expect(first).rejects.toThrow("aborted");
  await second;
  service.down = true;
  await probeMembershipOverHttp(root, provider); // known already

  const other = createGitAuthorizationProvider(ada.pubkey, signerOf(ada), [root], "2");
  await expect(probeMembershipOverHttp(root, other)).rejects.toThrow();
  service.down = false;
  await probeMembershipOverHttp(root, other);
});

const hex = "AB".repeat(32);
test.each([
  [`https://h.example/git/${hex}/repo`, "wss://h.example"],
  [`http://h.example:8080/git/${hex}/repo/`, "ws://h.example:8080"],
  [`https://h.example/grasp/${ada.npub}/repo.git`, "wss://h.example/grasp"],
  [`https://h.example/git/${hex}`, undefined],
  [`https://h.example/x/${hex}/repo`, undefined],
  [`ssh://h.example/git/${hex}/repo`, undefined],
  ["git@h.example:repo.git", undefined],
])("behind %s stands the relay %s", (cloneUrl, relay) => {
  expect(gitServerRelayUrl(cloneUrl)).toBe(relay);
});
