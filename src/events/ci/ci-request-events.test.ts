/*
 * Builds a CI trigger and a stop request with the two factories and compares complete, ordered tag
 * lists, so a tag that slips through or moves fails the test too.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { CiServiceControlFactory, CiWorkflowTriggerFactory } from "./ci-request-events";

it("asks to run the same again, on the branch and not for the old run's id, and for no repository but those meant", async () => {
  const repository = "30617:ada:gate";
  // Neither `a` tag here is copied, since repositories come from the argument alone; `main` is
  // dropped because a copied `r` value must start with `refs/`.
  const tags = [
    ["a", repository],
    ["a", "30617:ada:another"],
    ["r", "main"],
    ["r", "refs/heads/main"],
    ["conclusion", "failure"],
    ["w", "ci.yml"],
  ];
  const result = sampleEvent({ kind: 9842, tags });
  const trigger = await CiWorkflowTriggerFactory.create(result, "coordinator", [repository]);
  expect(trigger.tags).toEqual([
    ["p", "coordinator"],
    ["a", repository],
    ["r", "refs/heads/main"],
    ["w", "ci.yml"],
    ["alt", "Manual CI workflow trigger"],
  ]);
});

it("asks a coordinator to stop", async () => {
  const { kind, tags } = await CiServiceControlFactory.create(
    9844,
    "30617:ada:gate",
    "coordinator",
    "wss://relay.example",
  );
  expect([kind, tags]).toEqual([
    9844,
    [
      ["a", "30617:ada:gate", "wss://relay.example"],
      ["p", "coordinator"],
      ["alt", "CI service stop"],
    ],
  ]);
});
