import { type HeaderEntry, readHeader, says, shownValue } from "./frontmatter-reader";
import {
  isMap,
  needsQuotes,
  tagText,
  writeEntry,
  writeInlineItem,
  writeListItem,
  writeObjectList,
  writeOwnValue,
  writeValue,
} from "./frontmatter-writer";
import { commentLines } from "./header-comments";
import { applyEdits, type Edit } from "./header-edits";
import { splitHeaderLines } from "./header-layout";
import type { Stretch, Written, WrittenItem, WrittenList, WrittenMap, WrittenText } from "./header-reader";
import { sameValue } from "./header-values";
import { changedItems, changeItems } from "./list-change";
import type { FrontmatterMap, FrontmatterValue } from "./records";
import { changeText } from "./text-change";

/**
 * The lines of one key with another value. Only the characters that differ are written: quotes, comments, the form of a
 * list and the lines of a folded text stay, as far as the new value can be written so. `below` are the lines that follow,
 * which must not become a part of it.
 */
export function changeValue(source: string, next: FrontmatterValue, lineEnd: string, below = ""): string {
  const entry = readEntry(source)!;
  const { key, indent, name, written } = entry;
  const value = typeof next === "string" ? { inline: JSON.stringify(next), below: [] } : writeValue(key, next, indent);
  const lines = [`${source.slice(0, name.to)}: ${value.inline}`.trimEnd(), ...value.below];
  const comments = commentLines(source, { from: 0, to: source.length }, written);
  const plain = [...comments.map((text) => " ".repeat(indent) + text), ...lines].map((line) => line + lineEnd).join("");
  // A number as a title, or a map, reads as a text.
  const inPlain = readEntry(plain);
  const accepted = inPlain ? [next, shownValue(inPlain)] : [next];
  const change = new ValueChange(source, entry, lineEnd);
  for (const edits of [change.change(written, next, indent), change.replace(written, next, indent)]) {
    const text = applyEdits(source, edits);
    const read = readEntry(text + below);
    if (read && accepted.some((value) => says(read, value))) return text;
  }
  return plain;
}

/** The only key in some lines. */
function readEntry(source: string): HeaderEntry | null {
  const { entries } = readHeader(source, splitHeaderLines(source));
  return entries.length === 1 ? entries[0]! : null;
}

/** Works out the edits that give the value in `source` another one. */
class ValueChange {
  constructor(
    private readonly source: string,
    private readonly entry: HeaderEntry,
    private readonly lineEnd: string,
  ) {}

  /** The smallest edits that the present form of the value allows. `indent` is that of its key, or of its dash. */
  change(written: Written, next: FrontmatterValue, indent: number): readonly Edit[] {
    if (sameValue(written.value, next)) return [];
    return this.changeParts(written, next) ?? this.replace(written, next, indent);
  }

  /** Writes the value anew in the place of the old one. Its comments stay. */
  replace(written: Written, next: FrontmatterValue, indent: number): readonly Edit[] {
    const { source, entry } = this;
    const isRoot = written === entry.written;
    const { inline, below } = isDigits(written, next)
      ? { inline: next, below: [] }
      : isRoot
        ? writeValue(entry.key, next, indent)
        : writeOwnValue(next, indent);
    const isList = written.form === "brackets" || written.form === "words";
    const text = isList && Array.isArray(next) && below.length === 0 ? this.inBrackets(written, next) : inline;
    const { from, to } = placeOf(source, written);
    const endOfLine = source.indexOf("\n", to) + 1;
    const lastEnd = Math.max(endOfLine, source.indexOf("\n", written.to - 1) + 1);
    // Blanks behind a key without a value would stand behind the new one.
    const blanks = from === to ? /^[ \t]*(?=\r?\n)/.exec(source.slice(to, endOfLine))?.[0].length : 0;
    const lead = text === "" || /[ \t]/.test(source[from - 1]!) ? "" : " ";
    const lower = { from: endOfLine, to: lastEnd };
    const comments = this.commentsIn(written.form === "brackets" ? { from, to } : lower, written, indent);
    return [
      { from, to: to + (blanks ?? 0), insert: lead + text },
      { ...lower, insert: this.linesOf(below) + comments },
    ];
  }

  /** Null where the present form can't hold the new value. */
  private changeParts(written: Written, next: FrontmatterValue): readonly Edit[] | null {
    const { source, lineEnd } = this;
    if (written.form === "map") return isMap(next) ? this.changeMap(written, next) : null;
    if (!("items" in written)) return changeText(source, written, next, { lineEnd });
    if (!Array.isArray(next) || next.length === 0 || written.items.length === 0) return null;
    if (written.form === "lines") return this.changeLines(written, next);
    const changes = changedItems(written.value, next);
    if (written.form === "words") {
      const form = { lineEnd, spell: String };
      return this.areWords(written, next) ? changeItems(source, written.items, changes, form) : null;
    }
    if (next.some(isMap)) return null;
    const { known, spell } = this.spellingIn(written);
    const place = { lineEnd, isInBrackets: true };
    const change = (item: Written, value: FrontmatterValue) =>
      known(value) === undefined ? changeText(source, item as WrittenText, value, place) : null;
    return changeItems(source, written.items, changes, { lineEnd, spell, change });
  }

