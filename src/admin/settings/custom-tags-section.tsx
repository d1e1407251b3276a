/*
 * Edits the announcement tags that the settings form has no field for. The list belongs to the
 * parent: rows and the form for a new tag hand a changed copy up through `onChange`, and an
 * existing row keeps no text of its own. Only the form for a new tag holds a draft, until its name
 * passes the checks and the tag is appended. Both draw their inputs with `TagFields`, which
 * reports each keystroke upward.
 */
import { Plus, Tag, X } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { Input } from "@/ui/controls/input";
import { belongsToInputMethod } from "@/ui/input-method";
import { FoldedPart } from "./folded-part";
import { KNOWN_ANNOUNCEMENT_TAGS } from "./settings-form";

/**
 * The name comes first and the values follow: ["color", "red", "blue"] is the tag "color" with two
 * values.
 */
type CustomTag = readonly string[];

interface CustomTagsSectionProps {
  tags: readonly CustomTag[];
  /**
   * Gets the complete list after a change, not just the tag that changed.
   */
  onChange: (tags: CustomTag[]) => void;
}

/** What other programs keep in the announcement: a save never loses it. */
export function CustomTagsSection({ tags, onChange }: CustomTagsSectionProps) {
  return (
    <Card className="p-4 shadow-none">
      <FoldedPart icon={Tag} title="Custom tags" remark="advanced" count={tags.length}>
        <p className="text-sm text-muted">
          Tags not recognised by this client are preserved here. Both the tag name and values are editable.
          Use "add value" to attach additional values to the same tag.
        </p>
        {tags.map((tag, position) => (
          <CustomTagRow
            // biome-ignore lint/suspicious/noArrayIndexKey: two tags may be alike, and typing changes them
            key={position}
            tag={tag}
            onChange={(changed) => onChange(tags.with(position, changed))}
            onRemove={() => onChange(tags.toSpliced(position, 1))}
          />
        ))}
        <AddCustomTagForm onAdd={(tag) => onChange([...tags, tag])} />
      </FoldedPart>
    </Card>
  );
}

interface TagFieldsProps {
  name: string;
  values: readonly string[];
  namePlaceholder: string;
  /**
   * Marks the name field only; values are never shown as invalid.
   */
  isInvalid?: boolean;
  /** Of a tag that isn't listed yet. */
  isNew?: boolean;
  onName: (name: string) => void;
  /**
   * Gets all values of the tag after an edit, an addition or a removal.
   */
  onValues: (values: string[]) => void;
  /**
   * Runs on Enter in the name field or a value field. Rows of existing tags leave it out, as their
   * edits are passed on while typing.
   */
  onEnter?: () => void;
}

function TagFields(props: TagFieldsProps) {
  const {
    name,
    values,
    namePlaceholder,
    isInvalid = false,
    isNew = false,
    onName,
    onValues,
    onEnter,
  } = props;
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that belongs to an input method confirms the composed text, so it must not add a
    // half-typed tag.
    if (event.key !== "Enter" || belongsToInputMethod(event.nativeEvent)) return;
    // Comes before the optional callback, so Enter doesn't submit a surrounding form even where
    // there is no `onEnter`.
    event.preventDefault();
    onEnter?.();
  };
  // Spread into the name input and the value inputs alike, so Enter acts the same in each. `isNew
  // || undefined` drops the attribute for listed tags; a plain false would be rendered as the text
  // "false".
  const common = {
    className: "font-mono",
    autoCapitalize: "off",
    spellCheck: false,
    "data-adds": isNew || undefined,
    onKeyDown,
  };
  return (
    <div className="grid min-w-0 flex-1 gap-2 sm:grid-cols-[10rem_1fr]">
      <Input
        {...common}
        aria-label="Tag name"
        aria-invalid={isInvalid}
        placeholder={namePlaceholder}
        value={name}
        onChange={(event) => onName(event.target.value)}
      />
      <div className="min-w-0 space-y-2">
        {values.map((value, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: values may be alike, and typing changes them
          <div key={position} className="flex gap-1">
            <Input
              {...common}
              aria-label={`Value ${position + 1}`}
              placeholder="value"
              value={value}
              onChange={(event) => onValues(values.with(position, event.target.value))}
            />
            {values.length > 1 && (
              <Button
                variant="ghost"
                size="icon"
                aria-label="Remove value"
                onClick={() => onValues(values.toSpliced(position, 1))}
              >
                <X aria-hidden />
              </Button>
            )}
          </div>
        ))}
        <Button variant="ghost" size="sm" aria-label="Add value" onClick={() => onValues([...values, ""])}>
          <Plus aria-hidden />
          add value
        </Button>
      </div>
    </div>
  );
}

interface CustomTagRowProps {
  tag: CustomTag;
  onChange: (tag: CustomTag) => void;
  onRemove: () => void;
}

function CustomTagRow({ tag, onChange, onRemove }: CustomTagRowProps) {
  const [name = "", ...given] = tag;
  // A tag with only a name still gets one empty field to type in: ["color"] is shown with the
  // values [""]. The tag itself stays as it is until something in the row is edited.
  const values = given.length > 0 ? given : [""];
  return (
    <div className="flex items-start gap-1 border-b pb-2">
      <TagFields
        name={name}
        values={values}
        namePlaceholder="name"
        onName={(changed) => onChange([changed, ...values])}
        onValues={(changed) => onChange([name, ...changed])}
      />
      <Button variant="ghost" size="icon" aria-label={`Remove tag ${name}`} onClick={onRemove}>
        <X aria-hidden />
      </Button>
    </div>
  );
}

function AddCustomTagForm({ onAdd }: { onAdd: (tag: CustomTag) => void }) {
  const [name, setName] = useState("");
  // Starts with one empty value. `TagFields` offers no remove button for the last one, so the
  // draft doesn't run out of fields.
  const [values, setValues] = useState([""]);
  const [error, setError] = useState("");
  const add = () => {
    // Only the name is trimmed; values are added as typed. " color " with the value "red" becomes
    // ["color", "red"], and a name of nothing but spaces counts as missing.
    const wanted = name.trim();
    if (wanted === "") return setError("Tag name is required");
    // A name that the form manages is refused, or the same tag could be set in two places. Both
    // checks return before the reset below, so the draft stays there to be corrected.
    if (KNOWN_ANNOUNCEMENT_TAGS.has(wanted)) return setError(`"${wanted}" is managed by the form above`);
    onAdd([wanted, ...values]);
    // Clears the draft for the next tag. The error needs no reset here: a refused name has to be
    // changed before it can pass, and that change has already cleared it.
    setName("");
    setValues([""]);
  };
  return (
    <div className="space-y-1">
      <div className="flex items-start gap-1">
        <TagFields
          name={name}
          values={values}
          namePlaceholder="tag name"
          isInvalid={error !== ""}
          isNew
          onName={(changed) => {
            setName(changed);
            // Both errors are about the name, so editing the name takes the message away while
            // editing values leaves it.
            setError("");
          }}
          onValues={setValues}
          onEnter={add}
        />
        <Button variant="outline" size="icon" aria-label="Add tag" onClick={add}>
          <Plus aria-hidden />
        </Button>
      </div>
      <p role="status" className="text-sm text-danger empty:hidden">
        {error}
      </p>
    </div>
  );
}
