import { useEffect } from "react";
import { useLocation, useNavigate } from "react-router";
import { inAppPathFromUrl } from "@/device/in-app-path";
import { nativeShell } from "@/device/native-shell";

/** Where a click leads inside the app, or nothing when the shell must treat it as a browser would. */
function inAppPathOfClick(event: MouseEvent): string | undefined {
  if (event.defaultPrevented || event.button !== 0) return undefined;
  if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return undefined;
  const anchor = event.target instanceof Element ? event.target.closest("a") : null;
  if (!anchor?.getAttribute("href")) return undefined;
  if (anchor.target === "_blank" || anchor.hasAttribute("download") || anchor.relList.contains("external")) {
    return undefined;
  }
  return inAppPathFromUrl(anchor.href);
}

/** The system launches the app for one address; following it again on a remount would undo later navigation. */
let launchUrlFollowed = false;

/** Inside the native shell, keeps links to the product's own pages inside the app. */
export function NativeLinkHandler() {
  const navigate = useNavigate();

  useEffect(() => {
    const shell = nativeShell();
    if (!shell) return;
    let mounted = true;

    const follow = (path: string | undefined) => {
      const { pathname, search, hash } = window.location;
      if (mounted && path !== undefined && path !== pathname + search + hash) navigate(path);
    };
    const onClick = (event: MouseEvent) => {
      const path = inAppPathOfClick(event);
      if (path === undefined) return;
      event.preventDefault();
      follow(path);
    };

    document.addEventListener("click", onClick);
    const stopOpenUrl = shell.onOpenUrl((url) => follow(inAppPathFromUrl(url)));
    void shell.launchUrl().then((url) => {
      if (!mounted || url === undefined || launchUrlFollowed) return;
      launchUrlFollowed = true;
      follow(inAppPathFromUrl(url));
    });

    return () => {
      mounted = false;
      document.removeEventListener("click", onClick);
      stopOpenUrl();
    };
  }, [navigate]);

  return null;
}

const OPEN_DIALOG = ':is([role="dialog"], [role="alertdialog"])[data-state="open"]';

/** The hardware back button closes an open dialog, then goes back, then home, then leaves the app. */
export function AndroidBackButtonHandler() {
  const navigate = useNavigate();
  const { pathname } = useLocation();

  useEffect(() => {
    const shell = nativeShell();
    if (shell?.platform !== "android") return;
    return shell.onBackButton((canGoBack) => {
      const dialog = document.querySelector(OPEN_DIALOG);
      if (dialog) {
        dialog.dispatchEvent(
          new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }),
        );
      } else if (canGoBack) navigate(-1);
      else if (pathname !== "/") navigate("/", { replace: true });
      else shell.exitApp();
    });
  }, [navigate, pathname]);

  return null;
}
