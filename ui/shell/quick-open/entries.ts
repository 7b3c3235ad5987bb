import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import { foldText } from "../../search/fold-text";
import { baseNameOf } from "../../vault/index/path-rules";

/** One row of Quick Open. */
export interface QuickOpenEntry {
  /** Absent for files without a note's identity and for recent files. */
  readonly id?: string;
  /** What the row shows, and by what it is found. */
  readonly title: string;
  /** A note type, or "command", "pdf", "folder", "saved-view" or "session". */
  readonly type: string;
  readonly subdir?: string;
  readonly filename?: string;
  /** Further words that find it. */
  readonly keywords?: string;
  /** A found place in the text, with `<mark>` around what matched. */
  readonly excerpt?: string;
  readonly typeLabel?: string;
  /** Keys that do the same, as the user reads them. */
  readonly keys?: string;
  readonly isFavourite?: boolean;
  /** A command that only shows a page. */
  readonly isPage?: boolean;
  /** The note's own title, where the row shows another name. */
  readonly tooltip?: string;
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
export interface QuickOpenRows {
  readonly length: number;
  at(index: number): QuickOpenEntry | undefined;
}

export function isSameEntry(one: QuickOpenEntry, other: QuickOpenEntry | undefined): boolean {
  const nameOf = ({ id, title, target }: QuickOpenEntry) => `${target.kind}:${id ?? title}`;
  return other !== undefined && nameOf(one) === nameOf(other);
}

export function joinRows(parts: readonly QuickOpenRows[]): QuickOpenRows {
  return {
    length: parts.reduce((sum, { length }) => sum + length, 0),
    at(index) {
      let place = index;
      for (const part of parts) {
        if (place < part.length) return part.at(place);
        place -= part.length;
      }
      return undefined;
    },
  };
}

export function queryTerms(query: string): readonly string[] {
  return foldText(query).split(/\s+/).filter(Boolean);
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

interface LocalEntry {
  readonly entry: QuickOpenEntry;
  /** What it is found by, made in an idle moment or when somebody first types. */
  text: string | null;
  /** With the folders, made when somebody first types a slash. */
  path: string | null;
}

/**
 * Everything in the vault that a title finds, in the order in which lists show it: short titles first. It is kept up
 * to date entry by entry, and sorted in idle moments or as far as somebody looks, so that no key press waits for all of a large vault.
 */
export class LocalEntries {
  /** By the length of the title. */
  private readonly buckets: (LocalEntry[] | undefined)[] = [];
  private readonly unsorted = new Set<number>();
  private readonly byKey = new Map<string, LocalEntry>();
  private readonly order = new Intl.Collator(undefined, { sensitivity: "base" });
  /** What the last terms were found in, as long as the entries stay as they are. */
  private last: { readonly terms: readonly string[]; readonly found: readonly LocalEntry[][] } | null = null;

  get size(): number {
    return this.byKey.size;
  }

  get(key: string): QuickOpenEntry | undefined {
    return this.byKey.get(key)?.entry;
  }

  keys(): Iterable<string> {
    return this.byKey.keys();
  }

  put(key: string, entry: QuickOpenEntry): void {
    this.remove(key);
    this.last = null;
    const local: LocalEntry = { entry, text: null, path: null };
    const { length } = entry.title;
    const bucket = this.buckets[length] ?? [];
    bucket.push(local);
    this.buckets[length] = bucket;
    this.unsorted.add(length);
    this.byKey.set(key, local);
  }

  /** Tells whether there was one. */
  remove(key: string): boolean {
    const known = this.byKey.get(key);
    if (!known) return false;
    this.byKey.delete(key);
    this.last = null;
    const bucket = this.buckets[known.entry.title.length]!;
    bucket.splice(bucket.indexOf(known), 1);
    return true;
  }

  /** Sorts a part of what is left to sort; false when nothing is left. For idle moments. */
  sortSome(): boolean {
    const [length] = this.unsorted;
    if (length === undefined) return false;
    this.unsorted.delete(length);
    this.last = null;
    for (const local of this.sort(this.buckets[length]!)) textOf(local);
    return this.unsorted.size > 0;
  }

  /** Makes what entries are found by, a part at each step. */
  *readyTexts(): Generator<void, void> {
    for (const bucket of this.buckets) {
      for (const local of bucket ?? []) textOf(local);
      yield;
    }
  }

  /** What all terms are found in. A term with a slash is looked for in the folders too. */
  match(terms: readonly string[]): QuickOpenRows {
    const { last } = this;
    // Another letter finds nothing that those before it didn't.
    const among = last && isNarrower(terms, last.terms) ? last.found : this.buckets;
    const found = Array.from(among, (bucket = []) =>
      bucket.filter((local) => terms.every((term) => holds(local, term))),
    );
    this.last = { terms, found };
    const parts = found.map((entries, length): QuickOpenRows => {
      let sorted = this.unsorted.has(length) ? null : entries;
      return {
        length: entries.length,
        at: (index) => {
          sorted ??= this.sort(entries);
          return sorted[index]?.entry;
        },
      };
    });
    return joinRows(parts);
  }

  private sort(entries: LocalEntry[]): LocalEntry[] {
    return entries.sort((a, b) => {
      return this.order.compare(a.entry.title, b.entry.title) || compareText(a.entry.id ?? "", b.entry.id ?? "");
    });
  }
}

function isNarrower(terms: readonly string[], than: readonly string[]): boolean {
  // Those with a slash are looked for elsewhere.
  const isPath = (term: string) => term.includes("/");
  return than.every((old) => terms.some((term) => term.includes(old) && isPath(term) === isPath(old)));
}

function holds(local: LocalEntry, term: string): boolean {
  if (!term.includes("/")) return textOf(local).includes(term);
  local.path ??= foldText(`${local.entry.subdir ?? ""}/${local.entry.title}`);
  return local.path.includes(term);
}

function textOf(local: LocalEntry): string {
  if (local.text === null) {
    const { title, filename, tooltip, keywords } = local.entry;
    let text = title;
    for (const more of [filename && baseNameOf(filename), tooltip, keywords]) {
      if (more && more !== title) text += `\n${more}`;
    }
    local.text = foldText(text);
  }
  return local.text;
}

function compareText(a: string, b: string): number {
  return a.localeCompare(b);
}
