/*
 * Shows one file of a release draft as a foldable row: a header with the upload and its buttons,
 * and below it the fields that describe the file. The draft belongs to the parent; edits go up
 * through onChange as partial changes and come back as a new asset, while the rows themselves only
 * remember what is folded. The outer row asks assetProblems what is lacking, decides which of it
 * may be shown yet, and hands that down to the fields.
 */
import { ChevronRight, CircleCheck, File as FileIcon, LoaderCircle, RotateCw, Trash2, X } from "lucide-react";
import { useState } from "react";
import { formatByteSize } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { ChipListInput } from "@/ui/controls/chip-list-input";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Field } from "@/ui/controls/field";
import { Input } from "@/ui/controls/input";
import { ProgressBar } from "@/ui/controls/progress-bar";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import {
  ANDROID_PACKAGE_TYPE,
  APPLICATION_NIP_SUGGESTIONS,
  RELEASE_ASSET_MIME_TYPES,
  RELEASE_ASSET_VARIANTS,
  RELEASE_PLATFORMS,
} from "./asset-choices";
import type { AssetUploadState, ReleaseAssetDetails, ReleaseAssetDraft } from "./asset-draft";
import { ChoiceOrOwnField } from "./choice-or-own-field";
import { assetProblems, plainCertificateHash } from "./release-form";

interface ReleaseAssetEditorRowProps {
  asset: ReleaseAssetDraft;
  /**
   * Gets only the fields that changed, so the parent has to merge them into the draft. The upload
   * and the file's label can't be changed this way.
   */
  onChange: (changes: Partial<ReleaseAssetDetails>) => void;
  onRemove: () => void;
  onRetry: () => void;
  onCancelUpload: () => void;
  disabled: boolean;
  /** Whether files may be built from another commit than the release says. */
  showCommitInput: boolean;
  /**
   * Locks the commit field alone; disabled locks it together with the others.
   */
  commitDisabled: boolean;
  /** Whether it was added last: people go on with its platforms. */
  isNewest: boolean;
  /** Whether all fields say what they lack. */
  showsProblems: boolean;
}

/**
 * Taken from the function's result, so a problem added there is known here without a second list.
 */
type AssetProblems = ReturnType<typeof assetProblems>;

/**
 * The names of those details that are plain strings. Each other name maps to never and drops out
 * of the union: "variant" stays, "platforms" goes. This keeps a list from being bound to a text
 * input.
 */
type TextDetail = {
  [Name in keyof ReleaseAssetDetails]: ReleaseAssetDetails[Name] extends string ? Name : never;
}[keyof ReleaseAssetDetails];

/**
 * A file of a release in the making: how its upload is getting on, and what people should know of it. Where nothing is
 * missing, the form stays folded until somebody wants it.
 */
export function ReleaseAssetEditorRow(props: ReleaseAssetEditorRowProps) {
  const { asset, isNewest, showsProblems } = props;
  // The commit is set apart because its problem is shown at once, while the missing fields are
  // named only when showsProblems is set. Both count against completeness.
  const { commit, ...missing } = assetProblems(asset);
  const isComplete = !commit && Object.keys(missing).length === 0;
  // Read on the first render only: a row starts open if it is the newest or lacks something. Later
  // changes of isNewest are dealt with below.
  const [isUnfolded, setIsUnfolded] = useState(isNewest || !isComplete);
  const [wasNewest, setWasNewest] = useState(isNewest);
  // Changes state during rendering, which React answers by rendering again before anything is
  // painted. Remembering the new value first is what ends the repetition. When a second file is
  // added, the first one folds if it is complete; an incomplete one stays as it was, so that
  // nobody loses sight of what is still to be filled in.
  if (wasNewest !== isNewest) {
    setWasNewest(isNewest);
    if (isComplete) setIsUnfolded(isNewest);
  }
  // While problems are shown, an incomplete row can't be folded. A click on the arrow is still
  // remembered in isUnfolded and takes effect once nothing is missing.
  const isOpen = isUnfolded || (showsProblems && !isComplete);
  return (
    <Collapsible asChild open={isOpen} onOpenChange={setIsUnfolded}>
      <li className="rounded-md border">
        <FileHeader {...props} isOpen={isOpen} />
        <CollapsibleContent className="space-y-4 p-3 pt-1">
          <FileDetails {...props} problems={{ ...(showsProblems && missing), ...(commit && { commit }) }} />
        </CollapsibleContent>
      </li>
    </Collapsible>
  );
}

/**
 * The problems passed in are already filtered by the row, so whatever is in them can be shown
 * without asking showsProblems again.
 */
