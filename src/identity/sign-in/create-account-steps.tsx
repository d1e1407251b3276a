/*
 * Leads through making an account: a display name, then a new secret key that must be saved, then
 * signing in with it and publishing the profile and relay list. The steps hold no draft of their
 * own; each change goes up through onDraft as a whole new draft, and whether it has a key decides
 * which step shows. That way the name, key and ticks survive while the sign-in dialog takes the
 * place of these steps. Creating runs in two actions, one inside the other, so that a failure to
 * sign in and a failure to publish are told apart.
 */
import { Check, Copy, Download, Eye, EyeOff, LoaderCircle, TriangleAlert, UserRound } from "lucide-react";
import { nsecEncode } from "nostr-tools/nip19";
import { generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { type FormEvent, useId, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { toastUnlessWarned } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { accounts } from "../accounts/accounts";
import { runnerOf } from "../accounts/action-runner";
import { loginActions } from "../accounts/login-actions";
import { CreateAccount } from "./create-account-action";
import { DialogHeading, DialogSymbol } from "./dialog-parts";
import { useKeyCopies, type WrittenKey } from "./key-copies";

/**
 * The public key is derived from the same secret, so the two always belong together. Only the nsec
 * text of the secret is passed on, for showing, saving and signing in.
 */
function newKey(): WrittenKey {
  const secret = generateSecretKey();
  return { text: nsecEncode(secret), pubkey: getPublicKey(secret) };
}

/** What a new account has so far. */
interface AccountDraft {
  name: string;
  /** Made once there is a name. It exists only here until the account is made. */
  key?: WrittenKey;
  /**
   * Kept in the draft rather than in SecureStep, which is unmounted during a look at signing in;
   * otherwise the key would have to be saved and both warnings ticked again.
   */
  backup: Backup;
}

/**
 * The starting value for each new draft. It is shared, so changes must go into copies, as the
 * spreads below do.
 */
export const EMPTY_ACCOUNT_DRAFT: AccountDraft = {
  name: "",
  backup: { saved: false, lossAcknowledged: false, exposureAcknowledged: false },
};

interface CreateAccountStepsProps {
  draft: AccountDraft;
  /**
   * Takes the complete draft and not just the changed part: whatever is left out is lost, the key
   * included.
   */
  onDraft: (draft: AccountDraft) => void;
  onBack: () => void;
  onSignIn: () => void;
  onCreated: () => void;
}

/** A name, then a key that is sure to be kept, then the account. */
export function CreateAccountSteps({ draft, onDraft, onBack, onSignIn, onCreated }: CreateAccountStepsProps) {
  const { name, key, backup } = draft;
  // Takes the public key as an argument and looks the account up by it, so it can only work after
  // signing in. The name is trimmed here, since the draft keeps it as typed: " Ann " is published
  // as "Ann".
  const publish = useAction(async (pubkey: string) => {
    // Another window may have chosen somebody else by now, whose profile and relays this would replace.
    await runnerOf(accounts.getAccountForPubkey(pubkey)).run(CreateAccount, name.trim());
    toastUnlessWarned({
      title: "Account created",
      description: "Your profile and relay list are on their way.",
    });
    // Comes last, so the dialogs stay open if publishing throws.
    onCreated();
  });
  const create = useAction(
    async ({ text, pubkey }: WrittenKey) => {
      // Has to come before publishing, which needs the account to sign with. If it throws, nothing
      // is published and the failure is reported under the title of the creation.
      await loginActions.nsec(text);
      // A title of its own, because by now the account works and only its profile is lacking.
      await publish.run("You are signed in, but your profile was not published", pubkey);
    },
    { unexplained: "Failed to create account" },
  );

  // Both are asked, as publishing is an action of its own. While either runs the steps are gone,
  // so the account can't be created twice by a second press.
  if (create.busy || publish.busy) {
    return (
      <>
        <DialogHeading title="Creating account..." />
        <p role="status" className="flex flex-col items-center gap-3 py-8 text-muted">
          <LoaderCircle className="size-6 animate-spin" aria-hidden />
          Publishing your profile and relay list...
        </p>
      </>
    );
  }
  // A key is made only while there is none, and the second step has no way back to the first. The
  // key that somebody saved is therefore the one the account gets.
  return (
    <>
      {key === undefined ? (
        <>
          <DialogHeading title="Create account" onBack={onBack} />
          <NameStep
            name={name}
            onChange={(changed) => onDraft({ ...draft, name: changed })}
            onContinue={() => onDraft({ ...draft, key: newKey() })}
          />
        </>
      ) : (
        <>
          <DialogHeading title="Secure your account" />
          <SecureStep
            newKey={key}
            backup={backup}
            onBackup={(changed) => onDraft({ ...draft, backup: changed })}
            onCreate={() => void create.run("Account creation failed", key)}
          />
        </>
      )}
      <p className="text-center text-sm text-muted">
        Already have an account?{" "}
        <Button variant="link" className="px-0 max-md:px-1" onClick={onSignIn}>
          Sign in
        </Button>
      </p>
    </>
  );
}

function NameStep({
  name,
  onChange,
  onContinue,
}: {
  name: string;
  onChange: (name: string) => void;
  onContinue: () => void;
}) {
  const [error, setError] = useState<string>();
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page, losing the draft.
    event.preventDefault();
    // Spaces alone count as no name. The button is disabled for the same condition, so this guards
    // any other way of submitting.
    if (name.trim() === "") setError("Please enter a display name");
    else onContinue();
  };
  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      <DialogSymbol icon={UserRound} />
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="auth-display-name">Display name</Label>
        <Input
          id="auth-display-name"
          placeholder="Your name"
          autoComplete="off"
          autoFocus
          value={name}
          aria-invalid={error !== undefined}
          aria-describedby={error === undefined ? undefined : "auth-display-name-error"}
          onChange={(event) => {
            onChange(event.target.value);
            // The message goes away with the first change instead of staying until the next
            // attempt.
            setError(undefined);
          }}
        />
        {error && (
          <p id="auth-display-name-error" role="alert" className="text-sm text-danger">
            {error}
          </p>
        )}
      </div>
      <Button type="submit" disabled={name.trim() === ""}>
        Continue
      </Button>
    </form>
  );
}

