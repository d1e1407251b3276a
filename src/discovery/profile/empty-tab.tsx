/**
 * Draws a centred, dashed box with a headline and a hint beneath it.
 */
export function EmptyTab({ headline, hint }: { headline: string; hint: string }) {
  return (
    <div className="rounded-lg border border-dashed px-4 py-14 text-center">
      <p className="font-medium">{headline}</p>
      <p className="text-sm text-muted">{hint}</p>
    </div>
  );
}
