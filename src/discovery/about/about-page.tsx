/*
 * Renders the static page that explains the project, as one article put together from section
 * components in reading order. The sections take no props, hold no state and load nothing, so they
 * depend on one another only through the order in which AboutPage places them. Addresses come from
 * shared constants: places inside the app are reached with Link and paths built from MAKERS, while
 * the addresses taken whole from constants use plain anchors. The same feedback banner appears
 * near the top and again at the end.
 */
import type { ReactNode } from "react";
import { Link } from "react-router";
import {
  EVENT_VIEWER_URL,
  HASHTREE_GIT_VIEWER_URL,
  HASHTREE_PROJECT_URL,
  MAKERS,
  NIP34_URL,
} from "@/device/built-in-services";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";
import { PageHead } from "@/ui/page-head";
import { FeedbackBanner } from "./feedback-banner";
import "./about-page.css";

/** Why and how people work on git repositories over Nostr. */
export function AboutPage() {
  // The sections form one argument, from the need through the opportunity and the principles to
  // the solution and what may follow, so moving one changes how its neighbours read. The second
  // banner stands directly after Future because that section ends by asking readers to tell their
  // ideas, and the banner gives the places to do so.
  return (
    <>
      <PageHead
        bare
        title="About — tavrel"
        description="About the tavrel ecosystem: NIP-34, GRASP, and decentralized git collaboration over Nostr."
      />
      <article className="about-prose mx-auto max-w-2xl px-4 py-10 max-md:py-6">
        <Introduction />
        <FeedbackBanner />
        <Need />
        <Opportunity />
        <Philosophy />
        <Solution />
        <Future />
        <FeedbackBanner />
      </article>
    </>
  );
}

/**
 * Holds the page's only h1; the sections after it start at h3 and go down to h4. The paths given
 * to Link begin with a slash, so they lead to the same place whatever route the page is shown
 * under. The explicit {" "} pieces are needed because JSX drops white space around a line break,
 * and without them a link would stick to the word before or after it.
 */
function Introduction() {
  return (
    <>
      <h1>About</h1>
      <p>
        Brambleport belongs to a family of tools for working on git repositories together over Nostr. They
        have no platform in common, only two agreements: <a href={NIP34_URL}>NIP-34</a>, which says how
        repositories, issues and patches are written as Nostr events, and{" "}
        <a href={DOCUMENTATION_LINKS.grasp}>GRASP</a>, which says how servers host the code.
      </p>
      <p>
        <Link to={`/${MAKERS}`}>The makers</Link> look after this web client, the command-line tool{" "}
        <a href={DOCUMENTATION_LINKS.home}>tavrel</a> and a{" "}
        <a href={DOCUMENTATION_LINKS.selfHostGrasp}>GRASP server that you can host yourself</a>. What you
        publish with one of them can be read with any other: in{" "}
        <Link to={`/${MAKERS}/brambleport`}>this client</Link>, from the{" "}
        <Link to={`/${MAKERS}/tavrel`}>terminal</Link>, in a{" "}
        <a href={HASHTREE_GIT_VIEWER_URL}>viewer of repositories kept in hashtree</a>, or in a{" "}
        <a href={EVENT_VIEWER_URL}>general viewer of Nostr events</a>.
      </p>
    </>
  );
}

/**
 * Plain text without links or constants. It names the problem that the next section answers: the
 * code survives in every clone, but the discussion around it doesn't. The fragment adds no element
 * of its own, so the heading and paragraphs become direct children of the article, as in the other
 * sections.
 */
function Need() {
  return (
    <>
      <h3>The need</h3>
      <p>
        Git itself has no centre: every clone is whole. What grew around it has one. Issues, reviews, releases
        and the list of who may push lie with a few companies, and so does the account under which you are
        known for your work.
      </p>
      <p>
        Most days that is convenient. Then an account is closed, a country is cut off, prices change or a
        service ends, and years of discussion are gone though everybody still has the code.
      </p>
    </>
  );
}

/**
 * Builds up in steps: first keys and signatures, then relays, and only then why both suit git. The
 * paragraph that starts with "That suits git well" refers back to the two before it, so they have
 * to stay ahead of it.
 */
function Opportunity() {
  return (
    <>
      <h3>The opportunity</h3>
      <p>
        Nostr gives people a key pair in place of an account. Whatever they sign can be checked by anybody,
        wherever it was kept meanwhile.
      </p>
      <p>
        Relays pass these signed events on. They are simple to run and easy to replace; nobody needs a
        particular one, since the same event can lie on many.
      </p>
      <p>
        That suits git well. Commits are already named by their content, so a server can't change them unseen.
        All that is missing is a trustworthy word on which commit a branch stands for, and a signature gives
        that.
      </p>
      <p>
        People who use Nostr for other things bring their names, the people they follow and their wallets
        along. A first contribution begins without a form to fill in.
      </p>
      <p>
        And because nobody owns the meeting place, anybody can build a better client for it, or a small one
        for a single purpose, without asking for access.
      </p>
    </>
  );
}

/**
 * The sentence above the list gives the number of principles in words, so adding or removing an
 * item means changing "Three" too.
 */
