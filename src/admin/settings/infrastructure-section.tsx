/*
 * Edits where the repository's code and events are kept: GRASP servers first, then separate relays
 * and git servers in folded parts. Edits go to the parent's form as partial changes, after
 * `readRelay` or `readGitServer` has checked a typed address. Below each list stand the entries
 * that only other maintainers contribute, worked out from the merged repository view and the
 * person's own announcement. Those are for reading and never enter the form.
 */
import { ChevronRight, GitBranch, RadioTower, Server, Users } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { GraspServerSelector } from "@/admin/grasp-servers/grasp-server-selector";
import type { ProvenanceValue, RepositoryView } from "@/events/authority/repository-view";
import { getRepoCloneUrls, getRepoRelays } from "@/events/repository/announcement";
import { useGraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import { UserName } from "@/identity/people/user-link";
import { getGraspServiceAddress, isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { parseUrl } from "@/lib/url-text";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { SettingsSection } from "@/ui/settings-section";
import { FoldedPart } from "./folded-part";
import { isInfrastructureComplete, type SettingsForm, settingsFormOf } from "./settings-form";
import { TextListEditor } from "./text-list-editor";

interface InfrastructureSectionProps {
  /**
   * The merged view of all maintainers, with the origin of each address.
   */
  repo: RepositoryView;
  /**
   * The person's own announcement as it was published; edits not yet saved are in `form`.
   */
  announcement: NostrEvent;
  form: SettingsForm;
  /**
   * Gets only the list that changed, to be merged into the form.
   */
  onChange: (changes: Partial<SettingsForm>) => void;
}

/** What the other maintainers' announcements add to the repository. */
function contributionsOf(repo: RepositoryView, announcement: NostrEvent) {
  // Keeps the entries whose address isn't in the own announcement. Both sides are normalized for
  // the comparison alone, so a different spelling of the same address isn't listed as somebody
  // else's, while the entry keeps its text for display.
  const others = (values: readonly ProvenanceValue[], own: readonly string[]) => {
    const known = new Set(own.map(normalizeRelayUrl));
    return values.filter(({ value }) => !known.has(normalizeRelayUrl(value)));
  };
  // Taken from the published announcement, not from the form, so the lists of others don't shift
  // while the person edits.
  const cloneUrls = getRepoCloneUrls(announcement);
  const ownServices = new Set(cloneUrls.map(getGraspServiceAddress));
  // Keyed by service address, because one GRASP server may appear in several clone URLs. Two
  // co-maintainers with a clone URL each on the same server make one entry, not two.
  const services = new Map<string, ProvenanceValue>();
  for (const entry of repo.cloneUrlProvenance) {
    const value = isGraspCloneUrl(entry.value) ? getGraspServiceAddress(entry.value) : undefined;
    // Skips servers that the person uses too. The first entry for an address wins, so its author
    // is the one named after "via"; the copy replaces the full clone URL with the service address.
    if (value && !ownServices.has(value) && !services.has(value)) services.set(value, { ...entry, value });
  }
  // GRASP clone URLs are taken out of the git servers, as `services` already stands for them.
  return {
    services: [...services.values()],
    relays: others(repo.relayProvenance, getRepoRelays(announcement)),
    gitServers: others(repo.cloneUrlProvenance, cloneUrls).filter(({ value }) => !isGraspCloneUrl(value)),
  };
}

function readRelay(text: string): { value: string } | { error: string } {
  const value = /^wss?:\/\//i.test(text) ? text : `wss://${text}`;
  return parseUrl(value)
    ? { value }
    : { error: "Enter a valid WebSocket URL (e.g. wss://relay.example.com)" };
}

/**
 * Unlike `readRelay`, this adds no scheme: the address has to parse just as it was typed, and it
 * is kept unchanged.
 */
function readGitServer(text: string): { value: string } | { error: string } {
  if (!parseUrl(text)) return { error: "Enter a valid URL (e.g. https://git.example.com/repo.git)" };
  // Clone URLs of GRASP servers follow from the server selection, so one entered by hand here
  // would be managed in two places.
  if (isGraspCloneUrl(text))
    return { error: "This looks like a GRASP server URL — use the GRASP servers section instead" };
  return { value: text };
}

/** Where the repository is kept. */
export function InfrastructureSection({ repo, announcement, form, onChange }: InfrastructureSectionProps) {
  // The server list of whoever signed the announcement.
  const offered = useGraspServerList(announcement.pubkey);
  const contributed = contributionsOf(repo, announcement);
  return (
    <SettingsSection
      icon={Server}
      title="Infrastructure"
      description="GRASP servers provide git hosting and Nostr relay in one. Alternatively, specify both a relay and a git server manually."
    >
      <div className="space-y-2">
        <h3 className="text-sm font-semibold">GRASP servers</h3>
        <p className="text-sm text-muted">
          GRASP servers host your git data and act as relays. Clone and relay URLs are auto-generated from
          your server selection. Adding a new server requires pushing via <code>tavrel</code> afterwards.
        </p>
        <GraspServerSelector
          selected={form.graspServers}
          onChange={(graspServers) => onChange({ graspServers })}
          offered={offered}
          current={settingsFormOf(announcement).graspServers}
        />
        {!isInfrastructureComplete(form) && (
          <p role="status" className="text-sm text-warning">
            Select at least one GRASP server, or add both a relay and a git server below.
          </p>
        )}
        <CoMaintainerEntries entries={contributed.services} />
      </div>
      <FoldedPart icon={RadioTower} title="Other relays" remark="optional" count={form.otherRelays.length}>
        <p className="text-sm text-muted">Additional Nostr relay URLs beyond GRASP servers.</p>
        <TextListEditor
          label="Other relays"
          values={form.otherRelays}
          onChange={(otherRelays) => onChange({ otherRelays })}
          placeholder="wss://relay.example.com"
          read={readRelay}
        />
        <CoMaintainerEntries entries={contributed.relays} />
      </FoldedPart>
      <FoldedPart
        icon={GitBranch}
        title="Other git servers"
        remark="optional"
        count={form.otherGitServers.length}
      >
        <p className="text-sm text-muted">
          Additional raw git clone URLs beyond GRASP servers (e.g. GitHub mirrors).
        </p>
        <TextListEditor
          label="Other git servers"
          values={form.otherGitServers}
          onChange={(otherGitServers) => onChange({ otherGitServers })}
          placeholder="https://git.example.com/repo.git"
          read={readGitServer}
        />
        <CoMaintainerEntries entries={contributed.gitServers} />
      </FoldedPart>
    </SettingsSection>
  );
}

/**
 * Lists addresses with the maintainer each came from, folded at first. Addresses are the keys, so
 * they should differ within one list; for GRASP servers the map in `contributionsOf` ensures that.
 */
function CoMaintainerEntries({ entries }: { entries: readonly ProvenanceValue[] }) {
  // With nothing contributed the heading is left out too, instead of opening onto an empty list.
  if (entries.length === 0) return null;
  return (
    <Collapsible className="group/entries text-sm">
      <CollapsibleTrigger className="flex min-h-9 items-center gap-2 text-left text-muted hover:text-ink">
        <ChevronRight
          aria-hidden
          className="size-4 shrink-0 transition-transform group-data-[state=open]/entries:rotate-90"
        />
        <Users aria-hidden className="size-4 shrink-0" />
        Covered by co-maintainers (read-only)
      </CollapsibleTrigger>
      <CollapsibleContent className="space-y-1 pl-6 text-muted">
        <p>
          These are contributed by co-maintainers' announcements and are included via union. They are not in
          your announcement.
        </p>
        <ul>
          {entries.map(({ value, pubkey }) => (
            <li key={value} className="flex min-w-0 flex-wrap gap-x-2">
              <code className="min-w-0 truncate font-mono">{value}</code>
              <span>
                via <UserName pubkey={pubkey} />
              </span>
            </li>
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  );
}
