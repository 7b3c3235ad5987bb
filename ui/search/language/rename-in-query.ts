import { type NewName, type NewNames, newFolderOf, newNameOf } from "../../records/search/new-names";
import { foldText } from "../fold-text";
import { SearchQueryParser } from "./parser";
import { isPropertyName } from "./property-names";
import type { SearchQueryLeaf, SearchQueryNode, TextRange } from "./query";
import { extractSortDirective, tokenizeSearchQuery } from "./tokenize";
import { walkQueryNodes } from "./walk";
import { fieldText, quoteQueryValue } from "./write";

/**
 * A query that asks for things by their new names. All else stays letter by letter: formulas, words that are looked for in
 * texts, and what asks for a part of a name.
 */
export function renameInQuery(query: string, names: NewNames): string {
  if (names.of === "template") return query;
  const written = foldText(query);
  if (!names.names.some(({ from }) => written.includes(foldText(nameWithin(from, names))))) return query;
  const edits: (TextRange & { readonly text: string })[] = [];
  walkQueryNodes(parse(query, names), (node) => {
    if (!("range" in node) || node.type === "not") return;
    const { start, end } = node.range;
    const text = renamedLeaf(query.slice(start, end), node, names);
    if (text !== null) edits.push({ start, end, text });
  });
  return edits
    .sort((a, b) => b.start - a.start)
    .reduce((text, edit) => text.slice(0, edit.start) + edit.text + text.slice(edit.end), query);
}

type NamedInQueries = Exclude<NewNames, { readonly of: "template" }>;

/** What of a name stands in any query that asks for it, however that is written. */
function nameWithin(name: string, { of }: NewNames): string {
  const text = of === "tag" ? name.replace(/^@/, "") : name;
  // Quotes and backslashes have others before them there.
  return text.split(/["\\]/)[0]!;
}

/** A property that was renamed is one to the query, though no note may have its old name any more. */
function parse(query: string, { of, names }: NewNames): SearchQueryNode | null {
  const former = new Set(of === "property" ? names.map(({ from }) => from.toLowerCase()) : []);
  const { tokens } = extractSortDirective(tokenizeSearchQuery(query, []), []);
  const isProperty = (name: string) => former.has(name.toLowerCase()) || isPropertyName(name);
  return new SearchQueryParser(tokens, [], isProperty).parse();
}

/** What stands in place of a condition. Null for one that stays. */
function renamedLeaf(written: string, leaf: SearchQueryLeaf, names: NamedInQueries): string | null {
  switch (names.of) {
    case "folder": {
      if (leaf.type !== "metadata" || leaf.field !== "path" || (leaf.op !== "=" && leaf.op !== "^")) return null;
      return withValue(written, leaf, newFolderOf(names.names, leaf.value));
    }
    case "tag": {
      if (leaf.type !== "mention" && (leaf.type !== "metadata" || leaf.field !== "tag")) return null;
      if (leaf.op !== "=") return null;
      const isMention = leaf.type === "mention";
      const name = isMention ? `@${leaf.value.replace(/^@/, "")}` : leaf.value;
      const next = isMention ? newNameIn(names.names, name) : newNameOf(names.names, name);
      if (next === undefined) return null;
      // As it stands in notes, or with the sign that it has there.
      const sign = /^(?:[a-z]+:"?)?([#@])/i.exec(written)?.[1] ?? "";
      const value = sign + next.replace(/^@/, "");
      return /^[#@]/.test(written) ? value : withValue(written, leaf, value);
    }
    case "option": {
      if (leaf.type !== "metadata" || !leaf.custom || leaf.op !== "=") return null;
      if (leaf.sourceField.toLowerCase() !== names.property.toLowerCase()) return null;
      return withValue(written, leaf, newNameIn(names.names, leaf.value));
    }
    case "property": {
      if (leaf.type === "presence") return withValue(written, leaf, newNameIn(names.names, leaf.field));
      if (leaf.type !== "metadata" || !leaf.custom) return null;
      const next = newNameIn(names.names, leaf.sourceField);
      return next === undefined ? null : `${fieldText(next)}:${written.slice(valueStart(written, leaf.sourceField))}`;
    }
    case "note": {
      const isTitle = leaf.type === "title";
      if (!isTitle && (leaf.type !== "metadata" || !leaf.custom)) return null;
      if (leaf.op !== "=" && leaf.op !== "~") return null;
      // The value may be a link, as notes have it.
      const linked = isTitle ? undefined : /^\[\[(.+)\]\]$/.exec(leaf.value)?.[1];
      const name = names.names.find(({ from }) => foldText(from) === foldText(linked ?? leaf.value));
      const as = isTitle || (leaf.op === "~" && !linked) ? "part" : "whole";
      const isMeant = name !== undefined && names.isMeantIn(isTitle ? null : leaf.sourceField, as);
      return isMeant ? withValue(written, leaf, linked ? `[[${name.to}]]` : name.to) : null;
    }
  }
}

/** The new name of what letter case doesn't tell apart, unless another one has the very name. */
function newNameIn(names: readonly NewName[], written: string): string | undefined {
  const lowered = names.map(({ from, to }) => ({ from: from.toLowerCase(), to }));
  return newNameOf(names, written) ?? newNameOf(lowered, written.toLowerCase());
}

type FieldLeaf = Extract<SearchQueryLeaf, { readonly quoted: boolean }>;

/** A condition with another value behind its field, and its sign of comparison. */
function withValue(written: string, leaf: Exclude<FieldLeaf, { type: "predicate" }>, value: string | undefined) {
  if (value === undefined) return null;
  const field = "sourceField" in leaf ? leaf.sourceField : /^[^:]*/.exec(written)![0];
  const start = valueStart(written, field);
  const op = "op" in leaf && leaf.op !== "=" ? leaf.op : "";
  const isQuoted = written.startsWith('"', start + op.length);
  const text = isQuoted ? `"${value.replace(/["\\]/g, "\\$&")}"` : quoteQueryValue(value);
  return written.slice(0, start) + op + text;
}

/** Where the value of a condition begins, whose field may stand in quotes. */
function valueStart(written: string, field: string): number {
  const [name] = written.startsWith('"') ? tokenizeSearchQuery(written, []) : [];
  return (name?.end ?? field.length) + 1;
}
