import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { type UpstreamField, useUpstreamField } from "@/admin/upstream/use-upstream-field";
import { isNewerEvent } from "@/lib/newest-first";
import {
  changedFields,
  mergeSettings,
  type SettingsField,
  type SettingsForm,
  settingsFormOf,
} from "./settings-form";

export interface SettingsEditing {
  readonly form: SettingsForm;
  readonly upstream: UpstreamField;
  /** Fields that were changed here and elsewhere: the person has to choose before anything is saved. */
  readonly conflicts: readonly SettingsField[];
  readonly change: (changes: Partial<SettingsForm>) => void;
  readonly settle: (field: SettingsField, version: "own" | "newer") => void;
}

/** The form, which takes over what arrives from other devices while it is open. */
export function useSettingsEditing(announcement: NostrEvent): SettingsEditing {
  const [state, setState] = useState(() => ({
    basis: announcement,
    form: settingsFormOf(announcement),
    conflicts: [] as readonly SettingsField[],
  }));
  const upstream = useUpstreamField(state.form.upstream);
  const form = { ...state.form, upstream: upstream.upstream };
  const fill = (next: SettingsForm) => {
    // A text that names nothing yet is left to whoever is writing it.
    if (changedFields(form, next).includes("upstream")) upstream.fill(next.upstream);
    return next;
  };
  if (isNewerEvent(state.basis, announcement)) {
    // What was saved here couldn't be sent, and is taken back: it is still to be saved.
    setState({ ...state, basis: announcement, form });
  } else if (announcement !== state.basis) {
    const merged = mergeSettings(settingsFormOf(state.basis), form, settingsFormOf(announcement));
    setState({
      basis: announcement,
      form: fill(merged.form),
      conflicts: [...new Set([...state.conflicts, ...merged.conflicts])],
    });
  }
  return {
    form,
    upstream,
    conflicts: state.conflicts,
    change: (changes) => setState((current) => ({ ...current, form: { ...current.form, ...changes } })),
    settle: (field, version) => {
      const newer = settingsFormOf(announcement);
      setState({
        ...state,
        form: version === "newer" ? fill({ ...form, [field]: newer[field] }) : form,
        conflicts: state.conflicts.filter((other) => other !== field),
      });
    },
  };
}
