import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import { foldText } from "../../search/fold-text";
import type { EntryRows, TitledEntry } from "../../search/title-entries";

/** One row of Quick Open. */
export interface QuickOpenEntry extends TitledEntry {
  /** A note type, or "command", "pdf", "folder", "saved-view" or "session". */
  readonly type: string;
  /** A found place in the text, with `<mark>` around what matched. */
  readonly excerpt?: string;
  readonly typeLabel?: string;
  /** Keys that do the same, as the user reads them. */
  readonly keys?: string;
  readonly isFavourite?: boolean;
  /** A command that only shows a page. */
  readonly isPage?: boolean;
  readonly target: QuickOpenTarget;
}

/** What choosing a row does. */
export type QuickOpenTarget =
  | { readonly kind: "command"; run(): unknown }
  | { readonly kind: "note"; readonly noteId: string }
  | { readonly kind: "asset"; readonly path: string }
  | { readonly kind: "folder"; readonly path: string }
  | { readonly kind: "saved-view"; readonly savedViewId: string }
  | { readonly kind: "favourite" | "session"; readonly favouriteId: string }
  | { readonly kind: "recent"; readonly key: string; readonly pageId: PageId; readonly params: PageParams };

/** A list of which only the rows in view are ever asked for. */
export type QuickOpenRows = EntryRows<QuickOpenEntry>;

export function isSameEntry(one: QuickOpenEntry, other: QuickOpenEntry | undefined): boolean {
  const nameOf = ({ id, title, target }: QuickOpenEntry) => `${target.kind}:${id ?? title}`;
  return other !== undefined && nameOf(one) === nameOf(other);
}

/** A command is meant when every word typed begins one of its words: "note" alone must not bury the notes. */
export function matchesCommand(entry: Pick<QuickOpenEntry, "title" | "keywords">, terms: readonly string[]): boolean {
  const wordsOf = (text: string) => text.split(/[^\p{L}\p{N}]+/u).filter(Boolean);
  const words = wordsOf(foldText(`${entry.title} ${entry.keywords ?? ""}`));
  // Signs such as the colon of a label may be typed as well.
  const typed = terms.flatMap(wordsOf);
  return typed.length > 0 && typed.every((term) => words.some((word) => word.startsWith(term)));
}

/** Texts such as `type:task` or `"two words"`, which only the vault's search understands. */
export function isSearchQuery(query: string): boolean {
  return /(?:^|\s)[-(]*[\p{L}_][\p{L}\p{N}_.-]*:(?!\/\/)\S|"|(?:^|\s)(?:AND|OR|NOT)\s/u.test(query);
}
