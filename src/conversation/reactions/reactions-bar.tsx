/*
 * Draws the reactions to one event as chips and lets a signed-in reader add or take back their
 * own. The events are grouped by what they say, and shownReactions limits how many groups are
 * drawn. Closed, a chip shows a count and pressing it opens the bar; open, it lists the people,
 * and pressing it toggles the reader's reaction. A new reaction goes through send to the action
 * runner, while a removal goes through useEventDeletion and its dialog. Nothing is added to the
 * groups here: they change when useEventsAbout yields other events.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { Lock, SmilePlus, X } from "lucide-react";
import { useMemo, useState } from "react";
import { DeletionDialog, type DeletionTexts } from "@/conversation/comments/deletion-dialog";
import { useEventDeletion } from "@/conversation/comments/use-event-deletion";
import type { RepoCoordinate } from "@/events/coordinates";
import { REACTION_KIND } from "@/events/event-kinds";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { reactAction } from "@/identity/actions/react-and-delete-actions";
import { UserLink } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { useEventsAbout } from "@/repo/items/use-events-about";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useAction } from "@/ui/feedback/use-action";
import { useEscape } from "@/ui/use-escape";
import { useFocusAfter } from "@/ui/use-focus-after";
import { EmojiReactionPicker } from "./emoji-reaction-picker";
import {
  groupReactions,
  type ReactionGroup,
  reactionDisplay,
  reactionOfEmoji,
  shownReactions,
} from "./reaction-display";

/** Offered without a search, most wanted first. */
const QUICK_REACTIONS = ["+", "-", "🚀", "🤙", "🙏", "❤️", "🫂", "👀", "😂"] as const;

const REMOVAL_TEXTS: DeletionTexts = {
  title: "Remove reaction?",
  description: "This will send a deletion request (NIP-09). Not all relays honour deletion requests.",
  placeholder: "Why are you removing this reaction?",
};
const REMOVAL_FAILURE = { title: "Could not remove reaction", review: "Review removal" };

/** What people feel about an item or a comment, and the reader's own word on it: part of a row that wraps. */
export function ReactionsBar({
  event,
  repoCoords,
}: {
  event: NostrEvent;
  repoCoords: readonly RepoCoordinate[];
}) {
  const reactions = useEventsAbout(event.id, REACTION_KIND);
  // groupReactions expects the oldest first, and the chips keep that order, so a new kind of
  // reaction joins at the end instead of moving the others.
  const groups = useMemo(() => groupReactions(reactions), [reactions]);
  const self = useActivePubkey();
  // Outside a repository there is nothing private to respect, so reacting is allowed.
  const isReadOnly = useOptionalRepoContext()?.repo.isPrivate ?? false;
  const [expanded, setExpanded] = useState(false);
  // The ref goes to the opening button or to the closing one, whichever is drawn. That way the
  // focus passes to the button that takes the other's place and is not lost when the pressed one
  // disappears.
  const toggleButton = useFocusAfter(expanded);
  useEscape(expanded, () => setExpanded(false));
  const removal = useEventDeletion(repoCoords, REMOVAL_FAILURE);
  const { busy: sending, run } = useAction(
    (reaction: string) => actionRunner.run(reactAction, event, reaction, repoCoords),
    { unexplained: "Request failed" },
  );

  const isSignedIn = self !== undefined;
  // Reacting to one's own event is not offered, and neither is reacting in a private repository.
  const mayReact = isSignedIn && self !== event.pubkey && !isReadOnly;
  // Has to stay below the hooks, which must run in the same order at each render. With no
  // reactions yet, a signed-in reader who is not the author still gets the bar, for its button or
  // for the lock.
  if (groups.length === 0 && (!isSignedIn || self === event.pubkey)) return null;

  // One person may have several events in a group, say "+" and an empty text, which are both
  // likes. A reaction that nobody has sent has no group and gives an empty list.
  const ownOf = (group: ReactionGroup | undefined) =>
    group?.events.filter(({ pubkey }) => pubkey === self) ?? [];

  async function send(reaction: string) {
    // Keeps a second press from sending another reaction while the first is under way.
    if (sending) return;
    await run("Could not send reaction", reaction);
    // Comes after the wait, so the open bar stays in view with its reactions disabled until the
    // attempt is over.
    setExpanded(false);
  }

  /** The same word twice would count once: whoever said it takes it back. */
  function toggle(reaction: string) {
    // Compares with the text as grouped, where a thumbs-up is "+". An emoji from the picker must
    // therefore pass through reactionOfEmoji first, or the reader's own like would not be found
    // and would be sent again.
    const own = ownOf(groups.find((group) => group.reaction === reaction));
    // Asks about all of the reader's events in the group at once; if one were left, the reader
    // would still be counted there.
    if (own.length > 0) removal.ask(...own);
    else void send(reaction);
  }

  // Worked out at each render instead of resetting the state, so signing out closes the bar at
  // once. It does not ask for mayReact: the author of the event may open it as well, to see who
  // reacted.
  const isOpen = expanded && isSignedIn && !isReadOnly;
  const shown = shownReactions(groups, self);
  // Counts groups, not people or events: with 305 different reactions, 20 are shown and this is
  // 285.
  const hidden = groups.length - shown.length;
  return (
    <>
      {shown.map((group) =>
        isOpen ? (
          <ReactionToggle
            key={group.reaction}
            group={group}
            isMine={ownOf(group).length > 0}
            disabled={sending}
            onPress={() => toggle(group.reaction)}
          />
        ) : (
          <ReactionChip
            key={group.reaction}
            group={group}
            isMine={ownOf(group).length > 0}
            disabled={sending || isReadOnly || !isSignedIn}
            onPress={() => setExpanded(true)}
          />
        ),
      )}
      {hidden > 0 && <span className="text-xs text-muted">{countedText(hidden, "other reaction")}</span>}
      {!isOpen && mayReact && (
        <Button
          ref={toggleButton}
          variant="ghost"
          size="sm"
          title="Add reaction"
          aria-label="Add reaction"
          className="text-muted first:-ml-2 max-md:first:-ml-3"
          disabled={sending}
          onClick={() => setExpanded(true)}
        >
          <SmilePlus aria-hidden />
        </Button>
      )}
      {isOpen && mayReact && (
        <>
          {QUICK_REACTIONS.filter((reaction) => !shown.some((group) => group.reaction === reaction)).map(
            (reaction) => (
              <Button
                key={reaction}
                variant="ghost"
                size="sm"
                title="Add reaction"
                aria-label={`React with ${reactionDisplay(reaction)}`}
                className="text-base"
                disabled={sending}
                onClick={() => void send(reaction)}
              >
                {reactionDisplay(reaction)}
              </Button>
            ),
          )}
          <EmojiReactionPicker disabled={sending} onSelect={(emoji) => toggle(reactionOfEmoji(emoji))} />
        </>
      )}
      {isOpen && (
        <Button
          ref={toggleButton}
          variant="ghost"
          size="sm"
          title="Close reaction picker"
          aria-label="Close reaction picker"
          className="text-muted"
          onClick={() => setExpanded(false)}
        >
          <X aria-hidden />
        </Button>
      )}
      {isReadOnly && isSignedIn && self !== event.pubkey && (
        <span
          role="img"
          aria-label="Reactions are read-only for private repositories"
          title="Reactions are read-only for private repositories"
          className="text-muted"
        >
          <Lock className="size-3" aria-hidden />
        </span>
      )}
      {removal.question && <DeletionDialog deletion={removal} texts={REMOVAL_TEXTS} />}
    </>
  );
}

