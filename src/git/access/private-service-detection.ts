import { isPrivateService, markPrivateService } from "@/device/private-repository-registry";
import { canonicalGraspServiceAddress, graspServiceWsUrl } from "@/lib/grasp-service-address";
import { fetchRelayInformation, isPrivateGitServiceInfo } from "./grasp-server-information";

const CLASSIFICATION_TIMEOUT_MS = 5000;
const PRIVATE_GIT_SERVICE_NEGATIVE_TTL_MS = 120_000;

/** Services that did not prove private, or whose answer failed: they are asked again after a while. */
const privateGitServiceNegativeCache = new Map<string, { expiresAt: number; error?: Error }>();

/** Whether a relay hint names a private git service. Fails when the service doesn't tell. */
export async function isPrivateGitService(relayHint: string): Promise<boolean> {
  if (!canonicalGraspServiceAddress(relayHint)) throw new Error("Invalid repository relay hint");
  const service = graspServiceWsUrl(relayHint);
  if (isPrivateService(service)) return true;
  const negative = privateGitServiceNegativeCache.get(service);
  if (negative && negative.expiresAt > Date.now()) {
    if (negative.error) throw negative.error;
    return false;
  }

  const remember = (error?: Error) => {
    const expiresAt = Date.now() + PRIVATE_GIT_SERVICE_NEGATIVE_TTL_MS;
    privateGitServiceNegativeCache.set(service, { expiresAt, error });
  };
  try {
    const information = await fetchRelayInformation(service, AbortSignal.timeout(CLASSIFICATION_TIMEOUT_MS));
    const isPrivate = isPrivateGitServiceInfo(information);
    if (isPrivate) markPrivateService(service);
    else remember();
    return isPrivate;
  } catch (cause) {
    const error = cause instanceof Error ? cause : new Error("Private Git service classification failed");
    remember(error);
    throw error;
  }
}
