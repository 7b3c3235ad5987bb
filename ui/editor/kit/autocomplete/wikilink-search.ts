import { nextTurn } from "../../../../shared/fs/next-turn";
import { inSlices } from "../../../../shared/slices";
import { foldText } from "../../../search/fold-text";
import type { LinkCandidate } from "../contracts/link-policy";

/**
 * Finds link targets among very many, with every letter that is typed. Accents and case make no difference. The
 * names are prepared once for a list, and a longer query looks only through what the shorter one found.
 */
class LinkTargetSearch {
  /** Folder and title of each target. */
  private readonly keys: string[] = [];
  private readonly titleStarts: Uint32Array;
  /** What each query on the way to the last one found, so that taking letters back costs nothing. */
  private readonly trail: { readonly query: string; readonly found: readonly number[] }[] = [];

  constructor(private readonly candidates: readonly LinkCandidate[]) {
    this.titleStarts = new Uint32Array(candidates.length);
  }

  /** Makes the names ready that aren't yet. */
  *prepare(): Generator<void> {
    const { keys, candidates } = this;
    while (keys.length < candidates.length) {
      const { title, subdir } = candidates[keys.length]!;
      const folder = subdir ? `${foldText(subdir)}/` : "";
      this.titleStarts[keys.length] = folder.length;
      keys.push(folder + foldText(title));
      if (keys.length % 256 === 0) yield;
    }
  }

  /** The best matches. Only `limit` of each rank are looked at closely, for the list's order decides among them. */
  find(query: string, limit: number): LinkCandidate[] {
    for (const _ of this.prepare());
    while (this.trail.length > 0 && !query.startsWith(this.trail.at(-1)!.query)) this.trail.pop();
    const last = this.trail.at(-1);
    const terms = query.split(/\s+/).filter(Boolean);
    const ranks: number[][] = [[], [], [], [], [], []];
    const found = last?.query === query ? last.found : this.matching(terms, last?.found);
    if (last?.query !== query) this.trail.push({ query, found });
    for (const index of found) {
      const rank = ranks[rankOf(this.keys[index]!, this.titleStarts[index]!, query, terms)]!;
      if (rank.length < limit) rank.push(index);
    }
    return ranks
      .flat()
      .slice(0, limit)
      .map((index) => this.candidates[index]!);
  }

  private matching(terms: readonly string[], among: readonly number[] | undefined): number[] {
    const { keys } = this;
    const found: number[] = [];
    const count = among?.length ?? keys.length;
    for (let at = 0; at < count; at += 1) {
      const index = among ? among[at]! : at;
      const key = keys[index]!;
      if (terms.every((term) => key.includes(term))) found.push(index);
    }
    return found;
  }
}

/** The title itself, its beginning, a word of it, a part of it, all words somewhere in it, or in its folder too. */
function rankOf(key: string, titleStart: number, query: string, terms: readonly string[]): number {
  const at = key.indexOf(query, titleStart);
  if (at === titleStart) return key.length === titleStart + query.length ? 0 : 1;
  if (at > titleStart) return /[\s\-_/(]/.test(key[at - 1]!) ? 2 : 3;
  return terms.every((term) => key.includes(term, titleStart)) ? 4 : 5;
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
export function filterWikilinkItems(
  candidates: readonly LinkCandidate[],
  query: string,
  limit = Number.POSITIVE_INFINITY,
): LinkCandidate[] {
  return searchIn(candidates).find(foldText(query.trim()), limit);
}

const prepared = new WeakMap<readonly LinkCandidate[], readonly LinkCandidate[]>();

/**
 * The targets that changed last first, ready for the first letter. What is typed meanwhile isn't held up, however
 * many there are.
 */
export async function prepareWikilinkItems(candidates: readonly LinkCandidate[]): Promise<readonly LinkCandidate[]> {
  let ordered = prepared.get(candidates);
  if (!ordered) {
    await nextTurn();
    ordered = latestFirst(candidates);
    prepared.set(candidates, ordered);
    await nextTurn();
  }
  await inSlices(searchIn(ordered).prepare());
  return ordered;
}

function latestFirst(candidates: readonly LinkCandidate[]): LinkCandidate[] {
  // Plain numbers sort many times faster than records: the second of the change, and the place in the list.
  const places = 2 ** 20;
  if (candidates.length > places) return [...candidates];
  const order = Float64Array.from(candidates, ({ lastModified }, index) => {
    return Math.floor(Number(lastModified ?? 0) / 1000) * places + (places - 1 - index);
  });
  return Array.from(order.sort().reverse(), (value) => candidates[places - 1 - (value % places)]!);
}
