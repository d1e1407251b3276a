/*
 * Shows a set of pictures in a lightbox, with zoom, captions and a link to the picture itself. The
 * parent owns the state: it passes in whether the viewer is open and which slide shows, and moves
 * from slide to slide come back through onIndexChange. Each slide's alt text also serves as its
 * visible title.
 */
import "yet-another-react-lightbox/styles.css";
import "yet-another-react-lightbox/plugins/captions.css";
import { ExternalLink } from "lucide-react";
import Lightbox from "yet-another-react-lightbox";
import Captions from "yet-another-react-lightbox/plugins/captions";
import Zoom from "yet-another-react-lightbox/plugins/zoom";
import type { GallerySlide } from "./image-gallery";

const LABELS = { Lightbox: "Image viewer", "Photo gallery": "Image gallery" };

/** Pictures over the whole window. Load it only when one is opened. */
export function ImageLightbox({
  open,
  slides,
  index,
  onClose,
  onIndexChange,
}: {
  open: boolean;
  slides: readonly GallerySlide[];
  index: number;
  onClose: () => void;
  onIndexChange: (index: number) => void;
}) {
  // An index past the end falls back on the first picture. With no slides at all this is
  // undefined, and the toolbar then leaves out its link to the original. It follows the index
  // prop, so the link is right only if the parent stores what onIndexChange reports.
  const current = slides[index] ?? slides[0];
  return (
    <Lightbox
      open={open}
      close={onClose}
      index={index}
      slides={slides.map(({ src, alt }) => ({ src, alt, title: alt }))}
      on={{ view: ({ index }) => onIndexChange(index) }}
      plugins={[Zoom, Captions]}
      animation={{ fade: 150, swipe: 250, navigation: 180, zoom: 200 }}
      captions={{ showToggle: false, descriptionMaxLines: 3 }}
      zoom={{ pinchZoomV4: true, scrollToZoom: true }}
      controller={{ closeOnBackdropClick: true }}
      carousel={{ finite: slides.length < 2 }}
      labels={LABELS}
      toolbar={{
        buttons: [
          // Browsers open no tab for a drawing that the page holds as data.
          current && !current.src.startsWith("data:") && (
            <a
              key="original"
              href={current.src}
              target="_blank"
              rel="noopener noreferrer"
              title="Open original"
              aria-label="Open original image in a new tab"
              className="yarl__button"
            >
              <ExternalLink className="size-6" aria-hidden />
            </a>
          ),
          "zoom",
          "close",
        ],
      }}
    />
  );
}
