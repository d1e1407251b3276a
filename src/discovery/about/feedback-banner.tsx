/*
 * Renders a static box with three links into the app, all built from MAKERS: two to issue lists
 * and one to the makers' own page. It takes no props and sets no ids, so one page can show it more
 * than once.
 */
import { MessageCircleHeart } from "lucide-react";
import { Link } from "react-router";
import { MAKERS, PRODUCT_WEB_URL } from "@/device/built-in-services";

const LINK = "font-medium text-accent hover:underline";

/** Asks for reports, and says where they are read. */
export function FeedbackBanner() {
  // The icon is decoration and hidden from screen readers. Only the host of PRODUCT_WEB_URL is
  // shown; the URL constructor throws on anything but an absolute address, which would make
  // rendering fail.
  return (
    <div role="alert" className="my-6 flex items-center gap-4 rounded-lg border bg-accent-soft/50 p-4">
      <MessageCircleHeart aria-hidden className="size-9 shrink-0 text-accent" />
      <div>
        <p className="font-semibold">please provide feedback</p>
        <p>
          via an{" "}
          <Link to={`/${MAKERS}/tavrel/issues`} className={LINK}>
            tavrel issue
          </Link>
          , a{" "}
          <Link to={`/${MAKERS}/brambleport/issues`} className={LINK}>
            {new URL(PRODUCT_WEB_URL).host} issue
          </Link>{" "}
          or directly to{" "}
          <Link to={`/${MAKERS}`} className={LINK}>
            the makers
          </Link>{" "}
          on nostr
        </p>
        <p className="text-sm text-muted">your feedback makes them better</p>
      </div>
    </div>
  );
}
