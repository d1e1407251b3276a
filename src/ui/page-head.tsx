import { beginningOf } from "@/lib/excerpt";
import { readableName } from "@/lib/readable-name";

type PageHeadProps = {
  title: string;
  /** The title stands alone, without the product's name after it. */
  bare?: boolean;
  description?: string;
  /** The picture shown where the page is shared; the product's own card when there is none. */
  image?: string;
  imageText?: string;
};

/** Browsers show the beginning, and keep the whole in their history. */
const LONGEST_TITLE = 150;
const LONGEST_DESCRIPTION = 300;

/** Title, description and social card of the page; React puts them into the document's head. */
export function PageHead({
  title,
  bare = false,
  description: wholeDescription,
  image,
  imageText,
}: PageHeadProps) {
  const shownTitle = beginningOf(readableName(title), LONGEST_TITLE);
  const fullTitle = bare ? shownTitle : `${shownTitle} - tavrel`;
  const description = wholeDescription && beginningOf(wholeDescription, LONGEST_DESCRIPTION);
  return (
    <>
      <title>{fullTitle}</title>
      <meta property="og:title" content={fullTitle} />
      {description && <meta name="description" content={description} />}
      {description && <meta property="og:description" content={description} />}
      <meta property="og:image" content={image ?? new URL("/og-image.png", window.location.href).href} />
      {!image && <meta property="og:image:width" content="1200" />}
      {!image && <meta property="og:image:height" content="630" />}
      {imageText && <meta property="og:image:alt" content={imageText} />}
      <meta name="twitter:card" content={image ? "summary" : "summary_large_image"} />
    </>
  );
}
