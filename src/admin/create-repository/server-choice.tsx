import { ChevronRight, LoaderCircle } from "lucide-react";
import { useId } from "react";
import { Link } from "react-router";
import { GraspServerSelector } from "@/admin/grasp-servers/grasp-server-selector";
import { usePrivateGitServiceList } from "@/git/access/use-private-git-service-list";
import type { GraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import type { GraspServiceEndpoint } from "@/lib/grasp-service-address";
import { countedText } from "@/lib/number-text";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Label } from "@/ui/controls/label";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";

interface ServerChoiceProps {
  isPrivate: boolean;
  isLoading: boolean;
  selected: readonly string[];
  isCustom: boolean;
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onSelect: (addresses: string[]) => void;
  list: GraspServerList;
  privateServices: readonly GraspServiceEndpoint[];
  savesDefaults: boolean;
  onSavesDefaults: (saves: boolean) => void;
}

/** Where the new repository will be kept: folded away, since the defaults are nearly always right. */
export function ServerChoice(props: ServerChoiceProps) {
  const { isPrivate, isLoading, selected, isCustom, isOpen, onOpenChange } = props;
  const id = useId();
  const summary =
    selected.length === 0
      ? "No servers selected"
      : selected.length === 1
        ? selected[0]
        : countedText(selected.length, "server");
  return (
    <Collapsible open={isOpen} onOpenChange={onOpenChange} className="group/servers rounded-md border">
      <CollapsibleTrigger className="flex min-h-10 w-full items-center gap-2 px-3 py-2 text-left text-sm">
        <ChevronRight
          aria-hidden
          className="size-4 shrink-0 text-muted transition-transform group-data-[state=open]/servers:rotate-90"
        />
        <span className="font-medium">{isPrivate ? "Private GRASP-08 service" : "GRASP servers"}</span>
        {!isOpen && (
          <span className="ml-auto flex min-w-0 items-center gap-1 text-muted">
            {isLoading ? (
              <LoaderCircle aria-label="Loading" className="size-4 animate-spin" />
            ) : (
              <span className="truncate">{summary}</span>
            )}
            {isCustom && <span className="shrink-0 text-accent">(custom)</span>}
          </span>
        )}
      </CollapsibleTrigger>
      <CollapsibleContent className="space-y-3 border-t p-3">
        {isPrivate ? (
          <PrivateServices {...props} />
        ) : isLoading ? (
          <LoadingList />
        ) : (
          <PublicServers {...props} />
        )}
        {!isPrivate && (
          <div className="flex items-start gap-2 text-sm">
            <Checkbox
              id={id}
              className="mt-0.5"
              aria-describedby={`${id}-hint`}
              checked={props.savesDefaults}
              onCheckedChange={(checked) => props.onSavesDefaults(checked === true)}
            />
            <div>
              <Label htmlFor={id}>Save as my Grasp defaults</Label>
              <p id={`${id}-hint`} className="text-muted">
                {props.list.isFromUserList
                  ? "Overwrite your saved server list with this selection."
                  : "Save this selection so future repositories use these servers by default."}
              </p>
            </div>
          </div>
        )}
      </CollapsibleContent>
    </Collapsible>
  );
}

function LoadingList() {
  return (
    <p role="status" className="flex items-center gap-2 text-sm text-muted">
      <LoaderCircle aria-hidden className="size-4 animate-spin" />
      Loading your server list...
    </p>
  );
}

function PublicServers({ selected, onSelect, list }: ServerChoiceProps) {
  return <GraspServerSelector selected={selected} onChange={onSelect} offered={list} />;
}

function PrivateServices({ selected, onSelect, privateServices }: ServerChoiceProps) {
  const { state, retry } = usePrivateGitServiceList();
  if (state.status === "loading") return <LoadingList />;
  if (state.status !== "ready")
    return (
      <div className="space-y-2 rounded-md bg-warning-soft p-3 text-sm">
        <p className="font-medium">Private services unavailable</p>
        <p>{state.error || "Brambleport could not safely decrypt your Private Git services list."}</p>
        <div className="flex flex-wrap gap-2">
          <Button size="sm" variant="outline" onClick={retry}>
            Retry decryption
          </Button>
          <Button size="sm" variant="outline" asChild>
            <Link to="/settings#private-git-services">Open settings</Link>
          </Button>
        </div>
        <p>Only private repository creation is blocked. Switch off Private repository to create publicly.</p>
      </div>
    );
  if (privateServices.length === 0)
    return (
      <p className="text-sm text-muted">
        Add a GRASP-08 service in{" "}
        <Link to="/settings#private-git-services" className="text-accent hover:underline">
          Settings
        </Link>{" "}
        before creating a private repository.
      </p>
    );
  return (
    <RadioGroup
      aria-label="Private GRASP-08 service"
      value={selected[0] ?? ""}
      onValueChange={(address) => onSelect([address])}
    >
      {privateServices.map(({ serviceAddress }) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the radio button inside is one
        <label key={serviceAddress} className="flex items-center gap-2 font-mono text-sm">
          <RadioGroupItem value={serviceAddress} />
          {serviceAddress}
        </label>
      ))}
    </RadioGroup>
  );
}
