/*
 * Builds the page a visitor lands on: a hero, the live list of recent repositories, three numbered
 * steps, six reasons and a closing invitation. LandingPage only stacks these sections. The wording
 * of the steps and reasons sits in two constant arrays that the sections map over, so their text
 * is changed there and their layout in the section. No component here holds state; the one live
 * part is RecentlyCreatedRepositories, which gets its repositories by itself. The same pair of
 * buttons closes both the hero and the page.
 */
import {
  ArrowRight,
  GitBranch,
  GitPullRequest,
  KeyRound,
  type LucideIcon,
  Puzzle,
  ServerOff,
  ShieldCheck,
  Terminal,
  UploadCloud,
  UsersRound,
} from "lucide-react";
import { Link } from "react-router";
import { GRASP_INTRODUCTION_URL } from "@/device/built-in-services";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";
import { Button } from "@/ui/controls/button";
import { HomePageHead } from "./home-page-head";
import { RecentlyCreatedRepositories } from "./recently-created-repositories";

/**
 * Plain data for one step; HowItWorksSection turns it into a list item.
 */
interface Step {
  /**
   * Shown as written, leading zero included, and also used as the React key, so two steps must not
   * share one.
   */
  number: string;
  /**
   * The component itself rather than an element, so that the section sets its size when it renders
   * it.
   */
  icon: LucideIcon;
  title: string;
  description: string;
  /**
   * Without it the section draws no button. Of the three steps only the first has one.
   */
  cta?: { label: string; href: string };
}

/**
 * Shown in array order. The numbers are written by hand and not derived from the position, so
 * moving or inserting a step means renumbering the others.
 */
const HOW_IT_WORKS_STEPS: readonly Step[] = [
  {
    number: "01",
    icon: Terminal,
    title: "Install the tavrel CLI",
    description:
      "One command installs the tool together with its git remote helper, on macOS, Linux and Windows.",
    cta: { label: "Install tavrel", href: DOCUMENTATION_LINKS.install },
  },
  {
    number: "02",
    icon: UploadCloud,
    title: "Push your repo to Nostr",
    description:
      "Run tavrel init in any git repository to publish it to Nostr relays. There is no account to sign up for, only a key pair.",
  },
  {
    number: "03",
    icon: GitPullRequest,
    title: "Collaborate over Nostr",
    description:
      "Issues, pull requests and patches all travel over Nostr. Anyone with the tool can contribute, from any client.",
  },
];

/**
 * The title doubles as the React key and has to stay unique. Six entries fill the grid of
 * WhySection evenly, as three rows of two or two rows of three.
 */
const WHY_FEATURES: readonly { icon: LucideIcon; title: string; description: string }[] = [
  {
    icon: ServerOff,
    title: "No central server",
    description: "Code lives on relays you choose: no single point of failure, no platform to shut it down.",
  },
  {
    icon: GitBranch,
    title: "Standard git workflow",
    description:
      "Push, pull, branch and merge as before; tavrel adds the way over Nostr and changes nothing else.",
  },
  {
    icon: KeyRound,
    title: "Your identity travels with you",
    description: "One Nostr key pair is you, here, on the command line and in any other Nostr git client.",
  },
  {
    icon: Puzzle,
    title: "Open ecosystem",
    description: "Works with every client that speaks NIP-34; the whole network can read your repositories.",
  },
  {
    icon: ShieldCheck,
    title: "Censorship-resistant",
    description: "No account to ban and no repository to take down: several relays hold what you publish.",
  },
  {
    icon: UsersRound,
    title: "Permissionless collaboration",
    description: "Anyone can open issues and send patches without asking for access or creating an account.",
  },
];

/** What a visitor sees first: what this is, that it is alive, and where to begin. */
export function LandingPage() {
  // A fragment adds no element of its own, so each section sets its own width: the border and
  // background of "How it works" run across the whole parent, while its content stops at 1280px.
  return (
    <>
      <HomePageHead />
      <Hero />
      <RecentlyCreatedRepositories />
      <HowItWorksSection />
      <WhySection />
      <CallToActionSection />
    </>
  );
}

/**
 * The block span puts the second half of the heading on its own line. JSX drops whitespace around
 * a line break, which is why the space before the GRASP link is written out, and why the colon
 * after it still touches the word.
 */
function Hero() {
  return (
    <section className="mx-auto max-w-3xl px-4 pt-14 pb-8 text-center max-md:pt-10">
      <ForkMark />
      <h1 className="mt-4 text-4xl font-bold tracking-tight text-balance max-md:text-3xl">
        Git collaboration, <span className="block text-accent">without the platform</span>
      </h1>
      <p className="mx-auto mt-4 max-w-2xl text-lg text-balance text-muted">
        Decentralized code collaboration over Nostr and{" "}
        <a
          href={GRASP_INTRODUCTION_URL}
          target="_blank"
          rel="noopener noreferrer"
          className="text-accent underline underline-offset-4"
        >
          GRASP
        </a>
        : no account on a central hosting platform, resistant to censorship, and at home in the git workflow
        you already have.
      </p>
      <BeginButtons />
      <p className="mt-4 text-sm text-muted">Start in your browser · Push code with the tavrel CLI</p>
    </section>
  );
}

