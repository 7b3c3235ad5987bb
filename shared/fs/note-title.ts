/** What can't stand in a file name on every system. White space has a rule of its own. */
const FORBIDDEN_TITLE_CHARACTER = /[<>:"/\\|?*\u0000-\u0008\u000e-\u001f\u007f]/g;

/** A title with the blanks that a file's name takes: Japanese and French keyboards write others. */
export function withPlainSpaces(title: string): string {
  return title.replace(/[^\S\t-\r ]/g, " ");
}

/** A title as people mean it: one line, without blanks around it. It may hold any sign; its file gets a name like it. */
export function asTitle(text: string): string {
  return withPlainSpaces(text)
    .replace(/[\u0000-\u001f\u007f]+/g, " ")
    .trim();
}

/** The sentence that tells why a title can't be the name of a file as it stands, or null. */
export function noteTitleProblem(title: string): string | null {
  const forbidden = new Set(title.match(FORBIDDEN_TITLE_CHARACTER));
  if (forbidden.size > 0) {
    const quoted = [...forbidden].map((character) => `"${character}"`).join(" ");
    return `Titles can't contain ${quoted} because the title is also the file name.`;
  }
  if (/^[\s.]|[\s.]$/.test(title)) {
    return "Titles can't start or end with a space or a dot because the title is also the file name.";
  }
  if (/\s\s|[^\S ]/.test(title)) {
    return "Titles can't contain consecutive spaces, tabs or line breaks because the title is also the file name.";
  }
  return null;
}
