import { replaceFileExtension } from "@/lib/file-kind";
import { photoWithoutNotes, videoTellsPlace } from "./photo-notes";

const MAX_IMAGE_SIDE = 1920;
const JPEG_QUALITY = 0.85;
const THUMBNAIL_WIDTH = 64;

async function decodeImage(file: File): Promise<ImageBitmap | undefined> {
  if (!file.type.startsWith("image/")) return undefined;
  return createImageBitmap(file).catch(() => undefined);
}

function drawImage(image: ImageBitmap, width: number, height: number): CanvasRenderingContext2D | null {
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext("2d");
  context?.drawImage(image, 0, 0, width, height);
  return context;
}

function encodeCanvas(canvas: HTMLCanvasElement, type: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    canvas.toBlob(
      (blob) => (blob ? resolve(blob) : reject(new Error(`Failed to encode ${type}`))),
      type,
      JPEG_QUALITY,
    );
  });
}

/** No camera writes these, and drawn anew they would lose their motion, or their sharpness. */
const DRAWINGS = /^image\/(gif|svg|bmp|x-icon|vnd\.microsoft\.icon)/;

/** The picture without what cameras note in it; undefined when it has to be drawn anew for that. */
async function withoutNotes(file: File): Promise<File | undefined> {
  const parts = photoWithoutNotes(new Uint8Array(await file.arrayBuffer()));
  if (parts) return new File(parts, file.name, { type: file.type });
  return DRAWINGS.test(file.type) ? file : undefined;
}

const isVideo = (file: File) => file.type.startsWith("video/");

/** Whether people can learn from the uploaded file where it was taken: from a video, or a photo that can't be read here. */
export async function mayTellPlace(file: File): Promise<boolean> {
  if (isVideo(file)) return videoTellsPlace(file);
  return !(await withoutNotes(file)) && !(await decodeImage(file));
}

/**
 * The file as it should be uploaded: a large image becomes one that fits a screen, a small one stays as it is but for what its
 * camera has noted in it.
 */
export async function downscaleImageForUpload(file: File): Promise<File> {
  if (isVideo(file)) return file;
  const clean = await withoutNotes(file);
  const image = await decodeImage(file);
  if (!image) return clean ?? file;
  const scale = Math.min(1, MAX_IMAGE_SIDE / Math.max(image.width, image.height));
  const context =
    scale === 1 && clean
      ? null
      : drawImage(image, Math.round(image.width * scale), Math.round(image.height * scale));
  image.close();
  if (!context) return clean ?? file;

  const { canvas } = context;
  const encodingPng = encodeCanvas(canvas, "image/png");
  // A JPEG has no transparency: what was see-through would turn black, as around screenshots of windows.
  context.globalCompositeOperation = "destination-over";
  context.fillStyle = "white";
  context.fillRect(0, 0, canvas.width, canvas.height);
  const [png, jpeg] = await Promise.all([encodingPng, encodeCanvas(canvas, "image/jpeg")]);
  const smaller = png.size < jpeg.size ? png : jpeg;
  const name = replaceFileExtension(file.name, smaller === png ? ".png" : ".jpg");
  return new File([smaller], name, { type: smaller.type });
}

/** What lets a page keep the place of an image free, and fill it with its colours, while it loads. */
interface ImageMetadata {
  /** "<width>x<height>" */
  dim?: string;
  blurhash?: string;
}

export async function imageMetadataTags(file: File): Promise<ImageMetadata> {
  const image = await decodeImage(file);
  if (!image) return {};
  try {
    const dim = `${image.width}x${image.height}`;
    const thumbnailHeight = Math.max(1, Math.round((image.height * THUMBNAIL_WIDTH) / image.width));
    const context = drawImage(image, THUMBNAIL_WIDTH, thumbnailHeight);
    if (!context) return { dim };
    const { data } = context.getImageData(0, 0, THUMBNAIL_WIDTH, thumbnailHeight);
    const { encode } = await import("blurhash");
    return { dim, blurhash: encode(data, THUMBNAIL_WIDTH, thumbnailHeight, 4, 3) };
  } catch {
    return {};
  } finally {
    image.close();
  }
}
