/** The mark of the product on a square: two branches that become one. */
export function SquareLogo({ size = 64 }: { size?: number }) {
  return (
    <svg viewBox="0 0 64 64" width={size} height={size} aria-hidden="true">
      <rect width="64" height="64" rx={(Math.round(size / 4) * 64) / size} fill="#8445ad" />
      <path
        d="M17 21v4c0 9 15 8 15 19M47 21v4c0 9-15 8-15 19M32 36v28"
        fill="none"
        stroke="#ffffff"
        strokeWidth="5"
      />
      <g fill="#ffffff">
        <circle cx="17" cy="16" r="6.5" />
        <circle cx="47" cy="16" r="6.5" />
        <circle cx="32" cy="29" r="4.5" />
      </g>
    </svg>
  );
}
