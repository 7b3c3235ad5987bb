import { isMissingEntryError } from "../../../shared/fs/errors";
import {
  type FileReading,
  type IVaultFs,
  MAX_READ_MANY_FILE_BYTES,
  MAX_READ_MANY_PATHS,
  MAX_SUMMARIZED_FILE_BYTES,
  type VaultFsEntry,
} from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import { inSlices, Slices } from "../../../shared/slices";
import { buildAssetMeta } from "./build-records";
import type { IndexInternals } from "./internals";
import { type NoteSummary, summarizeNote } from "./note-summary";
import { canonicalPath, fileKeyOf, isAssetPath, isNotePath, notePath } from "./path-rules";
import type { ScanVaultOptions } from "./ports";
import { prepareAhead, takeAhead } from "./prepare-ahead";
import { isPreferred, warnOfDuplicate, warnUnreadable } from "./reindex";
import { walkVaultTree } from "./walk";

/** So many groups of files are read ahead of the one in hand. */
const GROUPS_AT_ONCE = 4;
/** A group ends once it holds this much: long notes would fill the memory, and hold up the host while it packs them. */
const GROUP_BYTES = 2 * 1024 * 1024;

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
  let found = 0;
  // Whoever writes meanwhile links to notes that aren't known yet.
  links.beginLinkIndexBulk();
  let isInBulk = true;
  try {
    const listed = takeAhead(findFiles(index, fs, () => void found++));
    const groups = prepareAhead(listed, GROUPS_AT_ONCE, (files) => summarizeAhead(fs, files));
    for await (const { item: files, result } of groups) {
      const summaries = await result;
      for (const file of files) {
        scanned += 1;
        if (yieldEvery > 0 && scanned % yieldEvery === 0) onProgress?.({ scanned, found });
        if (slices.due()) await slices.rest();
        try {
          const summary = isNotePath(file.path) ? (summaries.get(file) ?? (await readAlone(fs, file))) : null;
          if (summary) enterNote(index, file.path, summary);
          else enterOther(index, file);
        } catch (error) {
          // Without an entry, the next catch-up takes it for a new file and reads it then.
          if (isMissingEntryError(error)) continue;
          warnUnreadable(file.path, error);
          store.unreadable.add(file.path, "file", error);
        }
      }
    }
    store.assets.complete = true;
    isInBulk = false;
    await inSlices(links.endLinkIndexBulkInSteps());
  } finally {
    if (isInBulk) links.endLinkIndexBulk();
  }
  onProgress?.({ scanned, found });
  store.dirty = true;
  store.revision += 1;
}

/** What the storage makes of the notes that can be read together. The others are read when their turn comes, and fail then. */
async function summarizeAhead(fs: IVaultFs, files: readonly FoundFile[]): Promise<Map<FoundFile, NoteSummary>> {
  let notes = files.filter(isReadAhead);
  const found = new Map<FoundFile, NoteSummary>();
  const summaries = await fs.summarizeMany?.(notes.map(({ path }) => path)).catch(() => null);
  if (summaries) {
    // The storage has them made by `summarizeNote`, maybe some time ago.
    for (const [at, summary] of (summaries as readonly (NoteSummary | null)[]).entries()) {
      const { size, modifiedAt } = notes[at]!.entry;
      const isCurrent = summary?.fingerprint.size === size && summary.fingerprint.modifiedAt === modifiedAt;
      if (isCurrent) found.set(notes[at]!, summary);
    }
    return found;
  }
  notes = notes.filter(({ entry }) => entry.size <= MAX_READ_MANY_FILE_BYTES);
  const paths = notes.map(({ path }) => path);
  const slices = new Slices();
  const readings = await (fs.readMany?.(paths).catch(() => []) ??
    Promise.all(
      paths.map((path) =>
        fs.read(path).then(
          (bytes): FileReading => ({ bytes }),
          () => null,
        ),
      ),
    ));
  for (const [at, reading] of readings.entries()) {
    if (!reading) continue;
    if (slices.due()) await slices.rest();
    const file = notes[at]!;
    const { size, modifiedAt } = file.entry;
    const hash = reading.sha256 ?? (await hashOf(reading.bytes));
    found.set(file, summarizeNote(file.path, reading.bytes, { size, modifiedAt, hash }));
  }
  return found;
}

async function readAlone(fs: IVaultFs, { path, entry }: FoundFile): Promise<NoteSummary> {
  const bytes = await fs.read(path);
  return summarizeNote(path, bytes, { size: entry.size, modifiedAt: entry.modifiedAt, hash: await hashOf(bytes) });
}

function isReadAhead({ path, entry }: FoundFile): boolean {
  return isNotePath(path) && entry.size <= MAX_SUMMARIZED_FILE_BYTES;
}

/** The vault's files, in groups. The old index goes once the vault turns out to be within reach. */
async function* findFiles(
  index: IndexInternals,
  fs: IVaultFs,
  onFound: () => void,
): AsyncGenerator<FoundFile[], void, void> {
  const { store, links } = index;
  const isIgnored = store.getIgnorePredicate();
  const slices = new Slices();
  let files: FoundFile[] = [];
  let bytes = 0;
  for await (const walked of walkVaultTree(fs, "", isIgnored)) {
    if (walked.folder === "") {
      store.clear();
      links.clearLinkIndex();
    }
    if ("error" in walked) {
      console.warn("A folder can't be listed, so its files are missing from every list:", walked.folder, walked.error);
      store.unreadable.add(walked.folder, "dir", walked.error);
      continue;
    }
    for (const entry of walked.entries) {
      if (slices.due()) await slices.rest();
      const path = canonicalPath(entry.path);
      if (entry.kind === "dir") store.addFolder(path);
      if (entry.kind === "dir" || isIgnored(path)) continue;
      const file = { path, entry };
      files.push(file);
      onFound();
      if (isReadAhead(file)) bytes += entry.size;
      if (files.length < MAX_READ_MANY_PATHS && bytes < GROUP_BYTES) continue;
      yield files;
      files = [];
      bytes = 0;
    }
  }
  if (files.length > 0) yield files;
}

function enterOther({ store }: IndexInternals, { path, entry }: FoundFile): void {
  if (isAssetPath(path)) store.putAsset(buildAssetMeta(path, entry.modifiedAt));
  else store.boards.see(path, entry.modifiedAt);
}

function enterNote({ store, links }: IndexInternals, path: string, summary: NoteSummary): void {
  // Somebody has written the file since the scan began, and knows more of it.
  if (store.getNoteMetaByPath(path) || store.getBareFile(path)) return;
  const { fingerprint, record } = summary;
  store.setSourceFingerprint(path, fingerprint);
  if ("bare" in record) {
    store.takeBareFile(record.bare);
    links.keepStoredLinks(fileKeyOf(path), summary.links);
    return;
  }
  const { note } = record;
  const held = store.getNoteMeta(note.id);
  if (!held) {
    store.takeNoteMeta(note);
    links.keepStoredLinks(note.id, summary.links);
    return;
  }
  const heldPath = notePath(held);
  const heldFingerprint = store.getSourceFingerprint(heldPath);
  const winner = isPreferred(note, held) ? path : heldPath;
  const candidates = [
    { meta: held, path: heldPath },
    { meta: note, path },
  ];
  warnOfDuplicate(note.id, winner, winner === path ? heldPath : path);
  if (winner === path) {
    store.upsertNoteMeta(note);
    store.setSourceFingerprint(heldPath, heldFingerprint);
    links.removeNoteLinks(note.id);
    links.keepStoredLinks(note.id, summary.links);
  }
  store.recordDuplicateNoteId(note.id, candidates, winner);
}
