import type { RefName } from "@/lib/ref-name";
import type { OpenServers } from "../push/read-refs-to-keep";
import type { GitServerPool } from "./git-server-pool";

/** Names of branches and tags, and where they are. */
export type SampleRefs = Readonly<Record<string, string>>;

/** What git servers have. Left out, each has the commits that its refs name, of which none is built on another one. */
interface Served {
  /** Undefined where a server doesn't tell. It may go by the address, or by its place among those that are asked. */
  readonly refsAt?: (cloneUrl: string, place: number) => SampleRefs | undefined;
  readonly hasCommit?: (cloneUrl: string, id: string) => boolean;
  /** A commit and those that it is built on. */
  readonly historyOf?: (id: string) => readonly string[];
}

/** Stands in for git servers in unit tests that ask them where branches are, and what they have. */
class SampleServers {
  constructor(
    readonly served: Served,
    private readonly cloneUrls: readonly string[],
  ) {}

  private serversWith(id: string): readonly string[] {
    const { refsAt, historyOf = (tip) => [tip] } = this.served;
    const isNamedAt = (cloneUrl: string) =>
      Object.values(refsAt?.(cloneUrl, this.cloneUrls.indexOf(cloneUrl)) ?? {}).some((tip) =>
        historyOf(tip).includes(id),
      );
    return this.cloneUrls.filter((cloneUrl) => (this.served.hasCommit ?? isNamedAt)(cloneUrl, id));
  }
  async probeOnNetwork(ids: readonly string[]) {
    return new Map(ids.filter((id) => this.serversWith(id).length > 0).map((id) => [id, "commit"]));
  }
  async isNowhere(id: string) {
    return this.serversWith(id).length === 0;
  }
  async getCommitHistory(tip: string) {
    return (this.served.historyOf?.(tip) ?? [tip]).map((hash) => ({ hash }));
  }
  dispose() {}
}

export function sampleServers(served: Served, cloneUrls: readonly string[]): GitServerPool {
  return new SampleServers(served, cloneUrls) as unknown as GitServerPool;
}

export const openSampleServers =
  (served: Served): OpenServers =>
  async (cloneUrls) =>
    sampleServers(served, cloneUrls);

/** In place of the function that asks real servers: `vi.mock("@/git/push/push-ref-update", () => import("…"))`. */
export async function readRefsNow({ served }: SampleServers, cloneUrls: readonly string[]) {
  return cloneUrls.map((cloneUrl, place) => {
    const refs = served.refsAt?.(cloneUrl, place);
    return refs && new Map(Object.entries(refs).map(([name, commitId]) => [name as RefName, { commitId }]));
  });
}
