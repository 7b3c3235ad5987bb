import { fromBase64 } from "../../../../shared/base64";
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { isCrSwapFile, isTempFile, tempDestPath } from "../../../../shared/fs/temp-names";
import { walkVaultFiles } from "../../../../shared/fs/walk";
import { PROPERTY_DEFINITIONS_PATH, PROPERTY_ORDER_PATH, TAG_REGISTRY_PATH } from "../../../note/registry-files";
import { propertyAuditJournalPath, propertyAuditPath } from "../../../records/audit/limits";
import { SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { parseSafetyTrashEntryName } from "../../../records/history/trash-name";
import {
  historyFolder,
  historyVersionPath,
  noteJsonName,
  UNSAVED_BASE_SOURCE,
  UNSAVED_SOURCE,
} from "../../../records/history/version-name";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { listSafetyTrashEntries } from "../../history/safety-trash";
import { listHistoryVersions } from "../../history/versions";
import { notePath } from "../../index/path-rules";
import { forgetAddedProperties } from "../history/ai-actions";
import { deleteTrashFile, parseNoteTrashName } from "../history/trash-names";
import type { DataLayerInternals } from "../internals";
import { type ParsedNote, parseNoteFile } from "../notes/note-files";
import { replacePropertyOrder } from "../settings/settings-documents";
import { viewStatePath } from "../settings/view-states";
import {
  DUPLICATE_TRASH_FOLDER,
  pathBesideNote,
  SIDECAR_KINDS,
  STATE_FOLDER,
  TRASH_FOLDER,
  TYPED_AHEAD_FOLDER,
} from "../vault-files";
import { listStateRecords } from "../writing/state-records";
import { forgetQuotes } from "./canvas-quotes";
import { forgetFoldedGroups } from "./group-traces";
import { forgetProperties } from "./property-traces";
import { forgetTags, type NoteTags, tagsOfNote } from "./tag-traces";

/** Notes that are being locked, or deleted for good, so that a start finishes what a crash left of their old texts. */
const RECORDS_FOLDER = `${STATE_FOLDER}/locking`;
/** Larger files are no notes. */
const MAX_COPY_BYTES = 32 * 1024 * 1024;

/** Earlier ones name tags and properties that only a note had which is locked by now. */
const REGISTRIES: ReadonlySet<string> = new Set([TAG_REGISTRY_PATH, PROPERTY_DEFINITIONS_PATH, PROPERTY_ORDER_PATH]);

interface LockingRecord {
  readonly noteId: string;
  readonly path: string;
  /** The note itself goes, too. */
  readonly isGone?: boolean;
  /** Known before the note is sealed only. The record goes with what it tells of. */
  readonly tags: NoteTags;
  readonly properties: readonly string[];
}

function recordPath(noteId: string): string {
  return `${RECORDS_FOLDER}/${noteJsonName(noteId)}`;
}

export async function promiseRemoval(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  about: Pick<LockingRecord, "isGone"> = {},
): Promise<void> {
  const { frontmatter, ...note } = parseNoteFile(await data.fs.read(path));
  const tags = tagsOfNote({ frontmatter, ...note });
  const record: LockingRecord = { noteId, path, ...about, tags, properties: Object.keys(frontmatter) };
  await data.fs.write(recordPath(noteId), new TextEncoder().encode(JSON.stringify(record)));
}

/** After a start: finishes what was promised for notes that got locked or deleted, and forgets the rest. */
export async function keepPromises(data: DataLayerInternals): Promise<void> {
  for (const file of await listStateRecords(data, RECORDS_FOLDER)) {
    const { noteId, path, isGone } = await data._readJson<Partial<LockingRecord>>(file, {});
    if (typeof noteId !== "string" || typeof path !== "string") {
      await data.fs.delete(file);
      continue;
    }
    await data._ensureStartupNote(noteId);
    const note = data.index.getNoteMeta(noteId);
    if (note ? note.locked : isGone) {
      await data._dropLinkBindings(noteId);
      await removePlaintextCopies(data, noteId, path);
    } else await data.fs.delete(file);
  }
}

/**
 * Whether a locked note has versions from before it was locked, as when another device did that while the vault was
 * closed here. They are its oldest: here they would have gone with the lock.
 */
export async function hasOpenHistory(data: DataLayerInternals, noteId: string): Promise<boolean> {
  const versions = await listHistoryVersions(data.fs, noteId);
  if (versions.length === 0) return false;
  const { name } = versions.reduce((oldest, each) => (each.parsed.timestamp < oldest.parsed.timestamp ? each : oldest));
  const bytes = await data.fs.read(historyVersionPath(noteId, name));
  return !isLockedNoteHeader(parseNoteFile(bytes).frontmatter);
}

/** Removes every text of a note that the vault and this device keep beside its file. False when one is left. */
export async function removePlaintextCopies(data: DataLayerInternals, noteId: string, path: string): Promise<boolean> {
  const { fs } = data;
  const whatItSaid = () => data._readJson<Partial<LockingRecord>>(recordPath(noteId), {});
  const removals = [
    () => removeOpenHistory(data, noteId),
    // They hold old values of its properties, and headings of its text.
    () => fs.delete(propertyAuditPath(noteId)),
    () => fs.delete(propertyAuditJournalPath(noteId)),
    () => fs.delete(viewStatePath(noteId)),
    () => fs.delete(`${TYPED_AHEAD_FOLDER}/${noteJsonName(noteId)}`),
    () => replacePropertyOrder(data, noteId, null),
    () => removeUnusedBlocks(data, noteId),
    async () => {
      const { tags, properties } = await whatItSaid();
      if (tags) await forgetTags(data, noteId, tags);
      if (!properties) return;
      await forgetProperties(data, noteId, properties);
      await forgetFoldedGroups(data, new Set(["tags", ...properties]));
    },
    () => removeSafetyCopies(data, SYNC_TRASH_FOLDER, noteId, path),
    () => removeSafetyCopies(data, DUPLICATE_TRASH_FOLDER, noteId, path),
    () => removeTrashedNotes(data, noteId),
    () => removeUnfinishedWrites(data, noteId, path),
    () => forgetQuotes(data, noteId),
    () => forgetAddedProperties(data, noteId),
    // The references that were found in its text, on the disk.
    () => data._referenceSources().flush(),
    () => data._referenceSources().dropGone(),
    () => data._forgetReferencesOf(noteId),
    async () => {
      const { properties = [] } = await whatItSaid();
      await data.deps.forgetNoteTexts?.(noteId, path, ["tags", ...properties]);
    },
  ];
  let isClean = true;
  for (const remove of removals) {
    try {
      await remove();
    } catch (error) {
      if (!isMissingEntryError(error)) isClean = false;
    }
  }
  if (isClean) await fs.delete(recordPath(noteId)).catch(() => {});
  return isClean;
}

/** What was typed last and the file didn't take is offered from there: it is sealed like the note, and stays. */
async function removeOpenHistory(data: DataLayerInternals, noteId: string): Promise<void> {
  const { fs } = data;
  const isLocked = data.index.getNoteMeta(noteId)?.locked === true;
  const sealed = new Set<string>();
  for (const { path, parsed } of isLocked ? await listHistoryVersions(fs, noteId) : []) {
    if (parsed.source !== UNSAVED_SOURCE && parsed.source !== UNSAVED_BASE_SOURCE) continue;
    const { frontmatter, rawText } = parseNoteFile(await fs.read(path));
    if (!isLockedNoteHeader(frontmatter)) {
      // Another device may have locked the note, and nobody has entered its password here.
      const text = await data.sealNoteText(noteId, rawText).catch(() => null);
      if (text === null) continue;
      await fs.write(path, new TextEncoder().encode(text));
    }
    sealed.add(path);
  }
  if (sealed.size === 0) return fs.deleteDir(historyFolder(noteId), { recursive: true });
  for await (const { kind, path } of fs.list(historyFolder(noteId), { recursive: true })) {
    if (kind === "file" && !sealed.has(path)) await fs.delete(path);
  }
}

/** A locked note has no blocks. Those that it had and deleted before hold what was searched for. */
async function removeUnusedBlocks(data: DataLayerInternals, noteId: string): Promise<void> {
  const meta = data.index.getNoteMeta(noteId);
  if (!meta?.locked) return;
  const path = pathBesideNote(notePath(meta), SIDECAR_KINDS.blocks);
  if (await data.fs.stat(path)) await data._mutateSynced([path], () => data.fs.delete(path));
}

async function removeSafetyCopies(data: DataLayerInternals, folder: string, noteId: string, path: string) {
  const { fs } = data;
  if (!(await fs.stat(folder))) return;
  for await (const entry of listSafetyTrashEntries(fs, folder)) {
    const parsed = parseSafetyTrashEntryName(entry.name);
    if (!parsed || parsed.version === "sync-conflict-report-v1") continue;
    const isNote = isMarkdownPath(parsed.originalPath) && entry.size <= MAX_COPY_BYTES;
    const isNamed = parsed.originalPath === path || REGISTRIES.has(parsed.originalPath);
    const isCopy = isNamed || (isNote && (await holdsNote(data, entry.path, noteId)));
    if (isCopy) await deleteTrashFile(fs, folder, entry.name);
  }
}

/** What a save has left that was cut short, whatever name the note had then. */
async function removeUnfinishedWrites(data: DataLayerInternals, noteId: string, path: string): Promise<void> {
  const { fs } = data;
  for await (const { path: file, size } of walkVaultFiles({ fs, roots: [""], ignored: () => false })) {
    if (!isTempFile(file) && !isCrSwapFile(file)) continue;
    const target = tempDestPath(file) ?? file.replace(/\.[^.]*$/, "");
    const isNote = isMarkdownPath(target) && size <= MAX_COPY_BYTES;
    if (target === path || (isNote && (await holdsNote(data, file, noteId)))) await fs.delete(file);
  }
}

/** An earlier note of the same id, with the files that lay beside it. */
async function removeTrashedNotes(data: DataLayerInternals, noteId: string): Promise<void> {
  const { fs } = data;
  if (!(await fs.stat(TRASH_FOLDER))) return;
  for await (const { kind, path } of fs.list(TRASH_FOLDER, { recursive: true })) {
    const name = path.slice(TRASH_FOLDER.length + 1);
    if (kind !== "file" || parseNoteTrashName(name)?.id !== noteId) continue;
    const isSealed = isMarkdownPath(name) && isLockedNoteHeader(parseNoteFile(await fs.read(path)).frontmatter);
    if (!isSealed) await deleteTrashFile(fs, TRASH_FOLDER, name);
  }
}

async function holdsNote(data: DataLayerInternals, path: string, noteId: string): Promise<boolean> {
  const file = parseNoteFile(await data.fs.read(path));
  return [file, ...versionsInReport(file.rawText)].some(
    ({ frontmatter }) => frontmatter["id"] === noteId && !isLockedNoteHeader(frontmatter),
  );
}

/** Whether a file that is replaced may name what a locked note says. Another device has taken that out of it then. */
export function isRegistryOfLocked(data: DataLayerInternals, path: string): boolean {
  return REGISTRIES.has(path) && data.listFiles().some(({ locked }) => locked);
}

/** Whether a report of sync has a readable text of a note that is locked by now. */
export function tellsOfLockedNote(data: DataLayerInternals, report: string): boolean {
  return versionsInReport(report).some(
    ({ frontmatter: { id, ...header } }) =>
      typeof id === "string" && !isLockedNoteHeader(header) && data.index.getNoteMeta(id)?.locked === true,
  );
}

/** The notes whose exact bytes stand in a report of sync about a conflict. */
function versionsInReport(text: string): ParsedNote[] {
  return [...text.matchAll(/^```base64\n([^`]+)^```/gm)].flatMap(([, content]) => {
    try {
      return [parseNoteFile(fromBase64(content!.replaceAll("\n", "")))];
    } catch {
      // A person has written in the report.
      return [];
    }
  });
}
