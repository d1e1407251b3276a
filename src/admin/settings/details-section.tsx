/*
 * Edits the fields that describe the repository: name, description, websites, topics, earliest
 * unique commit and upstream. Values come from the form held by the parent, and each edit goes
 * back as a partial change. Websites are checked and completed as they are read, topics are
 * brought into one spelling, and the upstream has a field object of its own that is passed on to
 * its editor.
 */
import { BookText } from "lucide-react";
import { useId } from "react";
import { UpstreamEditor } from "@/admin/upstream/upstream-editor";
import type { UpstreamField } from "@/admin/upstream/use-upstream-field";
import { parseUrl } from "@/lib/url-text";
import { ChipListInput } from "@/ui/controls/chip-list-input";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { Textarea } from "@/ui/controls/textarea";
import { SettingsSection } from "@/ui/settings-section";
import type { SettingsForm } from "./settings-form";
import { TextListEditor } from "./text-list-editor";

interface DetailsSectionProps {
  form: SettingsForm;
  /**
   * Gets only the field that changed; whoever holds the form has to merge it into the rest.
   */
  onChange: (changes: Partial<SettingsForm>) => void;
  upstream: UpstreamField;
  isOwnUpstream: boolean;
}

function readWebsite(text: string): { value: string } | { error: string } {
  const value = /^https?:\/\//i.test(text) ? text : `https://${text}`;
  // The completed text is what is kept; parsing only decides whether it is accepted.
  return parseUrl(value) ? { value } : { error: "Enter a valid web address" };
}

export function DetailsSection({ form, onChange, upstream, isOwnUpstream }: DetailsSectionProps) {
  // A prefix unique to this instance, so labels and the hint find their own inputs even if the
  // section is rendered twice.
  const id = useId();
  // "Machine  Learning" becomes "machine-learning": a run of white space makes one hyphen.
  // Different entries can thus become alike, such as "Web App" and "web-app", which is why the
  // result goes through a Set that keeps the first. The whole list is converted at each change, so
  // topics that were there before are converted along with a new one.
  const topicOf = (text: string) => text.toLowerCase().replace(/\s+/g, "-");
  return (
    <SettingsSection icon={BookText} title="Details" description="How the repository presents itself">
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-name`}>Name</Label>
        <Input
          id={`${id}-name`}
          placeholder="Repository name"
          value={form.name}
          onChange={(event) => onChange({ name: event.target.value })}
        />
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-description`}>Description</Label>
        <Textarea
          id={`${id}-description`}
          rows={3}
          className="resize-none"
          placeholder="A brief description of the project"
          value={form.description}
          onChange={(event) => onChange({ description: event.target.value })}
        />
      </div>
      <div className="space-y-1.5">
        <p className="text-sm font-medium">Website</p>
        <TextListEditor
          label="Websites"
          values={form.websites}
          onChange={(websites) => onChange({ websites })}
          placeholder="https://project.example.com"
          read={readWebsite}
        />
      </div>
      <ChipListInput
        label="Topics"
        values={form.topics}
        onChange={(topics) => onChange({ topics: [...new Set(topics.map(topicOf))] })}
        placeholder="Add topic…"
      />
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-commit`}>Earliest unique commit</Label>
        <Input
          id={`${id}-commit`}
          className="font-mono"
          spellCheck={false}
          placeholder="40-character git commit hash"
          aria-describedby={`${id}-commit-hint`}
          value={form.earliestUniqueCommit}
          onChange={(event) => onChange({ earliestUniqueCommit: event.target.value })}
        />
        <p id={`${id}-commit-hint`} className="text-sm text-muted">
          The earliest commit hash that uniquely identifies this repository — used to track it across forks
          and renames. Set automatically by <code>tavrel push</code>.
        </p>
      </div>
      <UpstreamEditor field={upstream} isOwnRepository={isOwnUpstream} />
    </SettingsSection>
  );
}
