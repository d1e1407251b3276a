import { BUZZ_SOFTWARE_URL } from "@/device/built-in-services";
import { graspServiceHttpUrl } from "@/lib/grasp-service-address";
import { withoutTrailingSlashes } from "@/lib/relay-url";

/** What the client reads of a relay's information document (NIP-11). */
export interface RelayInformation {
  name?: string;
  description?: string;
  pubkey?: string;
  self?: string;
  software?: string;
  version?: string;
  repo_acceptance_criteria?: string;
  supported_nips?: number[];
  supported_grasps?: string[];
}

const TEXT_FIELDS = [
  "name",
  "description",
  "pubkey",
  "self",
  "software",
  "version",
  "repo_acceptance_criteria",
] as const;

const INFORMATION_TIMEOUT_MS = 8000;

/** Any document a server may send, with what has the wrong type left out; nothing when it is none. */
function readRelayInformation(document: unknown): RelayInformation | undefined {
  if (typeof document !== "object" || document === null || Array.isArray(document)) return undefined;
  const fields = new Map<string, unknown>(Object.entries(document));
  const information: RelayInformation = {};
  for (const name of TEXT_FIELDS) {
    const value = fields.get(name);
    if (typeof value === "string") information[name] = value;
  }
  const nips = fields.get("supported_nips");
  if (Array.isArray(nips)) information.supported_nips = nips.filter((nip) => typeof nip === "number");
  const grasps = fields.get("supported_grasps");
  if (Array.isArray(grasps)) information.supported_grasps = grasps.filter((name) => typeof name === "string");
  return information;
}

function requestInformation(address: string, init: RequestInit): Promise<Response> {
  return fetch(graspServiceHttpUrl(address), { headers: { Accept: "application/nostr+json" }, ...init });
}

export async function fetchRelayInformation(
  address: string,
  signal = AbortSignal.timeout(INFORMATION_TIMEOUT_MS),
): Promise<RelayInformation> {
  const response = await requestInformation(address, { signal, redirect: "error" });
  if (!response.ok) throw new Error(`Server returned HTTP ${response.status}`);
  const information = readRelayInformation(await response.json());
  if (!information) throw new Error("Server returned an invalid NIP-11 document");
  return information;
}

function graspName(text: string): string {
  return text.trim().toUpperCase();
}

/** Whether the service keeps private repositories, which only its members may read. */
export function isPrivateGitServiceInfo({ supported_grasps, software }: RelayInformation): boolean {
  if (supported_grasps?.some((name) => graspName(name) === "GRASP-08")) return true;
  return (
    software !== undefined &&
    withoutTrailingSlashes(software.trim()).toLowerCase() === BUZZ_SOFTWARE_URL.toLowerCase()
  );
}

export interface GraspAccessPolicy {
  mode: "private" | "public" | "curated" | "unknown";
  title: string;
  description: string;
  /** In the operator's own words. */
  criteria?: string;
}

const POLICIES: Record<GraspAccessPolicy["mode"], { title: string; description: string }> = {
  private: {
    title: "Private service",
    description: "Nostr authentication and membership in the service whitelist are required.",
  },
  public: {
    title: "Public hosting",
    description:
      "Anyone can announce a repository and use the service under its normal GRASP authorization rules.",
  },
  curated: {
    title: "Approval required",
    description: "This service only accepts repositories selected by its operator.",
  },
  unknown: {
    title: "Access policy unknown",
    description: "The operator has not published an access policy this client can classify safely.",
  },
};

const OPEN_TO_ALL = /^(none|no restrictions?|open|public|anyone|all repositor(y|ies))$/;
const SAYS_OPEN = /\b(anyone|publicly available|no (approval|restriction|allowlist|white.?list))\b/;
const SAYS_CURATED = /\b(allowlist|white.?list|invite|approval|approved|curated|selected)\b/;

function policyMode(information: RelayInformation, criteria: string): GraspAccessPolicy["mode"] {
  if (isPrivateGitServiceInfo(information)) return "private";
  const text = criteria.toLowerCase();
  if (OPEN_TO_ALL.test(text) || SAYS_OPEN.test(text)) return "public";
  return SAYS_CURATED.test(text) ? "curated" : "unknown";
}

export function classifyGraspAccessPolicy(information: RelayInformation): GraspAccessPolicy {
  const criteria = information.repo_acceptance_criteria?.trim() ?? "";
  const mode = policyMode(information, criteria);
  return { mode, ...POLICIES[mode], ...(criteria && { criteria }) };
}

/** Asks a server that somebody wants to use; gives a message for them when it won't do. */
export async function validateGraspServer(
  address: string,
  { requiredGrasps = ["GRASP-01"] }: { requiredGrasps?: readonly string[] } = {},
): Promise<string | undefined> {
  let information: RelayInformation | undefined;
  try {
    const response = await requestInformation(address, {
      signal: AbortSignal.timeout(INFORMATION_TIMEOUT_MS),
    });
    if (!response.ok) return `Server returned HTTP ${response.status} — is it a Nostr relay?`;
    information = readRelayInformation(await response.json());
  } catch (error) {
    return error instanceof DOMException && error.name === "TimeoutError"
      ? "Server did not respond in time"
      : "Could not reach server — check the address and try again";
  }
  const supported = new Set(information?.supported_grasps?.map(graspName));
  const missing = requiredGrasps.map(graspName).filter((name) => !supported.has(name));
  if (missing.length === 0) return undefined;
  return `Server does not advertise ${missing.join(" and ")} support in NIP-11`;
}
