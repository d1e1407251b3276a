/*
 * Wraps the shared item header and fills in the two props that depend on the kind of item, its
 * word and its label with icon; callers can't pass these, as the type leaves them out.
 */
import { GitCommitHorizontal, GitPullRequest } from "lucide-react";
import type { ComponentProps } from "react";
import type { PrItem } from "@/patches/model/pull-request-model";
import { ItemHeader } from "../item-page/item-header";

/** What a pull request or patch is called and how it stands, above all its tabs. */
export function PrHeader(
  controls: Omit<ComponentProps<typeof ItemHeader>, "itemWord" | "kind"> & { item: PrItem },
) {
  // Word, icon and label all follow from this one flag, so they can't contradict each other.
  const isPatch = controls.item.itemType === "patch";
  const Icon = isPatch ? GitCommitHorizontal : GitPullRequest;
  return (
    <ItemHeader
      {...controls}
      itemWord={isPatch ? "patch" : "pull request"}
      kind={
        <span className="inline-flex items-center gap-1">
          <Icon className="size-3.5" aria-hidden />
          {isPatch ? "Patch" : <span className="uppercase">Pr</span>}
        </span>
      }
    />
  );
}
