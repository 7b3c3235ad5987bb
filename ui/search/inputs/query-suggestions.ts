import { countOf } from "../../../shared/count-of";
import { filterAutocompleteItems } from "../../kit/autocomplete-utils";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import type { TagCount } from "../../note/tags/records";
import { isNoteId } from "../../vault/index/path-rules";
import type { FoundNote } from "../engine/search-vault";
import { fieldText, quoteQueryValue } from "../language/write";
import type { SearchOperatorHint } from "./operator-hints";

/** One entry of the list under a query's input. */
export interface QuerySuggestion {
  readonly label: string;
  readonly description: string;
  /** The part of the text that it takes the place of. */
  readonly from: number;
  readonly to: number;
  readonly insert: string;
  readonly kind: "keyword" | "value";
  readonly addTrailingSpace: boolean;
  readonly closeOnApply?: boolean;
  readonly disabled?: boolean;
  /** It goes on with a word that is whole by itself, such as "today": Enter looks for that. */
  readonly goesOn?: boolean;
}

const MAX_SUGGESTIONS = 30;
/** A number, or a limit. What is suggested behind it are samples. */
const NUMBER = /^[<>]?=?-?\d+$/;

/** The word before the caret. */
export interface QueryWord {
  readonly negation: "" | "-";
  /** Without the minus sign. */
  readonly text: string;
  readonly from: number;
  readonly to: number;
  readonly endsText: boolean;
}

/** Null after a blank, and within quotes, where nothing is a key. */
export function queryWordAt(text: string, caret: number): QueryWord | null {
  const before = text.slice(0, caret);
  // The name of a property may hold blanks, in quotes.
  const word = /(?:^| )(-?)((?:"[^"]+"(?=:))?[^ ]+)$/.exec(before);
  if (!word || (before.match(/(?<!\\)"/g)?.length ?? 0) % 2 === 1) return null;
  const [, sign = "", own = ""] = word;
  if (own === "" || own === "-") return null;
  const from = caret - sign.length - own.length;
  return { negation: sign as QueryWord["negation"], text: own, from, to: caret, endsText: caret === text.length };
}

/** What is typed after `path:`. Folder names may hold blanks. */
export interface FolderWord extends QueryWord {
  readonly operator: string;
}

export function folderWordAt(text: string, caret: number): FolderWord | null {
  const before = text.slice(0, caret);
  // A name in quotes is finished.
  const start = before.lastIndexOf('"') + 1;
  const found = [...before.slice(start).matchAll(/(^| )(-?)path:([~^$]?)/gi)].at(-1);
  if (!found || (start > 0 && found[1] === "")) return null;
  const [key, , sign = "", operator = ""] = found;
  const partial = before.slice(start + found.index + key.length);
  if (/ -?[a-z_][\w-]*:/i.test(` ${partial}`)) return null;
  const from = caret - partial.length - operator.length - "path:".length - sign.length;
  return {
    negation: sign as QueryWord["negation"],
    operator,
    text: partial,
    from,
    to: caret,
    endsText: caret === text.length,
  };
}

export function suggestFolders({ negation, operator, text, ...word }: FolderWord, folders: readonly string[]) {
  return filterAutocompleteItems(folders, text.trim(), { labelFn: (path) => path }).map((path) =>
    valueSuggestion({ ...word, negation, text }, path, "", `path:${operator}"${path.replace(/["\\]/g, "\\$&")}"`, true),
  );
}

const TAG_WORD = /^(tag|mention):([~^$]?)(.*)$/i;

/** Null when the word asks for neither a tag nor a mention. */
export function suggestTags(word: QueryWord, candidates: () => Promise<readonly TagCount[]>) {
  const found = TAG_WORD.exec(word.text);
  if (!found) return null;
  const [, key = "", operator = "", partial = ""] = found;
  const isMention = key.toLowerCase() === "mention";
  return candidates().then((all) => {
    const named = all
      .filter(({ tag }) => tag.startsWith("@") === isMention)
      .map(({ tag, count }) => ({ name: isMention ? tag.slice(1) : tag, count }));
    return filterAutocompleteItems(named, partial, { labelFn: ({ name }) => name }).map(({ name, count }) => {
      const uses = countOf(count, "use");
      return valueSuggestion(word, name, uses, `${key.toLowerCase()}:${operator}${quoteQueryValue(name)}`, true);
    });
  });
}

/** The reference property that the word names by its key or label. */
export function referenceOf(word: QueryWord, definitions: PropertyDefinitions) {
  // A name in quotes may hold colons itself.
  const colon = word.text.indexOf(":", word.text.lastIndexOf('"') + 1);
  if (colon < 0) return null;
  const name = word.text.slice(0, colon).replaceAll('"', "").toLowerCase();
  const found = Object.entries(definitions).find(
    ([key, definition]) =>
      propertyKindOf(definition).refersTo === "note" &&
      (key.toLowerCase() === name || definition.label?.toLowerCase() === name),
  );
  return found
    ? { key: found[0], definition: found[1] satisfies PropertyDefinition, partial: word.text.slice(colon + 1) }
    : null;
}

export function suggestReferences(word: QueryWord, key: string, partial: string, notes: readonly FoundNote[]) {
  const titles = new Map<string, number>();
  for (const { title } of notes) titles.set(title.toLowerCase(), (titles.get(title.toLowerCase()) ?? 0) + 1);
  return filterAutocompleteItems(notes, partial, { labelFn: ({ title }) => title }).map(({ id, title, subdir }) => {
    const isAmbiguous = (titles.get(title.toLowerCase()) ?? 0) > 1;
    // A file without an id has nothing else by which a property could name it.
    const value = isNoteId(id) ? id : quoteQueryValue(title);
    return valueSuggestion(word, title, isAmbiguous ? subdir : "", `${fieldText(key)}:${value}`, false);
  });
}

/** Keys that begin like the word, and values of the key that it holds. */
export function suggestKeysAndValues(word: QueryWord, hints: readonly SearchOperatorHint[]): QuerySuggestion[] {
  if (/^(?:and|or|not)$/i.test(word.text)) return [];
  const typed = word.text.toLowerCase();
  const { negation, from, to, endsText } = word;
  return hints
    .flatMap(({ prefix, hint, values = [] }): QuerySuggestion[] => {
      const key = prefix.toLowerCase();
      const isBegun = key.startsWith(typed) || key.startsWith(`"${typed}`);
      if (isBegun && key !== typed) {
        const insert = negation + prefix;
        return [{ label: insert, description: hint, from, to, insert, kind: "keyword", addTrailingSpace: false }];
      }
      if (!typed.startsWith(key)) return [];
      const partial = typed.slice(key.length);
      const goesOn = NUMBER.test(partial) || values.some((value) => value.toLowerCase() === partial);
      return values.flatMap((value) => {
        const lower = value.toLowerCase();
        if (!lower.startsWith(partial) || lower === partial) return [];
        const insert = `${negation}${prefix}${value === '""' ? value : quoteQueryValue(value)}`;
        return [
          {
            label: insert,
            description: value,
            from,
            to,
            insert,
            kind: "value" as const,
            addTrailingSpace: endsText,
            ...(goesOn && { goesOn }),
          },
        ];
      });
    })
    .slice(0, MAX_SUGGESTIONS);
}

function valueSuggestion(
  { negation, from, to, endsText }: QueryWord,
  label: string,
  description: string,
  insert: string,
  closeOnApply: boolean,
): QuerySuggestion {
  return {
    label,
    description,
    from,
    to,
    insert: negation + insert,
    kind: "value",
    addTrailingSpace: endsText,
    closeOnApply,
  };
}
