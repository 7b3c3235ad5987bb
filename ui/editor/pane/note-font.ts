const HANDWRITING = "Note Handwriting";

/** What a note's font property may say, and the font that it means. */
const FAMILIES: Readonly<Record<string, string>> = {
  sans: "var(--font-ui)",
  serif: "var(--font-display)",
  mono: "var(--font-mono)",
  handwriting: `"${HANDWRITING}", "Segoe Print", "Bradley Hand", "Comic Neue", cursive`,
};

/** The hand of the drawings comes in several files. A browser loads those whose letters a text has. */
export const HANDWRITING_FILES: readonly (readonly [file: string, letters: string])[] = [
  [
    "a88b72a24fb54c9f94e3b5fdaa7481c9",
    "U+20-7e,U+a0-a3,U+a5-a6,U+a8-ab,U+ad-b1,U+b4,U+b6-b8,U+ba-ff,U+131,U+152-153,U+2bc,U+2c6,U+2da,U+2dc,U+304,U+308,U+2013-2014,U+2018-201a,U+201c-201e,U+2020,U+2022,U+2024-2026,U+2030,U+2039-203a,U+20ac,U+2122,U+2212",
  ],
  [
    "be310b9bcd4f1a43f571c46df7809174",
    "U+100-130,U+132-137,U+139-149,U+14c-151,U+154-17e,U+192,U+1fc-1ff,U+218-21b,U+237,U+1e80-1e85,U+1ef2-1ef3,U+2113",
  ],
  ["b9dcf9d2e50a1eaf42fc664b50a3fd0d", "U+400-45f,U+490-491,U+2116"],
  ["41b173a47b57366892116a575a43e2b6", "U+37e,U+384-38a,U+38c,U+38e-393,U+395-3a1,U+3a3-3a8,U+3aa-3cf,U+3d7"],
];

export function handwritingPath(file: string): string {
  return `/fonts/Excalifont/Excalifont-Regular-${file}.woff2`;
}

let isHandwritingKnown = false;

/** Has the browser know the hand. It loads it where letters are shown in it. */
export function provideHandwriting(): void {
  if (isHandwritingKnown || typeof FontFace === "undefined") return;
  isHandwritingKnown = true;
  for (const [file, unicodeRange] of HANDWRITING_FILES) {
    document.fonts.add(new FontFace(HANDWRITING, `url(/excalidraw${handwritingPath(file)})`, { unicodeRange }));
  }
}

/** Shows an element in the font that a note chose, or in the usual one. */
export function applyNoteFont(element: HTMLElement | null, choice: unknown): void {
  if (!element) return;
  const name = typeof choice === "string" ? choice.trim().toLowerCase() : "";
  const family = Object.hasOwn(FAMILIES, name) ? FAMILIES[name] : undefined;
  if (!family) {
    delete element.dataset.noteFont;
    element.style.removeProperty("--note-font-family");
    return;
  }
  if (name === "handwriting") provideHandwriting();
  element.dataset.noteFont = name;
  element.style.setProperty("--note-font-family", family);
}
