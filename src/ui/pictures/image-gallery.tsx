import { type ComponentProps, type ReactNode, useCallback, useState } from "react";
import { LazyPart, useLazyPart } from "../lazy-part";
import { MissingDialog } from "../missing-dialog";
import type { ImageLightbox } from "./image-lightbox";

export type GallerySlide = { src: string; alt: string };

type OpenGallery = (slides: readonly GallerySlide[], startIndex?: number) => void;

const imageLightbox = new LazyPart(
  async () => (await import("./image-lightbox")).ImageLightbox,
  (recovery, { open, onClose }) => open && <MissingDialog recovery={recovery} onClose={onClose} />,
);

function LazyLightbox(props: ComponentProps<typeof ImageLightbox>) {
  const Lightbox = useLazyPart(imageLightbox);
  return Lightbox && <Lightbox {...props} />;
}

/** Lets what it holds open pictures over the whole window. */
export function ImageGalleryProvider({ children }: { children: (openGallery: OpenGallery) => ReactNode }) {
  const [slides, setSlides] = useState<readonly GallerySlide[]>([]);
  const [index, setIndex] = useState(0);
  const [open, setOpen] = useState(false);

  const openGallery = useCallback<OpenGallery>((chosen, startIndex = 0) => {
    if (chosen.length === 0) return;
    setSlides(chosen);
    setIndex(Math.min(Math.max(startIndex, 0), chosen.length - 1));
    setOpen(true);
  }, []);

  return (
    <>
      {children(openGallery)}
      {slides.length > 0 && (
        <LazyLightbox
          open={open}
          slides={slides}
          index={index}
          onClose={() => setOpen(false)}
          onIndexChange={setIndex}
        />
      )}
    </>
  );
}