interface Backup {
  /** The key was copied or downloaded. */
  saved: boolean;
  /**
   * The ticks record that each warning was read; SecureStep asks for both before the account can
   * be made.
   */
  lossAcknowledged: boolean;
  exposureAcknowledged: boolean;
}

/** Goes on only once the key was taken somewhere and both warnings are ticked: nobody can give a lost key back. */
function SecureStep({
  newKey,
  backup,
  onBackup,
  onCreate,
}: {
  newKey: WrittenKey;
  backup: Backup;
  onBackup: (backup: Backup) => void;
  onCreate: () => void;
}) {
  // Not part of the draft, so the key is hidden again when somebody comes back from the sign-in
  // dialog.
  const [visible, setVisible] = useState(false);
  // The ticks are copied along, so saving the key doesn't clear them. Nothing in this step sets
  // saved back to false.
  const { copied, copyKey, downloadKey } = useKeyCopies(newKey, () => onBackup({ ...backup, saved: true }));
  // Needed for the two lower buttons and for creating the account. The small copy button beside
  // the key works without it, so the key can be saved before anything is ticked.
  const acknowledged = backup.lossAcknowledged && backup.exposureAcknowledged;

  // The hint names the ticks first. With the key saved but one box open it asks to confirm; with
  // both ticked and nothing saved it asks to copy or download; with all three it disappears and
  // the last button works.
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="new-secret-key">Your secret key</Label>
        <div className="flex gap-1">
          <Input
            id="new-secret-key"
            readOnly
            type={visible ? "text" : "password"}
            autoComplete="off"
            value={newKey.text}
            className={mergeClassNames("font-mono", copied && "border-open hover:border-open")}
          />
          <Button variant="outline" size="icon" aria-label="Copy key" onClick={copyKey}>
            {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
          </Button>
          <Button
            variant="outline"
            size="icon"
            aria-label={visible ? "Hide key" : "Show key"}
            onClick={() => setVisible(!visible)}
          >
            {visible ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
          </Button>
        </div>
      </div>
      <section
        aria-labelledby="key-warning"
        className="flex flex-col gap-3 rounded-md border border-warning bg-warning-soft p-3"
      >
        <h3 id="key-warning" className="flex items-center gap-2 font-semibold">
          <TriangleAlert className="size-4 text-warning" aria-hidden />
          This key is your account
        </h3>
        <Acknowledgement
          checked={backup.lossAcknowledged}
          onChange={(lossAcknowledged) => onBackup({ ...backup, lossAcknowledged })}
        >
          If I lose this key I lose my account permanently — there is no password reset.
        </Acknowledgement>
        <Acknowledgement
          checked={backup.exposureAcknowledged}
          onChange={(exposureAcknowledged) => onBackup({ ...backup, exposureAcknowledged })}
        >
          If anyone else sees this key they permanently control my account.
        </Acknowledgement>
        <div className="flex gap-2 *:flex-1">
          <Button variant="outline" disabled={!acknowledged} onClick={copyKey}>
            <Copy aria-hidden />
            Copy key
          </Button>
          <Button variant="outline" disabled={!acknowledged} onClick={downloadKey}>
            <Download aria-hidden />
            Download
          </Button>
        </div>
      </section>
      <div className="flex flex-col gap-1.5">
        <Button disabled={!backup.saved || !acknowledged} onClick={onCreate}>
          Create account
        </Button>
        {!(backup.saved && acknowledged) && (
          <p className="text-center text-sm text-muted">
            {acknowledged
              ? "Copy or download your key to continue."
              : "Confirm you understand the above to continue."}
          </p>
        )}
      </div>
    </div>
  );
}

function Acknowledgement({
  checked,
  onChange,
  children,
}: {
  checked: boolean;
  onChange: (checked: boolean) => void;
  children: string;
}) {
  // Two of these stand in the same step, so each needs an id of its own for its label to tick the
  // right box.
  const id = useId();
  // A checkbox may also report "indeterminate"; comparing with true turns that into not ticked, so
  // only a clear tick counts.
  return (
    <div className="flex items-start gap-2">
      <Checkbox
        id={id}
        className="mt-0.5"
        checked={checked}
        onCheckedChange={(state) => onChange(state === true)}
      />
      <Label htmlFor={id} className="font-normal">
        {children}
      </Label>
    </div>
  );
}
