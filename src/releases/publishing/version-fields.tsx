/*
 * Lets people pick a release version from the Git tags or type one, without keeping the choice
 * itself: `chosen` comes from the parent and each change goes back through `onChoose`. The list
 * also shows versions that can't be picked because they are released. The custom row brings up a
 * second component with fields for version and commit, which hands over to a tag as soon as the
 * typed version turns out to have one.
 */
import { useState } from "react";
import { briefCommitId } from "@/git/objects/commit-ids";
import { Field } from "@/ui/controls/field";
import { Input } from "@/ui/controls/input";
import {
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from "@/ui/controls/select";
import { type KnownGitTags, normaliseVersion } from "../release-versions";
import { CUSTOM_CHOICE } from "./asset-choices";
import { type ChosenVersion, isWrongCommitId, type ReleaseBuild, type VersionChoice } from "./release-form";

interface VersionFieldsProps {
  /**
   * Undefined until a first choice is made; the select then gets an empty value and shows its
   * placeholder.
   */
  chosen: ChosenVersion | undefined;
  onChoose: (chosen: ChosenVersion) => void;
  /** What the choice comes to. */
  build: ReleaseBuild;
  choices: readonly VersionChoice[];
  /** What the choices come from. */
  gitTags: KnownGitTags;
  existingVersions: readonly string[];
  disabled: boolean;
}

/**
 * The prefix keeps tag rows apart from the other rows: a tag named "tags" becomes "tag:tags" and
 * doesn't clash with the status row.
 */
const choiceValue = ({ name }: VersionChoice) => `tag:${name}`;

/** Picks the version of a release among the repository's tags, or takes one that is typed. */
export function VersionFields(props: VersionFieldsProps) {
  const { chosen, onChoose, build, choices, gitTags, existingVersions, disabled } = props;
  // Kept here because the tag rows exist only while the list is open. For the same reason the
  // trigger takes its text from `build` and not from the selected row.
  const [isOpen, setIsOpen] = useState(false);
  // With choices 1.0 and 1.1 and releases 1.0 and 0.9, only 0.9 is left here, since 1.0 already
  // stands disabled among the tags. With no choices, every released version lands here.
  const withoutTag = existingVersions.filter(
    (version) => !choices.some((choice) => choice.version === version),
  );
  // Taken rows can't be picked, so this is for versions that are typed, and for releases that
  // become known after the choice.
  const isTaken = existingVersions.includes(build.version);
  // The status and release rows are disabled, so a value that matches no tag can only be the
  // custom row. It starts with an empty version and commit.
  const choose = (value: string) => {
    const tag = choices.find((choice) => choiceValue(choice) === value);
    onChoose(tag ? { from: "tag", tag } : { from: "text", text: "", commit: "" });
  };
  return (
    <>
      <Field
        label="Version / Git tag"
        required
        problem={isTaken ? `This application already has a ${build.version} release.` : undefined}
        hint={
          chosen?.from === "tag" && (
            <span title={build.commit}>
              commit <code>{briefCommitId(build.commit)}</code>
            </span>
          )
        }
      >
        {(field) => (
          <Select
            open={isOpen}
            onOpenChange={setIsOpen}
            value={chosen ? (chosen.from === "tag" ? choiceValue(chosen.tag) : CUSTOM_CHOICE) : ""}
            onValueChange={choose}
            disabled={disabled}
          >
            <SelectTrigger {...field}>
              <SelectValue placeholder="Select version">
                {chosen?.from === "tag" ? build.version : "Custom version…"}
              </SelectValue>
            </SelectTrigger>
            <SelectContent>
              {typeof gitTags === "string" && (
                <SelectItem value="tags" disabled>
                  {gitTags === "reading" ? "Reading Git tags…" : "The Git tags can't be read now"}
                </SelectItem>
              )}
              {/* There may be hundreds, which would be drawn anew with every letter typed elsewhere. */}
              {(isOpen ? choices : []).map((choice) => (
                <SelectItem
                  key={choice.name}
                  value={choiceValue(choice)}
                  disabled={existingVersions.includes(choice.version)}
                >
                  {choice.version}
                  {existingVersions.includes(choice.version) && " (release exists)"}
                </SelectItem>
              ))}
              {withoutTag.map((version) => (
                <SelectItem key={version} value={`release:${version}`} disabled>
                  {version} (release exists)
                </SelectItem>
              ))}
              {(typeof gitTags === "string" || choices.length + withoutTag.length > 0) && <SelectSeparator />}
              <SelectItem value={CUSTOM_CHOICE}>Custom version…</SelectItem>
            </SelectContent>
          </Select>
        )}
      </Field>
      {chosen?.from === "text" && (
        <CustomVersion
          chosen={chosen}
          onChoose={onChoose}
          choices={choices}
          disabled={disabled}
          hasVersion={build.version !== ""}
        />
      )}
    </>
  );
}

function CustomVersion({
  chosen,
  onChoose,
  choices,
  disabled,
  hasVersion,
}: Pick<VersionFieldsProps, "onChoose" | "choices" | "disabled"> & {
  chosen: Extract<ChosenVersion, { from: "text" }>;
  /**
   * Comes from the build and not from the typed text; the commit can't be entered while it is
   * false.
   */
  hasVersion: boolean;
}) {
  /** A version that has a tag is that tag. */
  const settle = () => {
    // Happens on blur and not with each letter: somebody typing 1.2.10 would otherwise be switched
    // to the tag 1.2.1 halfway, and the field would vanish.
    const text = normaliseVersion(chosen.text);
    const tag = choices.find(({ version }) => version === text);
    // Switching to the tag drops a commit that was typed and removes these fields. Without a
    // matching tag the commit stays and only the text is normalised.
    onChoose(tag ? { from: "tag", tag } : { ...chosen, text });
  };
  return (
    <>
      <Field label="Custom version" required>
        {(field) => (
          <Input
            {...field}
            autoFocus
            value={chosen.text}
            disabled={disabled}
            placeholder="Enter a version"
            onChange={(event) => onChoose({ ...chosen, text: event.target.value })}
            onBlur={settle}
          />
        )}
      </Field>
      <Field
        label="Build commit"
        problem={isWrongCommitId(chosen.commit) ? "Enter a full 40-character Git commit ID." : undefined}
      >
        {(field) => (
          <Input
            {...field}
            className="font-mono"
            spellCheck={false}
            value={chosen.commit}
            disabled={disabled || !hasVersion}
            placeholder="Optional commit used to build these files"
            onChange={(event) => onChoose({ ...chosen, commit: event.target.value })}
          />
        )}
      </Field>
    </>
  );
}
