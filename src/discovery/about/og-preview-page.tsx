import { SocialCardArtwork, SYSTEM_FONT_STACK } from "./social-card-artwork";

/** The picture that stands for the product where it is shared, at its real size, to be photographed. */
export function OgPreviewPage() {
  return (
    <div className="flex min-h-dvh overflow-auto bg-[#0b0a10]">
      <div
        id="og-option-5"
        className="m-auto h-[630px] w-[1200px] shrink-0 overflow-hidden rounded-lg outline-1 outline-[#a855f7]/30"
        style={{ fontFamily: SYSTEM_FONT_STACK }}
      >
        <SocialCardArtwork />
      </div>
    </div>
  );
}
