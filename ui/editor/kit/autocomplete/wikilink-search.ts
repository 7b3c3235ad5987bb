import { inSlices } from "../../../vault/index/slices";
import type { LinkCandidate } from "../contracts/link-policy";

/**
 * Finds link targets among very many, with every letter that is typed. Accents and case make no difference. The
 * names are prepared once for a list, and a longer query looks only through what the shorter one found.
 */
class LinkTargetSearch {
  /** Folder and title of each target. */
  private readonly keys: string[] = [];
  private readonly titleStarts: Uint32Array;
  private last: { readonly query: string; readonly found: readonly number[] } | null = null;

  constructor(private readonly candidates: readonly LinkCandidate[]) {
    this.titleStarts = new Uint32Array(candidates.length);
  }

  /** Makes the names ready that aren't yet. */
  *prepare(): Generator<void> {
    const { keys, candidates } = this;
    while (keys.length < candidates.length) {
      const { title, subdir } = candidates[keys.length]!;
      const folder = subdir ? `${searchKey(subdir)}/` : "";
      this.titleStarts[keys.length] = folder.length;
      keys.push(folder + searchKey(title));
      if (keys.length % 256 === 0) yield;
    }
  }

  find(query: string): LinkCandidate[] {
    for (const _ of this.prepare());
    const terms = query.split(/\s+/).filter(Boolean);
    const ranks: number[][] = [[], [], [], [], [], []];
    const found: number[] = [];
    const look = (index: number) => {
      const key = this.keys[index]!;
      for (const term of terms) if (!key.includes(term)) return;
      found.push(index);
      ranks[rankOf(key, this.titleStarts[index]!, query, terms)]!.push(index);
    };
    if (this.last && query.startsWith(this.last.query)) this.last.found.forEach(look);
    else for (let index = 0; index < this.keys.length; index += 1) look(index);
    this.last = { query, found };
    return ranks.flat().map((index) => this.candidates[index]!);
  }
}

/** The title itself, its beginning, a word of it, a part of it, all words somewhere in it, or in its folder too. */
function rankOf(key: string, titleStart: number, query: string, terms: readonly string[]): number {
  const at = key.indexOf(query, titleStart);
  if (at === titleStart) return key.length === titleStart + query.length ? 0 : 1;
  if (at > titleStart) return /[\s\-_/(]/.test(key[at - 1]!) ? 2 : 3;
  return terms.every((term) => key.includes(term, titleStart)) ? 4 : 5;
}

function searchKey(text: string): string {
  const plain = /[^\0-\x7f]/.test(text) ? text.normalize("NFKD").replace(/\p{M}/gu, "") : text;
  return plain.toLowerCase();
}

const searches = new WeakMap<readonly LinkCandidate[], LinkTargetSearch>();

function searchIn(candidates: readonly LinkCandidate[]): LinkTargetSearch {
  let search = searches.get(candidates);
  if (!search) {
    search = new LinkTargetSearch(candidates);
    searches.set(candidates, search);
  }
  return search;
}

/** The targets that match a query, the best first. Among equals the order of the list holds. */
export function filterWikilinkItems(candidates: readonly LinkCandidate[], query: string): LinkCandidate[] {
  return searchIn(candidates).find(searchKey(query.trim()));
}

/** Makes a long list ready for the first letter, without holding up what is typed meanwhile. */
export function prepareWikilinkItems(candidates: readonly LinkCandidate[]): Promise<void> {
  return inSlices(searchIn(candidates).prepare());
}

/** The same targets, those that changed last first. */
export function latestFirst(candidates: readonly LinkCandidate[]): LinkCandidate[] {
  // Plain numbers sort many times faster than records: the second of the change, and the place in the list.
  const places = 2 ** 20;
  if (candidates.length > places) return [...candidates];
  const order = Float64Array.from(candidates, ({ lastModified }, index) => {
    return Math.floor(Number(lastModified ?? 0) / 1000) * places + (places - 1 - index);
  });
  return Array.from(order.sort().reverse(), (value) => candidates[places - 1 - (value % places)]!);
}
