/*
 * Lists the repositories of the sample world, with who runs them, how to get their code and what
 * people say in them. Plans hold functions rather than results, so no history is built and no talk
 * is read until someone calls for it. Most histories and talks come from a story with the same id;
 * the large collection of islands makes up its issues by arithmetic instead.
 */
import { buildArchipelago, islandName, seaOf } from "./archipelago";
import { identityOf, inhabitants } from "./inhabitants";
import { borrowOwnHistory } from "./own-history";
import { buildStory } from "./story";
import { readTalk, type Topic } from "./talk";
import { buildThicket } from "./thicket";

/**
 * People are given by the short names of the inhabitants.
 */
export interface RepositoryPlan {
  id: string;
  description: string;
  topics: string[];
  lead: string;
  maintainers: string[];
  moderators: string[];
  /** Days since the lead announced it. */
  announced: number;
  /** Where its code lives: on GRASP servers, there and on a plain git host, or on the private GRASP server. */
  hosting: "grasp" | "grasp and git" | "private";
  /** Whether the lead has asked the CI service to run its workflows. */
  usesCi?: boolean;
  /** The bare repository to serve; nothing when it can't be had here. */
  build(now: number): Promise<string | undefined>;
  /**
   * Topics are dated in days before now, not by fixed dates.
   */
  talk(): Topic[];
}

/** Corrections as they come in for a large collection of facts. */
function talkOfIslands(): Topic[] {
  // The percent sign stands for the island's name. Only the first one in a title is replaced, and
  // none in a text.
  const reports: [title: string, text: string, label: string][] = [
    ["% has no ferry in winter", "From November to March one has to ask the postman.", "access"],
    [
      "The highest point of % is a lighthouse",
      "Does that count? The rock itself is four metres lower.",
      "heights",
    ],
    [
      "% and the rock beside it are one island at low tide",
      "I walked across on Sunday, in boots.",
      "position",
    ],
    [
      "Nobody lives on % any more",
      "The last family moved to the mainland in spring. The sheep stayed.",
      "people",
    ],
    [
      "% lies further north than it says",
      "My receiver and two paper charts agree with each other, and not with us.",
      "position",
    ],
    ["There is a second harbour on %", "On the western side, only at high water.", "access"],
    ["People on % spell it differently", "The sign on the pier has one letter more.", "names"],
    ["Is % still an island?", "There has been a bridge since last year.", "question"],
  ];
  const replies = [
    "I can ask there next week.",
    "The chart of 2022 agrees.",
    "Do you have a picture?",
    "Thank you, corrected.",
  ];
  const people = inhabitants.map((one) => one.person.name);
  // Wraps around, so any whole number from zero up gives a person.
  const someone = (i: number) => people[i % people.length] ?? "ada";
  return Array.from({ length: 260 }, (_, i) => {
    // Steps of five through eight reports use each of them once in every eight issues, without
    // following their order.
    const [title = "", text = "", label = ""] = reports[(i * 5) % reports.length] ?? [];
    // 4243 shares no factor with 20,000, so the 260 issues concern different islands. The limit is
    // the number of islands in the archipelago and must not exceed it, or an issue could name one
    // without a file.
    const number = (i * 4243) % 20_000;
    // Grows with i, so the newest issue comes first. The last is about 337 days old, well within
    // the 700 days since the announcement.
    const daysAgo = 0.4 + i * 1.3 + (i % 7) / 10;
    // The 13 newest stay open, and after them those whose number divides by nine.
    const isDone = i > 12 && i % 9 !== 0;
    // Issue 15 is 20 days old and about island 3645 in the Drift Sea. Its one remark came 18 days
    // ago and it was closed 10 days ago. Remarks fall at 0.9, 0.8 and 0.7 of the age and the
    // closing step at 0.5, so nothing is said after the end.
    return {
      kind: "issue",
      author: someone(i * 3 + 1),
      daysAgo,
      labels: [label, ...(i % 11 === 0 ? ["help wanted"] : [])],
      title: title.replace("%", islandName(number)),
      text: `${text}\n\n*${islandName(number)}, ${seaOf(number)}*`,
      likedBy: i % 13 === 0 ? [someone(i), someone(i + 4)] : [],
      zaps: [],
      remarks: Array.from({ length: (i * 7) % 4 }, (_, j) => ({
        author: someone(i + j * 3),
        daysAgo: daysAgo * (0.9 - j * 0.1),
        text: replies[(i + j) % replies.length] ?? "",
        depth: 1,
        likedBy: [],
        zaps: [],
      })),
      steps: isDone
        ? [{ what: i % 5 === 0 ? "closed" : "resolved", author: "grace", daysAgo: daysAgo * 0.5 }]
        : [],
    };
  });
}

/**
 * The parts shared by repositories whose id names both their story and their talk. Spread it first
 * in a plan, so that later fields win, as the moderators of hedgerow do.
 */
const told = (id: string) => ({
  id,
  moderators: [],
  // Gets identityOf so that the short names in a story can become commit authors.
  build: (now: number) => buildStory(id, now, identityOf),
  talk: () => readTalk(id),
});

export const repositoryPlans: readonly RepositoryPlan[] = [
  {
    ...told("hedgerow"),
    description: "A site generator for people who write more than they configure",
    topics: ["markdown", "static-site", "typescript"],
    lead: "ada",
    maintainers: ["ben", "chioma"],
    moderators: ["dmitri"],
    announced: 410,
    hosting: "grasp",
    usesCi: true,
  },
  {
    id: "brambleport",
    description: "Collaborate on git repositories over Nostr, in one web page",
    topics: ["nostr", "git", "typescript"],
    lead: "chioma",
    maintainers: ["ada", "farid"],
    moderators: [],
    announced: 80,
    hosting: "grasp",
    build: borrowOwnHistory,
    talk: () => readTalk("brambleport"),
  },
  {
    ...told("tidewater"),
    description: "High and low water for a few harbours, worked out on your own machine",
    topics: ["tides", "sailing", "python"],
    lead: "grace",
    maintainers: ["jonas"],
    announced: 380,
    hosting: "grasp and git",
  },
  {
    ...told("kettle"),
    description: "A timer for the terminal",
    topics: ["cli", "rust"],
    lead: "chioma",
    maintainers: [],
    announced: 208,
    hosting: "grasp",
  },
  {
    ...told("seed-library"),
    description: "What is in the drawer, and how to borrow it",
    topics: ["garden", "data"],
    lead: "ines",
    maintainers: ["elif"],
    announced: 158,
    hosting: "grasp",
  },
  {
    id: "archipelago",
    description: "Every island of forty seas, one file each",
    topics: ["data", "geography"],
    lead: "grace",
    maintainers: ["hiro", "jonas"],
    moderators: ["ines"],
    announced: 700,
    hosting: "grasp",
    // Takes no present time, since this history has fixed dates. The order of the inhabitants
    // decides who wrote which commit.
    build: () => buildArchipelago(inhabitants.map((one) => identityOf(one.person.name))),
    talk: talkOfIslands,
  },
  {
    id: "thicket",
    description: "Everything that trips up programs that read repositories",
    topics: ["testing"],
    lead: "hiro",
    maintainers: [],
    moderators: [],
    announced: 299,
    hosting: "grasp",
    build: (now) => buildThicket(now, identityOf("hiro")),
    // Has code to look at but no conversation.
    talk: () => [],
  },
  {
    ...told("field-notes"),
    description: "Places we aren't telling anyone about yet",
    topics: [],
    lead: "ada",
    maintainers: ["ben"],
    announced: 89,
    hosting: "private",
  },
];
