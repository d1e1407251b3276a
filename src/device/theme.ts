import { BehaviorSubject, combineLatest, distinctUntilChanged, map, type Observable } from "rxjs";
import { persist } from "./settings";

type ColorScheme = "dark" | "light";
type ThemeMode = ColorScheme | "system";

export const themeSetting = new BehaviorSubject<ThemeMode>("system");
persist<ThemeMode>(themeSetting, "theme", {
  serialize: (mode) => mode,
  deserialize: (text) => (text === "light" || text === "dark" ? text : "system"),
  defaultValue: "system",
});

const prefersDark =
  typeof matchMedia === "undefined" ? undefined : matchMedia("(prefers-color-scheme: dark)");

/** What the device asks for. */
export const systemColorScheme = new BehaviorSubject<ColorScheme>(prefersDark?.matches ? "dark" : "light");

/** What the page shows. */
const effectiveTheme: Observable<ColorScheme> = combineLatest([themeSetting, systemColorScheme]).pipe(
  map(([mode, system]) => (mode === "system" ? system : mode)),
  distinctUntilChanged(),
);

/** The next mode, by the current mode and the system's scheme: every step but the last changes what is seen. */
export const THEME_CYCLE_TABLE: Readonly<Record<ThemeMode, Readonly<Record<ColorScheme, ThemeMode>>>> = {
  system: { dark: "light", light: "dark" },
  light: { dark: "dark", light: "system" },
  dark: { dark: "system", light: "light" },
};

export function cycleTheme(): void {
  themeSetting.next(THEME_CYCLE_TABLE[themeSetting.value][systemColorScheme.value]);
}

/** Takes over from the script in the page head: keeps the page in the theme that was chosen. */
export function startTheme(): void {
  prefersDark?.addEventListener("change", (query) =>
    systemColorScheme.next(query.matches ? "dark" : "light"),
  );
  effectiveTheme.subscribe((theme) => document.documentElement.classList.toggle("dark", theme === "dark"));
}
