import { use$ } from "applesauce-react/hooks/use-$";
import { Monitor, Moon, Sun } from "lucide-react";
import { Link } from "react-router";
import { APP_VERSION, BUILD_DATE, BUILD_ID } from "@/app/build-info";
import { PRODUCT_WEB_URL } from "@/device/built-in-services";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";

import { cycleTheme, systemColorScheme, THEME_CYCLE_TABLE, themeSetting } from "@/device/theme";

import { Button } from "@/ui/controls/button";

interface FooterLink {
  label: string;
  to: string;
  external?: boolean;
}

const FOOTER_LINK_GROUPS: readonly { heading: string; links: readonly FooterLink[] }[] = [
  {
    heading: "Get started",
    links: [
      { label: "Install tavrel", to: DOCUMENTATION_LINKS.install, external: true },
      { label: "Quick start", to: DOCUMENTATION_LINKS.quickstart, external: true },
      { label: "About", to: "/about" },
    ],
  },
  {
    heading: "Navigate",
    links: [
      { label: "Dashboard", to: "/" },
      { label: "Landing page", to: "/landing" },
      { label: "Browse repos", to: "/search" },
    ],
  },
];

const THEME_ICONS = { light: Sun, dark: Moon, system: Monitor } as const;

function ThemeButton({ className }: { className?: string }) {
  const theme = use$(themeSetting);
  const scheme = use$(systemColorScheme);
  const Icon = THEME_ICONS[theme];
  const label = `Theme: ${theme} (click to switch to ${THEME_CYCLE_TABLE[theme][scheme]})`;
  return (
    <Button
      variant="ghost"
      size="icon"
      title={label}
      aria-label={label}
      onClick={cycleTheme}
      className={className}
    >
      <Icon />
    </Button>
  );
}

function FooterLinkItem({ label, to, external }: FooterLink) {
  const look = "text-muted hover:text-accent";
  if (external) {
    return (
      <a href={to} className={look}>
        {label}
      </a>
    );
  }
  return (
    <Link to={to} className={look}>
      {label}
    </Link>
  );
}

export function SiteFooter() {
  return (
    <footer className="mt-12 border-t bg-surface text-sm">
      <div className="mx-auto flex max-w-[1280px] flex-wrap gap-x-16 gap-y-6 px-4 py-8">
        <div className="min-w-[min(14rem,100%)] flex-1">
          <Link to="/" className="inline-flex items-center gap-2 font-semibold hover:text-accent">
            <img src="/icons/icon.svg" alt="Brambleport" className="size-6" />
            {new URL(PRODUCT_WEB_URL).host}
          </Link>
          <p className="mt-1 text-muted">Git collaboration, without the platform.</p>
        </div>
        {FOOTER_LINK_GROUPS.map(({ heading, links }) => (
          <nav key={heading} aria-label={heading}>
            <h2 className="font-semibold">{heading}</h2>
            <ul className="mt-2 space-y-1">
              {links.map((link) => (
                <li key={link.to}>
                  <FooterLinkItem {...link} />
                </li>
              ))}
            </ul>
          </nav>
        ))}
        <ThemeButton className="hidden md:inline-flex" />
      </div>
      <div className="mx-auto flex max-w-[1280px] items-center justify-between px-4 pb-6 text-xs text-muted">
        <span className="tabular-nums">
          Android v{APP_VERSION} · {BUILD_DATE}+{BUILD_ID}
        </span>
        <ThemeButton className="md:hidden" />
      </div>
    </footer>
  );
}
