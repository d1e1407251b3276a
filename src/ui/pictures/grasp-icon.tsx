/** The mark of GRASP servers, which keep a repository's code and its events together. */
export function GraspIcon({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 38 38" className={className} fill="none" stroke="currentColor" aria-hidden="true">
      <path d="M31.5 11.5A14.5 14.5 0 1 0 33.5 19H22" strokeWidth="4" strokeLinecap="round" />
      <circle cx="19" cy="19" r="4.5" fill="currentColor" stroke="none" />
    </svg>
  );
}
