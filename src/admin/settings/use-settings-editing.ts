import type { NostrEvent } from "nostr-tools/pure";
import { useEffect, useRef, useState } from "react";
import { type UpstreamField, useUpstreamField } from "@/admin/upstream/use-upstream-field";
import { forgetWithAccess } from "@/device/private-memory";
import { announcementCoordinate } from "@/events/coordinates";
import { isNewerEvent } from "@/lib/newest-first";
import {
  changedFields,
  mergeSettings,
  type SettingsField,
  type SettingsForm,
  settingsFormOf,
} from "./settings-form";
import type { StagedRoster } from "./staged-roster";

interface EditedSettings {
  /** The version that the form was filled from. */
  readonly basis: NostrEvent;
  readonly form: SettingsForm;
  /** Fields that were changed here and elsewhere: the person has to choose before anything is saved. */
  readonly conflicts: readonly SettingsField[];
  readonly roster: StagedRoster;
  /** The new default branch. */
  readonly branch: string | undefined;
}

export interface SettingsEditing extends Omit<EditedSettings, "basis"> {
  readonly upstream: UpstreamField;
  readonly change: (changes: Partial<SettingsForm>) => void;
  readonly settle: (field: SettingsField, version: "own" | "newer") => void;
  readonly stage: (roster: StagedRoster) => void;
  readonly chooseBranch: (branch: string) => void;
  /** Once it is saved, or given up. */
  readonly forget: () => void;
}

/** By announcement: who looks something up on another page finds the form as they left it. */
const edited = new Map<string, EditedSettings>();
forgetWithAccess(() => edited.clear());

/** The form, which takes over what arrives from other devices while it is open. */
export function useSettingsEditing(announcement: NostrEvent): SettingsEditing {
  const address = announcementCoordinate(announcement);
  const [state, setState] = useState<EditedSettings>(
    () =>
      edited.get(address) ?? {
        basis: announcement,
        form: settingsFormOf(announcement),
        conflicts: [],
        roster: { invited: [], removed: [] },
        branch: undefined,
      },
  );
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
      ...state,
      basis: announcement,
      form: fill(merged.form),
      conflicts: [...new Set([...state.conflicts, ...merged.conflicts])],
    });
  }
  const isOver = useRef(false);
  useEffect(() => {
    if (isOver.current) return;
    // Without the text that names nothing yet, its empty place would take the saved upstream away.
    const isRead = upstream.status === "read" && !upstream.isUnreadable;
    const kept = isRead ? form : { ...form, upstream: settingsFormOf(announcement).upstream };
    edited.set(address, { ...state, form: kept });
  });
  return {
    ...state,
    form,
    upstream,
    change: (changes) => setState((current) => ({ ...current, form: { ...current.form, ...changes } })),
    settle: (field, version) => {
      const newer = settingsFormOf(announcement);
      setState({
        ...state,
        form: version === "newer" ? fill({ ...form, [field]: newer[field] }) : form,
        conflicts: state.conflicts.filter((other) => other !== field),
      });
    },
    stage: (roster) => setState((current) => ({ ...current, roster })),
    chooseBranch: (branch) => setState((current) => ({ ...current, branch })),
    forget: () => {
      isOver.current = true;
      edited.delete(address);
    },
  };
}
