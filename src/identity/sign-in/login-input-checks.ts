/** Tests the form only: whether the key is sound shows when it is decoded. */
export function isValidNsec(text: string): boolean {
  return /^nsec1[a-z0-9]{58}$/i.test(text);
}

export function isBunkerUri(text: string): boolean {
  return text.startsWith("bunker://");
}

export function nostrConnectUriRelays(uri: string): string[] {
  return URL.canParse(uri) ? new URL(uri).searchParams.getAll("relay") : [];
}
