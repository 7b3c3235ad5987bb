import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { compareText } from "../../../shared/json/values";
import { inSlices, Slices } from "../../../shared/slices";
import { buildAssetMeta } from "./build-records";
import type { IndexInternals } from "./internals";
import { type NoteSource, readNoteSource, recordOfSource } from "./note-source";
import { canonicalPath, isAssetPath, isNotePath, notePath } from "./path-rules";
import type { ScanVaultOptions } from "./ports";
import { prepareAhead } from "./prepare-ahead";
import { warnOfDuplicate, warnUnreadable } from "./reindex";
import { walkVaultTree } from "./walk";

/** So many files are read ahead of the one in hand, and of what size. Larger ones would fill the memory. */
const READS_AT_ONCE = 256;
const MAX_READ_AHEAD_BYTES = 256 * 1024;

interface FoundFile {
  readonly path: string;
  readonly entry: VaultFsEntry;
}

/** Builds the index from nothing but the vault's files. Each is read once. */
export async function scanVault(
  index: IndexInternals,
  fs: IVaultFs,
  { yieldEvery = 0, onProgress }: ScanVaultOptions = {},
): Promise<void> {
  const { store, links } = index;
  index.fs = fs;
  const slices = new Slices();
  let scanned = 0;
  let indexed = 0;
  links.beginLinkIndexBulk();
  let collectsLinks = true;
  try {
    const read = async ({ path, entry }: FoundFile): Promise<NoteSource | null> =>
      isNotePath(path) ? readNoteSource(await fs.read(path), entry) : null;
    const readAhead = async (file: FoundFile) => (isLarge(file) ? null : read(file));
    for await (const { item, result } of prepareAhead(findFiles(index, fs), READS_AT_ONCE, readAhead)) {
      scanned += 1;
      if (yieldEvery > 0 && scanned % yieldEvery === 0) onProgress?.({ scanned, indexed });
      if (slices.due()) await slices.rest();
      try {
        if (enterFile(index, item, await (isLarge(item) ? read(item) : result))) indexed += 1;
      } catch (error) {
        // Without an entry, the next catch-up takes it for a new file and reads it then.
        if (!isMissingEntryError(error)) warnUnreadable(item.path, error);
      }
    }
    store.assets.complete = true;
    collectsLinks = false;
    await inSlices(links.endLinkIndexBulkInSteps());
  } finally {
    if (collectsLinks) links.endLinkIndexBulk();
  }
  onProgress?.({ scanned, indexed });
  store.dirty = true;
  store.revision += 1;
}

function isLarge({ entry }: FoundFile): boolean {
  return entry.size > MAX_READ_AHEAD_BYTES;
}

/** The vault's files. The old index goes once the vault turns out to be within reach. */
async function* findFiles(index: IndexInternals, fs: IVaultFs): AsyncGenerator<FoundFile, void, void> {
  const { store, links } = index;
  const isIgnored = store.getIgnorePredicate();
  for await (const walked of walkVaultTree(fs, "", isIgnored)) {
    if (walked.folder === "") {
      store.clear();
      links.clearLinkIndex();
    }
    if ("error" in walked) {
      console.warn("A folder can't be listed, so its files are missing from every list:", walked.folder, walked.error);
      continue;
    }
    for (const entry of walked.entries) {
      const path = canonicalPath(entry.path);
      if (entry.kind === "dir") store.addFolder(path);
      else if (!isIgnored(path)) yield { path, entry };
    }
  }
}

function enterFile(index: IndexInternals, { path, entry }: FoundFile, source: NoteSource | null): boolean {
  const { store, links } = index;
  if (!source) {
    if (isAssetPath(path)) store.putAsset(buildAssetMeta(path, entry.modifiedAt));
    return isAssetPath(path);
  }
  // Somebody has written the file since the scan began, and knows more of it.
  if (store.getNoteMetaByPath(path) || store.getBareFile(path)) return true;
  store.setSourceFingerprint(path, source.fingerprint);
  const record = recordOfSource(path, source);
  if ("bare" in record) {
    store.putBareFile(record.bare);
    return true;
  }
  const { note } = record;
  const held = store.getNoteMeta(note.id);
  if (held) {
    const heldPath = notePath(held);
    const heldFingerprint = store.getSourceFingerprint(heldPath);
    const winner = isPreferred(path, heldPath) ? path : heldPath;
    const candidates = [
      { meta: held, path: heldPath },
      { meta: note, path },
    ];
    warnOfDuplicate(note.id, winner, winner === path ? heldPath : path);
    if (winner === path) {
      store.upsertNoteMeta(note);
      store.setSourceFingerprint(heldPath, heldFingerprint);
      links.indexNoteLinks(note.id, source.body);
    }
    store.recordDuplicateNoteId(note.id, candidates, winner);
    return true;
  }
  store.upsertNoteMeta(note);
  links.indexNoteLinks(note.id, source.body);
  return true;
}

/** Which of two files with one id people are likelier to take for the original: every scan must choose alike. */
function isPreferred(path: string, other: string): boolean {
  const depth = (text: string) => text.split("/").length;
  return (depth(path) - depth(other) || path.length - other.length || compareText(path, other)) < 0;
}
