/**
 * Called before something that takes a while, gives the answer afterwards: is the person still on this page? Whoever went
 * elsewhere must not be taken away from there, and reads nothing here any more.
 */
export function rememberPage(): () => boolean {
  const { pathname } = window.location;
  return () => window.location.pathname === pathname;
}
