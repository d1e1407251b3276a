/*
 * Signs an event for each file of a release and one that names them all, then publishes them
 * through an action runner. The work is handed to publishIfNew as a callback, so nothing is signed
 * unless that calls it. Signed events are kept in the publisher's closure until all has succeeded,
 * so a retry must go through the same publisher to find them.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { SoftwareAssetFactory, SoftwareReleaseFactory } from "@/events/software/software-event-factories";
import type { SoftwareApplication } from "@/events/software/software-records";
import type { ActionContext, ActionRunner } from "@/identity/accounts/action-runner";
import { unixNow } from "@/lib/newest-first";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import type { ReleaseAssetDetails, UploadedFile } from "./asset-draft";
import type { PublishIfNew } from "./release-version-check";

export interface ReleaseContent {
  readonly application: SoftwareApplication;
  readonly version: string;
  readonly channel: string;
  readonly commit: string;
  readonly notes: string;
  readonly files: readonly (ReleaseAssetDetails & UploadedFile)[];
  readonly repoCoordinates: readonly RepoCoordinate[];
  readonly relayHint: string | undefined;
}

/**
 * ReleaseStep is made of these keys, so a step can't be reported without having a label.
 */
const RELEASE_STEP_LABELS = {
  "checking-version": "Checking release version",
  signing: "Signing release events",
  "publishing-assets": "Publishing asset metadata",
  "publishing-release": "Publishing release",
};

export type ReleaseStep = keyof typeof RELEASE_STEP_LABELS;

export function releaseStepLabel(step: ReleaseStep): string {
  return RELEASE_STEP_LABELS[step];
}

interface SignedRelease {
  readonly assets: readonly NostrEvent[];
  readonly release: NostrEvent;
}

async function signRelease(
  { application, files, relayHint, ...content }: ReleaseContent,
  sign: ActionContext["sign"],
): Promise<SignedRelease> {
  // Spread after the file's and the release's own fields, so these win. All events of one signing
  // share one createdAt.
  const common = {
    applicationCoordinate: application.coordinate,
    appId: application.appId,
    version: content.version,
    relayHint,
    createdAt: unixNow(),
  };
  const assets: NostrEvent[] = [];
  // The order matters: the release pairs assets[i] with the platforms of files[i].
  for (const file of files) {
    // A file without a commit of its own has an empty string, which ?? would let through.
    const commit = file.commit || content.commit;
    assets.push(await sign(await SoftwareAssetFactory.create({ ...file, ...common, commit })));
  }
  const release = await sign(
    await SoftwareReleaseFactory.create({
      ...content,
      ...common,
      assets: assets.map(({ id }, i) => ({ eventId: id, relayHint, platforms: files[i]?.platforms })),
    }),
  );
  return { assets, release };
}

type PublishRelease = (
  content: ReleaseContent,
  runner: ActionRunner,
  publishIfNew: PublishIfNew,
  onStep: (step: ReleaseStep) => void,
) => Promise<void>;

/** Gives what publishes a release: tried again with nothing changed, it sends the very events signed before. */
export function createReleasePublisher(): PublishRelease {
  let prepared: (SignedRelease & { key: string }) | undefined;
  return async (content, runner, publishIfNew, onStep) => {
    // The application counts by its event id, so an edited one changes the key, as does any other
    // changed field that JSON keeps.
    const key = JSON.stringify({ ...content, application: content.application.event.id });
    onStep("checking-version");
    const write = () =>
      runner.run(() => async ({ sign, publish }) => {
        if (prepared?.key !== key) {
          onStep("signing");
          // Set only once everything is signed. If signing fails halfway, the next attempt signs
          // all the events again.
          prepared = { key, ...(await signRelease(content, sign)) };
        }
        const { assets, release } = prepared;
        const send = (event: NostrEvent) => publish(event, publicationGroups(event, content.repoCoordinates));
        onStep("publishing-assets");
        // The release waits for all of its assets. If one fails, the release isn't sent and the
        // signed events stay for the next attempt.
        await Promise.all(assets.map(send));
        onStep("publishing-release");
        await send(release);
      });
    await publishIfNew(write);
    // Reached only on success; publishing the same content later signs it anew.
    prepared = undefined;
  };
}
