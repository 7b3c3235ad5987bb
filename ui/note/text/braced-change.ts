import type { BracedHeader } from "./braced-header";
import { type HeaderContent, type HeaderEntry, readHeader, says } from "./frontmatter-reader";
import { headerKeyOrder, needsQuotes } from "./frontmatter-writer";
import { applyEdits, type Edit } from "./header-edits";
import { changedItems, changeItems } from "./list-change";
import type { FrontmatterValue, NoteFrontmatter } from "./records";

/**
 * A header in braces with other properties. New ones go into its map, in the form of JSON: YAML reads that as well, and
 * whoever wrote the map may read nothing else.
 */
export function changeBraced(
  source: string,
  { data, entries, holders }: HeaderContent,
  { fields, from, to }: BracedHeader,
  next: NoteFrontmatter,
  lineEnd: string,
): string {
  const members = fields.map(({ lines }) => source.slice(lines.from, lines.to));
  const kept = entries.flatMap(({ key, written }, index) => {
    const value = next[key];
    if (value === undefined || (value === null && data[key] !== null)) return [];
    const member = members[index]!;
    if (says(holders.get(key)!, value)) return [member];
    if (written.form === "absent") return [`${member.replace(/:$/, "")}: ${spell(value)}`];
    return [changeMember(member, value, lineEnd)];
  });

  const [first] = fields;
  const isQuoted = !first || /["']/.test(source[first.name.from]!);
  const colon = first && isQuoted ? /^\s*:[ \t]*/.exec(source.slice(first.name.to))![0] : ": ";
  const added = headerKeyOrder(next)
    .filter((key) => !holders.has(key) && (next[key] ?? null) !== null)
    .map((key) => (isQuoted || !/^[\w-]+$/.test(key) ? JSON.stringify(key) : key) + colon + spell(next[key]!));
  const wanted = [...added, ...kept];
  const items = fields.map(({ lines }) => ({ lines, written: { ...lines, form: "plain", value: null } as const }));
  const edits = first ? changeItems(source, items, changedItems(members, wanted), { lineEnd, spell: String }) : [];
  const text = applyEdits(source, edits);
  // Where comments stand before commas, nothing fits between them.
  const isWhole = wanted.length > 0 && readHeader(text, []).entries.length === wanted.length;
  return isWhole ? text : applyEdits(source, [{ from, to, insert: `{${wanted.join(", ")}}` }]);
}

/** A key with another value. The items that stay in a list are written as they were. */
function changeMember(member: string, next: FrontmatterValue, lineEnd: string): string {
  const source = `{${member}}`;
  const entry = entryIn(source);
  const { from, to } = entry.written;
  const whole = applyEdits(source, [{ from, to, insert: spell(next) }]);
  const text = applyEdits(source, itemChanges(source, entry, next, lineEnd));
  return (says(entryIn(text), next) ? text : whole).slice(1, -1);
}

function entryIn(source: string): HeaderEntry {
  return readHeader(source, []).entries[0]!;
}

function itemChanges(
  source: string,
  { written }: HeaderEntry,
  next: FrontmatterValue,
  lineEnd: string,
): readonly Edit[] {
  if (written.form !== "brackets" || written.items.length === 0 || !Array.isArray(next)) return [];
  const isNumeric = written.items.every((item) => NUMBER.test(source.slice(item.written.from, item.written.to)));
  const spellItem = (item: FrontmatterValue) => (isNumeric && NUMBER.test(String(item)) ? String(item) : spell(item));
  return changeItems(source, written.items, changedItems(written.value, next), { lineEnd, spell: spellItem });
}

const NUMBER = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;

function spell(value: FrontmatterValue): string {
  if (typeof value === "number") return String(value);
  // A map reads as its text, and is one to other programs.
  const isMap = typeof value === "string" && value.startsWith("{") && !needsQuotes(value);
  return isMap ? value : JSON.stringify(value);
}
