import { createContext, type ReactNode, useContext } from "react";
import { fullRefName } from "./ref-list";
import type { RefWithStatus } from "./ref-verification";
import type { VerifiedRefs } from "./use-ref-verification";

const Servers = createContext<VerifiedRefs["servers"]>(new Map());

/**
 * Tells the rows of a list which servers there are. Hardly any shows that: with a property for it, hundreds would be drawn
 * anew whenever a server answers.
 */
export function ServersOfRefs({
  servers,
  children,
}: Pick<VerifiedRefs, "servers"> & { children: ReactNode }) {
  return <Servers value={servers}>{children}</Servers>;
}

/** The clone URLs whose servers have the ref. */
export function useServersWithRef(item: RefWithStatus): string[] {
  const name = fullRefName(item);
  return [...useContext(Servers)].flatMap(([url, { infoRefs }]) => (infoRefs?.refs.has(name) ? [url] : []));
}
