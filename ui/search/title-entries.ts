import { compareText } from "../../shared/json/values";
import { sortInSteps } from "../../shared/sliced-sort";
import { baseNameOf } from "../vault/index/path-rules";
import { foldText } from "./fold-text";

/** Something that people find by typing a part of its name. */
export interface TitledEntry {
  /** Absent for files without a note's identity and for recent files. */
  readonly id?: string;
  /** What the row shows, and by what it is found. */
  readonly title: string;
  readonly subdir?: string;
  readonly filename?: string;
  /** The note's own title, where the row shows another name. */
  readonly tooltip?: string;
  /** Further words that find it. */
  readonly keywords?: string;
}

/** A list of which only the rows in view are ever asked for. */
export interface EntryRows<Entry> {
  readonly length: number;
  at(index: number): Entry | undefined;
}

export function joinRows<Entry>(parts: readonly EntryRows<Entry>[]): EntryRows<Entry> {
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

/** A folder's path as searches compare it, however it is written: `Home › Garden` and `Home / Garden` are `home/garden`. */
export function foldPath(path: string): string {
  return foldText(path).replace(/\s*›\s*|\s+\/\s+/g, "/");
}

/** The name that somebody means who writes a link, such as `[[Plan#Costs]]`, or a note's file. */
export function typedName(query: string): string {
  const link = /^\s*!?\[\[([^\]|#]*)/.exec(query);
  return (link?.[1] ?? query).trim().replace(/\.md$/i, "");
}

/** What somebody has typed, as titles are searched for it: its words may stand anywhere. */
export function queryTerms(query: string): readonly string[] {
  return foldPath(typedName(query)).split(/\s+/).filter(Boolean);
}

/** The paths by which an entry is known: with its title, and with its file's name. */
export function pathsOf({ subdir = "", title, filename }: TitledEntry): readonly string[] {
  return [title, ...(filename ? [baseNameOf(filename)] : [])].map((name) => foldPath(`${subdir}/${name}`));
}

interface LocalEntry<Entry extends TitledEntry = TitledEntry> {
  readonly entry: Entry;
  /** What it is found by, made in an idle moment or when somebody first types. */
  text: string | null;
  /** With the folders, made when somebody first types a slash. */
  path: string | null;
}

const TEXTS_PER_STEP = 500;

/**
 * Everything that a title finds, in the order in which lists show it: short titles first, so that an exact name stands
 * before all that only hold it. It is kept up to date entry by entry, and sorted in idle moments or as far as somebody
 * looks, so that no key press waits for all of a large vault.
 */
export class TitleEntries<Entry extends TitledEntry = TitledEntry> {
  /** By the length of the title. */
  private readonly buckets: (LocalEntry<Entry>[] | undefined)[] = [];
  private readonly unsorted = new Set<number>();
  /** Sorts them one by one. Begins again when an entry comes or goes. */
  private sorting: Generator<void, void> | null = null;
  private readonly byKey = new Map<string, LocalEntry<Entry>>();
  private readonly order = new Intl.Collator(undefined, { sensitivity: "base" });
  /** What the last terms were found in, as long as the entries stay as they are. */
  private last: { readonly terms: readonly string[]; readonly found: readonly LocalEntry<Entry>[][] } | null = null;

  get size(): number {
    return this.byKey.size;
  }

  get(key: string): Entry | undefined {
    return this.byKey.get(key)?.entry;
  }

  keys(): Iterable<string> {
    return this.byKey.keys();
  }

  put(key: string, entry: Entry): void {
    this.remove(key);
    this.last = null;
    this.sorting = null;
    const local: LocalEntry<Entry> = { entry, text: null, path: null };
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
    this.sorting = null;
    const bucket = this.buckets[known.entry.title.length]!;
    bucket.splice(bucket.indexOf(known), 1);
    return true;
  }

  /** Sorts a part of what is left to sort; false when nothing is left. For idle moments. */
  sortSome(): boolean {
    this.sorting ??= this.sortInSteps();
    if (this.sorting.next().done) this.sorting = null;
    return this.unsorted.size > 0;
  }

  private *sortInSteps(): Generator<void, void> {
    for (const length of this.unsorted) {
      const sorted = yield* sortInSteps(this.buckets[length]!, this.compare);
      for (const [at, local] of sorted.entries()) {
        textOf(local);
        if (at % TEXTS_PER_STEP === TEXTS_PER_STEP - 1) yield;
      }
      this.buckets[length] = sorted;
      this.unsorted.delete(length);
      this.last = null;
      yield;
    }
  }

  /** Makes what entries are found by, a part at each step. */
  *readyTexts(): Generator<void, void> {
    for (const bucket of this.buckets) {
      for (const local of bucket ?? []) textOf(local);
      yield;
    }
  }

  /** Whether all terms are found in one of the entries. */
  matches(key: string, terms: readonly string[]): boolean {
    const local = this.byKey.get(key);
    return local !== undefined && terms.every((term) => holds(local, term));
  }

  /** What all terms are found in. A term with a slash is looked for in the folders too. */
  match(terms: readonly string[]): EntryRows<Entry> {
    const { last } = this;
    // Another letter finds nothing that those before it didn't.
    const among = last && isNarrower(terms, last.terms) ? last.found : this.buckets;
    const found = Array.from(among, (bucket = []) =>
      bucket.filter((local) => terms.every((term) => holds(local, term))),
    );
    this.last = { terms, found };
    const parts = found.map((entries, length): EntryRows<Entry> => {
      let sorted = this.unsorted.has(length) ? null : entries;
      return {
        length: entries.length,
        at: (index) => {
          sorted ??= entries.sort(this.compare);
          return sorted[index]?.entry;
        },
      };
    });
    return joinRows(parts);
  }

  private readonly compare = (a: LocalEntry<Entry>, b: LocalEntry<Entry>): number =>
    this.order.compare(a.entry.title, b.entry.title) || compareText(a.entry.id ?? "", b.entry.id ?? "");
}

function isNarrower(terms: readonly string[], than: readonly string[]): boolean {
  // Those with a slash are looked for elsewhere.
  const isPath = (term: string) => term.includes("/");
  return than.every((old) => terms.some((term) => term.includes(old) && isPath(term) === isPath(old)));
}

function holds(local: LocalEntry, term: string): boolean {
  if (textOf(local).includes(term)) return true;
  if (!term.includes("/")) return false;
  local.path ??= pathsOf(local.entry).join("\n");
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
