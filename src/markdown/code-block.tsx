import type { ReactNode } from "react";

/** A block of code within a text. */
export function WrappableCodeBlock({ children }: { children: ReactNode }) {
  return <pre>{children}</pre>;
}