function FileDetails(props: ReleaseAssetEditorRowProps & { problems: AssetProblems }) {
  const { asset, onChange, disabled, isNewest, problems } = props;
  // Makes the attributes that bind an input to one text detail. Inputs spread it after the field's
  // own attributes, and an attribute written after it wins, as the commit field does with its
  // stricter disabled.
  const text = (name: TextDetail) => ({
    value: asset[name],
    disabled,
    // The key is computed from the name: typing "full" into the variant field sends { variant:
    // "full" } and leaves the other details alone.
    onChange: (event: { target: { value: string } }) => onChange({ [name]: event.target.value }),
  });
  return (
    <>
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label="Download filename">
          {(field) => <Input {...field} {...text("filename")} placeholder="Optional" />}
        </Field>
        <ChoiceOrOwnField
          label="MIME type"
          choices={RELEASE_ASSET_MIME_TYPES}
          ownLabel="Custom MIME type"
          placeholder="Enter a MIME type, e.g. image/png"
          value={asset.mimeType}
          onChange={(mimeType) => onChange({ mimeType })}
          disabled={disabled}
          problem={problems.mimeType}
        />
      </div>
      <ChipListInput
        label="Platforms"
        recommendation="Select every platform this file supports."
        values={asset.platforms}
        onChange={(platforms) => onChange({ platforms })}
        suggestions={RELEASE_PLATFORMS}
        placeholder="Select or enter a platform"
        disabled={disabled}
        autoFocus={isNewest}
      />
      <Field label="Variant">
        {(field) => (
          <>
            <Input
              {...field}
              {...text("variant")}
              list={`${field.id}-variants`}
              placeholder="Optional, e.g. portable"
            />
            <datalist id={`${field.id}-variants`}>
              {RELEASE_ASSET_VARIANTS.map((variant) => (
                <option key={variant} value={variant} />
              ))}
            </datalist>
          </>
        )}
      </Field>
      <OtherDetails {...props} text={text} />
    </>
  );
}

function FileHeader({
  asset,
  onRemove,
  onRetry,
  onCancelUpload,
  disabled,
  isOpen,
}: ReleaseAssetEditorRowProps & { isOpen: boolean }) {
  // The status decides which buttons there are: retrying is offered only after an error,
  // cancelling only for an upload that has stalled. A missing file gets neither, since its content
  // is no longer at hand; it can be removed or added again.
  const { file, upload } = asset;
  return (
    <div className="space-y-1 px-3 py-1.5">
      <div className="flex items-center gap-2">
        <UploadIcon status={upload.status} />
        <p className="min-w-0 flex-1 text-sm">
          <span className="font-medium wrap-anywhere">{inWrittenOrder(file.name)}</span>{" "}
          <span className="whitespace-nowrap text-muted">{formatByteSize(file.size)}</span>
        </p>
        {upload.status === "error" && (
          <Button variant="outline" size="sm" disabled={disabled} onClick={onRetry}>
            <RotateCw aria-hidden />
            Retry
          </Button>
        )}
        {upload.status === "uploading" && upload.stalled && (
          <Button variant="outline" size="sm" disabled={disabled} onClick={onCancelUpload}>
            <X aria-hidden />
            Cancel upload
          </Button>
        )}
        <CollapsibleTrigger asChild>
          <Button
            variant="ghost"
            size="icon"
            aria-label={`Details of ${file.name}`}
            title={isOpen ? "Hide details" : "Show details"}
          >
            <ChevronRight
              aria-hidden
              className={mergeClassNames("transition-transform duration-100", isOpen && "rotate-90")}
            />
          </Button>
        </CollapsibleTrigger>
        <Button
          variant="ghost"
          size="icon"
          aria-label={`Remove ${file.name}`}
          disabled={disabled}
          onClick={onRemove}
        >
          <Trash2 aria-hidden />
        </Button>
      </div>
      <UploadProgress asset={asset} />
    </div>
  );
}

/**
 * Queued, failed and missing files share the plain icon. The icons are hidden from screen readers
 * because the text below the name says the same in words.
 */
function UploadIcon({ status }: { status: AssetUploadState["status"] }) {
  if (status === "uploaded") return <CircleCheck aria-hidden className="size-4 shrink-0 text-open" />;
  if (status === "uploading")
    return <LoaderCircle aria-hidden className="size-4 shrink-0 animate-spin text-accent" />;
  return <FileIcon aria-hidden className="size-4 shrink-0 text-muted" />;
}

/**
 * Each return narrows the type, so only "uploading" is left at the end and stalled can be read
 * there. A new status would have to be handled before that last line.
 */
function uploadText(upload: AssetUploadState): string {
  if (upload.status === "uploaded") return "Uploaded to Blossom";
  if (upload.status === "error") return upload.error;
  if (upload.status === "missing") return "No media server has this file. Add it again to go on.";
  if (upload.status === "queued") return "Waiting to upload to Blossom";
  return upload.stalled ? "Upload appears stalled" : "Uploading to Blossom";
}

/**
 * Once uploaded, the bar gives way to a single line that also names the platforms, so a folded row
 * still shows whether any were chosen.
 */
function UploadProgress({ asset: { upload, platforms } }: Pick<ReleaseAssetEditorRowProps, "asset">) {
  if (upload.status === "uploaded") {
    return (
      <p className="pb-1 text-xs wrap-anywhere text-muted">
        <span role="status">{uploadText(upload)}</span> · {platforms.join(", ") || "no platforms"}
      </p>
    );
  }
  // Only a running upload has a percentage. A failed one therefore drops back to 0%, just like one
  // that is waiting.
  const percent = upload.status === "uploading" ? upload.percent : 0;
  return (
    <div className="space-y-1 pb-1.5 text-xs text-muted">
      <div className="flex gap-3">
        <p
          role="status"
          className={`min-w-0 flex-1 wrap-anywhere ${upload.status === "error" || upload.status === "missing" ? "text-danger" : ""}`}
        >
          {uploadText(upload)}
        </p>
        <span className="tabular-nums">{percent}%</span>
      </div>
      <ProgressBar value={percent} aria-label="Upload" />
    </div>
  );
}

