import { type ComponentProps, lazy } from "react";
import { startMarkdownReader } from "./markdown-reader";

type Renderer = typeof import("./markdown-content").MarkdownContent;

let loading: Promise<Renderer> | undefined;
let loaded: Renderer | undefined;

/** Fetches the renderer on the first call. */
export function loadMarkdownContent(): Promise<Renderer> {
  void startMarkdownReader();
  loading ??= import("./markdown-content").then(
    ({ MarkdownContent }) => {
      loaded = MarkdownContent;
      return MarkdownContent;
    },
    (error: unknown) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

export function getMarkdownContent(): Renderer | undefined {
  return loaded;
}

export async function preloadMarkdownContent(): Promise<void> {
  await loadMarkdownContent();
}

const AwaitedMarkdownContent = lazy(async () => ({ default: await loadMarkdownContent() }));

/** Markdown as all pages show it. Until the renderer has come, the page's own placeholder stands there. */
export function LazyMarkdownContent(props: ComponentProps<Renderer>) {
  const MarkdownContent = getMarkdownContent() ?? AwaitedMarkdownContent;
  return <MarkdownContent {...props} />;
}
