import { fileNameOf, splitPath } from "../../../shared/fs/paths";
import { untilAborted } from "../../../shared/until-aborted";
import { linkedFileOf, shortestFolderQualifier } from "../../note/links/wikilinks";
import { readReference, referenceTo } from "../../note/properties/services";
import { foldText } from "../../search/fold-text";
import { listReferenceCandidates } from "../../search/inputs/candidates";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isImageTarget } from "../kit/preview/asset-links";

/** A note or picture to choose. */
export interface ReferenceCandidate {
  readonly id: string;
  readonly title: string;
  /** The folder in the vault; empty at its root. */
  readonly subdir: string;
  readonly filename: string;
  /** Only of pictures. */
  readonly path?: string;
}

/** The notes that a search finds. `signal` ends only the caller's wait: others may be waiting for the same. */
export async function loadReferenceCandidates(
  vault: VaultDataLayer | null,
  query: string,
  { signal }: { readonly signal?: AbortSignal } = {},
): Promise<readonly ReferenceCandidate[]> {
  signal?.throwIfAborted();
  return vault ? untilAborted(listReferenceCandidates(vault, query), signal) : [];
}

/** The vault's pictures, by name. */
export async function loadImageCandidates(vault: VaultDataLayer | null): Promise<readonly ReferenceCandidate[]> {
  const assets = (await vault?.listAssets()) ?? [];
  return assets
    .filter(({ filename }) => isImageTarget(filename))
    .map(({ path, subdir, filename }) => ({ id: path, title: filename, subdir, filename, path }))
    .sort((a, b) => compareNames.compare(a.title, b.title));
}

const compareNames = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

interface ImageFile {
  readonly path?: string;
  readonly filename?: string;
  readonly subdir?: string;
}

/** What an image property stores: the file's name, with as much of its folder as tells it from its namesakes. */
export function imageReferenceValue(asset: ImageFile, all: readonly ImageFile[]): string {
  const name = nameOf(asset);
  const others = all.filter((other) => other.path !== asset.path && nameOf(other).toLowerCase() === name.toLowerCase());
  const folder =
    others.length > 0
      ? shortestFolderQualifier(
          { subdir: asset.subdir ?? "" },
          others.map(({ subdir = "" }) => ({ subdir })),
        )
      : null;
  return folder ? `${folder}/${name}` : name;
}

function nameOf({ filename, path = "" }: ImageFile): string {
  return filename || fileNameOf(path);
}

/** The name by which an image property names its file. Wherever the note lies, it tells which one is meant. */
export function imageFileOf(value: string): string {
  return linkedFileOf(value).replace(/^(?:\.{1,2}\/)+/, "");
}

/** Where the picture that an image property names lies. A name that fits no file is given back. */
export function imageValuePath(vault: Pick<VaultDataLayer, "resolveAssetSync"> | null, value: string): string {
  const file = imageFileOf(value);
  const found = vault?.resolveAssetSync(file);
  return found?.state === "found" ? found.path : file;
}

/** The note or picture that a property holds, whether or not it is there. */
export function presentCandidate(vault: VaultDataLayer | null, value: string, isImage: boolean): ReferenceCandidate {
  if (isImage) {
    const path = imageValuePath(vault, value);
    const { subdir, filename } = splitPath(path);
    return { id: path, title: filename, subdir, filename, path };
  }
  const [{ key, title } = { key: null, title: value }] = readReference(value);
  const { subdir = "", filename = "" } = vault?.getFile(key ?? "") ?? {};
  return { id: key ?? value, title, subdir, filename };
}

/** What a reference property stores: the note's id, or a link where it holds links, as other programs write them. */
export function referenceValue(
  vault: Pick<VaultDataLayer, "getLinkText"> | null,
  { id }: Pick<ReferenceCandidate, "id">,
  held: readonly string[],
): string {
  const link = held.some((value) => value.startsWith("[[")) ? vault?.getLinkText(id) : null;
  return link ? `[[${link}]]` : (referenceTo(id) ?? id);
}

/** The titles of candidates as searches compare them, made once for each list. */
const searched = new WeakMap<readonly ReferenceCandidate[], readonly string[]>();

function searchedTitles(candidates: readonly ReferenceCandidate[]): readonly string[] {
  let titles = searched.get(candidates);
  if (!titles) {
    titles = candidates.map(({ title }) => foldText(title));
    searched.set(candidates, titles);
  }
  return titles;
}

/**
 * The candidates that hold all words of the text, those first whose title begins with it, then those in which a word
 * does. Within each kind they keep their order, so that many thousand are filtered at once.
 */
export function filterReferenceCandidates(
  candidates: readonly ReferenceCandidate[],
  text: string,
  limit = Number.POSITIVE_INFINITY,
): readonly ReferenceCandidate[] {
  const query = foldText(text.trim());
  if (query === "") return candidates.length > limit ? candidates.slice(0, limit) : candidates;
  const words = query.split(/\s+/);
  const titles = searchedTitles(candidates);
  const found: ReferenceCandidate[][] = [[], [], [], [], []];
  candidates.forEach((candidate, index) => {
    const title = titles[index]!;
    const at = title.indexOf(query);
    if (at >= 0) found[title === query ? 0 : at === 0 ? 1 : isWordStart(title, at) ? 2 : 3]!.push(candidate);
    else if (holdsWords(`${foldText(candidate.subdir)}/${title}`, words)) found[4]!.push(candidate);
  });
  return found.flat().slice(0, limit);
}

function isWordStart(title: string, at: number): boolean {
  return /[^\p{L}\p{N}]/u.test(title[at - 1]!);
}

function holdsWords(text: string, words: readonly string[]): boolean {
  return words.every((word) => text.includes(word));
}

/** The titles that several candidates share, as `foldText` gives them. Only their folders tell these apart. */
export function sharedTitles(candidates: readonly ReferenceCandidate[]): ReadonlySet<string> {
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const title of searchedTitles(candidates)) (seen.has(title) ? shared : seen).add(title);
  return shared;
}
