import type { RepositoryView } from "@/events/authority/repository-view";
import { leadsToChoose, mayBecomeLead } from "@/events/authority/succession";
import { UserNames } from "@/identity/people/people-list";
import { UserName } from "@/identity/people/user-link";
import { Button } from "@/ui/controls/button";
import { predecessorsOf } from "../membership/lead-handover";

const HAND_OVER =
  "To hand over the lead, the new lead goes first: they choose to lead here, and publish. Then you choose them here. The other way round, nobody maintains the repository until they have answered.";
const GO_ON_TOGETHER =
  "Your copy has no lead now, but there is somebody who leads already. Choose them to go on together.";
const BEGIN_TO_LEAD =
  "Your copy has no lead now. Whoever is to lead chooses that here first, and publishes. Then the others choose them.";

/** For whoever hands over the lead or takes it, and for repositories whose lead is gone or that never had one. */
export function LeadChoice({
  copy,
  open,
  onChoose,
}: {
  copy: RepositoryView;
  /** The repository on the page. */
  open: RepositoryView;
  onChoose: (lead: string) => void;
}) {
  const { selectedMaintainer: self, leadResolution } = copy;
  const { leadMaintainer: lead } = leadResolution;
  const others = leadsToChoose(copy, open);
  const predecessors = lead === undefined ? [] : predecessorsOf(copy, lead);
  const notFollowing = others.filter((pubkey) => predecessors.includes(pubkey));
  const mayLead = mayBecomeLead(copy, self);
  return (
    <>
      {lead === self && notFollowing.length > 0 ? (
        <p className="text-sm">
          You have taken the lead. Now ask <UserNames pubkeys={notFollowing} /> to choose you on this page as
          well.
        </p>
      ) : (
        <p className="text-sm text-muted">
          {lead !== undefined ? HAND_OVER : others.length > 0 ? GO_ON_TOGETHER : BEGIN_TO_LEAD}
        </p>
      )}
      {(others.length > 0 || mayLead) && (
        <>
          <div className="flex flex-wrap gap-2">
            {others.map((pubkey) => (
              <Button
                key={pubkey}
                variant={notFollowing.includes(pubkey) ? "outline" : "default"}
                onClick={() => onChoose(pubkey)}
              >
                <UserName pubkey={pubkey} noHoverCard /> leads
              </Button>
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
          <p className="text-sm text-muted">
            This fills in the role records below. Nothing is published before you have looked through them.
          </p>
        </>
      )}
    </>
  );
}
