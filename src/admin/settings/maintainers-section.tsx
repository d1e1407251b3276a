/*
 * Draws the maintainers part of the settings: who is confirmed, who is still invited, and the
 * controls for changing the viewer's own list. Invitations and removals are not published here;
 * they are collected in the staged roster, which the parent owns and gets back through onStage,
 * and a preview tells what saving them would bring about. Leaving is different: it goes straight
 * through the membership mutation. What is offered depends on whether there is a lead and whether
 * the viewer is that lead.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { Plus, Undo2, Users, X } from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { memo, type ReactNode, useId, useMemo, useState } from "react";
import { combineLatest, map } from "rxjs";
import { AdvancedRepairLink } from "@/admin/membership/advanced-repair-link";
import { successorsOf } from "@/admin/membership/lead-handover";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import { waysToTakeOff } from "@/admin/membership/membership-outcome";
import { invitedOrPresent, mayEditRoster, removableBy } from "@/admin/membership/own-list";
import { RefusalText } from "@/admin/membership/refusal-text";
import { previewRosterChange } from "@/admin/membership/roster-preview";
import { leadsApartIn } from "@/admin/membership/two-repositories";
import { certainLead } from "@/events/authority/lead-maintainer";
import { listedByMap } from "@/events/authority/maintainer-graph";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { UserLink, UserName } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { without } from "@/lib/sets";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { eventStore } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import { ExistingCopy, MOST_BEHIND_NAME, openInvitations } from "@/repo/about/invited-maintainers";
import { useRepoState } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Label } from "@/ui/controls/label";
import { SettingsSection } from "@/ui/settings-section";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { BranchChoice } from "./branch-choice";
import { BranchesLeftBehind } from "./branches-left-behind";
import { LeadMaintainerRow, LeadPill } from "./lead-maintainer-help";
import { LeaveRepository } from "./leave-repository";
import { MissedChanges } from "./missed-changes";
import { RosterSideEffects } from "./roster-side-effects";
import type { StagedRoster } from "./staged-roster";
import { UserSearchInput } from "./user-search-input";

interface MaintainersSectionProps {
  repo: RepositoryView;
  basePath: string;
  /**
   * Invitations and removals that wait for the page's save, with the choice whether to restore
   * branches.
   */
  staged: StagedRoster;
  /**
   * Takes the whole roster, not a part of it. Callers spread the present one first, or the fields
   * they don't touch, such as restoresBranches, would be lost.
   */
  onStage: (staged: StagedRoster) => void;
  membership: MembershipMutation;
}

/**
 * Gives an empty list for zero, so that spreading it leaves no trace in the summary. With no
 * invitations and 3 removals only the removals are named, without an "and".
 */
const counted = (count: number, word: string) => (count === 0 ? [] : [countedText(count, word)]);

