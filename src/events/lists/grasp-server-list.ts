import { tagValues } from "@/events/tag-values";
import { type GraspServiceEndpoint, graspServiceEndpoint } from "@/lib/grasp-service-address";
import type { TagsEdit } from "./own-list";

/** The GRASP services a person keeps repositories on, each once, in their order. */
export function parseGraspServerList(list: { tags: string[][] }): GraspServiceEndpoint[] {
  const endpoints = new Map<string, GraspServiceEndpoint>();
  for (const url of tagValues(list, "g")) {
    const endpoint = graspServiceEndpoint(url);
    if (endpoint && !endpoints.has(endpoint.serviceAddress)) endpoints.set(endpoint.serviceAddress, endpoint);
  }
  return [...endpoints.values()];
}

/** Puts these services, by their relay URLs, in place of all that were listed. */
export function withGraspServers(relayUrls: Iterable<string>): TagsEdit {
  return (tags) => [
    ...tags.filter((tag) => tag[0] !== "g"),
    ...Array.from(new Set(relayUrls), (url) => ["g", url]),
  ];
}
