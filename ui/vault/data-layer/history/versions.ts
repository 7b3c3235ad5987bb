import { compareText, isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { recordFrom } from "../../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { declaredNoteType, noteTypeOf } from "../../../note/types/type-names";
import { isChecked } from "../../../note/yes-no";
import { ofTheNote, restoredNote } from "../../../records/history/note-records";
import {
  historyVersionPath,
  parseHistoryVersionName,
  UNSAVED_BASE_SOURCE,
} from "../../../records/history/version-name";
import { inkSidecarPaths } from "../../../records/ink/note-paths";
import { isDamagedNoteError } from "../../../records/locked-notes/locked-note-error";
import { holdsSealedText, isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import {
  countExpiredVersions,
  listHistoryVersions,
  pruneAllHistoryVersions,
  pruneHistoryVersions,
} from "../../history/versions";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { LockedNoteText } from "../../locked/ports";
import { followPropertyNames } from "../audit/followed-names";
import type { DataLayerInternals } from "../internals";
import { type ParsedNote, parseNoteFile, readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
import { forgetUndoneOccurrence } from "../notes/tasks";
import type { HistoryOperations, HistoryVersion, LatestVersion, RestoreMode } from "../operations/history";
import type { NoteFields } from "../operations/notes";
import { SIDECAR_KINDS } from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { renewLinks, renewUndoneLinks } from "./former-names";
import { PublishedNotes } from "./published-notes";
import { carryValue, carryVersionChange } from "./version-changes";

type VersionOperations = Pick<
  HistoryOperations,
  | "getVersions"
  | "onVersionKept"
  | "restoreVersion"
  | "renewUndoneLinks"
  | "wasPrivate"
  | "_readLatestVersion"
  | "getVersionHistoryRetentionDays"
  | "pruneAllHistoryVersions"
  | "countVersionsBeyond"
>;

/** What notes held before. */
export function versionOperations(data: DataLayerInternals): VersionOperations {
  const published = new PublishedNotes(data);
  const wasPrivate = (noteId: string, filename: string) => isMorePrivate(data, published, noteId, filename);
  return {
    wasPrivate,
    getVersions: (...args) => getVersions(data, ...args),
    onVersionKept: (listener) => data.history.onVersionKept(listener),
    async restoreVersion(noteId, filename, how) {
      const isPrivate = how !== "for-others" && (await wasPrivate(noteId, filename));
      await restoreVersion(data, noteId, filename, { how, isPrivate });
    },
    renewUndoneLinks: (...args) => renewUndoneLinks(data, ...args),
    _readLatestVersion: (noteId) => readLatestVersion(data, noteId),
    getVersionHistoryRetentionDays: () => data._versionRetentionDays(),
    pruneAllHistoryVersions: () =>
      pruneAllHistoryVersions(data.fs, { retentionDays: data._versionRetentionDays(), now: data.now() }),
    countVersionsBeyond: (retentionDays) => countExpiredVersions(data.fs, { retentionDays, now: data.now() }),
  };
}

async function getVersions(
  data: DataLayerInternals,
  noteId: string,
  reach?: "also-shared",
): Promise<readonly HistoryVersion[]> {
  const meta = data.index.getNoteMeta(noteId);
  if (!data.workspace.isPersonal && reach !== "also-shared") return [];
  if (meta) data._assertNoteRead(meta, "read");
  await pruneHistoryVersions(data.fs, noteId, { retentionDays: data._versionRetentionDays(), now: data.now() });
  return listVersions(data, noteId);
}

async function listVersions(data: DataLayerInternals, noteId: string): Promise<readonly HistoryVersion[]> {
  const listed = await listHistoryVersions(data.fs, noteId);
  return listed
    .map(({ name, parsed }): HistoryVersion => {
      const { source, timestamp } = parsed;
      const sessionId = parsed.version === "legacy" ? parsed.sessionId : undefined;
      return {
        filename: name,
        timestamp: new Date(timestamp).toISOString(),
        source,
        ...(isInkSource(source) && { artifact: "ink" as const }),
        ...(sessionId !== undefined && { sessionId }),
        preview: "",
      };
    })
    .sort((a, b) => compareText(b.timestamp, a.timestamp) || compareText(a.filename, b.filename));
}

function isInkSource(source: string): boolean {
  return /^ink-[0-9a-f]{64}$/.test(source);
}

async function readLatestVersion(data: DataLayerInternals, noteId: string): Promise<LatestVersion | null> {
  try {
    // Nothing expires here: this may be all that is left of a note.
    for (const { filename, artifact, source, timestamp } of await listVersions(data, noteId)) {
      // Kept just after the words that were typed into it.
      if (artifact === "ink" || source === UNSAVED_BASE_SOURCE) continue;
      const bytes = await data.fs.read(historyVersionPath(noteId, filename));
      if (readSidecar(bytes)) continue;
      const { frontmatter } = parseNoteFile(bytes);
      const { id, title } = frontmatter;
      return {
        id: typeof id === "string" ? id : noteId,
        filename,
        title: typeof title === "string" ? title : filename,
        type: declaredNoteType(frontmatter),
        timestamp: Date.parse(timestamp) || 0,
      };
    }
  } catch {
    // A History that can't be read has nothing to offer.
  }
  return null;
}

const BRACE = "{".charCodeAt(0);

/** The versions of the files beside a note stand among its own. */
function readSidecar(bytes: Uint8Array): object | null {
  if (bytes[0] !== BRACE) return null;
  try {
    const value: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isPlainObject(value) ? value : null;
  } catch {
    return null;
  }
}

interface RestoredText {
  /** One given as undefined is removed. */
  readonly frontmatter: NoteFields;
  readonly content: string;
  /** The version, where the note gets all of it. */
  readonly madeFrom?: string;
}

/** What becomes of the `present` text of a note when it gets that of a version. */
type Restore = (version: ParsedNote, present: LockedNoteText) => RestoredText;

/** The note becomes what the version shows, letter by letter, but for its records. */
function restoreWords(version: ParsedNote, present: LockedNoteText): RestoredText {
  return { ...restoredNote(version, present), madeFrom: version.rawText };
}

/** The same with the records of that time. */
function restoreAll({ frontmatter, content, rawText }: ParsedNote, present: LockedNoteText): RestoredText {
  const fields = Object.entries({ ...frontmatter, ...ofTheNote(frontmatter, present.frontmatter) });
  return { frontmatter: recordFrom(fields), content, madeFrom: rawText };
}

async function restoreVersion(
  data: DataLayerInternals,
  noteId: string,
  filename: string,
  { how, isPrivate }: { readonly how: RestoreMode | undefined; readonly isPrivate: boolean },
): Promise<void> {
  const parsed = parseHistoryVersionName(filename);
  if (parsed?.source.startsWith("ink-")) {
    if (!isInkSource(parsed.source)) throw new Error("Invalid ink History version identity.");
    if (!data.ink) throw new Error("The ink note is not available for restore.");
    if (isPrivate) await data.update(noteId, { private: true });
    return data.ink.restoreVersion(noteId, filename);
  }
  const meta = data.index.getNoteMeta(noteId);
  if (meta) data._assertNoteMutation(meta, "restore");
  else if (!data.workspace.isPersonal) throw new WorkspacePolicyError("outside-authorized-root", "restore");
  if (!parsed || /[/\\]/.test(filename)) {
    if (data.workspace.isPersonal) throw new Error("Invalid History version identity.");
    throw new WorkspacePolicyError("invalid-path", "restore", filename);
  }
  const bytes = await readOpened(data, noteId, filename);
  const change = typeof how === "object" ? how : undefined;
  const base = change && parseNoteFile(await readOpened(data, noteId, change.from));
  const restoreWhole = how === "with-records" ? restoreAll : restoreWords;
  const join: Restore = (version, present) => {
    const joined = base ? carryVersionChange(base, version, present, change.carry) : restoreWhole(version, present);
    if (!isPrivate && how !== "for-others") return joined;
    return { ...joined, frontmatter: { ...joined.frontmatter, private: isPrivate || undefined } };
  };
  if (meta?.locked) {
    const version = parseNoteFile(bytes);
    const revise = (present: LockedNoteText) => {
      const { frontmatter, ...text } = join(version, present);
      return { frontmatter: base ? { ...present.frontmatter, ...frontmatter } : frontmatter, ...text };
    };
    await data.writeLockedNote(noteId, revise).catch((error: unknown) => {
      if (!isDamagedNoteError(error)) throw error;
      return data._replaceDamagedNote(noteId, version.rawText);
    });
    return;
  }
  if (meta && (await hasLostItsLock(data, meta, filename))) {
    // In the clear, its words would lie open.
    await data._text(noteId).pause(() => data._replaceDamagedNote(noteId, parseNoteFile(bytes).rawText));
    return;
  }
  const sidecar = readSidecar(bytes);
  const isOfDrawing = parsed.source.startsWith("drawing-");
  if (!sidecar && bytes[0] === BRACE && (isOfDrawing || sidecarKindOf(parsed.source))) {
    throw new Error("This version is damaged.");
  }
  // First, or the others would get it.
  if (sidecar && isPrivate) await data.update(noteId, { private: true });
  if (sidecar && isOfDrawing) {
    await data.saveDrawingScene(noteId, sidecar, { source: "restore" });
    return;
  }
  const restoreInTurn = async () => {
    const kind = sidecar && sidecarKindOf(parsed.source);
    if (kind) return data._putSidecar(noteId, SIDECAR_KINDS[kind], kind, sidecar, "restore");
    return restoreText(data, noteId, bytes, join);
  };
  const restore = () => data._text(noteId).pause(() => data._lockedWrite(noteId, restoreInTurn));
  // The note gets its old title back, and its file the name that goes with it.
  const title = meta && !sidecar && (await titleAfter(data, meta, parseNoteFile(bytes), base ?? restoreWhole));
  if (!meta || typeof title !== "string") await restore();
  else await data._withReferenceChange(meta, title, undefined, restore);
  const restored = sidecar ? null : data.index.getNoteMeta(noteId);
  if (restored) await renewLinks(data, notePath(restored), parsed.timestamp);
}

/** Whether only its owner could see a version, and others may see its note. */
async function isMorePrivate(
  data: DataLayerInternals,
  published: PublishedNotes,
  noteId: string,
  filename: string,
): Promise<boolean> {
  const note = data.index.getNoteMeta(noteId);
  const parsed = parseHistoryVersionName(filename);
  if (!note || !parsed || /[/\\]/.test(filename) || isWithheld(note)) return false;
  const bytes = parsed.source.startsWith("ink-") ? null : await data.fs.read(historyVersionPath(noteId, filename));
  // Handwriting, canvases and drawings have no header that tells.
  if (!bytes || bytes[0] === BRACE) return published.wasPrivateAt(noteId, parsed.timestamp);
  const { frontmatter } = parseNoteFile(bytes);
  return isChecked(frontmatter["private"]) || isLockedNoteHeader(frontmatter);
}

/** Whether a note was locked in a version, and its header is damaged, so that its sealed text passes for an ordinary one. */
async function hasLostItsLock({ fs }: DataLayerInternals, meta: NoteMeta, filename: string): Promise<boolean> {
  const [version, present] = await Promise.all(
    [historyVersionPath(meta.id, filename), notePath(meta)].map((path) => fs.read(path)),
  );
  return isLockedNoteHeader(parseNoteFile(version!).frontmatter) && holdsSealedText(parseNoteFile(present!).rawText);
}

/** What a note is called once it has a version of it, or the change from a `base` to that. */
async function titleAfter(
  data: DataLayerInternals,
  meta: NoteMeta,
  version: ParsedNote,
  how: ParsedNote | Restore,
): Promise<FrontmatterValue | undefined> {
  if (typeof how === "object") return carryValue(how.frontmatter["title"], version.frontmatter["title"], meta.title);
  return how(version, await readNoteFile(data.fs, notePath(meta))).frontmatter["title"];
}

/** A version that was kept of a locked note is sealed. Its properties get the names that they have by now. */
async function readOpened(data: DataLayerInternals, noteId: string, filename: string): Promise<Uint8Array> {
  const bytes = await data.fs.read(historyVersionPath(noteId, filename));
  if (readSidecar(bytes)) return bytes;
  const { frontmatter, rawText, isUtf8 } = parseNoteFile(bytes);
  const text = isLockedNoteHeader(frontmatter) ? await data.openLockedText(rawText) : rawText;
  const followed = isUtf8 ? await followPropertyNames(data, text) : text;
  return followed === rawText ? bytes : new TextEncoder().encode(followed);
}

function sidecarKindOf(source: string): keyof typeof SIDECAR_KINDS | null {
  const kinds = Object.keys(SIDECAR_KINDS) as (keyof typeof SIDECAR_KINDS)[];
  return kinds.find((kind) => source.startsWith(`${kind}-`)) ?? null;
}

async function restoreText(data: DataLayerInternals, noteId: string, bytes: Uint8Array, join: Restore): Promise<void> {
  const version = parseNoteFile(bytes);
  const { frontmatter } = version;
  const meta = requireNote(data, noteId);
  data._assertNoteMutation(meta, "restore");
  if (meta.type === "ink" || noteTypeOf(frontmatter) === "ink") {
    const present = inkSidecarPaths(meta);
    const restored = inkSidecarPaths({ ...meta, type: noteTypeOf(frontmatter), inkFile: frontmatter["inkFile"] });
    const isSamePair = present !== null && present.sidecarPath === restored?.sidecarPath;
    if (!isSamePair || frontmatter["id"] !== noteId) {
      throw new Error("Restoring ink ownership requires the matching wrapper and ink pair.");
    }
  }
  for (let tries = 1; ; tries += 1) {
    // One version of the whole note, taken before its title changes, so that the restore itself can be undone.
    const before = await readNoteFile(data.fs, notePath(requireNote(data, noteId)));
    const text = data._text(noteId);
    text.join(before.content);
    const restored = join(version, before);
    await data._snapshotNote(noteId, meta, "restore", before.rawText);
    try {
      await data._doUpdate(noteId, {
        fields: restored.frontmatter,
        body: restored.content,
        madeFrom: restored.madeFrom,
        source: "restore",
        origin: "restore",
        skipSnapshot: true,
        precondition: (_, current, body) => {
          if (body !== before.content || !hasSameProperties(current, before.frontmatter)) throw new ChangedError();
        },
      });
      // At once: joined with a text that somebody types on, the replaced one would come back.
      text.written(restored.content, before.content, true);
      if (meta.type === "task") {
        await forgetUndoneOccurrence(data, noteId, { ...before.frontmatter, ...restored.frontmatter });
      }
      return;
    } catch (error) {
      if (!(error instanceof ChangedError) || tries === MAX_TRIES) throw error;
    }
  }
}

/** Another program changes the file while it is restored. This often we try to keep what it wrote. */
const MAX_TRIES = 5;

class ChangedError extends Error {
  constructor() {
    super("This note keeps changing, so that no version of it could be restored.");
  }
}

/** But for what a new title changes. */
function hasSameProperties(a: NoteFrontmatter, b: NoteFrontmatter): boolean {
  const others = ({ title: _title, updated: _updated, ...rest }: NoteFrontmatter) => rest;
  return jsonEqual(others(a), others(b));
}
