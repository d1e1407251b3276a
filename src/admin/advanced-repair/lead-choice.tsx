import type { RepositoryView } from "@/events/authority/repository-view";
import { canLeadOwnAgain, leadsToChoose, mayBecomeLead } from "@/events/authority/succession";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { UserNames } from "@/identity/people/people-list";
import { UserName } from "@/identity/people/user-link";
import { Button } from "@/ui/controls/button";
import { predecessorsOf } from "../membership/lead-handover";

/** For whoever hands over the lead or takes it, and for repositories whose lead is gone or that never had one. */
export function LeadChoice({
  copy,
  open,
  hasChosen,
  onChoose,
  onShowPreview,
}: {
  copy: RepositoryView;
  /** The repository on the page. */
  open: RepositoryView;
  hasChosen: boolean;
  onChoose: (lead: string) => void;
  onShowPreview: () => void;
}) {
  const { selectedMaintainer: self, leadResolution } = copy;
  const { leadMaintainer: lead } = leadResolution;
  const others = leadsToChoose(copy, open);
  const predecessors = lead === undefined ? [] : predecessorsOf(copy, lead);
  const notFollowing = others.filter((pubkey) => predecessors.includes(pubkey));
  const mayLead = mayBecomeLead(copy, self);
  const advice = () => {
    if (canLeadOwnAgain(copy))
      return "You led a repository of your own before you joined another one. To lead it again as it was, choose “You lead” and publish.";
    if (lead === undefined && others.length > 0)
      return "Your copy has no lead now, but somebody has already taken over. Choose them to go on together.";
    if (lead === undefined && mayLead)
      return "Your copy has no lead now. One of you takes over: they choose “You lead” and publish. Then the others choose them here.";
    if (lead === undefined) return "Your copy has no lead now.";
    if (others.length > 0) return "Choose who is to lead the repository.";
    if (lead === self)
      return "To hand over the lead, first ask the new lead to choose “You lead” on this page and publish. Then you choose them here.";
    return (
      <>
        <UserName pubkey={lead} /> leads this repository.
        {mayLead && " To take over, choose “You lead” and publish. Then ask them to choose you here."}
      </>
    );
  };
  return (
    <>
      {lead === self && notFollowing.length > 0 ? (
        <p className="text-sm">
          You have taken the lead. Now ask <UserNames pubkeys={notFollowing} /> to choose you on this page as
          well.
        </p>
      ) : (
        <p className="text-sm text-muted">{advice()}</p>
      )}
      {(others.length > 0 || mayLead) && (
        <>
          <div className="flex flex-wrap gap-2">
            {others.map((pubkey) => (
              <div key={pubkey} className="flex max-w-full flex-col items-start gap-1">
                <Button
                  variant={notFollowing.includes(pubkey) ? "outline" : "default"}
                  onClick={() => onChoose(pubkey)}
                >
                  <UserName pubkey={pubkey} noHoverCard /> leads
                </Button>
                <AddressOrKey pubkey={pubkey} className="max-w-full text-xs" />
              </div>
            ))}
            {mayLead && (
              <Button
                variant={lead === undefined && others.length === 0 ? "default" : "outline"}
                onClick={() => onChoose(self)}
              >
                You lead
              </Button>
            )}
          </div>
          {/* All that has changed may be out of view. */}
          <p role="status" className="text-sm text-muted">
            {hasChosen ? (
              <>
                The role records below are filled in, but not published yet.{" "}
                <button type="button" className="text-accent underline" onClick={onShowPreview}>
                  Look at the preview
                </button>
                , then publish.
              </>
            ) : (
              "This fills in the role records below, for you to look through before you publish."
            )}
          </p>
        </>
      )}
    </>
  );
}
