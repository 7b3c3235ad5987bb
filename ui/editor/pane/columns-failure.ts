const FAILURES: Readonly<Partial<Record<string, string>>> = {
  stale: "the note has changed meanwhile",
  "read-only": "the note can't be changed now",
  released: "the note was closed",
  "same-column-target": "it is there already",
};

/** Why columns stay as they are, to end a sentence with. */
export function failureReason({ status = "" }: { readonly status?: string }): string {
  return FAILURES[status] ?? "it doesn't fit there";
}
