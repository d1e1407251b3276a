/*
 * Renders the body of a commit message as text with links, mentions and commit chips. The body is
 * parsed into nodes, the number of references is limited, and each remaining node is drawn by the
 * component for its type.
 */
import { getParsedContent } from "applesauce-content/text";
import { links } from "applesauce-content/text/links";
import { nostrMentions } from "applesauce-content/text/mentions";
import { type ComponentMap, renderNast } from "applesauce-react/helpers";
import { memo, useMemo } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { CommitChip } from "./commit-chip";
import { linkCommitHashes, withFewReferences } from "./link-plugins";
import { NostrReference } from "./nostr-reference";
import { NewTabLink } from "./text-link";

/**
 * Run in this order, so web addresses have become links before commit hashes are looked for.
 */
const TRANSFORMERS = [links, nostrMentions, linkCommitHashes];

const COMMIT_MESSAGE_COMPONENTS: ComponentMap = {
  text: ({ node }) => node.value,
  link({ node: { href, value } }) {
    // The "commit:" scheme marks a hash as found in the text; it is no address to open, so it must
    // be caught before the ordinary link.
    if (href.startsWith("commit:")) return <CommitChip hash={value} />;
    return (
      <NewTabLink href={href} className="text-accent hover:underline">
        {value}
      </NewTabLink>
    );
  },
  mention: ({ node }) => <NostrReference identifier={node.encoded} unknownAs="link" />,
};

/** A commit message without its subject, as its author broke the lines. */
export const CommitMessageBody = memo(function CommitMessageBody({
  body,
  className,
}: {
  body: string;
  className?: string;
}) {
  const text = useMemo(
    () =>
      renderNast(
        withFewReferences(getParsedContent(body, undefined, TRANSFORMERS)),
        COMMIT_MESSAGE_COMPONENTS,
      ),
    [body],
  );
  return (
    <div className={mergeClassNames("bidi-paragraphs whitespace-pre-wrap wrap-anywhere", className)}>
      {text}
    </div>
  );
});
