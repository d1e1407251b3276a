/*
 * Holds the cast of the sample world and answers who someone is when they sign a commit. Each
 * entry joins a person, made from a short name, with the words and picture of a profile. The short
 * name is the link between the parts: other sample data refers to people by it, and identityOf
 * looks them up by it.
 */
import { type Person, person } from "../people";
import type { Identity } from "./build-repository";
import { drawPortrait, type Looks } from "./portrait";

/**
 * A person together with what their profile shows. The list is built when the module loads,
 * portraits included.
 */
export interface Inhabitant {
  /**
   * Its name is the short one, such as ada, and must be unique here, because a lookup stops at the
   * first match.
   */
  person: Person;
  fullName: string;
  about: string;
  /**
   * The SVG markup itself, as drawPortrait returns it, not the address of an image.
   */
  picture: string;
}

/**
 * The name goes to person and is what identityOf compares later, so changing it also means
 * changing the places that refer to it, such as the leads and maintainers of the repository plans.
 */
function inhabitant(name: string, fullName: string, about: string, looks: Looks): Inhabitant {
  return { person: person(name), fullName, about, picture: drawPortrait(looks) };
}

/** The people of the sample world. Ada and Ben are members of the private server. */
export const inhabitants: readonly Inhabitant[] = [
  inhabitant("ada", "Ada Quill", "Writes small tools and long letters. Keeps hedgerow.", {
    background: "#f1d9ea",
    skin: "#f0c9a8",
    hair: "#5b2a1e",
    shirt: "#8b2874",
    style: "bun",
    glasses: true,
  }),
  inhabitant("ben", "Ben Achterberg", "Releases on Fridays, sleeps on Fridays.", {
    background: "#d7e6f2",
    skin: "#e9b98f",
    hair: "#b5651d",
    shirt: "#1f4e79",
    style: "short",
    beard: true,
  }),
  inhabitant("chioma", "Chioma Eze", "Documentation first. Tea in between.", {
    background: "#fbe7c6",
    skin: "#7a4a2b",
    hair: "#1d1513",
    shirt: "#c1502e",
    style: "curls",
  }),
  inhabitant("dmitri", "Dmitri Volkov", "I read every issue, eventually.", {
    background: "#dfe3ea",
    skin: "#f2d3bb",
    hair: "#3b3b44",
    shirt: "#4a5568",
    style: "bald",
    glasses: true,
    beard: true,
  }),
  inhabitant("elif", "Elif Aydın", "Search, words, and the words people search for.", {
    background: "#d5efe4",
    skin: "#e3b48c",
    hair: "#1f6f5c",
    shirt: "#17443a",
    style: "scarf",
  }),
  inhabitant("farid", "Farid Mansouri", "Making it faster until it breaks. Then making it work.", {
    background: "#f6dcd2",
    skin: "#c98f62",
    hair: "#221a18",
    shirt: "#7b341e",
    style: "short",
  }),
  inhabitant("grace", "Grace Pentland", "Sailor with a compiler. Tides, tables, weather.", {
    background: "#cfe3ee",
    skin: "#f3cdb0",
    hair: "#c9c4bd",
    shirt: "#23506b",
    style: "long",
    glasses: true,
  }),
  inhabitant("hiro", "Hiro Tanabe", "Reports bugs with pictures.", {
    background: "#e6e0f5",
    skin: "#f0cfa6",
    hair: "#17151c",
    shirt: "#5b45c2",
    style: "long",
  }),
  inhabitant("ines", "Inês Carvalho", "Gardens, spreadsheets, garden spreadsheets.", {
    background: "#e0efcf",
    skin: "#d9a679",
    hair: "#6b3a22",
    shirt: "#3f6b21",
    style: "curls",
    glasses: true,
  }),
  inhabitant("jonas", "Jonas Lindqvist", "One pull request at a time.", {
    background: "#f5eecb",
    skin: "#f6d5bd",
    hair: "#d9a441",
    shirt: "#2d6a6a",
    style: "short",
    beard: true,
  }),
];

/** How someone signs commits. */
export function identityOf(name: string): Identity {
  // Someone who isn't in the list keeps the given name as their full name, so an unknown author
  // doesn't fail.
  const fullName = inhabitants.find((one) => one.person.name === name)?.fullName ?? name;
  // The mailbox is made from the short name, which has no spaces or accents in this list, unlike
  // the full names.
  return { name: fullName, email: `${name}@people.example` };
}
