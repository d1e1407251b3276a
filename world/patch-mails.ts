/*
 * Has git write commits as patch mails, pairs each mail with tags read from the raw commit object,
 * and signs such a pair as an event. The id in a mail's first line links the two.
 */
import { PATCH_KIND } from "../src/events/event-kinds";
import { git } from "./git";
import { person } from "./people";

export interface PatchMail {
  content: string;
  /** How its publisher names the commit that it was made from. */
  tags: string[][];
}

/** "Ada <ada@example.org> 1700000000 +0130", with the time zone in minutes. */
function identityTag(role: string, identity: string): string[] {
  const [, name = "", email = "", time = "", sign, hours, minutes] =
    /^(.*?) ?<(.*)> (\d+) ([+-])(\d\d)(\d\d)$/.exec(identity) ?? [];
  // "+0130" gives 1 * 60 + 30 = 90, and "-0130" gives -90.
  const offset = (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
  return [role, name, email, time, String(offset)];
}

async function commitTags(folder: string, id: string): Promise<string[][]> {
  const commit = await git(folder, ["cat-file", "commit", id]);
  const end = commit.indexOf("\n\n");
  // A header such as a signature runs over several lines, the later ones starting with a space.
  // Joining them by a NUL keeps each header whole through the split; `header` puts the line breaks
  // back.
  const headers = commit.slice(0, end).replaceAll("\n ", "\0").split("\n");
  // A merge yields its first parent only, and an absent header an empty string.
  const header = (name: string) =>
    headers
      .find((line) => line.startsWith(`${name} `))
      ?.slice(name.length + 1)
      .replaceAll("\0", "\n") ?? "";
  return [
    ["commit", id],
    ["parent-commit", header("parent")],
    ["commit-pgp-sig", header("gpgsig")],
    ["description", commit.slice(end + 2)],
    identityTag("author", header("author")),
    identityTag("committer", header("committer")),
  ];
}

/** The mails that `git format-patch` writes of some commits, oldest first. */
export async function patchMails(
  folder: string,
  range: string,
  options: string[] = [],
): Promise<PatchMail[]> {
  const series = await git(folder, ["format-patch", "--stdout", ...options, range]);
  // The lookahead consumes nothing, so each mail keeps its "From " line, whose characters 5 to 44
  // are the commit id.
  const mails = series.split(/^(?=From [0-9a-f]{40} )/m).filter((mail) => mail !== "");
  return Promise.all(
    mails.map(async (content) => ({ content, tags: await commitTags(folder, content.slice(5, 45)) })),
  );
}

export const publishPatch = ({ content, tags }: PatchMail) =>
  person("ada").sign({ kind: PATCH_KIND, created_at: 1_700_000_000, content, tags });
