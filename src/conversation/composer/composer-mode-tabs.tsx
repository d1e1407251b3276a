/*
 * Shows the two buttons that switch a composer between writing and preview; the mode itself is
 * held by the parent, which hears of each press through `onTabChange`.
 */
import { toggleVariants } from "@/ui/controls/toggle-group";

export type ComposerMode = "write" | "preview";

/** Switches a composer between its text and what readers will see. */
export function ComposerModeTabs({
  value,
  activeTab,
  onTabChange,
}: {
  value: string;
  activeTab: ComposerMode;
  onTabChange: (mode: ComposerMode) => void;
}) {
  // Blank text hides the buttons only in write mode. In preview they stay, or there would be no
  // way back to the field.
  if (activeTab === "write" && value.trim() === "") return null;
  return (
    <fieldset aria-label="Composer mode" className="flex items-center gap-1">
      {(["write", "preview"] as const).map((mode) => (
        <button
          key={mode}
          type="button"
          aria-pressed={mode === activeTab}
          data-state={mode === activeTab ? "on" : "off"}
          onClick={() => onTabChange(mode)}
          className={toggleVariants({ size: "sm" })}
        >
          {mode === "write" ? "Write" : "Preview"}
        </button>
      ))}
    </fieldset>
  );
}
