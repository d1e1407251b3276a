/*
 * Lets a person choose how relays are picked for a repository's events, as one radio card per
 * strategy. The mode lives in relayCurationModeSetting: the section observes it, and a choice is
 * pushed straight back into it without a save step. A constant table feeds the cards and also
 * checks what the radio group reports.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { Globe, type LucideIcon, Radio, ShieldCheck } from "lucide-react";
import { useId } from "react";
import { type RelayCurationMode, relayCurationModeSetting } from "@/device/settings";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";
import { SettingsSection } from "@/ui/settings-section";

interface Strategy {
  value: RelayCurationMode;
  icon: LucideIcon;
  title: string;
  description: string;
}

/**
 * Cards appear in this order. A mode can only be chosen here if it has an entry, and each value
 * must be unique, since it is also the React key.
 */
const EVENT_FETCHING_STRATEGIES: readonly Strategy[] = [
  {
    value: "repo",
    icon: ShieldCheck,
    title: "Curated",
    description:
      "Only events from relays declared in the repository announcement are shown. Maintainers control what appears — spam-resistant and predictable.",
  },
  {
    value: "outbox",
    icon: Globe,
    title: "Uncensored",
    description:
      "Events are fetched from every maintainer's NIP-65 outbox and inbox relays in addition to the repo's declared relays. Nothing is filtered out by relay selection.",
  },
];

export function EventFetchingStrategySection() {
  const mode = use$(relayCurationModeSetting);
  // The radio group reports a plain string. Looking it up in the table gives a typed mode without
  // a cast: "outbox" finds the second entry and is stored, while a string without an entry changes
  // nothing.
  const choose = (chosen: string) => {
    const strategy = EVENT_FETCHING_STRATEGIES.find(({ value }) => value === chosen);
    if (strategy) relayCurationModeSetting.next(strategy.value);
  };
  return (
    <SettingsSection
      icon={Radio}
      title="Event Fetching Strategy"
      description="Controls which relays are queried when loading issues, patches, and comments for a repository."
    >
      <RadioGroup
        aria-label="Event Fetching Strategy"
        value={mode}
        onValueChange={choose}
        className="gap-3 md:grid-cols-2"
      >
        {EVENT_FETCHING_STRATEGIES.map((strategy) => (
          <StrategyCard key={strategy.value} {...strategy} />
        ))}
      </RadioGroup>
    </SettingsSection>
  );
}

function StrategyCard({ value, icon: Icon, title, description }: Strategy) {
  // Ties the label to its radio, so that a click anywhere on the card chooses it. The same id with
  // "-text" added links the description, which is read as such and not as part of the name,
  // because aria-label sets the name to the title.
  const id = useId();
  return (
    <label
      htmlFor={id}
      className="flex cursor-pointer flex-wrap gap-x-3 gap-y-1 rounded-md border p-3 transition-colors duration-100 hover:border-line-strong has-data-[state=checked]:border-accent has-data-[state=checked]:bg-accent-soft"
    >
      <RadioGroupItem
        id={id}
        value={value}
        aria-describedby={`${id}-text`}
        aria-label={title}
        className="mt-0.5"
      />
      <span className="flex-1 basis-40">
        <span className="flex flex-wrap items-center gap-x-1.5 font-semibold wrap-break-word">
          <Icon aria-hidden className="size-4 shrink-0" />
          {title}
        </span>
        <span id={`${id}-text`} className="mt-1 block text-sm text-muted">
          {description}
        </span>
      </span>
    </label>
  );
}
