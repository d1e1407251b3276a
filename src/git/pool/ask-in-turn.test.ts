/*
 * Runs `askInTurn` on made-up servers that each follow a scripted behaviour, and checks how many
 * were asked, whose answer counted and who was still silent by then.
 */
import { expect, test } from "vitest";
import { askInTurn } from "./ask-in-turn";

type Behaviour = "answers" | "has nothing" | "is slow" | "hangs" | "is slow and has nothing";

async function ask(...behaviours: Behaviour[]) {
  const asked: string[] = [];
  const result = await askInTurn(
    () => behaviours.map((_, i) => `server ${i}`),
    async (url, hurry) => {
      asked.push(url);
      const behaviour = behaviours[Number(url.slice(-1))];
      if (behaviour === "answers") return "found";
      if (behaviour === "has nothing") return undefined;
      hurry();
      await new Promise((resolve) => setTimeout(resolve, behaviour === "hangs" ? 1e6 : 20));
      return behaviour === "is slow" ? "found late" : undefined;
    },
  );
  // Spreading an undefined result adds nothing, so a bare count means that no server had an
  // answer.
  return { asked: asked.length, ...result };
}

test("asks the next server when one has nothing or keeps the others waiting", async () => {
  expect(await ask()).toEqual({ asked: 0 });
  expect(await ask("has nothing", "has nothing")).toEqual({ asked: 2 });
  expect(await ask("has nothing", "answers", "answers")).toMatchObject({ asked: 2, url: "server 1" });
  expect(await ask("hangs", "has nothing", "answers", "answers")).toEqual({
    asked: 3,
    url: "server 2",
    answer: "found",
    overtaken: ["server 0"],
  });
  // Server 1 has nothing, but server 0 is still at work, so the result stays open until its late
  // answer. Nobody was asked before it, so nobody is overtaken.
  expect(await ask("is slow", "has nothing")).toMatchObject({
    asked: 2,
    answer: "found late",
    overtaken: [],
  });
  expect(await ask("is slow and has nothing", "has nothing")).toEqual({ asked: 2 });
});
