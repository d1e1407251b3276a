/*
 * Turns fixed plans of applications into signed events: for each application its description, then
 * for each release the downloadable files and the release itself. The icons and screenshots are
 * drawn as SVG, while the downloads are git archives of the repository's own folder at the
 * release's ref. Bytes pass through the caller's `store`, whose returned address and hash go into
 * the events. The order matters inside a release, because it refers to its files by the ids they
 * get when signed.
 */
import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { NostrEvent } from "nostr-tools/pure";
import {
  SoftwareApplicationFactory,
  SoftwareAssetFactory,
  SoftwareReleaseFactory,
} from "../../src/events/software/software-event-factories";
import { git } from "../git";
import { person } from "../people";
import type { Setting } from "./topic-events";

interface ReleasePlan {
  version: string;
  channel: "main" | "beta" | "nightly";
  /**
   * Counted back from the setting's `now`, not from the moment of the call.
   */
  daysAgo: number;
  /** The tag or branch it was built from. */
  ref: string;
  /**
   * Markdown, in which a name in braces, such as {hiro}, becomes a mention of that person.
   */
  notes: string;
  /** What each file is for; none for everybody. */
  platforms: string[];
}

interface SoftwarePlan {
  /**
   * Part of the application's coordinate and the start of its file names.
   */
  appId: string;
  name: string;
  /**
   * A name that person() can look up. This person signs the application, its files and its
   * releases.
   */
  publisher: string;
  summary: string;
  description: string;
  /**
   * Goes straight into the SVG as a fill, so it must be a colour that SVG understands.
   */
  colour: string;
  /** The lines of text on each screenshot. */
  screenshots: string[][];
  topics: string[];
  license: string;
  /**
   * The application is dated 160 days ago, so a release should not be older than that.
   */
  releases: ReleasePlan[];
}

/**
 * Keyed by the repository's id. One repository may carry several applications by different
 * publishers, and an id without an entry simply has no software.
 */
const plans: Record<string, SoftwarePlan[]> = {
  hedgerow: [
    {
      appId: "hedgerow",
      name: "Hedgerow",
      publisher: "ada",
      summary: "Makes a site of a folder of pages",
      description:
        "Write in Markdown, run one command, upload the folder.\n\n- No plug-ins, no themes to install\n- Search and a feed on every site\n- Addresses that stay, whatever you rename",
      colour: "#3f6b21",
      screenshots: [
        ["$ hedgerow pages/ site/", "", "  212 pages", "  search.json   41 KB", "  built in 0.2 s"],
        ["The river in April", "", "Otters were back before", "the willows had leaves."],
      ],
      topics: ["markdown", "static-site"],
      license: "MIT",
      releases: [
        {
          version: "1.2-beta",
          channel: "beta",
          daysAgo: 2,
          ref: "feeds",
          notes: "Every site gets a feed of its newest pages. **Please try it on a copy of your site.**",
          platforms: [],
        },
        {
          version: "1.1",
          channel: "main",
          daysAgo: 4,
          ref: "v1.1",
          notes:
            "## New\n\n- Pages are built side by side: large sites take a third of the time\n- Dates are written the way the reader's language does\n- Front matter may end in `...`\n\n## Before you update\n\nNothing to do. Thank you, {hiro} and {chioma}!",
          platforms: ["linux-x86_64", "darwin-arm64", "windows-x86_64"],
        },
        {
          version: "1.0",
          channel: "main",
          daysAgo: 150,
          ref: "v1.0",
          notes: "Nothing new in this one: it says that the format of the front matter stays.",
          platforms: ["linux-x86_64"],
        },
      ],
    },
  ],
  tidewater: [
    {
      appId: "tidewater",
      name: "Tidewater",
      publisher: "grace",
      summary: "Tides for a few harbours, without a signal",
      description: "Works out high and low water on your own machine. **Not for navigation.**",
      colour: "#23506b",
      screenshots: [["$ tidewater lerwick", "", "03:12 UTC  low   0.61 m", "09:24 UTC  high  2.04 m"]],
      topics: ["tides", "sailing"],
      license: "GPL-3.0-or-later",
      releases: [
        {
          version: "2.3",
          channel: "main",
          daysAgo: 18,
          ref: "v2.3",
          notes: "Names the time zone beside each time.",
          platforms: ["linux-x86_64", "linux-aarch64"],
        },
      ],
    },
    {
      appId: "tidewater-watch",
      name: "Tidewater for the wrist",
      publisher: "jonas",
      summary: "The next high water, and nothing else",
      description: "",
      colour: "#7b341e",
      screenshots: [],
      topics: [],
      license: "GPL-3.0-or-later",
      releases: [
        {
          version: "0.4",
          channel: "nightly",
          daysAgo: 6,
          ref: "main",
          notes: "",
          platforms: ["android-arm64-v8a"],
        },
      ],
    },
  ],
};

/**
 * The text goes into the markup as it is, so the letter must not be "<" or "&". The same holds for
 * the lines of a screenshot.
 */
