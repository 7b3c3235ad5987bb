import { getNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import { canonicalNoteType, declaredTypeOfMeta } from "../../../ui/note/types/type-names";
import { parseSearchQuery } from "../../../ui/search/language/parse";
import { walkQueryNodes } from "../../../ui/search/language/walk";
import { quoteQueryValue } from "../../../ui/search/language/write";

// People see "Client meeting" where files and searches say "client-meeting". The model hears and says what people do.

/** The types that people have made themselves, by the names that they see. */
export function ownTypeLabels(): readonly string[] {
  return Object.entries(getNoteTypeRegistry().getNoteTypes()).map(([name, { label }]) => label || name);
}

/** What a type is called: the built-in ones go by their own names. */
export function spokenType(note: Parameters<typeof declaredTypeOfMeta>[0]): string {
  const type = declaredTypeOfMeta(note);
  return getNoteTypeRegistry().getNoteTypes()[type]?.label || type;
}

/** The type that a name stands for, in whichever letter case. One that nobody knows stays as it is. */
export function typeNamed(text: string): string {
  const builtin = canonicalNoteType(text);
  if (builtin !== null) return builtin;
  const wanted = text.trim().toLowerCase();
  const own = Object.entries(getNoteTypeRegistry().getNoteTypes());
  const known = own.find(([name]) => name === wanted) ?? own.find(([, { label }]) => label.toLowerCase() === wanted);
  return known?.[0] ?? text;
}

/** A query that may ask for types by the names that people see, as searches read it. */
export function withTypeNames(query: string): string {
  const changes: { readonly start: number; readonly end: number; readonly text: string }[] = [];
  walkQueryNodes(parseSearchQuery(query).expression, (node) => {
    if (node.type !== "metadata" || node.field !== "type" || node.op !== "=") return;
    const type = typeNamed(node.value);
    if (type !== node.value) changes.push({ ...node.range, text: `type:${quoteQueryValue(type)}` });
  });
  return changes.reduceRight(
    (text, { start, end, text: type }) => text.slice(0, start) + type + text.slice(end),
    query,
  );
}
