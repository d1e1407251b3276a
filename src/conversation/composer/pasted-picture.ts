/**
 * The picture that somebody pastes. Office programs put one of the copied words beside them, which nobody wants; what
 * stands beside a copied picture is only its own name or address.
 */
export function pastedPicture(clipboard: DataTransfer): File | undefined {
  const picture = [...clipboard.items].find(({ type }) => type.startsWith("image/"))?.getAsFile();
  if (!picture) return undefined;
  const text = clipboard.getData("text/plain").trim();
  const isItsOwn =
    text === "" || text === picture.name || isPictureAlone(clipboard.getData("text/html"), text);
  return isItsOwn ? picture : undefined;
}

function isPictureAlone(html: string, text: string): boolean {
  if (html === "") return /^https?:\/\/\S+$/.test(text);
  const { body } = new DOMParser().parseFromString(html, "text/html");
  return body.textContent.trim() === "";
}
