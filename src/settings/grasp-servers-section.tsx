/*
 * Shows the GRASP servers in use and lets a logged-in person change their list. Adding and
 * removing only alter a staged copy; Save publishes it through the personal list preflight, along
 * with the id of the version that the edit began with. Taking the defaults skips the staging and
 * publishes at once. After a successful write the staged copy is dropped, and the section shows
 * the loaded list again. Without an active account the list can be seen but not edited.
 */
import { LoaderCircle, RotateCcw, ServerCog } from "lucide-react";
import { useState } from "react";
import { AddGraspServer } from "@/admin/grasp-servers/add-grasp-server";
import { DEFAULT_GRASP_SERVERS } from "@/device/built-in-services";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { graspServerListWrite } from "@/identity/own-lists/grasp-server-list-actions";
import { useGraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import { graspServiceWsUrl } from "@/lib/grasp-service-address";
import { sameStringList } from "@/lib/sets";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { Button } from "@/ui/controls/button";
import { useAction } from "@/ui/feedback/use-action";
import { SettingsSection } from "@/ui/settings-section";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { ServerList } from "./server-list";

const SECTION = {
  icon: ServerCog,
  title: "GRASP servers",
  description: "Servers used to host your git repositories via the Grasp protocol",
};

const FAILURE_TITLE = "Failed to update grasp server list";

/** An edit that isn't published yet, and the version of the list that it began with. */
interface StagedServers {
  /**
   * In the same form as the loaded service addresses, so that the two can be compared;
   * graspServiceWsUrl is applied only when saving.
   */
  addresses: readonly string[];
  /**
   * Null when the edit began without a list event.
   */
  baseId: string | null;
}

/**
 * The key makes React build the inner component anew when the active account changes, which
 * empties its state.
 */
export function GraspServersSection() {
  const pubkey = useActivePubkey();
  // What one account has staged must never be saved as another's list.
  return <GraspServersOf key={pubkey} pubkey={pubkey} />;
}

function GraspServersOf({ pubkey }: { pubkey: string | undefined }) {
  const { servers, isFromUserList, isLoading, sourceEvent } = useGraspServerList(pubkey);
  const { execute, pending: isSaving } = usePersonalReplaceablePreflight();
  // Undefined means that nothing is being edited. An empty address list is something else: an edit
  // that took every server off.
  const [staged, setStaged] = useState<StagedServers>();
  const frame = useKeptFocus();
  const current = servers.map(({ serviceAddress }) => serviceAddress);
  const currentId = sourceEvent?.id ?? null;
  // The defaults are based on the version that is loaded now, a staged edit on the one it began
  // with. The staged copy is cleared only after execute has resolved, so a failed write leaves the
  // edit on screen for another try. Saving the defaults clears it too, as they replace the whole
  // list.
  const save = async (chosen: "staged" | "defaults") => {
    const edit = chosen === "defaults" ? { addresses: DEFAULT_GRASP_SERVERS, baseId: currentId } : staged;
    if (!edit) return; // it was discarded, and then tried again
    await execute(
      GRASP_SERVER_LIST_KIND,
      (list) => actionRunner.run(graspServerListWrite, list, edit.addresses.map(graspServiceWsUrl)),
      { expectedEventId: edit.baseId },
    );
    setStaged(undefined);
  };
  const { run } = useAction(save, { unexplained: "An unexpected error occurred." });

  if (isLoading)
    return (
      <SettingsSection {...SECTION}>
        <p role="status" className="flex items-center gap-2 text-muted">
          <LoaderCircle aria-hidden className="size-4 animate-spin" />
          Loading your server list...
        </p>
      </SettingsSection>
    );

  // An edit that removed everything stays visible as empty, since ?? falls back to the loaded list
  // only when nothing is staged. Save is disabled in that case.
  const shown = staged?.addresses ?? current;
  // Adding a server and taking it off again leads back to the loaded list, so Save and Discard
  // disappear.
  const isDirty = staged !== undefined && !sameStringList(staged.addresses, current);
  // The first change notes the loaded version, and later ones keep it even if a newer list arrives
  // in between: an edit begun on version A still names A after B has loaded, so the preflight is
  // told what the person really started from. The test is on staged and not on its baseId, because
  // a null there has a meaning and must be kept as well.
  const stage = (addresses: readonly string[]) =>
    setStaged({ addresses, baseId: staged ? staged.baseId : currentId });
  const saveDefaults = () => void run(FAILURE_TITLE, "defaults");
  // With a loaded list [a] and b staged, b is "new". An address that is already loaded is marked
  // "default" only while the person has no list of their own; in their own list it gets no badge.
  const badgeOf = (address: string) => {
    if (!current.includes(address)) return "new";
    return !isFromUserList && DEFAULT_GRASP_SERVERS.includes(address) ? "default" : undefined;
  };
  return (
    <SettingsSection
      {...SECTION}
      action={
        pubkey &&
        isFromUserList &&
        !sameStringList(current, DEFAULT_GRASP_SERVERS) && (
          <Button variant="outline" busy={isSaving} onClick={saveDefaults}>
            <RotateCcw aria-hidden />
            Reset
          </Button>
        )
      }
    >
      {!isFromUserList && !staged && (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-md bg-info-soft px-3 py-2 text-sm">
          <p className="min-w-[min(16rem,100%)] flex-1">
            You don't have a GRASP server list yet. These defaults are used:
          </p>
          {pubkey && (
            <Button variant="outline" busy={isSaving} onClick={saveDefaults}>
              Save defaults as my list
            </Button>
          )}
        </div>
      )}
      <div {...frame} className="space-y-4 outline-none">
        {shown.length > 0 ? (
          <ServerList
            label="GRASP servers"
            addresses={shown}
            badgeOf={badgeOf}
            disabled={isSaving}
            onRemove={pubkey ? (address) => stage(shown.filter((listed) => listed !== address)) : undefined}
          />
        ) : (
          <p className="text-warning">No servers selected — add at least one before saving.</p>
        )}
        {pubkey ? (
          <AddGraspServer
            listed={shown}
            disabled={isSaving}
            onAdd={(address) => stage([...shown, address])}
          />
        ) : (
          <p className="text-muted">Log in to manage your GRASP server list.</p>
        )}
      </div>
      {isDirty && (
        <div className="flex justify-end gap-2">
          <Button variant="outline" disabled={isSaving} onClick={() => setStaged(undefined)}>
            Discard
          </Button>
          <Button
            busy={isSaving}
            disabled={shown.length === 0}
            onClick={() => void run(FAILURE_TITLE, "staged")}
          >
            Save
          </Button>
        </div>
      )}
    </SettingsSection>
  );
}
