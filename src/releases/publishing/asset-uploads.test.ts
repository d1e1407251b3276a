/*
 * Checks the upload queue and the drafts it keeps, with an upload function whose promises the
 * tests settle by hand. Each test adds files, waits until a given number of uploads has begun,
 * ends them one way or another and compares the drafts' states. That makes the order of uploads
 * visible without a server or real delays.
 */
import { expect, it, vi } from "vitest";
import { inferAssetMimeType, newReleaseAssetDraft, type ReleaseAssetDraft } from "./asset-draft";
import { AssetUploads, type UploadFile } from "./asset-uploads";

/**
 * Content and time are fixed, so two files of the same name have the same size of 4 bytes and
 * count as the same file.
 */
const file = (name: string) => new File(["text"], name, { lastModified: 1 });
const uploaded = { url: "https://media.example/x", sha256: "a".repeat(64), size: 4 };

/** Uploads that end when the test says so. */
function controlled(begun?: readonly ReleaseAssetDraft[]) {
  // In the order in which uploads began. Ended ones stay in, so an index keeps pointing at the
  // same upload.
  const running: {
    file: File;
    signal: AbortSignal | undefined;
    done: () => void;
    fail: (error: Error) => void;
    stall: () => void;
  }[] = [];
  const upload: UploadFile = (sent, { signal, onStalled }) =>
    new Promise((resolve, reject) => {
      signal?.addEventListener("abort", () => reject(signal.reason));
      running.push({
        file: sent,
        signal,
        done: () => resolve(uploaded),
        fail: reject,
        stall: () => onStalled?.(true),
      });
    });
  const uploads = new AssetUploads(upload, begun);
  const states = () =>
    uploads.drafts$.value.map(
      ({ file, upload }) => `${file.name} ${"error" in upload ? upload.error : upload.status}`,
    );
  // Counts all uploads begun so far, not those running now.
  const started = (count: number) => vi.waitFor(() => expect(running.length).toBe(count));
  return { uploads, running, states, started };
}

it("uploads one file after another, whatever becomes of each", async () => {
  const { uploads, running, states, started } = controlled();
  // The third file repeats the first and gets no draft, which is why the states below list "a.apk"
  // only once.
  const [first, second] = uploads.add([file("a.apk"), file("b"), file("a.apk")]);
  if (!first || !second) return expect.unreachable();
  uploads.change(first.id, { mimeType: "text/plain" }); // too late for this upload
  await started(1);
  expect(running[0]?.file.type).toBe("application/vnd.android.package-archive");
  running[0]?.fail(new Error("No space left"));
  await started(2);
  uploads.add([file("c")]);
  // A retried file goes to the end of the line: "c" was added before the retry, so it is uploaded
  // first, though the drafts keep their places.
  uploads.retry(first.id);
  running[1]?.stall();
  uploads.cancel(second.id);
  await started(3);
  expect(states()).toEqual(["a.apk queued", "b Upload cancelled", "c uploading"]);
  running[2]?.done();
  await started(4);
  // The second attempt carries the type that was changed after the first had begun.
  expect(running[3]?.file.type).toBe("text/plain");
  running[3]?.done();
  await vi.waitFor(() => expect(states()).toEqual(["a.apk uploaded", "b Upload cancelled", "c uploaded"]));
});

it("forgets a removed file, and takes it again", async () => {
  const { uploads, running, states, started } = controlled();
  const [, waiting] = uploads.add([file("a"), file("b")]);
  await started(1);
  uploads.remove(waiting?.id ?? "");
  // The name is free again after the removal, so this isn't taken for a duplicate.
  uploads.add([file("b")]);
  running[0]?.done();
  await started(2);
  running[1]?.done();
  await vi.waitFor(() => expect(states()).toEqual(["a uploaded", "b uploaded"]));
  uploads.add([file("c"), file("d")]);
  await started(3);
  uploads.stop();
  expect(running[2]?.signal?.aborted).toBe(true);
  // Lets pending promises settle first; a wrongly started upload of "d" would show up by then.
  await new Promise((resolve) => setTimeout(resolve));
  expect(running.length).toBe(3);
});

it("a file that was built anew since it was chosen has to be chosen again", async () => {
  const { uploads, running, states, started } = controlled();
  const type = "application/zip";
  const old = new File(["old"], "a.zip", { type, lastModified: 1 });
  // Imitates a browser that can no longer read a file changed on disk. The upload fails with a
  // mere network error, yet the draft becomes missing instead of failed.
  old.slice = () => {
    throw new DOMException("It has changed.", "NotReadableError");
  };
  const [draft] = uploads.add([old]);
  uploads.change(draft?.id ?? "", { variant: "offline" });
  await started(1);
  running[0]?.fail(new Error("The server can't be reached."));
  await vi.waitFor(() => expect(states()).toEqual(["a.zip missing"]));
  const [rebuilt] = uploads.add([new File(["new"], "a.zip", { type, lastModified: 2 })]);
  expect([states(), rebuilt?.variant]).toEqual([["a.zip queued"], "offline"]);
});

it("a file that went missing keeps what was said of it, and never takes what was said of its namesake", () => {
  const missing = (name: string, size: number, variant: string): ReleaseAssetDraft => ({
    ...newReleaseAssetDraft({ name, size, lastModified: 1 }),
    variant,
    upload: { status: "missing" },
  });
  const { uploads } = controlled([
    missing("app.zip", 9, "full"),
    missing("app.zip", 4, "minimal"),
    missing("rebuilt.zip", 9, "debug"),
  ]);
  // The new "app.zip" has 4 bytes and so takes over the draft of that size, not the first of its
  // name. "rebuilt.zip" differs in size from its only namesake and still inherits from it.
  const added = uploads.add([file("app.zip"), file("rebuilt.zip")]);
  expect(added.map(({ variant }) => variant)).toEqual(["minimal", "debug"]);
  expect(uploads.drafts$.value.map(({ upload }) => upload.status)).toEqual(["missing", "queued", "queued"]);
  expect(uploads.add([file("rebuilt.zip")])).toEqual([]); // chosen twice
});

it.each([
  ["app.TAR.GZ", "", "application/gzip"],
  ["App.AppImage", "", "application/vnd.appimage"],
  ["README", "", "application/octet-stream"],
  ["app.zip", "text/x-own", "text/x-own"],
])("%s of the type %j is %s", (name, type, expected) => {
  // Only the last ending counts, in any case of letters, and a type the file brings along wins
  // over it.
  expect(inferAssetMimeType({ name, type })).toBe(expected);
});

it("refuses files that a media server has lost since, and takes them again", async () => {
  const kept = (name: string): ReleaseAssetDraft => ({
    ...newReleaseAssetDraft(file(name)),
    upload: { status: "uploaded", uploaded: { ...uploaded, url: `https://media.example/${name}` } },
  });
  const { uploads, running, states, started } = controlled([kept("lost"), kept("there")]);
  // The callback answers true for a lost file. One loss is enough to reject, but the files still
  // there keep their state.
  await expect(uploads.refuseLost(async (url) => url.endsWith("/lost"))).rejects.toThrow("lost files");
  expect(states()).toEqual(["lost missing", "there uploaded"]);
  uploads.add([file("lost")]);
  await started(1);
  running[0]?.done();
  await vi.waitFor(() => expect(states()).toEqual(["lost uploaded", "there uploaded"]));
  // Passes by not rejecting: nothing is lost any more.
  await uploads.refuseLost(async () => false);
});
