import { ArrowRight } from "lucide-react";
import { Link } from "react-router";
import { UserLink } from "@/identity/people/user-link";
import { RepoChip } from "@/repo/chips/repository-chip";
import type { NamedPage } from "./named-page";

/** Leads to what the query names, whether or not a search finds it. */
export function NamedPageLink({ page, query }: { page: NamedPage; query: string }) {
  const { path, repository, person } = page;
  return (
    <Link
      to={path}
      className="flex min-h-11 items-center gap-2 rounded-lg border bg-surface px-4 py-2 hover:bg-raised/60"
    >
      <ArrowRight aria-hidden className="size-4 shrink-0 text-accent" />
      <span className="font-semibold">Open</span>
      {repository ? (
        <RepoChip pubkey={repository.pubkey} identifier={repository.identifier} asSpan />
      ) : person ? (
        <UserLink pubkey={person} avatarSize="xs" noLink />
      ) : (
        <span className="min-w-0 truncate font-mono text-sm">{query}</span>
      )}
    </Link>
  );
}
