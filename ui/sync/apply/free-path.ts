import {
  fileNameOf,
  isMarkdownPath,
  joinPath,
  MAX_COMPONENT_BYTES,
  splitPath,
  utf8Length,
} from "../../../shared/fs/paths";
import { COMPANION_ENDINGS } from "../../records/files/companions";
import type { RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestStore } from "../../records/sync/manifest";
import { foldCase } from "../../records/sync/path-kinds";
import type { SyncedFiles } from "../../records/sync/synced-vault";
import { pathBesideNote } from "../../vault/data-layer/vault-files";
import { isSecretHere } from "./secrecy";

/** Files beside a note end in two parts, by which they belong to it. */
const ENDING = /^(.+?)((?:\.(?:canvas|blocks|ink|links|outline)\.json|\.sync-conflict\.md|\.[^.]+)?)$/is;

/** The first path beside this one that no file has, here or on the server, and that nothing is about to take. */
export function freePathBeside(
  manifest: ManifestStore,
  path: string,
  isPromised: (path: string) => boolean = () => false,
): string {
  const taken = [...manifest.entries()].flatMap((entry) => (entry.path === null ? [] : [foldCase(entry.path)]));
  for (let number = 2; ; number += 1) {
    const free = numberedPath(path, number);
    const folded = foldCase(free);
    const isTaken =
      manifest.at(free) !== undefined ||
      manifest.head(free)?.file != null ||
      // Another folder may be spelled like this one but for letter case: only whole paths tell.
      taken.some((other) => other === folded || other.startsWith(`${folded}/`));
    if (!isTaken && !hasStrayBeside(manifest, free) && !isPromised(free)) return free;
  }
}

/** Whether something lies beside a free path that has lost its note. It would become a part of one that comes there. */
function hasStrayBeside(manifest: ManifestStore, path: string): boolean {
  const endings = Object.values(COMPANION_ENDINGS);
  return isMarkdownPath(path) && endings.some((ending) => manifest.at(pathBesideNote(path, ending)));
}

/**
 * The name that a file has on its owner's devices alone, where a private one has its own. That may not depend on which files
 * came first: so one that differs from it in letter case alone is only in its way if the storage takes both for the same.
 */
export async function spareNameHere(
  context: Pick<RemoteApplyContext, "addressing" | "manifest" | "noteOf" | "vault">,
  own: string,
  file?: string,
): Promise<string> {
  const { manifest, vault } = context;
  for (let number = 2; ; number += 1) {
    const spare = numberedPath(own, number);
    const there = manifest.at(spare);
    if (there && there.file === file) return spare;
    const known = manifest.get(manifest.head(spare)?.file ?? "");
    // Where the others had what is private here, they soon have nothing any more.
    const isFree = !known || known.file === file || (known.path !== null && (await isSecretHere(context, known.path)));
    if (there || !isFree || hasStrayBeside(manifest, spare)) continue;
    if ((await vault.fs.stat(spare)) === null) return spare;
  }
}

/**
 * The same beside what a share carries, of which the vault knows nothing. Whatever else lies there unknown was only just put
 * there, and the next look tells what it is.
 */
export async function freePathHere(
  { manifest, vault, isShared }: Pick<RemoteApplyContext, "manifest" | "vault" | "isShared">,
  path: string,
  ...but: readonly string[]
): Promise<string> {
  const taken = new Set(but);
  for (;;) {
    const free = freePathBeside(manifest, path, (other) => taken.has(other));
    if (!isShared?.(free) || (await vault.fs.stat(free)) === null) return free;
    taken.add(free);
  }
}

/** The path for the file of this number that wants it. The first has it as it is. */
export function numberedPath(path: string, number: number): string {
  const { subdir, filename } = splitPath(path);
  if (number === 1) return path;
  const [, stem = filename, ending = ""] = ENDING.exec(filename) ?? [];
  const signs = [...stem];
  const named = () => `${signs.join("")}-${number}${ending}`;
  while (utf8Length(named()) > MAX_COMPONENT_BYTES && signs.length > 1) signs.pop();
  return joinPath(subdir, named());
}

/** The path with its folders as they are spelled here: a storage that folds letter case can't have a second one. */
export async function pathAsSpelledHere(fs: Pick<SyncedFiles, "list">, path: string): Promise<string> {
  const { subdir, filename } = splitPath(path);
  let folder = "";
  for (const wanted of subdir === "" ? [] : subdir.split("/")) {
    const alike: string[] = [];
    for await (const { path: found, kind } of fs.list(folder)) {
      const name = fileNameOf(found);
      if (kind === "dir" && foldCase(name) === foldCase(wanted)) alike.push(name);
    }
    if (alike.length === 0) return path;
    folder = joinPath(folder, alike.includes(wanted) ? wanted : alike[0]!);
  }
  return joinPath(folder, filename);
}