/** Two branches that become one. */
function ForkMark() {
  // Both curves end at (32, 39): one runs from (16, 13) by +16 and +26, the other from (48, 13) by
  // -16 and +26, and the second goes on 21 down to (32, 60) as the shared stem. The circles cover
  // the two starts and the junction. With userSpaceOnUse the gradient spans the drawing from (12,
  // 4) to (52, 60), so that lines and circles share one sweep; otherwise each shape would get its
  // own. The gradient is found by its id, which must be unique in the document.
  return (
    <svg viewBox="0 0 64 64" aria-hidden="true" className="mx-auto size-16">
      <linearGradient id="fork-mark" gradientUnits="userSpaceOnUse" x1="12" y1="4" x2="52" y2="60">
        <stop offset="0" stopColor="var(--accent)" />
        <stop offset="1" stopColor="var(--accent-fill)" />
      </linearGradient>
      <path
        d="M16 13c0 17 16 11 16 26M48 13c0 17-16 11-16 26v21"
        fill="none"
        stroke="url(#fork-mark)"
        strokeWidth="5"
        strokeLinecap="round"
      />
      <g fill="url(#fork-mark)">
        <circle cx="16" cy="11" r="7" />
        <circle cx="48" cy="11" r="7" />
        <circle cx="32" cy="40" r="7" />
      </g>
    </svg>
  );
}

/**
 * Rendered twice on the page, by Hero and by CallToActionSection, so nothing in it may carry an
 * id. Browsing goes through the router without a page load; the install link is a plain anchor
 * that the browser follows itself.
 */
function BeginButtons() {
  return (
    <div className="mt-6 flex justify-center gap-3 max-md:flex-col">
      <Button size="lg" asChild>
        <Link to="/search">
          Browse repositories
          <ArrowRight />
        </Link>
      </Button>
      <Button size="lg" variant="outline" asChild>
        <a href={DOCUMENTATION_LINKS.install}>
          <Terminal />
          Install tavrel CLI
        </a>
      </Button>
    </div>
  );
}

/**
 * An ordered list, since the steps build on each other. The icon is renamed to a capitalised Icon
 * because JSX reads a lower-case tag as an HTML element. The id of the heading is what
 * aria-labelledby names the section by, so the two change together.
 */
function HowItWorksSection() {
  return (
    <section aria-labelledby="how-it-works" className="border-y bg-surface">
      <div className="mx-auto max-w-[1280px] px-4 py-12">
        <h2 id="how-it-works" className="text-xl font-semibold">
          How it works
        </h2>
        <p className="text-muted">Three steps from zero to decentralized collaboration</p>
        <ol className="mt-6 grid gap-x-8 gap-y-10 md:grid-cols-3">
          {HOW_IT_WORKS_STEPS.map(({ number, icon: Icon, title, description, cta }) => (
            <li key={number} className="flex flex-col items-start border-t-2 border-accent-fill pt-4">
              <span className="flex items-center gap-2 font-mono text-sm text-accent">
                <Icon aria-hidden className="size-5" />
                {number}
              </span>
              <h3 className="mt-2 text-lg font-semibold">{title}</h3>
              <p className="mt-1 text-muted">{description}</p>
              {cta && (
                <Button variant="outline" asChild className="mt-4">
                  <a href={cta.href}>{cta.label}</a>
                </Button>
              )}
            </li>
          ))}
        </ol>
      </div>
    </section>
  );
}

/**
 * Unordered, unlike the steps: the reasons can be read in any order. The icons are hidden from
 * screen readers, as the title beside each already says what matters.
 */
function WhySection() {
  return (
    <section aria-labelledby="why" className="mx-auto max-w-[1280px] px-4 py-12">
      <h2 id="why" className="text-xl font-semibold">
        Why tavrel?
      </h2>
      <p className="text-muted">Git collaboration that belongs to you, not a platform</p>
      <ul className="mt-6 grid gap-x-8 gap-y-6 sm:grid-cols-2 lg:grid-cols-3">
        {WHY_FEATURES.map(({ icon: Icon, title, description }) => (
          <li key={title} className="flex gap-3">
            <Icon aria-hidden className="mt-0.5 size-5 shrink-0 text-accent" />
            <div>
              <h3 className="font-semibold">{title}</h3>
              <p className="mt-0.5 text-muted">{description}</p>
            </div>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Repeats the buttons of the hero for those who have read to the end, so that they need not scroll
 * back up.
 */
function CallToActionSection() {
  return (
    <section aria-labelledby="begin" className="mx-auto max-w-[1280px] px-4 pt-4">
      <div className="rounded-lg border bg-accent-soft px-4 py-10 text-center">
        <h2 id="begin" className="text-xl font-semibold">
          Your code, your keys, your servers
        </h2>
        <p className="mt-1 text-muted">Look around without signing in, or bring a repository of your own.</p>
        <BeginButtons />
      </div>
    </section>
  );
}
