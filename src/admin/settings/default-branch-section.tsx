/*
 * Lets one of the repository's branches be picked as its default. The section keeps no state: a
 * pick goes to the parent through `onChoose` and comes back as `chosen`. Until there are branches
 * to pick from, a message takes the place of the menu.
 */
import { ChevronDown, GitBranch } from "lucide-react";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Name, nameText } from "@/ui/name";
import { SettingsSection } from "@/ui/settings-section";

interface DefaultBranchSectionProps {
  /** Null when nobody has signed any; undefined while nobody knows. */
  branches: readonly string[] | null | undefined;
  /**
   * What counts now, as opposed to the pick in `chosen`. It sets the badge in the menu and the
   * line below; when it is missing, both are left out.
   */
  current: string | undefined;
  /**
   * Empty while nothing is picked; the button then reads "Select branch…".
   */
  chosen: string;
  /**
   * Gets the name just as it stands in `branches`, not the text that `nameText` makes for display.
   */
  onChoose: (branch: string) => void;
}

/**
 * The order of the cases matters: undefined and null are ruled out before `length` is read. The
 * line with the current branch stands outside them, so it can show even while the branches are
 * being read. Names serve as keys in the menu, so `branches` should hold no duplicates.
 */
export function DefaultBranchSection({ branches, current, chosen, onChoose }: DefaultBranchSectionProps) {
  return (
    <SettingsSection
      icon={GitBranch}
      title="Default branch"
      description="The default branch is used as the repository HEAD, shown first in the code view, and used as the base for pull requests. This setting updates only the kind:30618 repository state event."
    >
      {branches === undefined ? (
        <p role="status" className="text-muted">
          Reading the repository's branches…
        </p>
      ) : branches === null ? (
        <p className="rounded-md bg-warning-soft px-3 py-2 text-sm">
          No state event found for this repository. Push your repository via <code>tavrel push</code> to
          create one, then return here to set the default branch.
        </p>
      ) : branches.length === 0 ? (
        <p className="text-muted">No branches found in the repository state event.</p>
      ) : (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline" className="max-w-full">
              <GitBranch aria-hidden />
              <Name>{chosen || "Select branch…"}</Name>
              <ChevronDown aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start" className="max-h-80 overflow-y-auto">
            <DropdownMenuRadioGroup value={chosen} onValueChange={onChoose}>
              {branches.map((branch) => (
                <DropdownMenuRadioItem key={branch} value={branch}>
                  {nameText(branch)}
                  {branch === current && <Badge variant="secondary">current</Badge>}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {current && (
        <p className="text-sm text-muted">
          Current default branch: <code>{current}</code>
        </p>
      )}
    </SettingsSection>
  );
}
