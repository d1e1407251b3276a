// Runs in the page head, before the first paint, so that a dark page never flashes white.
(() => {
  let mode = "system";
  try {
    if (localStorage.getItem("themeMigratedV2") === null) {
      localStorage.setItem("themeMigratedV2", "1");
      localStorage.removeItem("theme");
    }
    mode = localStorage.getItem("theme") ?? "system";
  } catch {
    // Storage may be blocked; the system's scheme then decides.
  }
  const dark = mode === "dark" || (mode !== "light" && matchMedia("(prefers-color-scheme: dark)").matches);
  if (dark) document.documentElement.classList.add("dark");
})();
