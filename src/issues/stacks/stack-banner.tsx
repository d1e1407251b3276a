/*
 * Draws the list of pull requests that one belongs with, or nothing when there is no such list.
 * The banner turns the stack map into a titled list of members, and each member row looks up its
 * own status and links to its page. Whether the stack is doubtful or a chain decides the colors,
 * the icon and the line between rows.
 */
import { Layers, TriangleAlert } from "lucide-react";
import { useMemo } from "react";
import { Link } from "react-router";
import type { PrStackMap } from "@/events/threads/pull-request-stacks";
import { toNevent } from "@/links/event-reference";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { StatusIcon } from "@/repo/items/item-status";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Name, nameText } from "@/ui/name";
import { type ShownStack, shownStack } from "./shown-stack";

/** Where a pull request stands among those that build on one another; nothing for one that stands alone. */
export function PrStackBanner({
  stacks,
  prId,
  standsAlone,
}: {
  /**
   * A memo dependency, so it should keep its identity while nothing in it changes.
   */
  stacks: PrStackMap;
  prId: string;
  /** History tells that it brings no commits of others, whatever it seemed to stand on. */
  standsAlone: boolean;
}) {
  const stack = useMemo(() => {
    // Only the entry that says what this one stands on is dropped, from a copy. Entries of its
    // children stay: with "b<a" and "c<b", b loses a but c still stands on b.
    const known = standsAlone ? new Map([...stacks].filter(([id]) => id !== prId)) : stacks;
    return shownStack(known, prId);
  }, [stacks, prId, standsAlone]);
  // Comes after the hook, which has to run on every render.
  if (!stack) return null;
  const { title, caption, isDoubtful, members } = stack;
  const Icon = isDoubtful ? TriangleAlert : Layers;
  return (
    <section
      aria-label={title}
      className={mergeClassNames(
        "rounded-lg border px-3 py-2.5",
        isDoubtful ? "border-warning/30 bg-warning-soft" : "bg-surface",
      )}
    >
      <div className="flex flex-wrap items-center gap-x-2 text-sm">
        <Icon
          className={mergeClassNames("size-4 shrink-0", isDoubtful ? "text-warning" : "text-muted")}
          aria-hidden
        />
        <h2 className="font-medium">{title}</h2>
        <p className="text-muted max-sm:w-full max-sm:pl-6">{caption}</p>
      </div>
      <ol className="mt-1.5">
        {members.map((member, index) => (
          <StackMember
            key={member.rootId}
            member={member}
            stack={stack}
            isCurrent={member.rootId === prId}
            isLast={index === members.length - 1}
          />
        ))}
      </ol>
    </section>
  );
}

/**
 * One row of the list. The current pull request shows as a plain name and the others as links,
 * since a link to the open page would lead nowhere new.
 */
function StackMember({
  member: { rootId, subject, marker },
  stack: { isDoubtful, isChain },
  isCurrent,
  isLast,
}: {
  member: ShownStack["members"][number];
  stack: ShownStack;
  /**
   * Accents the marker only in a stack that isn't doubtful.
   */
  isCurrent: boolean;
  /**
   * The connecting line reaches down to the next marker, so the last row must not draw one.
   */
  isLast: boolean;
}) {
  const { basePath } = useRepoContext();
  const relays = useRepoRelays();
  // Undefined while the items aren't known or when this one isn't among them; the row then shows
  // without an icon.
  const status = knownItems(useRepoItems().prs)?.find(({ id }) => id === rootId)?.status;
  return (
    <li
      aria-current={isCurrent ? "step" : undefined}
      className="relative flex min-h-7 items-center gap-2 max-md:min-h-11"
    >
      {isChain && !isLast && (
        <span aria-hidden className="absolute top-1/2 -bottom-1/2 left-2.25 w-px bg-line-strong/50" />
      )}
      <span
        className={mergeClassNames(
          "relative flex size-4.5 shrink-0 items-center justify-center rounded-full border bg-surface text-xs tabular-nums",
          isCurrent && !isDoubtful ? "border-accent-fill bg-accent-fill text-on-accent" : "text-muted",
        )}
      >
        {marker}
      </span>
      {status && <StatusIcon status={status} variant="pr" />}
      {isCurrent ? (
        <Name dir="auto" className="font-medium">
          {subject}
        </Name>
      ) : (
        <Link
          to={`${basePath}/prs/${toNevent(rootId, relays)}`}
          dir="auto"
          className="truncate text-muted hover:text-accent hover:underline"
        >
          {nameText(subject)}
        </Link>
      )}
    </li>
  );
}
