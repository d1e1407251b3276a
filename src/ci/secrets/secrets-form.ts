/*
 * Turns the text of the secrets form into one set of changes, or into the first refusal met. The
 * bunker text is read first, then the rows in order, then the names to remove, and each step is
 * checked against what was collected before it. Names are trimmed and put in capitals before any
 * comparison, while row values stay exactly as typed. Nothing is sent or stored here.
 */
import {
  isReservedSecretName,
  isValidBunkerSecretValue,
  SECRET_NAME_PATTERN,
  WORKFLOW_SECRETS_DECRYPTION_BUNKER,
} from "@/events/ci/secret-rules";
import { unique } from "@/lib/sets";

export const SECRET_ROWS_MAX = 100;

export interface SecretRow {
  /**
   * Identifies the row while it is edited; it plays no part in what is sent.
   */
  id: number;
  name: string;
  value: string;
}

/** What a maintainer has typed. It holds secrets: it never leaves the open dialog, nor is it logged. */
export interface SecretsForm {
  rows: readonly SecretRow[];
  removalText: string;
  bunkerText: string;
  removesBinding: boolean;
}

export const EMPTY_SECRETS_FORM: SecretsForm = {
  rows: [{ id: 1, name: "", value: "" }],
  removalText: "",
  bunkerText: "",
  removesBinding: false,
};

/**
 * As readSecretsForm returns it, no name is in both parts, and the names are in capitals.
 */
export interface SecretChanges {
  set: ReadonlyMap<string, string>;
  remove: readonly string[];
}

/** Why a form can't be sent, as a notice says it. */
interface FormRefusal {
  title: string;
  description: string;
}

const normalName = (text: string) => text.trim().toUpperCase();

/**
 * "old, key\nOLD" gives OLD and KEY: capitals come before unique, so case makes no second entry.
 * The filter drops the empty pieces that separators at either end leave.
 */
export function parseSecretNameList(text: string): string[] {
  return unique(
    text
      .split(/[\s,]+/)
      .map(normalName)
      .filter(Boolean),
  );
}

/**
 * A value of spaces alone counts as input, because values are never trimmed. A row with just that
 * is refused on submit for its missing name, not silently skipped.
 */
export function hasSecretsInput({ rows, removalText, bunkerText, removesBinding }: SecretsForm): boolean {
  return (
    bunkerText.trim() !== "" ||
    removesBinding ||
    parseSecretNameList(removalText).length > 0 ||
    rows.some(({ name, value }) => name.trim() !== "" || value !== "")
  );
}

/** The changes that the form asks for, or the first thing that is wrong with it. */
export function readSecretsForm(form: SecretsForm): SecretChanges | FormRefusal {
  const set = new Map<string, string>();
  const bunker = form.bunkerText.trim();
  if (bunker !== "") {
    if (!isValidBunkerSecretValue(bunker))
      return {
        title: "Check the decryption bunker connection",
        description:
          "Use a valid fresh bunker:// pairing URL or established nbunksec connection with at least one ws:// or wss:// relay.",
      };
    set.set(WORKFLOW_SECRETS_DECRYPTION_BUNKER, bunker);
  }
  for (const row of form.rows) {
    const name = normalName(row.name);
    if (name === "" && row.value === "") continue;
    // Gets the names collected so far, which is how a second row with the same name is found.
    const refusal = refusalOfRow(name, row.value, set);
    if (refusal) return refusal;
    set.set(name, row.value);
  }
  const named = parseSecretNameList(form.removalText);
  if (named.includes(WORKFLOW_SECRETS_DECRYPTION_BUNKER))
    return {
      title: "Use the decryption bunker control",
      description:
        "Remove the bunker binding from its protected control rather than the general secret-name field.",
    };
  // Added only after the check above, so the bunker's name can get into the list through its own
  // control alone.
  const remove = form.removesBinding ? [...named, WORKFLOW_SECRETS_DECRYPTION_BUNKER] : named;
  return refusalOfRemovals(remove, set) ?? { set, remove };
}

/**
 * The order decides which flaw is told. The bunker's name counts as reserved, so no row can
 * replace the value taken from the bunker text.
 */
function refusalOfRow(
  name: string,
  value: string,
  set: ReadonlyMap<string, string>,
): FormRefusal | undefined {
  if (!SECRET_NAME_PATTERN.test(name))
    return {
      title: "Check the secret names",
      description: "Names must start with a letter or underscore and use only A–Z, 0–9, and underscores.",
    };
  if (isReservedSecretName(name))
    return {
      title: `${name} is reserved`,
      description:
        name === WORKFLOW_SECRETS_DECRYPTION_BUNKER
          ? "Use the decryption bunker control above to change this binding."
          : "CI runtime and GitHub Actions environment names cannot be replaced by repository secrets.",
    };
  if (value === "")
    return {
      title: `${name} needs a value`,
      description: "Use the remove field to delete an existing secret.",
    };
  if (set.has(name))
    return {
      title: `Duplicate secret: ${name}`,
      description: "Each name can appear only once in an update.",
    };
  return undefined;
}

function refusalOfRemovals(
  remove: readonly string[],
  set: ReadonlyMap<string, string>,
): FormRefusal | undefined {
  // Also catches a new bunker connection entered together with the removal of the binding.
  const both = remove.find((name) => set.has(name));
  if (both)
    return {
      title: `${both} is both set and removed`,
      description: "Choose one operation for each secret name.",
    };
  // The bunker's name is reserved as well, but is let through because its own control may have
  // added it.
  const refused = remove.find(
    (name) =>
      !SECRET_NAME_PATTERN.test(name) ||
      (isReservedSecretName(name) && name !== WORKFLOW_SECRETS_DECRYPTION_BUNKER),
  );
  if (refused)
    return {
      title: `Cannot remove ${refused}`,
      description:
        "Removal names must use the secret naming rules and cannot claim a reserved CI runtime variable.",
    };
  return undefined;
}
