/** What a wallet extension puts into the page (WebLN). */
interface WebLnProvider {
  enable(): Promise<unknown>;
  sendPayment(invoice: string): Promise<unknown>;
}

declare global {
  interface Window {
    webln?: WebLnProvider;
  }
}

export function hasWebLnProvider(): boolean {
  return Boolean(window.webln);
}

/** Asks the extension for leave, which may mean a prompt. */
export async function enableWebLn(): Promise<WebLnProvider> {
  const provider = window.webln;
  if (!provider) throw new Error("No WebLN provider available");
  await provider.enable();
  return provider;
}