/** Who maintains the repository, whom to ask, and the way out. */
export function MaintainersSection(props: MaintainersSectionProps) {
  const { repo, basePath, staged, onStage, membership } = props;
  const { selectedMaintainer, confirmedMaintainers, discoveryPubkeys, leadResolution } = repo;
  // Undefined if nobody leads. The comparisons with selectedMaintainer below then fail, so neither
  // the lead's warnings nor the way to leave are shown.
  const { leadMaintainer: lead } = leadResolution;
  const isTeam = confirmedMaintainers.length > 1;
  // A lone maintainer also counts once discoveryPubkeys holds three or more. The longer
  // description and the row about the lead then appear, though the list itself still has the
  // heading for one person.
  const isWide = isTeam || discoveryPubkeys.length > 2;
  // Disables the controls both when membership can't be changed at all and while any change of it
  // is under way, not just one started here.
  const isBusy = !membership.enabled || membership.pendingIntent !== undefined;
  const mayEdit = mayEditRoster(repo);
  // Reads everybody's copy: with 60 people too much for each letter that is typed on the page.
  const apart = useMemo(
    () => (lead === selectedMaintainer ? leadsApartIn(repo) : []),
    [repo, lead, selectedMaintainer],
  );
  // Whoever leads a repository apart already gets the warning above. Leaving them out here keeps
  // one person from having two notices with different advice.
  const successors = lead === selectedMaintainer ? without(successorsOf(repo, lead), apart) : [];
  // Empty when nothing is staged, which hides the whole block with the preview, the branch choice
  // and the branches left behind.
  const summary = [
    ...counted(staged.invited.length, "invitation"),
    ...counted(staged.removed.length, "removal"),
  ].join(" and ");
  // The state itself isn't handed on. It tells whether there are any states to look up, and as a
  // dependency it has the preview computed again when it changes, which the lookup inside the memo
  // could not bring about.
  const { repoState } = useRepoState();
  // The copies of people who are only staged, which the preview takes as a separate argument
  // beside the repository. Undefined for a private repository, and as long as nothing has been
  // found out.
  const ofInvited = useCopiesOf(staged.invited, repo);
  // Computed even with nothing staged, but drawn only together with the summary. The staged lists
  // are dependencies one by one, so choosing whether to restore branches, which replaces only the
  // staged object around them, doesn't compute it again.
  const preview = useMemo(() => {
    const states = repoState ? findRepositoryStates(repo.identifier, repo.confirmedMaintainers) : [];
    const roster = { addPubkeys: staged.invited, removePubkeys: staged.removed };
    return previewRosterChange(repo, roster, states, ofInvited);
  }, [repo, repoState, staged.invited, staged.removed, ofInvited]);
  // Without the right to edit there are two cases: with no lead the text points to the repair
  // page, and with another lead it names them. If that lead only follows from who lists whom,
  // because certainLead gives nothing, it also tells the viewer how to claim the role. Leaving is
  // offered only beside another lead: the lead themselves, or anyone in a repository without one,
  // doesn't get the button.
  return (
    <SettingsSection
      icon={Users}
      title="Maintainers"
      description={
        isWide
          ? "You are editing only your selected announcement. Co-maintainers become confirmed when the recursive maintainer chain resolves them through reciprocal listings."
          : "Who may push, merge and speak for the repository"
      }
    >
      <ConfirmedMaintainers repo={repo} showsLead={isWide} />
      <OpenInvitations repo={repo} />
      <div className="space-y-4 border-t pt-4">
        {!membership.enabled && membership.failure && (
          <div role="status" className="rounded-md bg-warning-soft px-3 py-2 text-sm">
            <p className="font-semibold">The maintainers can’t be changed right now</p>
            <p>
              <RefusalText text={membership.failure.message} basePath={basePath} />
            </p>
          </div>
        )}
        {apart.map((pubkey) => (
          <p key={pubkey} className="rounded-md bg-warning-soft px-3 py-2 text-sm">
            <UserName pubkey={pubkey} /> leads a repository of their own without you: what they merge there
            replaces the branches here.{" "}
            {removableBy(repo, selectedMaintainer).includes(pubkey) ? (
              "Remove them"
            ) : (
              <RefusalText text={`Ask ${waysToTakeOff([pubkey], repo, "you")}`} basePath={basePath} />
            )}
            , or ask <UserName pubkey={pubkey} /> to choose you as the lead in{" "}
            <AdvancedRepairLink basePath={basePath} />.
          </p>
        ))}
        {successors.map((pubkey) => (
          <p key={pubkey} className="rounded-md bg-warning-soft px-3 py-2 text-sm">
            <UserName pubkey={pubkey} /> offers to lead this repository, with your list of maintainers as it
            was then. If you agree, name them as the lead in <AdvancedRepairLink basePath={basePath} /> before
            you change the list.
          </p>
        ))}
        <MissedChanges repo={repo} staged={staged} onStage={onStage} isBusy={isBusy} />
        {mayEdit ? (
          <InvitationEditor
            repo={repo}
            staged={staged}
            onStage={onStage}
            isBusy={isBusy}
            membership={membership}
          />
        ) : (
          <p className="text-sm text-muted">
            {lead === undefined ? (
              <>
                This repository has no lead, who alone can invite and remove maintainers. Choose one in{" "}
                <AdvancedRepairLink basePath={basePath} />.
              </>
            ) : (
              <>
                <UserName pubkey={lead} /> leads this repository, and invites and removes its maintainers.
                {certainLead(leadResolution) === undefined && (
                  <>
                    {" "}
                    Nobody has said so: it follows from who lists whom. If it is you who leads, choose that in{" "}
                    <AdvancedRepairLink basePath={basePath} />.
                  </>
                )}
              </>
            )}
          </p>
        )}
        <OwnList repo={repo} staged={staged} onStage={onStage} isBusy={isBusy} />
        {summary && (
          <div role="status" className="space-y-1 text-sm">
            <p>Save changes will publish {summary} together.</p>
            {preview && <RosterSideEffects preview={preview} basePath={basePath} />}
            {preview?.toSign && (
              <BranchChoice
                branches={preview.toSign}
                restores={staged.restoresBranches === true}
                onChoose={(restoresBranches) => onStage({ ...staged, restoresBranches })}
              />
            )}
            {/* Last, since it comes later: nothing may move under the pointer. */}
            {preview && staged.removed.length > 0 && (
              <BranchesLeftBehind
                repo={repo}
                cloneUrls={preview.cloneUrls}
                older={preview.toSign?.older}
                restores={staged.restoresBranches === true}
              />
            )}
          </div>
        )}
        {lead !== undefined && lead !== selectedMaintainer && (
          <LeaveRepository repo={repo} basePath={basePath} membership={membership} isBusy={isBusy} />
        )}
      </div>
    </SettingsSection>
  );
}

