/*
 * Answers each posted text with its parts or a problem; "ready" goes out only once the handler is
 * set.
 */
import { type MarkdownText, readMarkdown } from "./markdown-tree";

self.onmessage = ({ data }: MessageEvent<MarkdownText>) => self.postMessage(readMarkdown(data));
self.postMessage("ready");
