/** What an error says. Whatever else was thrown speaks for itself. */
export function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || String(error);
}
