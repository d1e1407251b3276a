// Rows that show an address beside their controls. Where hardly a word of it would fit there, as with large text on a
// phone, it gets lines of its own. The list around them is the container that is measured.

export const addressRow = "flex min-h-10 items-center gap-x-3 px-3 py-1 @max-[14rem]:flex-wrap";

export const addressText =
  "min-w-0 truncate font-mono text-sm @max-[14rem]:order-last @max-[14rem]:basis-full @max-[14rem]:break-all @max-[14rem]:whitespace-normal";
