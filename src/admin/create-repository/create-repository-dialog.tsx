/*
 * Collects a name, a description and the servers for a new git repository, hands them to the
 * creation hook and shows how far the work has come. The form turns its fields into one options
 * object; the dialog notes the server addresses and passes the object to `create`, and from then
 * on `state.step` decides what is visible. Public and private repositories draw on different
 * server lists, so the servers offered, the default choice and the right to save defaults all
 * depend on the private checkbox.
 */
import { type FormEvent, useId, useState } from "react";
import { Link } from "react-router";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { usePrivateGitServiceList } from "@/git/access/use-private-git-service-list";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { graspServerListWrite } from "@/identity/own-lists/grasp-server-list-actions";
import { useGraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import { type GraspServiceEndpoint, graspServiceEndpoint } from "@/lib/grasp-service-address";
import { sameStringSet } from "@/lib/sets";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { Textarea } from "@/ui/controls/textarea";
import { CreationProgress } from "./creation-progress";
import { repositoryIdentifierFromName, validateRepositoryIdentifier } from "./repository-identifier";
import { ServerChoice } from "./server-choice";
import { type RepositoryCreationOptions, useRepositoryCreation } from "./use-repository-creation";

interface CreateRepositoryDialogProps {
  isOpen: boolean;
  onClose: () => void;
}

/** From a name to a repository that others can clone. */
export function CreateRepositoryDialog({ isOpen, onClose }: CreateRepositoryDialogProps) {
  const { state, create, retryPush, reset } = useRepositoryCreation();
  // The addresses of the last start, for the progress view: the creation state lists at most the
  // servers that did not take the code, so the full list has to be kept here.
  const [servers, setServers] = useState<readonly string[]>([]);
  // Every step besides these three is work under way, so a step added to the list later counts as
  // running without a change here.
  const isRunning = state.step !== "idle" && state.step !== "done" && state.step !== "error";
  // Serves the dialog's own closing, Cancel and the link to the new repository alike. While a
  // creation runs it does nothing, so the progress cannot be dismissed; otherwise the state is
  // reset first, and the next opening does not begin with an old result.
  const close = () => {
    if (isRunning) return;
    reset();
    onClose();
  };
  // The addresses are set before `create` so that the first progress render can already name them.
  // The promise is not awaited; what comes of it is read from `state`.
  const start = (options: RepositoryCreationOptions) => {
    setServers(options.graspServers.map(({ serviceAddress }) => serviceAddress));
    void create(options);
  };
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent className="max-w-lg" aria-describedby={state.step === "idle" ? undefined : ""}>
        <DialogHeader>
          <DialogTitle>
            {state.step === "done"
              ? "Repository created"
              : state.step === "idle"
                ? "Create a new repository"
                : "Creating repository..."}
          </DialogTitle>
          {state.step === "idle" && (
            <DialogDescription>Create a git repository hosted using Grasp.</DialogDescription>
          )}
        </DialogHeader>
        <NewRepositoryForm isShown={state.step === "idle"} onCancel={close} onCreate={start} />
        {state.step !== "idle" && (
          <>
            <CreationProgress
              state={state}
              servers={servers}
              onRetryPush={retryPush}
              onBack={reset}
              onClose={close}
            />
            {state.step === "done" && <ViewRepositoryButton identifier={state.identifier} onClose={close} />}
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}

function ViewRepositoryButton({ identifier, onClose }: { identifier: string; onClose: () => void }) {
  // A hook may not be called conditionally, so without an active account an empty pubkey stands
  // in.
  const path = useRepositoryPath(useActivePubkey() ?? "", identifier, []);
  return (
    <Button className="w-full" asChild>
      <Link to={path} onClick={onClose}>
        View Repository
      </Link>
    </Button>
  );
}

interface NewRepositoryFormProps {
  /** It keeps what was typed while the repository is being made: that may fail. */
  isShown: boolean;
  onCancel: () => void;
  onCreate: (options: RepositoryCreationOptions) => void;
}

/**
 * Stays mounted during the creation: `isShown` merely sets the `hidden` attribute, and the state
 * below lives on. The choice of servers is derived anew on each render from `chosen` and the list
 * on offer, so a list that loads late or changes takes effect without an effect hook.
 */
function NewRepositoryForm({ isShown, onCancel, onCreate }: NewRepositoryFormProps) {
  const id = useId();
  const user = useActivePubkey();
  const list = useGraspServerList(user);
  const { state: privateList } = usePrivateGitServiceList();
  const { execute } = usePersonalReplaceablePreflight();
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [isPrivate, setIsPrivate] = useState(false);
  const [isChoosing, setIsChoosing] = useState(false);
  /** None: what is offered by default. */
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const [savesDefaults, setSavesDefaults] = useState(false);

  // Empty until the private list is ready. Entries that do not parse as a service endpoint are
  // dropped, since `flatMap` flattens the `[]` that replaces them.
  const privateServices =
    privateList.status === "ready"
      ? privateList.relayUrls.flatMap((url) => graspServiceEndpoint(url) ?? [])
      : [];
  const offered: readonly GraspServiceEndpoint[] = isPrivate ? privateServices : list.servers;
  // A private repository goes to one service, a public one to all by default: with a, b and c on
  // offer, private gives [a], while public gives all three because `slice(0, undefined)` cuts
  // nothing.
  const defaults = offered.map(({ serviceAddress }) => serviceAddress).slice(0, isPrivate ? 1 : undefined);
  const selected = chosen.length > 0 ? chosen : defaults;
  // Turns addresses back into endpoints. A public address that is not on offer, such as one typed
  // by hand, is parsed instead. A private one must be on offer: if it has left the list meanwhile
  // it drops out, `graspServers` becomes empty and the form cannot be submitted.
  const graspServers = selected.flatMap(
    (address) =>
      offered.find(({ serviceAddress }) => serviceAddress === address) ??
      (isPrivate ? [] : (graspServiceEndpoint(address) ?? [])),
  );

  const identifier = repositoryIdentifierFromName(name);
  // A blank name shows no error, as nothing has been entered yet; `mayCreate` therefore has to
  // test for it separately. With three spaces as the name, `problem` is undefined and the button
  // is still disabled.
  const problem = name.trim() === "" ? undefined : validateRepositoryIdentifier(identifier);
  const mayCreate = name.trim() !== "" && !problem && graspServers.length > 0;
  // Only handed on with the options, not run here. It writes the relay URLs of the chosen servers,
  // and names the list event that this form was showing, or null where there was none, as the one
  // it expects to replace.
  const saveDefaults = async () => {
    const relays = graspServers.map(({ wsUrl }) => wsUrl);
    await execute(
      GRASP_SERVER_LIST_KIND,
      (current) => actionRunner.run(graspServerListWrite, current, relays),
      { expectedEventId: list.sourceEvent?.id ?? null },
    );
  };
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    if (!mayCreate) return;
    onCreate({
      name: name.trim(),
      description: description.trim(),
      identifier,
      graspServers,
      isPrivate,
      saveDefaults: savesDefaults && !isPrivate ? saveDefaults : undefined,
    });
  };
  return (
    <form className="space-y-4" hidden={!isShown} onSubmit={submit}>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-name`}>Repository name</Label>
        <Input
          id={`${id}-name`}
          autoFocus
          autoComplete="off"
          placeholder="my-project"
          value={name}
          aria-invalid={problem !== undefined}
          aria-describedby={`${id}-identifier`}
          onChange={(event) => setName(event.target.value)}
        />
        <p id={`${id}-identifier`} role="status" className="text-sm text-muted">
          {problem ? (
            <span className="text-danger">{problem}</span>
          ) : (
            name.trim() !== "" && (
              <>
                Identifier: <code className="wrap-anywhere">{identifier}</code>
              </>
            )
          )}
        </p>
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-description`}>
          Description <span className="font-normal text-muted">(optional)</span>
        </Label>
        <Textarea
          id={`${id}-description`}
          rows={2}
          className="resize-none"
          placeholder="A brief description of the project"
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
      </div>
      <p className="flex flex-wrap items-center gap-2 rounded-md bg-raised px-3 py-2 text-sm text-muted">
        <span className="flex items-center gap-2">
          <Badge variant="outline">main</Badge> Default branch
        </span>{" "}
        <span aria-hidden className="max-sm:hidden">
          |
        </span>{" "}
        README.md will be created
      </p>
      <div className="flex items-start gap-2 text-sm">
        <Checkbox
          id={`${id}-private`}
          className="mt-0.5"
          aria-describedby={`${id}-private-hint`}
          checked={isPrivate}
          onCheckedChange={(checked) => {
            // The checkbox may also report "indeterminate", which counts as not private.
            setIsPrivate(checked === true);
            // An address picked from one list may be missing from the other, so the new mode
            // starts from its own defaults.
            setChosen([]);
            setSavesDefaults(false);
          }}
        />
        <div>
          <Label htmlFor={`${id}-private`}>Private repository</Label>
          <p id={`${id}-private-hint`} className="text-muted">
            Create on one GRASP-08 service from your encrypted Private Git services list.
          </p>
        </div>
      </div>
      <ServerChoice
        isPrivate={isPrivate}
        isLoading={isPrivate ? privateList.status === "loading" : list.isLoading}
        selected={selected}
        isCustom={
          !sameStringSet(
            selected,
            list.servers.map(({ serviceAddress }) => serviceAddress),
          )
        }
        isOpen={isChoosing}
        onOpenChange={(isOpen) => {
          setIsChoosing(isOpen);
          // Closing the chooser takes a public choice back to the defaults: with a and b as
          // defaults and c chosen, closing selects a and b again. A private choice outlasts it.
          if (!isOpen && !isPrivate) setChosen([]);
        }}
        onSelect={setChosen}
        list={list}
        privateServices={privateServices}
        savesDefaults={savesDefaults}
        onSavesDefaults={setSavesDefaults}
      />
      <DialogFooter>
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" disabled={!mayCreate}>
          Create Repository
        </Button>
      </DialogFooter>
    </form>
  );
}