function drawIcon(colour: string, letter: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96"><rect width="96" height="96" fill="${colour}"/>
<text x="48" y="66" font-family="Georgia, serif" font-size="54" text-anchor="middle" fill="#fff">${letter}</text></svg>`;
}

function drawScreenshot(colour: string, lines: readonly string[]): string {
  // Baselines start at 92, below the coloured bar, and step by 30: the fourth line sits at 182.
  // The seventh, at 272, is the last that fits the height of 300. Preserved spaces keep the
  // indentation of terminal output.
  const texts = lines.map((line, i) => `<text x="32" y="${92 + i * 30}" xml:space="preserve">${line}</text>`);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="300" viewBox="0 0 480 300">
<rect width="480" height="300" fill="#fbfaf7"/><rect width="480" height="40" fill="${colour}"/>
<g fill="#fff"><circle cx="22" cy="20" r="6"/><circle cx="42" cy="20" r="6"/><circle cx="62" cy="20" r="6"/></g>
<g font-family="monospace" font-size="19" fill="#2a2430">${texts.join("")}</g></svg>`;
}

async function archive(
  folder: string,
  format: "tar.gz" | "zip",
  prefix: string,
  ref: string,
): Promise<Buffer> {
  // A random name, because repositories are composed side by side and may write archives at the
  // same time.
  const file = join(tmpdir(), `${randomUUID()}.${format}`);
  // Git writes to a file because the helper hands back text, which would not do for binary data.
  // The prefix makes everything unpack into one folder.
  await git(folder, ["archive", `--format=${format}`, `--prefix=${prefix}/`, "-o", file, ref]);
  const bytes = await readFile(file);
  await rm(file);
  return bytes;
}

/** A file on a media server. */
export interface StoredFile {
  bytes: Buffer;
  type: string;
}

/** The applications that people build from a repository, with releases whose files can be downloaded. */
export async function softwareEvents(
  repository: string,
  { now, folder, coordinates, relay }: Setting,
  /** Gives the file's address and hash. */
  store: (file: StoredFile) => { url: string; sha256: string },
): Promise<NostrEvent[]> {
  const events: NostrEvent[] = [];
  // Events refer to pictures by address alone, so the hash is dropped here.
  const storePicture = (svg: string) => store({ bytes: Buffer.from(svg), type: "image/svg+xml" }).url;
  for (const plan of plans[repository] ?? []) {
    const { appId, name, colour, summary, description, screenshots, topics, license, releases } = plan;
    const publisher = person(plan.publisher);
    // Platforms are gathered from the releases and repeats are passed on: Hedgerow lists
    // linux-x86_64 twice, from 1.1 and 1.0.
    const application = await SoftwareApplicationFactory.create({
      appId,
      name,
      summary,
      description,
      icon: storePicture(drawIcon(colour, name.slice(0, 1))),
      images: screenshots.map((lines) => storePicture(drawScreenshot(colour, lines))),
      topics,
      platforms: releases.flatMap(({ platforms }) => platforms),
      repository: `nostr://${publisher.npub}/${repository}`,
      license,
      repoCoordinates: coordinates,
      relayHint: relay,
      createdAt: now - 160 * 86_400,
    });
    events.push(publisher.sign(application));

    // The coordinate has the form kind:pubkey:identifier, so it must carry the key that signed the
    // application above. Files and releases both point back through it.
    const ofApplication = {
      applicationCoordinate: `32267:${publisher.pubkey}:${appId}`,
      appId,
      relayHint: relay,
    };
    for (const { version, channel, daysAgo, ref, notes, platforms } of releases) {
      // Shared by the release and its files.
      const createdAt = now - daysAgo * 86_400;
      const assets: NostrEvent[] = [];
      // With no platforms the loop still runs once, with undefined, and yields a single file for
      // everybody.
      for (const platform of platforms.length > 0 ? platforms : [undefined]) {
        const format = platform?.startsWith("windows") ? "zip" : "tar.gz";
        // Leaves out a missing platform: "hedgerow-1.2-beta" for everybody,
        // "hedgerow-1.1-windows-x86_64" for one system. The same name serves as the folder inside
        // the archive.
        const filename = [appId, version, platform].filter(Boolean).join("-");
        const type = format === "zip" ? "application/zip" : "application/gzip";
        // The files of a release hold the same source and differ in folder name and format, which
        // gives them different hashes.
        const bytes = await archive(folder, format, filename, ref);
        const asset = await SoftwareAssetFactory.create({
          ...ofApplication,
          ...store({ bytes, type }),
          version,
          filename: `${filename}.${format}`,
          mimeType: type,
          size: bytes.length,
          platforms: platform ? [platform] : [],
          supportedNips: [],
          apkCertificateHashes: [],
          createdAt,
        });
        // Signed right away, since the release below needs the ids.
        assets.push(publisher.sign(asset));
      }
      // The suffix ^{commit} resolves an annotated tag to the commit behind it; a branch already
      // names one. The pattern for mentions takes lower-case names only, and leaves other text in
      // braces alone.
      const release = await SoftwareReleaseFactory.create({
        ...ofApplication,
        version,
        channel,
        commit: await git(folder, ["rev-parse", `${ref}^{commit}`]),
        notes: notes.replace(/\{([a-z]+)\}/g, (_, who: string) => `nostr:${person(who).npub}`),
        assets: assets.map(({ id }) => ({ eventId: id, relayHint: relay })),
        createdAt,
      });
      // Files go before the release that refers to them.
      events.push(...assets, publisher.sign(release));
    }
  }
  return events;
}