/** What people announced for this repository whom nobody here may name yet. */
function useCopiesOf(
  pubkeys: readonly string[],
  { identifier, isPrivate }: RepositoryView,
): readonly NostrEvent[] | undefined {
  // The dependencies include pubkeys by identity, so the caller must pass a list that stays the
  // same between renders, as staged.invited does. A list built afresh in each render would
  // subscribe anew each time.
  return use$(() => {
    if (isPrivate) return undefined; // its name is for its own relays only
    // One stream for each person, all for the same identifier, since an announcement is addressed
    // by kind, author and identifier together.
    const copies = pubkeys.map((pubkey) =>
      eventStore.replaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier),
    );
    // combineLatest waits until each stream has given a value, and then gives a new list whenever
    // one of them changes. People without a copy come as undefined and are filtered out. For an
    // empty list of people it completes without giving anything, so there is no empty result to
    // rely on.
    return combineLatest(copies).pipe(map((found) => found.filter((event) => event !== undefined)));
  }, [pubkeys, identifier, isPrivate]);
}

/**
 * What both editors of the roster need: the one that adds people and the one that removes them.
 * They share no state except staged.
 */
interface RosterEditorProps {
  repo: RepositoryView;
  staged: StagedRoster;
  onStage: (staged: StagedRoster) => void;
  isBusy: boolean;
}

function InvitationEditor(props: RosterEditorProps & { membership: MembershipMutation }) {
  const { repo, staged, onStage, isBusy, membership } = props;
  const { selectedMaintainer, confirmedMaintainers, invitedMaintainers } = repo;
  // Ties the label to the input, and lets add find the input again to focus it.
  const id = useId();
  const [text, setText] = useState("");
  // Only what add refuses. Failures of the membership itself are kept in the mutation and drawn by
  // the section.
  const [error, setError] = useState("");
  const keptFocus = useKeptFocus();
  // People who are in the list already. They are left out of the suggestions, but can still be
  // typed or pasted, so add checks for them too.
  const listed = invitedOrPresent(repo, selectedMaintainer);
  // Each change of the text comes through here: typing, picking a suggestion and emptying the
  // field after an addition. That way no message outlives the input it was about. Picking a person
  // only fills in their npub; nothing is staged until add runs.
  const type = (value: string) => {
    setText(value);
    setError("");
    membership.clearFailure();
  };
  // Stages the person in the field, or says why not. Adding somebody whose removal is staged only
  // takes that removal back: with removed [B] and nobody invited, entering B leaves both lists
  // empty, and there is no invitation to publish.
  const add = () => {
    // Accepts what the suggestions fill in as well as what is pasted, and turns it into the hex
    // form that the lists are compared by.
    const pubkey = pubkeyFromIdentifier(text.trim());
    if (!pubkey) return setError("Enter a valid hex pubkey or npub");
    if (pubkey === selectedMaintainer) return setError("You cannot invite yourself");
    // Has to come before the check of the roster. Somebody staged for removal may still be listed
    // in the repository, and would otherwise be refused as already there.
    if (staged.removed.includes(pubkey)) {
      onStage({ ...staged, removed: staged.removed.filter((other) => other !== pubkey) });
    } else if (listed.includes(pubkey) || staged.invited.includes(pubkey)) {
      // The return skips the lines that empty the field, so the refused text stays and can be
      // corrected.
      return setError("Already in the roster");
    } else onStage({ ...staged, invited: [...staged.invited, pubkey] });
    // Reached only if something was staged; this also clears an earlier failure of the membership.
    type("");
    // After a press on Add the focus is on a button that the empty text now disables.
    document.getElementById(id)?.focus(); // the next one can be typed at once
  };
  return (
    <div className="space-y-2" {...keptFocus}>
      <Label htmlFor={id}>Add maintainers</Label>
      <div className="flex gap-2">
        <UserSearchInput
          id={id}
          disabled={isBusy}
          value={text}
          onValueChange={type}
          onAdd={add}
          onSelectPubkey={(pubkey) => type(npubEncode(pubkey))}
          priorityPubkeys={[...confirmedMaintainers, ...invitedMaintainers]}
          excludePubkeys={[selectedMaintainer, ...listed, ...staged.invited]}
          placeholder="Name, npub1…, or hex pubkey"
        />
        <Button
          variant="outline"
          title="Stage maintainer invitation"
          disabled={isBusy || text.trim() === ""}
          onClick={add}
        >
          <Plus aria-hidden />
          Add
        </Button>
      </div>
      <p role="status" className="text-sm text-danger empty:hidden">
        {error}
      </p>
      <PeopleList label="Invitations to send" pubkeys={staged.invited}>
        {(pubkey) => (
          <>
            <Badge>will invite</Badge>
            <Button
              variant="ghost"
              size="icon"
              aria-label={`Remove staged maintainer ${pubkey}`}
              disabled={isBusy}
              onClick={() =>
                onStage({ ...staged, invited: staged.invited.filter((other) => other !== pubkey) })
              }
            >
              <X aria-hidden />
            </Button>
          </>
        )}
      </PeopleList>
    </div>
  );
}

