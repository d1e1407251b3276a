import { ChevronRight, Folder } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { nameText } from "@/ui/name";
import { FileTreeRows } from "./file-tree-rows";

/** The directory of an open file: beside it, and on narrow screens folded above it, so that the file comes first. */
export function SiblingFiles(files: Omit<ComponentProps<typeof FileTreeRows>, "className">) {
  const [isOpen, setOpen] = useState(false);
  const { currentPath } = files;
  return (
    <div className="min-w-0 lg:sticky lg:top-18">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className={mergeClassNames(
          "flex h-9 w-full items-center gap-2 rounded-lg border bg-surface px-3 text-left text-sm text-muted max-md:h-11 lg:hidden",
          isOpen && "rounded-b-none border-b-0",
        )}
      >
        <Folder aria-hidden className="size-4 shrink-0 fill-current/25" />
        <span className="truncate">
          Files in{" "}
          <span className="font-medium text-ink">
            {nameText(currentPath.slice(currentPath.lastIndexOf("/") + 1) || "the root folder")}
          </span>
        </span>
        <ChevronRight
          aria-hidden
          className={mergeClassNames("ml-auto size-4 shrink-0 transition-transform", isOpen && "rotate-90")}
        />
      </button>
      <FileTreeRows
        // Anew when it unfolds, so that the open file is in view.
        key={String(isOpen)}
        {...files}
        className={mergeClassNames(
          "max-h-56 overflow-y-auto max-lg:rounded-t-none lg:max-h-[calc(100dvh-17rem)]",
          !isOpen && "max-lg:hidden",
        )}
      />
    </div>
  );
}
