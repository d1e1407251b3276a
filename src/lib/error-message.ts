/** What an error says of itself, for people to read; the fallback when it says nothing. */
export function messageOf(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback;
}
