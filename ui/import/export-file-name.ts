/** A file name that every system takes, made from a title; `fallback` stands in where nothing of the title is left. */
export function exportFileName(title: string, extension: string, fallback: string): string {
  const safe = title
    .normalize("NFC")
    .replace(/[\\/:*?"<>|\p{Cc}]+/gu, " ")
    .replace(/\s+/g, " ")
    .trim()
    .replace(/^\.+|(?<!\.)\.+$/g, "");
  return `${safe.slice(0, 100).trim() || fallback}.${extension}`;
}
