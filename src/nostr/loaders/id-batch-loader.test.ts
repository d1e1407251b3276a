import { firstValueFrom, toArray } from "rxjs";
import { expect, it } from "vitest";
import { person } from "../../../world/people";
import { startPool, startRelay } from "../test-relays";
import { createIdBatchLoader } from "./id-batch-loader";

it("gives everyone the event they asked for, with one request for all who asked together", async () => {
  const notes = ["one", "two", "three"].map((content) => person("ada").sign({ kind: 1, content }));
  const relay = await startRelay(...notes.slice(0, 2));
  const load = createIdBatchLoader(startPool(), { bufferTime: 60_000, bufferSize: 3 });
  const found = await Promise.all(
    notes.map(({ id }) => firstValueFrom(load(id, [relay.url]).pipe(toArray()))),
  );
  expect(found.map((events) => events.map(({ content }) => content))).toEqual([["one"], ["two"], []]);
  expect(relay.requests()).toEqual([[{ ids: notes.map(({ id }) => id) }]]);
});
