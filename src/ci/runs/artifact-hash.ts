/** Media servers name a file by the hash of what is in it: the address of one tells what to expect. */
export function artifactSha256FromUrl(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  return /^\/([0-9a-f]{64})\b/i.exec(new URL(url).pathname)?.[1];
}
