/**
 * The one answer to when a file was changed, as a text: what its header says, or else when it was last written. Empty where
 * nobody knows.
 */
export function changedAt({
  updated,
  lastModified,
}: {
  readonly updated?: string | undefined;
  readonly lastModified?: number | null | undefined;
}): string {
  if (updated && !Number.isNaN(Date.parse(updated))) return updated;
  return lastModified && lastModified > 0 ? new Date(lastModified).toISOString() : "";
}
