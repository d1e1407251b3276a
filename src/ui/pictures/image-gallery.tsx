import { lazy, type ReactNode, Suspense, useCallback, useState } from "react";

export type GallerySlide = { src: string; alt: string };

type OpenGallery = (slides: readonly GallerySlide[], startIndex?: number) => void;

const ImageLightbox = lazy(async () => ({ default: (await import("./image-lightbox")).ImageLightbox }));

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
        <Suspense>
          <ImageLightbox
            open={open}
            slides={slides}
            index={index}
            onClose={() => setOpen(false)}
            onIndexChange={setIndex}
          />
        </Suspense>
      )}
    </>
  );
}