/**
 * What FileDetails builds for text inputs, handed down so that the nested sections bind their
 * fields in the same way.
 */
type TextAttributes = (name: TextDetail) => {
  value: string;
  disabled: boolean;
  onChange: (event: { target: { value: string } }) => void;
};

function AndroidDetails({
  asset,
  onChange,
  disabled,
  text,
  problems,
}: Pick<ReleaseAssetEditorRowProps, "asset" | "onChange" | "disabled"> & {
  text: TextAttributes;
  problems: AssetProblems;
}) {
  // Certificate hashes are brought into their plain form before duplicates are dropped. The other
  // way round, two spellings of one hash would both pass as different and end up as the same entry
  // twice.
  return (
    <>
      <Field label="Android version code" required problem={problems.versionCode}>
        {(field) => <Input {...field} {...text("versionCode")} inputMode="numeric" />}
      </Field>
      <Field label="Minimum allowed version code">
        {(field) => (
          <Input {...field} {...text("minAllowedVersionCode")} inputMode="numeric" placeholder="Optional" />
        )}
      </Field>
      <div className="sm:col-span-2">
        <ChipListInput
          label="APK certificate hashes"
          required
          values={asset.apkCertificateHashes}
          onChange={(hashes) => onChange({ apkCertificateHashes: unique(hashes.map(plainCertificateHash)) })}
          placeholder="Required SHA-256 certificate hash"
          disabled={disabled}
          problem={problems.apkCertificateHashes}
        />
      </div>
    </>
  );
}

function OtherDetails({
  asset,
  onChange,
  disabled,
  showCommitInput,
  commitDisabled,
  text,
  problems,
}: ReleaseAssetEditorRowProps & { text: TextAttributes; problems: AssetProblems }) {
  // Trimmed because a type of one's own may be typed with spaces around it. Changing the type away
  // from Android hides the Android fields but leaves what was entered in the draft.
  const isAndroidPackage = asset.mimeType.trim() === ANDROID_PACKAGE_TYPE;
  /** Until somebody opens or closes it, it is open where something in it is required. */
  const [isOpen, setIsOpen] = useState<boolean>();
  // Both problems belong to Android fields inside this section. They are absent until the row
  // shows what is missing, so a fresh APK doesn't force the section open by this.
  const lacksSomething = Boolean(problems.versionCode ?? problems.apkCertificateHashes);
  // Three things decide, in this order: a shown Android problem opens it, then the person's own
  // choice counts, then the type. For an APK without shown problems, undefined gives true, but a
  // false from folding it stays false, because ?? passes over only null and undefined.
  return (
    <Collapsible open={lacksSomething || (isOpen ?? isAndroidPackage)} onOpenChange={setIsOpen}>
      <CollapsibleTrigger className="group touch-target flex items-center gap-1.5 text-sm font-medium text-muted hover:text-ink">
        <ChevronRight aria-hidden className="size-4 transition-transform group-data-[state=open]:rotate-90" />
        Optional compatibility and provenance
      </CollapsibleTrigger>
      <CollapsibleContent className="grid gap-4 pt-3 sm:grid-cols-2">
        {isAndroidPackage && <AndroidDetails {...{ asset, onChange, disabled, text, problems }} />}
        {showCommitInput && (
          <Field label="Build commit override" className="sm:col-span-2" problem={problems.commit}>
            {(field) => (
              <Input
                {...field}
                {...text("commit")}
                disabled={disabled || commitDisabled}
                className="font-mono"
                spellCheck={false}
                placeholder="Use the release build commit"
              />
            )}
          </Field>
        )}
        <Field label="Minimum platform version">
          {(field) => <Input {...field} {...text("minPlatformVersion")} placeholder="Optional" />}
        </Field>
        <Field label="Target platform version">
          {(field) => <Input {...field} {...text("targetPlatformVersion")} placeholder="Optional" />}
        </Field>
        <Field label="Minimum allowed asset version">
          {(field) => <Input {...field} {...text("minAllowedVersion")} placeholder="Optional" />}
        </Field>
        <Field label="Original web content URL">
          {(field) => (
            <Input
              {...field}
              {...text("originalWebUrl")}
              type="url"
              placeholder="Optional PWA or web content URL"
            />
          )}
        </Field>
        <div className="sm:col-span-2">
          <ChipListInput
            label="Supported NIPs"
            values={asset.supportedNips}
            onChange={(supportedNips) => onChange({ supportedNips })}
            suggestions={APPLICATION_NIP_SUGGESTIONS}
            placeholder="Select or enter a NIP number"
            disabled={disabled}
          />
        </div>
      </CollapsibleContent>
    </Collapsible>
  );
}
