/**
 * The form under which titles and link targets are compared: surrounding blanks, letter case and the way an
 * accented letter is stored make no difference. Every index of titles uses this one.
 */
export function noteTitleKey(title: string): string {
  return title.trim().normalize("NFC").toLowerCase().normalize("NFC");
}
