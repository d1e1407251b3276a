import type { Page } from "playwright-core";

interface Traffic {
  /** Requests to git servers, and what they answered. */
  gitRequests: number;
  gitBytes: number;
  /** What relays sent. */
  relayBytes: number;
}

/** Counts what a page downloads. The function that it gives tells of everything since it was called before. */
export async function watchTraffic(page: Page): Promise<() => Traffic> {
  const session = await page.context().newCDPSession(page);
  await session.send("Network.enable");
  const fromGit = new Set<string>();
  const nothing: Traffic = { gitRequests: 0, gitBytes: 0, relayBytes: 0 };
  let traffic = { ...nothing };
  session.on("Network.requestWillBeSent", ({ requestId, request: { url, method } }) => {
    if (method === "OPTIONS" || !/\.git\/(info\/refs\?|git-upload-pack$)/.test(url)) return;
    fromGit.add(requestId);
    traffic.gitRequests++;
  });
  session.on("Network.dataReceived", ({ requestId, dataLength }) => {
    if (fromGit.has(requestId)) traffic.gitBytes += dataLength;
  });
  session.on("Network.webSocketFrameReceived", ({ response }) => {
    traffic.relayBytes += response.payloadData.length;
  });
  return () => {
    const since = traffic;
    traffic = { ...nothing };
    return since;
  };
}
