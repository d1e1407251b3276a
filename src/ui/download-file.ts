import type { FileKind } from "@/lib/file-kind";

/** Hands the visitor a file, as if it had come from a server. */
export function downloadFile(name: string, content: Blob): void {
  const url = URL.createObjectURL(content);
  const link = document.createElement("a");
  link.href = url;
  link.download = name;
  link.click();
  URL.revokeObjectURL(url);
}

export function downloadBytes(
  name: string,
  bytes: Uint8Array<ArrayBuffer>,
  kind: FileKind | undefined,
): void {
  let type = "application/octet-stream";
  if (kind && "mime" in kind) type = kind.mime;
  else if (kind?.kind === "svg") type = "image/svg+xml";
  downloadFile(name, new Blob([bytes], { type }));
}
