// Adds to each link what the event's "imeta" tags tell of its file.
import "applesauce-content/text/imeta";
import type { Content, Root } from "applesauce-content/nast";
import { getParsedContent } from "applesauce-content/text";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { isImageURL, isVideoURL } from "applesauce-core/helpers/url";
import { type ComponentMap, renderNast } from "applesauce-react/helpers";
import { memo, useMemo } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { BlossomImage, BlossomVideo } from "./blossom-media";
import { withFewReferences } from "./link-plugins";
import { NostrReference } from "./nostr-reference";
import { NewTabLink } from "./text-link";

/**
 * How each node of a parsed note is drawn. Text is returned as a bare string, so its line breaks
 * survive until the wrapper's CSS shows them.
 */
const NOTE_CONTENT_COMPONENTS: ComponentMap = {
  text: ({ node }) => node.value,
  link({ node: { href, value } }) {
    // Only the address decides between image, video and link. What is neither falls through to a
    // link, which shows the node's value rather than its href.
    if (isImageURL(href)) return <BlossomImage src={href} className="max-w-full" />;
    if (isVideoURL(href)) return <BlossomVideo src={href} className="max-w-full" />;
    return (
      <NewTabLink href={href} className="break-all text-accent hover:underline">
        {value}
      </NewTabLink>
    );
  },
  gallery: ({ node }) => (
    <div className="grid grid-cols-2 gap-1">
      {node.links.map((address) => (
        <BlossomImage key={address} src={address} className="aspect-square w-full object-cover" />
      ))}
    </div>
  ),
  // An identifier that can't be shown here becomes a link to a page of this site instead of plain
  // shortened text.
  mention: ({ node }) => <NostrReference identifier={node.encoded} unknownAs="link" />,
  hashtag: ({ node }) => <span className="font-medium text-accent">#{node.name}</span>,
};

/**
 * Mentions of people are chips that flow within a sentence, so white space beside them has to
 * stay. Past either end of the list the node is undefined, which counts as no card.
 */
const isCard = (node: Content | undefined) =>
  node?.type === "mention" && node.decoded.type !== "npub" && node.decoded.type !== "nprofile";

/** Cards have lines to themselves anyway: the breaks that people put around mentions would leave holes. */
function withoutBreaksAroundCards({ children, ...root }: Root): Root {
  // With a card in the middle, "See\n", card, "\nthanks" becomes "See", card, "thanks"; text
  // between two cards loses white space at both ends. Neighbours are looked up in the original
  // children, and changed nodes are copies, so the tree passed in stays as it was.
  const closed = children.map((node, place) => {
    if (node.type !== "text") return node;
    const value = isCard(children[place - 1]) ? node.value.trimStart() : node.value;
    return { ...node, value: isCard(children[place + 1]) ? value.trimEnd() : value };
  });
  return { ...root, children: closed };
}

/** What people write outside of Markdown, as they broke the lines. */
export const NoteContent = memo(function NoteContent({
  event,
  className,
}: {
  event: NostrEvent;
  className?: string;
}) {
  // Parsing and drawing depend on the event object alone: a new className renders the wrapper
  // again but reuses the elements.
  const text = useMemo(
    () =>
      renderNast(
        withoutBreaksAroundCards(withFewReferences(getParsedContent(event))),
        NOTE_CONTENT_COMPONENTS,
      ),
    [event],
  );
  return (
    <div className={mergeClassNames("bidi-paragraphs whitespace-pre-wrap wrap-anywhere", className)}>
      {text}
    </div>
  );
});
