import { compareText } from "../../../shared/json/values";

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

export function lastChangedFirst<Note extends Parameters<typeof changedAt>[0]>(
  notes: readonly Note[],
): readonly Note[] {
  return notes
    .map((note) => ({ note, at: changedAt(note) }))
    .sort((a, b) => compareText(b.at, a.at))
    .map(({ note }) => note);
}
