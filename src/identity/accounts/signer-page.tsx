import { isHttpUrl } from "@/lib/safe-url";
import { buttonVariants } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";
import { openDialogElement } from "@/ui/feedback/use-recovery-toast";

let note: { dismiss: () => void } | undefined;

/**
 * Some signers ask for a confirmation on a page of theirs; the address comes from outside. Browsers often open no window
 * unless something was just pressed, and don't tell, so the address shows as a link as well.
 */
export async function openSignerPage(url: string): Promise<void> {
  if (!isHttpUrl(url)) throw new Error("The signer asked to open an address that is no web page.");
  // That page is the signer's: it must not get hold of this one.
  window.open(url, "auth", "noopener,width=400,height=600");
  const shown = toast({
    title: "Confirm in your signer",
    description: "It asks for that on a page of its own.",
    action: {
      controls: (
        <a
          href={url}
          target="_blank"
          rel="noopener noreferrer"
          className={buttonVariants({ className: "mt-2" })}
        >
          Open {new URL(url).host}
        </a>
      ),
      isBelow: true,
    },
    duration: Number.POSITIVE_INFINITY,
    container: openDialogElement(),
    onGone: () => {
      if (note === shown) note = undefined;
    },
  });
  note = shown;
}

export const isSignerPageOffered = () => note !== undefined;

/** The signer has answered, or nobody waits for it any more. */
export function withdrawSignerPage(): void {
  note?.dismiss();
}
