import { type ComponentProps, lazy } from "react";
import { LazyPart } from "@/ui/lazy-part";
import { startMarkdownReader } from "./markdown-reader";

type Renderer = typeof import("./markdown-content").MarkdownContent;

const fetchRenderer = async (): Promise<Renderer> => (await import("./markdown-content")).MarkdownContent;
const renderer = new LazyPart(fetchRenderer);

/** Fetches what reads texts, and what draws them. */
export function preloadMarkdownContent(): void {
  void startMarkdownReader();
  renderer.preload();
}

const AwaitedMarkdownContent = lazy(async () => {
  void startMarkdownReader();
  await renderer.load();
  return { default: await fetchRenderer() };
});

/** Markdown as all pages show it. Until the renderer has come, the page's own placeholder stands there. */
export function LazyMarkdownContent(props: ComponentProps<Renderer>) {
  const MarkdownContent = renderer.component ?? AwaitedMarkdownContent;
  return <MarkdownContent {...props} />;
}
