/**
 * Two starter notes, each given as a folder, a file name and Markdown text. The first links to
 * [[Writing]], the second's file name without its extension, so renaming that file means changing
 * the link as well.
 */
export interface SeedNote {
  readonly subdir: string;
  readonly filename: string;
  readonly content: string;
}

/** With what a vault in the browser's private storage begins. */
export const privateStorageSeedNotes: readonly SeedNote[] = [
  {
    subdir: "notes",
    filename: "Welcome.md",
    content: `Your notes live in this browser's own storage. **Clearing the browser's data removes them**, so keep what matters in a folder of your own.

- [ ] Write a note with Alt+N
- [ ] Link it from here: type \`[[\` and a few letters
- [ ] Find it again with Ctrl+K

See also [[Writing]].
`,
  },
  {
    subdir: "notes",
    filename: "Writing.md",
    content: `Write as it will read: # begins a heading, - a list, > a quote. Words between two asterisks are **strong**.

#example
`,
  },
];
