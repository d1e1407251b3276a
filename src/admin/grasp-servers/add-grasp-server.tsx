import { LoaderCircle, Plus } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { validateGraspServer } from "@/git/access/grasp-server-information";
import { canonicalGraspServiceAddress, isValidGraspServiceAddress } from "@/lib/grasp-service-address";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { belongsToInputMethod } from "@/ui/input-method";

const TYPING_RESTS_MS = 1500;

type Check = { state: "none" | "checking" | "valid" } | { state: "invalid"; error: string };

interface AddGraspServerProps {
  /** Those that need not be added. */
  listed: readonly string[];
  disabled: boolean;
  onAdd: (address: string) => void;
}

/** Takes only servers that answer and say that they speak GRASP. */
export function AddGraspServer({ listed, disabled, onAdd }: AddGraspServerProps) {
  const messageId = useId();
  const [text, setText] = useState("");
  const [check, setCheck] = useState<Check>({ state: "none" });
  const [isAdding, setAdding] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  /** The last that began. What others find is about something that isn't there any more. */
  const lastProbe = useRef<Promise<string | undefined>>(undefined);

  const probe = async (address: string): Promise<boolean> => {
    setCheck({ state: "checking" });
    const answer = validateGraspServer(address);
    lastProbe.current = answer;
    const error = await answer;
    if (lastProbe.current === answer) setCheck(error ? { state: "invalid", error } : { state: "valid" });
    return !error;
  };
  const type = (typed: string) => {
    setText(typed);
    setCheck({ state: "none" });
    clearTimeout(timer.current);
    lastProbe.current = undefined;
    const address = canonicalGraspServiceAddress(typed);
    if (isValidGraspServiceAddress(address)) timer.current = setTimeout(probe, TYPING_RESTS_MS, address);
  };
  const add = async () => {
    if (isAdding) return;
    field.current?.focus(); // the next server can be typed at once
    const address = canonicalGraspServiceAddress(text);
    if (!address) return;
    if (!isValidGraspServiceAddress(address))
      return setCheck({
        state: "invalid",
        error: "Enter a valid service address (e.g. git.example.com/grasp)",
      });
    if (listed.includes(address)) return setCheck({ state: "invalid", error: "Already in the list" });
    clearTimeout(timer.current);
    if (check.state !== "valid") {
      setAdding(true);
      const isServer = await probe(address);
      setAdding(false);
      if (!isServer) return;
    }
    onAdd(address);
    type("");
  };
  // It stands in forms of other things, which Enter must not send.
  const addOnEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || belongsToInputMethod(event.nativeEvent)) return;
    event.preventDefault();
    void add();
  };
  return (
    <div>
      <div className="flex flex-wrap gap-2 *:first:flex-1 *:first:basis-40">
        <Input
          ref={field}
          data-adds
          aria-label="GRASP server address"
          aria-describedby={messageId}
          aria-invalid={check.state === "invalid"}
          placeholder="git.example.com/grasp"
          autoCapitalize="off"
          spellCheck={false}
          disabled={disabled}
          readOnly={isAdding} // unlike a disabled field it keeps the focus
          value={text}
          onChange={(event) => type(event.target.value)}
          onKeyDown={addOnEnter}
          className={check.state === "valid" ? "border-open" : undefined}
        />
        <Button
          variant="outline"
          size="icon"
          aria-label="Add GRASP server"
          busy={isAdding}
          disabled={disabled || text.trim() === ""}
          onClick={add}
        >
          {check.state === "checking" ? (
            <LoaderCircle aria-hidden className="animate-spin" />
          ) : (
            <Plus aria-hidden />
          )}
        </Button>
      </div>
      <p id={messageId} role="status" className="text-sm">
        {check.state === "invalid" && <span className="text-danger">{check.error}</span>}
        {check.state === "valid" && <span className="text-open">Server supports GRASP-01</span>}
      </p>
    </div>
  );
}
