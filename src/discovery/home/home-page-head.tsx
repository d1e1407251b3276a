import { PageHead } from "@/ui/page-head";

const TITLE = "tavrel — Decentralized Git over Nostr";

/** The product's own words, for visitors and for those who are signed in. */
export function HomePageHead() {
  return (
    <PageHead
      title={TITLE}
      bare
      description="Distributed code collaboration with Nostr. Browse repositories, track issues, and contribute — without a central server."
      imageText={TITLE}
    />
  );
}
