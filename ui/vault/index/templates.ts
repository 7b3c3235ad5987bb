/**
 * Whether a note is there to make others from. It has their type and is found like them, but is none of them: it is
 * never due, counted, planned or asked.
 */
export function isTemplate({ custom }: { readonly custom?: Readonly<Record<string, unknown>> | null }): boolean {
  return custom?.["template"] === true;
}
