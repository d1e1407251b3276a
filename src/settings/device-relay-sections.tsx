/*
 * Draws three settings sections over four relay lists that are kept in device settings. Each list
 * is described by one constant, which the sections hand to a shared editor and a shared reset
 * button. Adding, removing and resetting push a new array into the list's subject, and the
 * components render from what that subject emits. No component here holds a copy of its own, so
 * there is nothing to save or discard.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { LifeBuoy, RotateCcw, Search, Smartphone } from "lucide-react";
import type { BehaviorSubject, Observable } from "rxjs";
import {
  DEFAULT_EXTRA_RELAYS,
  DEFAULT_GIT_INDEX_RELAYS,
  DEFAULT_LOOKUP_RELAYS,
  DEFAULT_NOSTR_CONNECT_RELAYS,
  defaultNostrConnectRelaysCustomized,
  defaultNostrConnectRelaysSetting,
  extraRelaysCustomized,
  extraRelaysSetting,
  gitIndexRelaysCustomized,
  gitIndexRelaysSetting,
  lookupRelaysCustomized,
  lookupRelaysSetting,
} from "@/device/settings";
import { unique } from "@/lib/sets";
import { Button } from "@/ui/controls/button";
import { Separator } from "@/ui/controls/separator";
import { SettingsSection } from "@/ui/settings-section";
import { RelayListEditor } from "./relay-list-editor";

/** A list of relays kept on this device; every change counts at once. */
interface DeviceRelays {
  label: string;
  /**
   * A BehaviorSubject, since edits need its present value as well as its changes.
   */
  setting: BehaviorSubject<string[]>;
  customized$: Observable<boolean>;
  /**
   * Shared and readonly: a reset stores a copy, so the setting never holds this very array.
   */
  defaults: readonly string[];
}

const USER_LOOKUP: DeviceRelays = {
  label: "lookup relays for users",
  setting: lookupRelaysSetting,
  customized$: lookupRelaysCustomized,
  defaults: DEFAULT_LOOKUP_RELAYS,
};
const REPOSITORY_LOOKUP: DeviceRelays = {
  label: "lookup relays for repositories",
  setting: gitIndexRelaysSetting,
  customized$: gitIndexRelaysCustomized,
  defaults: DEFAULT_GIT_INDEX_RELAYS,
};
const REMOTE_SIGNER: DeviceRelays = {
  label: "remote signer relays",
  setting: defaultNostrConnectRelaysSetting,
  customized$: defaultNostrConnectRelaysCustomized,
  defaults: DEFAULT_NOSTR_CONNECT_RELAYS,
};
const FALLBACK: DeviceRelays = {
  label: "fallback relays",
  setting: extraRelaysSetting,
  customized$: extraRelaysCustomized,
  defaults: DEFAULT_EXTRA_RELAYS,
};

/**
 * Gives no button unless customized$ has emitted true, so it goes away once the list no longer
 * counts as customized. The hook stands in the condition of the first line and thus runs on every
 * render, as hooks must.
 */
function ResetButton({ of: { label, setting, customized$, defaults } }: { of: DeviceRelays }) {
  if (!use$(customized$)) return null;
  return (
    <Button variant="outline" aria-label={`Reset ${label}`} onClick={() => setting.next([...defaults])}>
      <RotateCcw aria-hidden />
      Reset
    </Button>
  );
}

/**
 * Both handlers start from setting.value at the moment they run, not from the rendered list, so
 * quick edits build on each other: with [a], adding b and then c before the next render stores [a,
 * b, c]. Passing the result through unique is what keeps a relay that is already listed from being
 * stored twice. Removal drops the entries that equal the given string exactly, and taking out the
 * last one stores an empty list.
 */
function DeviceRelayList({ of: { label, setting } }: { of: DeviceRelays }) {
  return (
    <RelayListEditor
      label={label}
      relays={use$(setting)}
      onAdd={async (relay) => setting.next(unique([...setting.value, relay]))}
      onRemove={async (relay) => setting.next(setting.value.filter((listed) => listed !== relay))}
    />
  );
}

export function LookupRelaysSection() {
  return (
    <SettingsSection
      icon={Search}
      title="Lookup Relays"
      description="Relays used to discover users and repositories across the network"
    >
      <LookupRelays
        heading="Users"
        text="Used for discovering user profiles and relay lists"
        relays={USER_LOOKUP}
      />
      <Separator />
      <LookupRelays
        heading="Repositories"
        text="Used for discovering repository announcements published via tavrel"
        relays={REPOSITORY_LOOKUP}
      />
    </SettingsSection>
  );
}

/**
 * Two lists share the lookup section, so each brings its own heading and reset button. Where a
 * section has a single list, the button is the section's action instead.
 */
function LookupRelays({ heading, text, relays }: { heading: string; text: string; relays: DeviceRelays }) {
  return (
    <div className="space-y-3">
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">{heading}</h3>
          <p className="text-sm text-muted">{text}</p>
        </div>
        <ResetButton of={relays} />
      </div>
      <DeviceRelayList of={relays} />
    </div>
  );
}

export function RemoteSignerRelaysSection() {
  return (
    <SettingsSection
      icon={Smartphone}
      title="Default Remote Signer Relays"
      description="Rendezvous relays used when connecting a new remote signer (NIP-46). These are negotiated at login time and stored in the bunker URI — changing them only affects new logins, not existing accounts."
      action={<ResetButton of={REMOTE_SIGNER} />}
    >
      <DeviceRelayList of={REMOTE_SIGNER} />
    </SettingsSection>
  );
}

export function FallbackRelaysSection() {
  return (
    <SettingsSection
      icon={LifeBuoy}
      title="Fallback Relays"
      description="Used as a last resort when no other relay source (outbox, repo relays, or git index) is available for fetching or publishing events"
      action={<ResetButton of={FALLBACK} />}
    >
      <DeviceRelayList of={FALLBACK} />
    </SettingsSection>
  );
}
