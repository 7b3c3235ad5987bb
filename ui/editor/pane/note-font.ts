/** What a note's font property may say, and the font that it means. */
const FAMILIES: Readonly<Record<string, string>> = {
  sans: "var(--font-ui)",
  serif: "var(--font-display)",
  mono: "var(--font-mono)",
  handwriting: '"Segoe Print", "Bradley Hand", "Comic Neue", cursive',
};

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
  element.dataset.noteFont = name;
  element.style.setProperty("--note-font-family", family);
}
