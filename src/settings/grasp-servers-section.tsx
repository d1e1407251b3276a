import { LoaderCircle, Plus, RotateCcw, ServerCog } from "lucide-react";
import { type FormEvent, useEffect, useId, useRef, useState } from "react";
import { DEFAULT_GRASP_SERVERS } from "@/device/built-in-services";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { validateGraspServer } from "@/git/access/grasp-server-information";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { graspServerListWrite } from "@/identity/own-lists/grasp-server-list-actions";
import { useGraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import { useRecoverableAction } from "@/identity/people/use-recoverable-action";
import {
  canonicalGraspServiceAddress,
  graspServiceWsUrl,
  isValidGraspServiceAddress,
} from "@/lib/grasp-service-address";
import { sameStringList } from "@/lib/sets";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { ServerList } from "./server-list";
import { SettingsSection } from "./settings-section";

const SECTION = {
  icon: ServerCog,
  title: "GRASP servers",
  description: "Servers used to host your git repositories via the Grasp protocol",
};

/** An edit that isn't published yet, and the version of the list that it began with. */
interface StagedServers {
  addresses: readonly string[];
  baseId: string | null;
}

export function GraspServersSection() {
  const pubkey = useActivePubkey();
  const { servers, isFromUserList, isLoading, sourceEvent } = useGraspServerList(pubkey);
  const { execute, pending: isSaving } = usePersonalReplaceablePreflight();
  const attempt = useRecoverableAction();
  const [staged, setStaged] = useState<StagedServers>();

  if (isLoading)
    return (
      <SettingsSection {...SECTION}>
        <p role="status" className="flex items-center gap-2 text-muted">
          <LoaderCircle aria-hidden className="size-4 animate-spin" />
          Loading your server list...
        </p>
      </SettingsSection>
    );

  const current = servers.map(({ serviceAddress }) => serviceAddress);
  const shown = staged?.addresses ?? current;
  const currentId = sourceEvent?.id ?? null;
  const isDirty = staged !== undefined && !sameStringList(staged.addresses, current);
  const stage = (addresses: readonly string[]) =>
    setStaged({ addresses, baseId: staged ? staged.baseId : currentId });
  const save = (addresses: readonly string[], expectedEventId: string | null) =>
    attempt("Failed to update grasp server list", async () => {
      await execute(
        GRASP_SERVER_LIST_KIND,
        (list) => actionRunner.run(graspServerListWrite, list, addresses.map(graspServiceWsUrl)),
        { expectedEventId },
      );
      setStaged(undefined);
    });
  const saveDefaults = () => save(DEFAULT_GRASP_SERVERS, currentId);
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
          <p className="flex-1">You don't have a GRASP server list yet. These defaults are used:</p>
          {pubkey && (
            <Button variant="outline" busy={isSaving} onClick={saveDefaults}>
              Save defaults as my list
            </Button>
          )}
        </div>
      )}
      {shown.length > 0 ? (
        <ServerList
          label="GRASP servers"
          addresses={shown}
          badgeOf={badgeOf}
          onRemove={pubkey ? (address) => stage(shown.filter((listed) => listed !== address)) : undefined}
        />
      ) : (
        <p className="text-warning">No servers selected — add at least one before saving.</p>
      )}
      {pubkey ? (
        <AddGraspServer listed={shown} disabled={isSaving} onAdd={(address) => stage([...shown, address])} />
      ) : (
        <p className="text-muted">Log in to manage your GRASP server list.</p>
      )}
      {isDirty && (
        <div className="flex justify-end gap-2">
          <Button variant="outline" disabled={isSaving} onClick={() => setStaged(undefined)}>
            Discard
          </Button>
          <Button busy={isSaving} disabled={shown.length === 0} onClick={() => save(shown, staged.baseId)}>
            Save
          </Button>
        </div>
      )}
    </SettingsSection>
  );
}

const TYPING_RESTS_MS = 1500;

type Check = { state: "none" | "checking" | "valid" } | { state: "invalid"; error: string };

interface AddGraspServerProps {
  listed: readonly string[];
  disabled: boolean;
  onAdd: (address: string) => void;
}

/** Takes only servers that answer and say that they speak GRASP. */
function AddGraspServer({ listed, disabled, onAdd }: AddGraspServerProps) {
  const messageId = useId();
  const [text, setText] = useState("");
  const [check, setCheck] = useState<Check>({ state: "none" });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const probe = async (address: string): Promise<boolean> => {
    setCheck({ state: "checking" });
    const error = await validateGraspServer(address);
    setCheck(error ? { state: "invalid", error } : { state: "valid" });
    return !error;
  };
  const type = (typed: string) => {
    setText(typed);
    setCheck({ state: "none" });
    clearTimeout(timer.current);
    const address = canonicalGraspServiceAddress(typed);
    if (isValidGraspServiceAddress(address)) timer.current = setTimeout(probe, TYPING_RESTS_MS, address);
  };
  const add = async (event: FormEvent) => {
    event.preventDefault();
    const address = canonicalGraspServiceAddress(text);
    if (!address) return;
    if (!isValidGraspServiceAddress(address))
      return setCheck({
        state: "invalid",
        error: "Enter a valid service address (e.g. git.example.com/grasp)",
      });
    if (listed.includes(address)) return setCheck({ state: "invalid", error: "Already in the list" });
    clearTimeout(timer.current);
    if (check.state !== "valid" && !(await probe(address))) return;
    onAdd(address);
    type("");
  };
  const isChecking = check.state === "checking";
  return (
    <form onSubmit={add}>
      <div className="flex gap-2">
        <Input
          aria-label="GRASP server address"
          aria-describedby={messageId}
          aria-invalid={check.state === "invalid"}
          placeholder="git.example.com/grasp"
          autoCapitalize="off"
          spellCheck={false}
          disabled={disabled || isChecking}
          value={text}
          onChange={(event) => type(event.target.value)}
          className={check.state === "valid" ? "border-open" : undefined}
        />
        <Button
          type="submit"
          variant="outline"
          size="icon"
          aria-label="Add GRASP server"
          busy={isChecking}
          disabled={disabled || text.trim() === ""}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      <p id={messageId} role="status" className="text-sm">
        {check.state === "invalid" && <span className="text-danger">{check.error}</span>}
        {check.state === "valid" && <span className="text-open">Server supports GRASP-01</span>}
      </p>
    </form>
  );
}