/**
 * Shared by the closed and the open form of a group. What a press does is decided by the bar,
 * which opens itself for a chip and toggles the reaction for a toggle.
 */
interface ReactionProps {
  group: ReactionGroup;
  isMine: boolean;
  disabled: boolean;
  onPress: () => void;
}

/**
 * Both forms wear these classes, so a group keeps its look when the bar opens; the toggle adds
 * wrapping to make room for names.
 */
const CHIP_CLASSES =
  "touch-target inline-flex min-h-6 max-w-full items-center gap-1.5 rounded-full border px-2 text-xs tabular-nums transition-colors enabled:hover:border-line-strong";
const OWN_CHIP_CLASSES = "border-accent/40 bg-accent-soft text-accent";

/**
 * The closed form. Its number is that of the people, not of the events: three likes from two
 * people show 2.
 */
function ReactionChip({ group: { reaction, pubkeys }, isMine, disabled, onPress }: ReactionProps) {
  return (
    <button
      type="button"
      disabled={disabled}
      className={mergeClassNames(CHIP_CLASSES, isMine && OWN_CHIP_CLASSES)}
      onClick={onPress}
    >
      <ReactionText reaction={reaction} />
      {pubkeys.length}
    </button>
  );
}

/** Who reacted so; pressing the reaction joins them, or takes one's own back. */
function ReactionToggle({ group: { reaction, pubkeys }, isMine, disabled, onPress }: ReactionProps) {
  // The sign as people see it, so that the spoken label says "Remove 👍 reaction" and not "Remove +
  // reaction".
  const text = reactionDisplay(reaction);
  return (
    <span className={mergeClassNames(CHIP_CLASSES, "flex-wrap py-0.5 pl-1", isMine && OWN_CHIP_CLASSES)}>
      <button
        type="button"
        disabled={disabled}
        title={isMine ? "Remove reaction" : "Add reaction"}
        aria-label={isMine ? `Remove ${text} reaction` : `React with ${text}`}
        aria-pressed={isMine}
        className="touch-target min-w-6 rounded-full px-1 enabled:hover:bg-pressed"
        onClick={onPress}
      >
        <ReactionText reaction={reaction} />
      </button>
      {pubkeys.map((pubkey) => (
        <UserLink key={pubkey} pubkey={pubkey} avatarSize="xs" className="max-w-40" />
      ))}
    </span>
  );
}

/** Anybody may send any text as a reaction. */
function ReactionText({ reaction }: { reaction: string }) {
  // The width is limited because a long text would otherwise stretch the row; what does not fit is
  // cut off with an ellipsis.
  return <span className="block max-w-24 truncate">{reactionDisplay(reaction)}</span>;
}
