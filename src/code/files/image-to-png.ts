/** Draws a picture anew, in the only format that clipboards take. */
async function convertToPng(picture: Blob): Promise<Blob> {
  const address = URL.createObjectURL(picture);
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const canvas = document.createElement("canvas");
    canvas.width = image.naturalWidth;
    canvas.height = image.naturalHeight;
    const pen = canvas.getContext("2d");
    if (!pen) throw new Error("Could not prepare image for copying.");
    pen.drawImage(image, 0, 0);
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
    if (!png) throw new Error("Could not convert image for copying.");
    return png;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Call it within the click that asks for it: later, browsers refuse. */
export function copyImageAsPng(bytes: Uint8Array, mime: string): Promise<void> {
  const picture = new Blob([new Uint8Array(bytes)], { type: mime });
  return navigator.clipboard.write([new ClipboardItem({ "image/png": convertToPng(picture) })]);
}