// With 60 people, drawing these lists takes too long for each letter that is typed on the page.

/** Whom the person's own announcement lists, if it is theirs to decide about them. */
const OwnList = memo(function OwnList({ repo, staged, onStage, isBusy }: RosterEditorProps) {
  const { selectedMaintainer, leadResolution } = repo;
  // Comes from the published repository, not from the staged roster. Somebody staged for removal
  // therefore keeps their row, dimmed and with a way back, until the change is saved. With nobody
  // to remove, the heading goes too.
  const own = removableBy(repo, selectedMaintainer);
  if (own.length === 0) return null;
  // Whoever is in own but not in here gets the "has left" badge: the viewer still lists them, and
  // can still remove that listing.
  const present = invitedOrPresent(repo, selectedMaintainer);
  const { removed } = staged;
  const { leadMaintainer: lead } = leadResolution;
  // Each row shows either Undo or Remove, depending on whether the removal is staged. Remove is
  // disabled for somebody whose invitation is staged, so a press here can't put one person into
  // both lists; the invitation has to be dropped first. The memo around this component only saves
  // work if onStage keeps its identity while the page is typed on.
  return (
    <div className="space-y-2">
      <p className="text-sm font-semibold">Direct relationships</p>
      {lead !== undefined && lead !== selectedMaintainer && (
        <p className="text-sm text-muted">
          <UserName pubkey={lead} /> doesn’t list these people as maintainers, but you do. They keep their
          role until you remove them as well.
        </p>
      )}
      <PeopleList label="Direct relationships" pubkeys={own} dimmed={removed}>
        {(pubkey) =>
          removed.includes(pubkey) ? (
            <>
              <Badge variant="destructive">will remove</Badge>
              <Button
                variant="ghost"
                size="sm"
                aria-label={`Undo: keep relationship ${pubkey}`}
                disabled={isBusy}
                onClick={() => onStage({ ...staged, removed: removed.filter((other) => other !== pubkey) })}
              >
                <Undo2 className="max-sm:hidden" aria-hidden />
                Undo
              </Button>
            </>
          ) : (
            <>
              {!present.includes(pubkey) && <Badge variant="outline">has left</Badge>}
              <Button
                variant="ghost"
                size="sm"
                aria-label={`Remove relationship ${pubkey}`}
                disabled={isBusy || staged.invited.includes(pubkey)}
                onClick={() => onStage({ ...staged, removed: [...removed, pubkey] })}
              >
                <X className="max-sm:hidden" aria-hidden />
                Remove
              </Button>
            </>
          )
        }
      </PeopleList>
    </div>
  );
});

interface PeopleListProps {
  label: string;
  pubkeys: readonly string[];
  /**
   * Whose names are drawn fainter; they still get their controls.
   */
  dimmed?: readonly string[];
  /**
   * Called once for each person, and draws what stands at the end of their row. This lets the same
   * list serve for staged invitations and for removals.
   */
  children: (pubkey: string) => ReactNode;
}

