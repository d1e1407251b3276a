/*
 * Builds the unsigned event of a new issue: repositories and their owners come first, then the
 * subject, the body's hashtags, the remaining labels and the caller's own tags.
 */
import type { EventFactory } from "applesauce-core/factories";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import { hashtagTagsFromMarkdown } from "@/events/discussion/content-tags";
import { ISSUE_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { peopleTags, repositoryTags } from "@/events/pointer-tags";

export interface IssueOptions {
  labels?: readonly string[];
  /** Whom and what the body names. */
  contentTags?: string[][];
  /**
   * Appended last and unchanged, without a check for duplicates.
   */
  extraTags?: string[][];
}

export const GitIssueFactory = {
  create(
    repoCoords: readonly RepoCoordinate[],
    subject: string,
    body: string,
    { labels = [], contentTags = [], extraTags = [] }: IssueOptions = {},
  ): EventFactory<typeof ISSUE_KIND> {
    // Thrown by the call itself, before there is a factory to await.
    if (repoCoords.length === 0) throw new Error("At least one repository coordinate is required");
    const hashtags = hashtagTagsFromMarkdown(body);
    // Labels already in the body are skipped below: with "#ui" there, "ui" and "bug" add just
    // "bug". The comparison is exact, so case matters.
    const tagged = new Set(hashtags.map(([, hashtag]) => hashtag));
    const tags = [
      ...repositoryTags(repoCoords),
      ...peopleTags(repositoryOwners(repoCoords)),
      ["subject", subject],
      ...hashtags,
      ["alt", `Git issue: ${subject}`],
      ...Array.from(new Set(labels))
        .filter((label) => !tagged.has(label))
        .map((label) => ["t", label]),
      ...contentTags,
      ...extraTags,
    ];
    return newTemplate(ISSUE_KIND, tags, body);
  },
};
