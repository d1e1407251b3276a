/*
 * Draws the navigation between the parts of a profile. Tabs are links that change the query of the
 * address, so the active one comes in from outside and no state is kept here. Two fixed lists
 * decide what stays in the bar and what moves into a menu at middle widths; the tabs of the second
 * list are rendered in both places, and CSS shows one of them at a time. Counts are looked up by
 * tab id.
 */
import {
  Activity,
  Ellipsis,
  FolderGit2,
  GitBranch,
  Heart,
  LayoutDashboard,
  type LucideIcon,
  Star,
} from "lucide-react";
import { Link } from "react-router";
import { formatCount } from "@/lib/number-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";

/**
 * The ids serve three purposes: as values of `tab` in the address, as keys of the counts and for
 * comparison with the active tab. Renaming one breaks existing links.
 */
type ProfileTabId = "overview" | "activity" | "repositories" | "followed" | "starred" | "git-follows";

interface ProfileTab {
  readonly id: ProfileTabId;
  readonly label: string;
  readonly icon: LucideIcon;
}

const PRIMARY_PROFILE_TABS: readonly ProfileTab[] = [
  { id: "overview", label: "Overview", icon: LayoutDashboard },
  { id: "activity", label: "Activity", icon: Activity },
  { id: "repositories", label: "Repositories", icon: FolderGit2 },
];
/**
 * Rendered twice, as tabs and as menu items, so an entry added here appears in both.
 */
const SECONDARY_PROFILE_TABS: readonly ProfileTab[] = [
  { id: "followed", label: "Followed", icon: Heart },
  { id: "starred", label: "Starred", icon: Star },
  { id: "git-follows", label: "Followed Authors", icon: GitBranch },
];

/** Undefined where it isn't known, or nobody counts. */
type TabCounts = Readonly<Partial<Record<ProfileTabId, number | undefined>>>;

/**
 * The overview is what the bare address stands for, so it gets an empty query; "starred" gives
 * "?tab=starred".
 */
export const tabSearch = (id: ProfileTabId) => (id === "overview" ? "" : `?tab=${id}`);

function TabCount({ count }: { count: number | undefined }) {
  // Zero is a known count and does get a badge.
  if (count === undefined) return null;
  return (
    <Badge variant="secondary" className="px-1.5">
      {formatCount(count)}
    </Badge>
  );
}

const TAB =
  "inline-flex h-9 items-center gap-1.5 border-b-2 border-transparent px-2 text-sm whitespace-nowrap text-muted transition-colors hover:border-line-strong hover:text-ink max-md:h-11";
/**
 * Repeats the accent for hovering, as TAB would otherwise change the border colour under the
 * pointer.
 */
const ACTIVE_TAB = "border-accent font-medium text-ink hover:border-accent";

function ProfileTabButton({
  tab: { id, label, icon: Icon },
  search = tabSearch(id),
  isActive,
  count,
}: {
  tab: ProfileTab;
  /**
   * Passing undefined has the same effect as leaving it out: the default from tabSearch applies.
   */
  search?: string | undefined;
  isActive: boolean;
  count: number | undefined;
}) {
  return (
    <Link
      to={{ search }}
      title={label}
      aria-current={isActive ? "page" : undefined}
      className={mergeClassNames(
        TAB,
        "max-sm:flex-1 max-sm:justify-center max-sm:px-0",
        isActive && ACTIVE_TAB,
      )}
    >
      <Icon aria-hidden className="size-4" />
      <span className="max-sm:sr-only">{label}</span>
      <span className="max-sm:hidden">
        <TabCount count={count} />
      </span>
    </Link>
  );
}

interface ProfileTabBarProps {
  /**
   * Any text is accepted; one that matches no id simply leaves all tabs unmarked.
   */
  active: string;
  counts: TabCounts;
  /** The address without a tab leads elsewhere. */
  namesOverview: boolean;
}

/** On phones the tabs are icons; between phones and desktops the last ones wait behind a menu. */
export function ProfileTabBar({ active, counts, namesOverview }: ProfileTabBarProps) {
  // Where the bare address leads elsewhere, the overview has to be named as "?tab=overview".
  // Otherwise undefined is passed and the usual query is used.
  const button = (tab: ProfileTab) => (
    <ProfileTabButton
      key={tab.id}
      tab={tab}
      search={namesOverview ? `?tab=${tab.id}` : undefined}
      isActive={tab.id === active}
      count={counts[tab.id]}
    />
  );
  // The wrapper of the secondary tabs has no box of its own, so they line up with the primary
  // ones. Its hidden range, from sm up to md, is exactly where the menu's trigger shows; change
  // both together. The trigger looks active when the current tab is inside the menu. Menu items
  // can use tabSearch directly, since the overview isn't among them.
  return (
    <nav aria-label="Parts of the profile" className="flex flex-wrap gap-1 border-b *:-mb-px">
      {PRIMARY_PROFILE_TABS.map(button)}
      <span className="contents sm:max-md:hidden">{SECONDARY_PROFILE_TABS.map(button)}</span>
      <DropdownMenu>
        <DropdownMenuTrigger
          className={mergeClassNames(
            TAB,
            "max-sm:hidden md:hidden",
            SECONDARY_PROFILE_TABS.some(({ id }) => id === active) && ACTIVE_TAB,
          )}
        >
          <Ellipsis aria-hidden className="size-5" />
          <span className="sr-only">More</span>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {SECONDARY_PROFILE_TABS.map(({ id, label, icon: Icon }) => (
            <DropdownMenuItem key={id} asChild>
              <Link to={{ search: tabSearch(id) }} aria-current={id === active ? "page" : undefined}>
                <Icon aria-hidden />
                {label}
                <TabCount count={counts[id]} />
              </Link>
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </nav>
  );
}