  private changeMap({ fields, value }: WrittenMap, next: FrontmatterMap): readonly Edit[] {
    const { column } = fields[0]!;
    const edits = fields.flatMap(({ key, written, lines, column: own }) =>
      Object.hasOwn(next, key) ? this.change(written, next[key] ?? null, own) : [{ ...lines, insert: "" }],
    );
    const place = fields.at(-1)!.lines.to;
    const added = Object.keys(next).filter((key) => !Object.hasOwn(value, key));
    const lines = added.flatMap((key) => writeEntry(" ".repeat(column), key, writeOwnValue(next[key], column)));
    return [...edits, { from: place, to: place, insert: this.linesOf(lines) }];
  }

  /** Changes a list that has a line for each item. An item that moves takes its lines along. */
  private changeLines({ items, value }: WrittenList, next: readonly FrontmatterValue[]): readonly Edit[] {
    const { source } = this;
    const lead = /^[ \t]*-[ \t]*/.exec(source.slice(items[0]!.lines.from))![0];
    const dash = lead.indexOf("-");
    const edits: Edit[] = [];
    const gone: WrittenItem[] = [];
    const added: { readonly place: number; readonly values: readonly FrontmatterValue[] }[] = [];
    for (const change of changedItems(value, next)) {
      const paired = Math.min(change.count, change.added.length);
      const start = change.start + paired;
      for (const [index, item] of change.added.slice(0, paired).entries()) {
        const { written, lines } = items[change.start + index]!;
        if (isMap(item) === (written.form === "map")) edits.push(...this.change(written, item, dash));
        else edits.push({ ...lines, insert: this.itemLines(item, lead) + this.commentsIn(lines, written, dash) });
      }
      gone.push(...items.slice(start, change.start + change.count));
      added.push({ place: items[start - 1]?.lines.to ?? items[0]!.lines.from, values: change.added.slice(paired) });
    }
    for (const { place, values } of added) {
      const texts = values.map((item) => {
        const moved = gone.findIndex(({ written }) => sameValue(written.value, item));
        const [known] = moved < 0 ? [] : gone.splice(moved, 1);
        if (!known) return this.itemLines(item, lead);
        edits.push({ ...known.lines, insert: "" });
        return source.slice(known.lines.from, known.lines.to);
      });
      edits.push({ from: place, to: place, insert: texts.join("") });
    }
    const left = gone.map(({ lines, written }) => ({ ...lines, insert: this.commentsIn(lines, written, dash) }));
    return [...edits, ...left];
  }

  private itemLines(item: FrontmatterValue, lead: string): string {
    const start = lead.endsWith("-") ? `${lead} ` : lead;
    return this.linesOf(isMap(item) ? writeObjectList([item], lead.indexOf("-")) : [start + writeListItem(item)]);
  }

  /** Whether a list without brackets can do without them. To a single word, others would take the next one for a part. */
  private areWords({ from, to, value }: WrittenList, next: readonly FrontmatterValue[]): boolean {
    const hasCommas = this.source.slice(from, to).includes(",");
    if (!hasCommas && next.length > value.length) return false;
    const added = next.filter((item) => !value.includes(item)).map(String);
    const isWord = (item: string) => !needsQuotes(item.replace(/^#/, "")) && !/[,[\]{}]/.test(item);
    return added.every((item) => isWord(item) && (hasCommas || !/\s/.test(item)));
  }

  private inBrackets(list: WrittenList, next: readonly FrontmatterValue[]): string {
    return `[${next.map(this.spellingIn(list).spell).join(", ")}]`;
  }

  /**
   * How items are spelt in brackets: one that only moves as before, and numbers among numbers, which other programs read
   * there. Words that had no brackets may need quotes within them.
   */
  private spellingIn({ items, form }: WrittenList) {
    const isTags = this.entry.key === "tags";
    const texts = items.map(({ written: { from, to, value } }) => [value, this.source.slice(from, to)] as const);
    const kept = new Map(texts.filter(([, text]) => form === "brackets" || BARE_SCALAR.test(text)));
    const holdsNumbers = !isTags && texts.some(([, text]) => BARE_SCALAR.test(text));
    const known = (item: FrontmatterValue) =>
      kept.get(item) ?? (typeof item === "string" && holdsNumbers && BARE_SCALAR.test(item) ? item : undefined);
    return { known, spell: (item: FrontmatterValue) => known(item) ?? writeInlineItem(isTags ? tagText(item) : item) };
  }

  private commentsIn(stretch: Stretch, written: Written, indent: number): string {
    return this.linesOf(commentLines(this.source, stretch, written).map((text) => " ".repeat(indent) + text));
  }

  private linesOf(lines: readonly string[]): string {
    return lines.map((line) => line + this.lineEnd).join("");
  }
}

/** What other programs read as a number or a truth value. Within brackets it is text to us. */
const BARE_SCALAR = /^(?:true|false|-?(?:0|[1-9]\d*)(?:\.\d+)?)$/;

/** Whether digits such as 01234 take the place of others. They need no quotes, as those had none. */
function isDigits(written: Written, next: FrontmatterValue): next is string {
  return (
    typeof written.value === "number" && typeof next === "string" && /^[-+]?\d\S*$/.test(next) && !Number.isNaN(+next)
  );
}

/** Where a value can be put in the place of another one. What the old one has in the lines below is no part of it. */
function placeOf(source: string, written: Written): Stretch {
  const { form, from, to } = written;
  if (form === "lines") return { from: written.place, to: written.place };
  if (form === "literal" || form === "folded")
    return { from, to: from + /^[|>][-+\d]*/.exec(source.slice(from))![0].length };
  return { from, to };
}
