import { isErrorNamed } from "../../../../shared/fs/errors";
import { digestOfText } from "../../../../shared/json/digest";
import { atOnce, inSlices } from "../../../../shared/slices";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { patchNoteFile } from "../../../note/text/note-file";
import { BUILTIN_META_KEYS } from "../../../note/types/builtins";
import { fileKeyOf, notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { ReferenceCacheFiles } from "../../references/cache-files";
import {
  buildReferenceRecord,
  buildReferenceRecordInSlices,
  inkReferences,
  noteReferencesInSteps,
} from "../../references/extract";
import { withFile } from "../../references/freshness";
import { MANY_REFERENCES, MAX_SOURCE_BYTES, SOURCE_TOO_LARGE_MESSAGE } from "../../references/limits";
import type { FileReferenceSourcePort, ReferenceExtract } from "../../references/ports";
import type { ReferenceSource, ReferenceSourceRecord } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type { BulkStats } from "../writing/bulk-stats";
import type { ReferenceTargets } from "./reference-resolution";
import type { ReferenceSourceFiles } from "./reference-sources";
import type { OpenReferenceViews } from "./reference-views";

/** With fewer, a pass over all sources is over before anybody notices. */
const GIVES_WAY_FROM_NOTES = 1000;
const GIVE_WAY_MS = 250;

/** The vault as the index of references reads it: open views stand before their files. */
export function createReferencePort(
  data: DataLayerInternals,
  sources: ReferenceSourceFiles,
  targets: ReferenceTargets,
  views: OpenReferenceViews,
  stats: BulkStats,
): FileReferenceSourcePort {
  const { index, backgroundFs: fs, workspace } = data;
  const epoch = () => workspace.generation;
  const trustPersistedFreshness = data.deps.trustPersistedReferenceFreshness ?? false;
  /** The sources that have a record in the cache's files. */
  const stored = new Set<string>();
  const cache = new ReferenceCacheFiles({
    fs,
    epoch,
    // Of this device only, so sync need not hear of it. Nobody reads it but the cache.
    write: (path, bytes) => fs.write(path, bytes),
  });

  const isOpenNote = ({ noteId, format }: ReferenceSource) =>
    noteId !== undefined && format === "markdown" && data._text(noteId).isOpen;
  const assertReadable = (source: ReferenceSource) => {
    if (!sources.isReadable(source)) throw new Error("Reference source unavailable");
  };
  const readFile = async (path: string): Promise<Uint8Array | null> => {
    const stat = await fs.stat(path);
    if (!stat) return null;
    if (stat.kind !== "file" || stat.size > MAX_SOURCE_BYTES) throw new Error(SOURCE_TOO_LARGE_MESSAGE);
    return fs.readBounded(path, MAX_SOURCE_BYTES).catch((error) => {
      throw isErrorNamed(error, "RangeError") ? new Error(SOURCE_TOO_LARGE_MESSAGE, { cause: error }) : error;
    });
  };

  /** What the vault's index holds of a note's references, if that is of just this content. */
  const indexedReferences = ({ noteId, path, format }: ReferenceSource, revision: string) => {
    if (format !== "markdown") return null;
    const note = noteId === undefined ? null : index.getNoteMeta(noteId);
    const file = noteId === undefined ? index.getBareFile(path) : note;
    const key = noteId ?? fileKeyOf(path);
    const count = index.links.countFileReferences(key);
    if (!file || note?.locked || count === null || index.getSourceFingerprint(path)?.hash !== revision) return null;
    return { file, key, count };
  };
  /** Each save of a handwritten page would otherwise have many megabytes read again. */
  const savedInk = ({ noteId, path, format }: ReferenceSource) =>
    format === "ink" && noteId !== undefined ? (data.ink?.lastRead(noteId, path) ?? null) : null;
  const indexedExtract = function* (
    source: ReferenceSource,
    revision: string,
    limit = Infinity,
  ): Generator<void, ReferenceExtract | null, void> {
    const ink = savedInk(source);
    if (ink?.hash === revision) return inkReferences(ink.sheet);
    const found = indexedReferences(source, revision);
    if (!found || found.count > limit) return null;
    const specs = yield* index.links.fileReferenceSpecsInSteps(found.key);
    return specs && (yield* noteReferencesInSteps(specs.links, propertiesOf(found.file), specs.unsupported));
  };

  return {
    *sources() {
      yield* sources.list();
      // The listings that told which of them have a file would stay in memory for good.
      stats.clear();
    },
    source: (path) => sources.source(path),
    readable: (source) => sources.isReadable(source),
    trustPersistedFreshness,
    // A rename is some thirty calls to the host in a row, and each answer would wait for a slice of this work.
    async giveWay() {
      if (index.listNoteMeta().length < GIVES_WAY_FROM_NOTES) return;
      // Not for ever: the write may be one that waits for references.
      await Promise.race([data._writesSettled(), new Promise((resolve) => setTimeout(resolve, GIVE_WAY_MS))]);
    },
    cachedSourceCurrent: () => trustPersistedFreshness,
    hasLiveSource: (source) =>
      isOpenNote(source) || (source.noteId !== undefined && views.hasOwner(source.noteId, source.format)),
    async sourceMetadata({ path, format }) {
      // The index is told of every change of a note, and the index of references after it.
      const known = format === "markdown" ? index.getSourceFingerprint(path) : null;
      const stat = known ?? (await stats.stat(path));
      if (!stat || ("kind" in stat && stat.kind !== "file")) return null;
      return { size: stat.size, modifiedAt: stat.modifiedAt };
    },
    targetIdentity(target) {
      if (target.kind === "note") return `note:${target.id}`;
      const note = index.getNoteMetaByPath(target.path);
      return note ? `note:${note.id}` : `path:${target.path}`;
    },
    targetSource(target) {
      const note = target.kind === "note" ? data.getDerivedReadableMetaById(target.id) : null;
      return note && sources.source(notePath(note));
    },
    epoch,
    resolution: () => targets.context(),
    revision: async (text) => (await digestOfText(text)).sha256,
    knownRevision(source, { size, modifiedAt }) {
      const ink = savedInk(source);
      if (ink) return ink.size === size && ink.modifiedAt === modifiedAt ? ink.hash : null;
      return index.getSourceFingerprint(source.path)?.hash ?? null;
    },
    async indexed(source, context, revision) {
      const extract = await inSlices(indexedExtract(source, revision));
      return extract && buildReferenceRecordInSlices(source, extract, revision, context);
    },
    *indexedRecords(context) {
      if (!workspace.isPersonal) return;
      for (const file of [...index.listNoteMeta(), ...index.listBareFiles()]) {
        const path = notePath(file);
        // One that has changed since the list was made is taken in once the change is told, with those that it concerns.
        if ((index.getNoteMetaByPath(path) ?? index.getBareFile(path)) !== file) continue;
        const [source, state] = [sources.source(path), index.getSourceFingerprint(path)];
        if (!source || !state?.hash || isOpenNote(source)) continue;
        const extract = atOnce(indexedExtract(source, state.hash, MANY_REFERENCES));
        if (extract) yield withFile(buildReferenceRecord(source, extract, state.hash, context), state);
      }
    },

    async read(source) {
      assertReadable(source);
      const { noteId, path, format } = source;
      if (noteId !== undefined && (format === "canvas" || format === "drawing")) {
        const owner = views.owner(noteId, format);
        if (owner) return owner.read();
      }
      const bytes = await readFile(path);
      if (!bytes) return null;
      // Asked after the wait: what was typed meanwhile counts.
      const typed = noteId !== undefined && format === "markdown" ? data.getOpenBody(noteId) : null;
      if (typed === null) return decodeNoteText(bytes);
      const { rawText, frontmatter } = parseNoteFile(bytes);
      return patchNoteFile(rawText, frontmatter, typed);
    },
    async readBody(source) {
      if (source.format !== "markdown") return null;
      assertReadable(source);
      const open = source.noteId === undefined ? null : data.getOpenBody(source.noteId);
      if (open !== null) return open;
      const bytes = await readFile(source.path);
      return bytes && parseNoteFile(bytes).content;
    },

    async *loadRecords() {
      if (!workspace.isPersonal) return;
      for await (const record of cache.loadRecords()) {
        stored.add(record.source.path);
        yield record;
      }
    },
    loadProgress: async () => (workspace.isPersonal ? cache.loadProgress() : null),
    save: async (records, deletedPaths) => {
      if (!workspace.isPersonal) return;
      // Most sources have no file, and nearly all others are notes that the vault's index knows. Both are found out
      // faster than they are read here.
      const isKept = ({ absent, source, revision }: ReferenceSourceRecord) =>
        trustPersistedFreshness || !(absent || indexedReferences(source, revision));
      const kept = records.filter(isKept);
      const others = records.filter((record) => !isKept(record)).map(({ source }) => source.path);
      const gone = [...deletedPaths, ...others];
      await cache.save(
        kept,
        gone.filter((path) => stored.has(path)),
      );
      for (const { source } of kept) stored.add(source.path);
      for (const path of gone) stored.delete(path);
    },
    saveProgress: async (pending) => {
      if (workspace.isPersonal) await cache.saveProgress(pending);
    },
  };
}

/** The header of a file, as far as its record holds it. */
function propertiesOf(file: NoteMeta): Record<string, unknown> {
  const fields: Partial<NoteMeta> = file;
  const builtIn = [...BUILTIN_META_KEYS].map((key) => [key, fields[key as keyof NoteMeta]] as const);
  return { ...Object.fromEntries(builtIn), ...file.custom };
}
