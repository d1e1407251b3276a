/*
 * Draws the page buttons around the current page, with steps to the neighbouring pages and to both
 * ends. It holds no page itself: a click reports the wanted number through onPage, and the caller
 * passes the new page back in.
 */
import { ChevronLeft, ChevronRight, ChevronsLeft, ChevronsRight, type LucideIcon } from "lucide-react";
import { Button } from "@/ui/controls/button";

/** How many pages before and after the current one have their number shown. */
const NEIGHBOURS = 2;

/** All nine fit beside each other on a phone. */
const SIZE = "max-md:w-9";

/**
 * Pages count from 1, and page should lie between 1 and pageCount.
 */
interface PaginationProps {
  page: number;
  pageCount: number;
  onPage: (page: number) => void;
}

export function NotificationPagination({ page, pageCount, onPage }: PaginationProps) {
  // The window is cut at both ends: page 5 of 9 shows 3 to 7, page 1 shows 1 to 3.
  const first = Math.max(1, page - NEIGHBOURS);
  const last = Math.min(pageCount, page + NEIGHBOURS);
  const numbers = Array.from({ length: last - first + 1 }, (_, position) => first + position);
  // The target may be out of range, such as 0 on page 1; the button is disabled then, so it is
  // never reported.
  const step = (label: string, Icon: LucideIcon, target: number, isEnd: boolean) => (
    <Button
      variant="ghost"
      size="icon"
      aria-label={label}
      disabled={isEnd}
      className={SIZE}
      onClick={() => onPage(target)}
    >
      <Icon aria-hidden />
    </Button>
  );
  return (
    <nav
      aria-label="Pages of notifications"
      className="flex flex-wrap items-center justify-center gap-1 max-md:gap-0"
    >
      {step("First page", ChevronsLeft, 1, page === 1)}
      {step("Previous page", ChevronLeft, page - 1, page === 1)}
      {numbers.map((number) => (
        <Button
          key={number}
          variant={number === page ? "secondary" : "ghost"}
          size="icon"
          aria-label={`Page ${number}`}
          aria-current={number === page ? "page" : undefined}
          className={`tabular-nums ${SIZE}`}
          onClick={() => onPage(number)}
        >
          {number}
        </Button>
      ))}
      {step("Next page", ChevronRight, page + 1, page === pageCount)}
      {step("Last page", ChevronsRight, pageCount, page === pageCount)}
    </nav>
  );
}