function PeopleList({ label, pubkeys, dimmed = [], children }: PeopleListProps) {
  // Without this an empty bordered box with a label would remain.
  if (pubkeys.length === 0) return null;
  return (
    <ul aria-label={label} className="divide-y rounded-md border">
      {pubkeys.map((pubkey) => (
        <li key={pubkey} className="flex min-h-11 flex-wrap items-center justify-end gap-x-2 py-1 pr-1 pl-3">
          <span className="flex min-h-9 min-w-0 flex-1 basis-28 flex-wrap items-center gap-x-2">
            <UserLink
              pubkey={pubkey}
              className={dimmed.includes(pubkey) ? "opacity-70" : undefined}
              withAddress
            />
          </span>
          <span className="flex items-center gap-2">{children(pubkey)}</span>
        </li>
      ))}
    </ul>
  );
}

function ListedBy({ label = "Listed by", pubkeys }: { label?: string; pubkeys: readonly string[] }) {
  // An empty list is itself worth telling here: a confirmed maintainer whom no entry of the map
  // names is shown as not listed yet.
  if (pubkeys.length === 0) return <span className="text-sm text-muted">Not listed yet</span>;
  // More people than MOST_BEHIND_NAME don't fit behind the name, so the list then takes a line of
  // its own, indented below it. On narrow screens the names are hidden and just the avatars
  // remain.
  return (
    <span
      className={`flex min-w-0 flex-wrap items-center gap-1.5 text-sm text-muted ${pubkeys.length > MOST_BEHIND_NAME ? "basis-full pl-7.5" : ""}`}
    >
      {label}
      {pubkeys.map((pubkey) => (
        <UserLink
          key={pubkey}
          pubkey={pubkey}
          avatarSize="xs"
          nameClassName="max-w-28 truncate max-sm:hidden"
        />
      ))}
    </span>
  );
}

const ConfirmedMaintainers = memo(function ConfirmedMaintainers({
  repo,
  showsLead,
}: {
  repo: RepositoryView;
  /**
   * Decided by the section, since it can be true for a lone maintainer, for whom isTeam below is
   * false.
   */
  showsLead: boolean;
}) {
  const { confirmedMaintainers, maintainerEdges, leadResolution } = repo;
  const { leadMaintainer: lead } = leadResolution;
  const isTeam = confirmedMaintainers.length > 1;
  // Somebody may have no entry in this map, hence the empty list as a fallback where it is read.
  const listedBy = listedByMap(confirmedMaintainers, confirmedMaintainers, maintainerEdges);
  // Who lists whom is left out for a lone maintainer, as there is no colleague who could. If there
  // is no lead, the row gets undefined as its child, and this is how it knows to say so.
  return (
    <div className="space-y-2">
      <h3 className="text-sm font-semibold">{isTeam ? "Confirmed maintainers" : "Maintainer"}</h3>
      {isTeam && <p className="text-sm text-muted">Resolved from the current recursive maintainer graph.</p>}
      <ul className="space-y-2">
        {confirmedMaintainers.map((pubkey) => (
          <li key={pubkey} className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-1">
            <UserLink pubkey={pubkey} />
            {pubkey === lead && <LeadPill />}
            {isTeam && <ListedBy pubkeys={listedBy.get(pubkey) ?? []} />}
          </li>
        ))}
      </ul>
      {showsLead && <LeadMaintainerRow>{lead && <UserName pubkey={lead} linkToProfile />}</LeadMaintainerRow>}
    </div>
  );
});

function OpenInvitations({ repo }: { repo: RepositoryView }) {
  const invitations = openInvitations(repo, "");
  if (invitations.length === 0) return null;
  // Who invited somebody is told only if some of the confirmed maintainers did and others didn't.
  // With 3 confirmed and 2 requesters the two are named; with all 3, or with a lone maintainer who
  // did it, the names would tell nothing new.
  return (
    <div className="space-y-2">
      <h3 className="text-sm font-semibold">Invited maintainer{invitations.length !== 1 && "s"}</h3>
      <ul className="space-y-2">
        {invitations.map(({ recipient, requesters, path }) => (
          <li key={recipient} className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-1">
            <UserLink pubkey={recipient} withAddress />
            {path && <ExistingCopy path={path} />}
            {requesters.length > 0 && requesters.length < repo.confirmedMaintainers.length && (
              <ListedBy label="Invited by" pubkeys={requesters} />
            )}
            <Badge variant="outline">awaiting response</Badge>
          </li>
        ))}
      </ul>
    </div>
  );
}