function Philosophy() {
  return (
    <>
      <h3>The philosophy of NIP-34</h3>
      <p>Three principles keep the agreement small:</p>
      <ul>
        <li>
          <strong>Git stays git.</strong> Code moves with git's own protocol, and no commit looks different
          for having travelled over Nostr.
        </li>
        <li>
          <strong>Say only what has to be shared.</strong> Repositories, patches, issues and their state are
          events; how they are shown is left to each client.
        </li>
        <li>
          <strong>Maintainers decide for their own repository.</strong> Everybody may speak; whose word
          changes something follows from signatures, not from who runs a server.
        </li>
      </ul>
    </>
  );
}

function Solution() {
  return (
    <>
      <h3>The solution</h3>
      <h4>NIP-34</h4>
      <p>
        A maintainer announces a repository with one event: its name, where it can be cloned, and on which
        relays people talk about it. Others find it by that announcement.
      </p>
      <p>
        A second event says where its branches and tags stand. Clients compare every server with it, and so
        notice one that is behind, or lies.
      </p>
      <p>
        Everything else refers to the announcement, so a repository can move to other servers and relays
        without losing a word.
      </p>
      <p>With it come:</p>
      <ul>
        <li>issues and discussions that anybody can open</li>
        <li>patches and pull requests, also from people without a server</li>
        <li>labels and states that follow the maintainers' word</li>
        <li>several maintainers, each with a key of their own</li>
      </ul>

      <h4>GRASP</h4>
      <p>
        Someone has to keep the code at hand. A GRASP server is a git server and a Nostr relay in one, and
        takes its orders from signed events.
      </p>
      <p>
        It accepts a push when a maintainer has signed the state that the push leads to. There are no accounts
        and no passwords on the server.
      </p>
      <p>A repository can lie on several of them at the same time. If one goes away, the others go on.</p>
      <p>Such a server:</p>
      <ul>
        <li>hosts whatever repositories its operator admits</li>
        <li>serves plain git, so that every git client can clone from it</li>
        <li>keeps the issues and patches beside the code</li>
        <li>fetches from its peers what it has missed</li>
        <li>can be replaced without telling those who clone</li>
      </ul>
      <p>
        Read the <a href={DOCUMENTATION_LINKS.grasp}>overview of the protocol</a>, or set up the{" "}
        <a href={DOCUMENTATION_LINKS.selfHostGrasp}>reference server</a>.
      </p>

      <h4>Git with tavrel</h4>
      <p>Once tavrel is installed, git understands addresses that begin with "nostr://":</p>
      <ul>
        <GitCommand command="git clone nostr://…">
          fetches a repository from whichever server has it
        </GitCommand>
        <GitCommand command="git push">
          signs the new state and sends the commits to all its servers
        </GitCommand>
        <GitCommand command="git pull">takes what the maintainers signed, whoever serves it</GitCommand>
        <GitCommand command="git push origin pr/my-change">opens a pull request</GitCommand>
      </ul>
      <p>Everything else about git stays as you know it.</p>
    </>
  );
}

/**
 * One entry of the list of commands: the command in code type, then its explanation passed as
 * children, with a blank between them. It returns a bare li, so it has to be placed inside a list
 * element. The command is only displayed; nothing runs or copies it.
 */
function GitCommand({ command, children }: { command: string; children: ReactNode }) {
  return (
    <li>
      <code>{command}</code> {children}
    </li>
  );
}

/**
 * The long part about pipelines sits in a details element without the open attribute, so it starts
 * folded and the browser itself keeps track of whether it is open; no React state is needed. The
 * text separates what works already from what is still an idea, and that distinction has to be
 * kept up to date by hand. The last line asks for ideas, which the banner placed after this
 * section picks up.
 */
function Future() {
  return (
    <>
      <h3>Future improvements</h3>
      <h4>CI/CD pipelines run by data vending machines</h4>
      <p>
        On Nostr a job can be offered to whoever wants to do it: a data vending machine takes a request, does
        the work and is paid for it. Tests and builds suit that well.
      </p>
      <details>
        <summary>Read more about the CI/CD vision</summary>
        <h4>Levels of trust</h4>
        <ul>
          <li>A result from a machine that a maintainer runs counts like their own word.</li>
          <li>One from a service that a maintainer asked for counts as far as that service is trusted.</li>
          <li>Results of strangers count when several of them agree.</li>
        </ul>
        <h4>Watchers with wallets of their own</h4>
        <p>
          An agent could watch a repository, request the jobs that its workflows name and pay for them from a
          small wallet that its maintainers fill.
        </p>
        <p>It needs no right to push, so all it could lose is what lies in that wallet.</p>
        <h4>Progress to date</h4>
        <p>
          Repositories can already be served by CI coordinators: see how{" "}
          <Link to={`/${MAKERS}/brambleport`}>this client</Link> is tested on{" "}
          <Link to={`/${MAKERS}/brambleport/actions`}>its actions page</Link>.{" "}
          <em>Paying for single jobs is still an idea.</em>
        </p>
        <h4>Web apps straight from a job</h4>
        <p>
          What a job builds could be published at once, addressed by its content as{" "}
          <a href={HASHTREE_PROJECT_URL}>hashtree</a> does it, and signed by whoever releases it.
        </p>
      </details>
      <h4>Other opportunities</h4>
      <p>What would you build on this? Tell us.</p>
    </>
  );
}
