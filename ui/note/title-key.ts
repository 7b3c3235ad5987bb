/**
 * The form under which titles and link targets are compared: surrounding blanks, letter case and the way an
 * accented letter is stored make no difference. Every index of titles uses this one.
 */
export function noteTitleKey(title: string): string {
  const key = title.trim().toLowerCase();
  // Most titles need no more, and normalising is slow.
  return /^[\0-\x7f]*$/.test(key) ? key : key.normalize("NFC");
}
