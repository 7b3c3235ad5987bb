/** A version's time as people read it: "5 Mar 2024, 14:07". */
export function formatHistoryTime(time: string): string {
  const date = new Date(time);
  // An unreadable time gives a date whose getTime is NaN. The text goes back as it came, because
  // Intl's format throws a RangeError on such a date.
  if (Number.isNaN(date.getTime())) return time;
  const part = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat("en-GB", options).format(date);
  // getDate, getFullYear and the formatter without a time zone all read the same local zone, so
  // day and hour agree around midnight.
  const day = `${date.getDate()} ${part({ month: "short" })} ${date.getFullYear()}`;
  return `${day}, ${part({ hour: "2-digit", minute: "2-digit", hourCycle: "h23" })}`;
}

/** By the beginning of the source; the first that fits holds. */
const SOURCES: readonly (readonly [beginning: string, label: string])[] = [
  ["restore", "Before a restore"],
  ["rename", "Before it was renamed"],
  ["remove-lock", "Before its lock was removed"],
  ["trash", "Before it was deleted"],
  ["user-delete", "Before it was deleted"],
  ["sync", "Before a sync"],
  ["external", "Before another program changed it"],
  ["ai", "Before the assistant changed it"],
  ["after-ai", "As the assistant left it"],
  ["unsaved-base", "Before words that were not saved"],
  ["unsaved", "Your unsaved changes"],
  ["tabular-import", "Before an import"],
  ["drawing-", "Drawing"],
  ["ink-", "Handwriting"],
  ["canvas-", "Canvas"],
  ["blocks-", "Blocks of the note"],
];

/** Why a version was kept. */
export function versionSourceLabel(source: string): string {
  // Order matters: "unsaved-base" has to stand before "unsaved", which is a beginning of it too. A
  // source that fits no row, an empty one included, gives "Edited".
  return SOURCES.find(([beginning]) => source.startsWith(beginning))?.[1] ?? "Edited";
}
