import { isErrorNamed, isMissingEntryError } from "../../../../shared/fs/errors";
import { toHandOver } from "../../../../shared/fs/hand-over";
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { tempDestPath } from "../../../../shared/fs/temp-names";
import { decodeUtf8 } from "../../../note/text/decode-utf8";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import type { NoteFrontmatter } from "../../../note/text/records";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { DAY_MS, SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import {
  contentMark,
  formatSafetyTrashEntryName,
  parseSafetyTrashEntryName,
} from "../../../records/history/trash-name";
import { historyFolder } from "../../../records/history/version-name";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import type { ReplacedFile } from "../../../records/sync/synced-vault";
import { classifyVaultPath, noteBeside, sidecarKindOf } from "../../fs/classification";
import { agreedTime } from "../../history/retention-clock";
import {
  archiveConflictReport,
  type ConflictReportArchiveResult,
  listSafetyTrashEntries,
  type RetiredConflictReport,
} from "../../history/safety-trash";
import type { DataLayerInternals } from "../internals";
import { isRegistryOfLocked, tellsOfLockedNote } from "../locked/plaintext-copies";
import type { HistoryOperations } from "../operations/history";
import { DUPLICATE_TRASH_FOLDER } from "../vault-files";
import { deleteTrashFile } from "./trash-names";

// Copies of files that are replaced or removed without the person having put them into the trash.

const RETENTION_MS = 30 * DAY_MS;
const PURGE_DELAY_MS = 60_000;
/** The source of copies that sync makes before it deletes a file. */
const SYNC_DELETE = "sync-delete";
const USER_DELETE = "user-delete";

type SafetyOperations = Pick<
  HistoryOperations,
  | "keepLeftover"
  | "preserveSyncPreimage"
  | "_moveToTrash"
  | "_replacedOnceMore"
  | "trashSyncDeletedPath"
  | "archiveSyncConflictReport"
  | "purgeExpiredSafetyTrash"
>;

export function safetyCopyOperations(data: DataLayerInternals): SafetyOperations {
  purgeDaily(data);
  const runs = new Map<string, string>();
  let lastTime = 0;
  /** The trash joins what has one time. */
  const ownTime = () => {
    lastTime = Math.max(data.now(), lastTime + 1);
    return lastTime;
  };
  return {
    keepLeftover: (path) => keepLeftover(data, path),
    preserveSyncPreimage: (file) => preserve(data, file, ownTime, runs),
    async _moveToTrash(path) {
      data.workspace.policy.assertCanRead(path, "trash");
      await putIntoTrash({ path, source: "user-delete" }, ownTime(), (trashPath) =>
        data._mutateSynced([path], () => data.fs.rename(path, trashPath, { isNew: true })),
      );
    },
    async _replacedOnceMore({ path, keptAt, replacedBy: before }, replacedBy) {
      const copyOf = (mark: string) => {
        const name = { version: "kept-v1", cause: "replaced", timestamp: keptAt, originalPath: path } as const;
        return `${SYNC_TRASH_FOLDER}/${formatSafetyTrashEntryName({ ...name, replacedBy: contentMark(mark) })}`;
      };
      // Without this, the copy only seems older than what somebody wrote there.
      await data.fs.rename(copyOf(before), copyOf(replacedBy)).catch(() => {});
    },
    trashSyncDeletedPath: (path, bytes) => keepDeletedFile(data, path, bytes),
    archiveSyncConflictReport: (report) => archiveReport(data, report),
    async purgeExpiredSafetyTrash(now = data.now()) {
      if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("delete");
      const [sync, duplicates] = await Promise.all([
        purge(data, SYNC_TRASH_FOLDER, now),
        purge(data, DUPLICATE_TRASH_FOLDER, now),
      ]);
      return { sync, duplicates };
    },
  };
}

async function keepLeftover(data: DataLayerInternals, path: string): Promise<boolean> {
  const target = tempDestPath(path);
  const text = target === null ? null : decodeMarkdown(target, await data.fs.read(path));
  const header = text === null ? {} : headerOf(text, path, "leftover");
  const noteId = noteIdIn(header);
  if (text === null || noteId === null) return false;
  // The note was locked since, and its old texts went with that.
  if (data.index.getNoteMeta(noteId)?.locked && !isLockedNoteHeader(header)) return true;
  const wasThere = data.index.getNoteMeta(noteId) !== null || (await data.fs.stat(historyFolder(noteId))) !== null;
  if (wasThere) await data.keepNoteVersion(noteId, text, "leftover");
  return wasThere;
}

/** `runs` has the one in which each file and each note's History got the last copy. */
async function preserve(
  data: DataLayerInternals,
  file: ReplacedFile,
  ownTime: () => number,
  runs: Map<string, string>,
): Promise<void> {
  const { path, bytes, source, retention, run, copyFromPath } = file;
  data.workspace.policy.assertCanRead(path, "trash");
  const text = decodeMarkdown(path, bytes);
  const header = text === null ? {} : headerOf(text, path, source);
  const noteId = noteIdIn(header);
  // Another program's file with an id alone is no note. The trash would take its History for that of a deleted one.
  const isNote = noteId !== null && Object.hasOwn(header, "title");
  if (text !== null && isNote) {
    await keepVersion(data, noteId, text, file, copyFromPath === undefined ? {} : { sourcePath: copyFromPath });
    // No path begins with this character, whatever somebody takes for an id.
    const history = `\0${noteId}`;
    if (run === undefined || runs.get(history) !== run) file.onKept?.();
    if (run !== undefined) runs.set(history, run);
  }
  await keepBoard(data, file);
  const isKept = retention === "history-only" && (isNote || noteId === null);
  if (isKept || (run !== undefined && runs.get(path) === run)) return;
  // One of two devices had locked the note, and somebody has chosen that version.
  if (source !== USER_DELETE && text !== null && tellsOfLockedNote(data, text)) return;
  if (isRegistryOfLocked(data, path)) return;
  // After the version: what History has from later on isn't in the copy.
  await putIntoTrash(file, file.keptAt ?? ownTime(), async (trashPath) =>
    data.fs.writeNew(trashPath, ...(await toHandOver(bytes))),
  );
  file.onKept?.();
  if (run !== undefined) runs.set(path, run);
}

/** Canvases and drawings have their versions among those of their notes, from where the window brings them back. */
async function keepBoard(data: DataLayerInternals, file: ReplacedFile): Promise<void> {
  const { path, bytes, source } = file;
  const kind = sidecarKindOf(path);
  if (kind !== "canvas" && kind !== "drawing") return;
  const note = data.index.getNoteMetaByPath(data.findNoteOf(path) ?? noteBeside(path));
  const text = decodeUtf8(bytes);
  if (!note || text === null) return;
  const dedupKey = `${note.id}:${COMPANION_ENDINGS[kind]}`;
  await keepVersion(data, note.id, text, file, { dedupKey, filenameTag: `${kind}-${source}` });
}

async function keepVersion(
  data: DataLayerInternals,
  noteId: string,
  text: string,
  { source, run }: ReplacedFile,
  options: { readonly dedupKey?: string; readonly filenameTag?: string; readonly sourcePath?: string },
): Promise<void> {
  const retentionDays = data._versionRetentionDays();
  if (run === undefined) return data.history.writeHistorySnapshot(noteId, text, source, { ...options, retentionDays });
  // What the person changes here meanwhile has versions of its own.
  const session = `${options.filenameTag ?? source}--${run}`;
  await data.history.snapshotOncePerSession(noteId, text, source, session, { filenameTag: session, retentionDays });
}

/** Null for what is no text of a note. With its byte-order mark, so that nothing of the file is lost. */
function decodeMarkdown(path: string, bytes: Uint8Array): string | null {
  if (!isMarkdownPath(path)) return null;
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

function headerOf(text: string, path: string, source: string): NoteFrontmatter {
  try {
    return parseFrontmatter(text.replace(/^\ufeff/, "")).data;
  } catch (error) {
    console.warn("could not parse sync preimage for version snapshot", path, source, error);
    return {};
  }
}

function noteIdIn({ id }: NoteFrontmatter): string | null {
  return typeof id === "string" && id !== "" ? id : null;
}

async function putIntoTrash(
  { path, source, replacedBy }: Pick<ReplacedFile, "path" | "source" | "replacedBy">,
  keptAt: number,
  put: (trashPath: string) => Promise<void>,
): Promise<void> {
  const cause = source === USER_DELETE ? "deleted" : "replaced";
  const mark = replacedBy === undefined ? {} : { replacedBy: contentMark(replacedBy) };
  const kind =
    source === SYNC_DELETE ? ({ version: "legacy" } as const) : ({ version: "kept-v1", cause, ...mark } as const);
  // Two copies of one file in one millisecond are two copies all the same.
  for (let timestamp = keptAt; ; timestamp += 1) {
    const name = formatSafetyTrashEntryName({ ...kind, timestamp, originalPath: path });
    try {
      return await put(`${SYNC_TRASH_FOLDER}/${name}`);
    } catch (error) {
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    }
  }
}

async function keepDeletedFile(data: DataLayerInternals, path: string, given?: Uint8Array | null): Promise<void> {
  data.workspace.policy.assertCanRead(path, "trash");
  if (given === null) return;
  try {
    await data.preserveSyncPreimage({
      path,
      bytes: given ?? (await data.fs.read(path)),
      source: SYNC_DELETE,
      reason: "remote sync delete",
      retention: "safety-trash",
    });
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
}

const SHARED_REPORTS = new Set(["ordinary-note", "ordinary-asset", "note-sidecar"]);

async function archiveReport(
  data: DataLayerInternals,
  report: RetiredConflictReport,
): Promise<ConflictReportArchiveResult> {
  const refused = { kind: "failure", code: "invalid-input", retryable: false } as const;
  try {
    data.workspace.policy.assertCanRead(report.reportPath, "trash");
    const { category } = classifyVaultPath(report.reportPath);
    if (!data.workspace.isPersonal && !SHARED_REPORTS.has(category)) return refused;
  } catch {
    return refused;
  }
  return archiveConflictReport(data.fs, report);
}

async function purge({ fs }: DataLayerInternals, folder: string, now: number): Promise<number> {
  let count = 0;
  try {
    const time = await agreedTime(fs, now);
    const expired: string[] = [];
    for await (const { name } of listSafetyTrashEntries(fs, folder)) {
      const parsed = parseSafetyTrashEntryName(name);
      // Like a deleted note, a file that a person deleted waits in the trash for as long as it takes.
      if (parsed?.version === "kept-v1" && parsed.cause === "deleted") continue;
      if (parsed && time - parsed.timestamp >= RETENTION_MS) expired.push(name);
    }
    for (const name of expired) {
      await deleteTrashFile(fs, folder, name);
      count += 1;
    }
  } catch {
    // Mostly there is no such folder. What else stands in the way is met again tomorrow.
  }
  return count;
}

/** Once the vault has been open for a moment, and every day from then on. */
function purgeDaily(data: DataLayerInternals): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const schedule = (delay: number) => {
    timer = setTimeout(() => {
      if (data.workspace.isPersonal) void data.purgeExpiredSafetyTrash();
      schedule(DAY_MS);
    }, delay);
  };
  data.phases.onChange((phase) => {
    clearTimeout(timer);
    if (phase === "active") schedule(PURGE_DELAY_MS);
  });
}
