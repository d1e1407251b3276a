/*
 * Signs in with a secret key that is typed or read from a text file. Both routes test the form of
 * the key and then meet in `logIn`, so they share one `useLogin` with its busy state and error.
 * Trouble with the file itself is kept apart in `fileError` and shown below the buttons. A
 * well-formed key that fails to log in is reported under the key field, even when it came from a
 * file.
 */
import { FileKey } from "lucide-react";
import { type ChangeEvent, type FormEvent, useRef, useState } from "react";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { loginActions } from "../accounts/login-actions";
import { isValidNsec } from "./login-input-checks";
import { useLogin } from "./use-login";

export function SecretKeyLogin({ onSignedIn }: { onSignedIn: () => void }) {
  const [key, setKey] = useState("");
  const login = useLogin(
    async (abortSignal, nsec: string) => {
      // Deriving the public key holds up the page: let it first show that something happens.
      await new Promise((resolve) => setTimeout(resolve, 50));
      // If the screen was left during the pause, the signal is already aborted when it is passed
      // on here.
      await loginActions.nsec(nsec, abortSignal);
    },
    () => "Failed to login with this key. Please check that it's correct.",
    onSignedIn,
  );
  const [fileError, setFileError] = useState<string>();
  // Stays true through the login that follows the reading, since `readFile` awaits it before its
  // `finally`.
  const [reading, setReading] = useState(false);
  const fileChooser = useRef<HTMLInputElement>(null);

  const logIn = (nsec: string) => {
    setFileError(undefined);
    return login.run(nsec);
  };
  // The form asks for "nsec1" and 58 letters or digits, 63 characters in all. A key with one
  // missing is refused here, and no login is tried.
  const submit = async () => {
    if (key.trim() === "") login.setError("Please enter your secret key");
    else if (isValidNsec(key)) await logIn(key);
    else login.setError("Invalid secret key format. Must be a valid nsec starting with nsec1.");
  };

  const readFile = async (event: ChangeEvent<HTMLInputElement>) => {
    const file = event.target.files?.[0];
    // Nothing was chosen, so earlier messages stay as they are.
    if (file === undefined) return;
    setReading(true);
    login.setError(undefined);
    setFileError(undefined);
    try {
      const text = await file.text();
      // Trimming lets a file end in a line break. A file of blanks alone is not empty and gets the
      // last message, as does one that holds an "ncryptsec1…" key.
      if (text === "") setFileError("Could not read file content.");
      else if (isValidNsec(text.trim())) await logIn(text.trim());
      else setFileError("File does not contain a valid secret key.");
    } catch {
      // A failed login doesn't land here: `run` catches it and sets `login.error`.
      setFileError("Failed to read file.");
    } finally {
      setReading(false);
    }
  };
  const chooseFile = () => {
    const chooser = fileChooser.current;
    if (chooser === null) return;
    chooser.value = ""; // or choosing the same file again would go unnoticed
    chooser.click();
  };

  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event: FormEvent) => {
        event.preventDefault();
        void submit();
      }}
    >
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="nsec">Your secret key</Label>
        <Input
          id="nsec"
          type="password"
          placeholder="nsec1..."
          autoComplete="off"
          autoFocus
          value={key}
          aria-invalid={login.error !== undefined}
          aria-describedby={login.error === undefined ? undefined : "nsec-error"}
          onChange={(event) => {
            setKey(event.target.value);
            login.setError(undefined);
          }}
        />
      </div>
      {login.error && (
        // Only another key can help, so there is no offer to retry.
        <p id="nsec-error" role="alert" className="text-danger">
          {login.error}
        </p>
      )}
      <div className="flex gap-2">
        <Button type="submit" className="flex-1" busy={login.busy} disabled={login.busy || key.trim() === ""}>
          {login.busy ? "Verifying..." : "Log in"}
        </Button>
        <Button
          variant="outline"
          size="icon"
          title="Load from file"
          busy={reading}
          disabled={login.busy || reading}
          onClick={chooseFile}
        >
          <FileKey aria-hidden />
        </Button>
        <input ref={fileChooser} type="file" accept=".txt" hidden onChange={readFile} />
      </div>
      {fileError && (
        <div className="flex flex-col gap-2">
          <p role="alert" className="text-danger">
            {fileError}
          </p>
          <RetryButton label="Choose file again" onRetry={chooseFile} busy={login.busy || reading} />
        </div>
      )}
    </form>
  );
}
