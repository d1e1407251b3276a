/*
 * Answers each Markdown text with its hashtags, off the main thread.
 */
import { extractMarkdownHashtags } from "@/events/discussion/content-tags";

self.onmessage = ({ data }: MessageEvent<string>) => self.postMessage(extractMarkdownHashtags(data));
