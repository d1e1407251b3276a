/** Stands under a composer whose text would be gone with the page. */
export function DraftSaveWarning({ saved }: { saved: boolean }) {
  if (saved) return null;
  return (
    <p role="status" className="text-xs text-warning">
      Changes could not be saved on this device
    </p>
  );
}
