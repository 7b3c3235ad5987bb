/*
 * Carries out what plug-ins ask of notes: reading one, changing properties, editing text, and
 * walking backlinks or notes with a given property value. Access is decided from the index by
 * readableMeta; where a file is read or written, its own frontmatter is checked as well. Both
 * kinds of writing hand a callback to the note's text, which compares revisions with what is there
 * at that moment and returns null to write nothing. The callback reports back through a variable
 * outside it, which is read after the writing has been awaited.
 */
import { jsonEqual } from "../../../../shared/json/values";
import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import { ownValue } from "../../../note/properties/plain-data";
import { withOwnLineEnds } from "../../../note/text/line-ends";
import type { NoteFrontmatter } from "../../../note/text/records";
import { declaredNoteType } from "../../../note/types/type-names";
import { isChecked } from "../../../note/yes-no";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import { completesRepeatingTask } from "../../../records/routines/task-repeat";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";
import { readLinkLines } from "../../references/backlink-occurrences";
import type { DataLayerInternals } from "../internals";
import { bodyRevisionOf, propertiesRevisionOf, recordOfHeader } from "../notes/revisions";
import type {
  PluginNoteSnapshot,
  PluginOperations,
  PluginPropertyChange,
  PluginPropertyOutcome,
  PluginTextEdit,
  PluginTextOutcome,
  PluginVisit,
} from "../operations/plugins";
import type { TextChange } from "../operations/texts";
import { noteNotFoundError } from "../workspace/workspace";
import { withPluginTextEdits } from "./text-edits";

/** A disk that is asked for several notes at once is sooner done with all of them. */
const NOTES_AT_ONCE = 8;

/**
 * Null stands for an unknown note as well as for one that may not be read, so callers can't tell
 * the two apart.
 */
export function readableMeta(data: DataLayerInternals, key: FileKey): NoteMeta | null {
  const meta = data.getFile(key);
  return meta && data.mayRead(meta, "outside") ? meta : null;
}

/** Somebody may have hidden the note in its file, and the index not have seen it yet. */
function isHidden(frontmatter: NoteFrontmatter): boolean {
  return isChecked(frontmatter["private"]) || isLockedNoteHeader(frontmatter);
}

function requireReadable(data: DataLayerInternals, key: FileKey): NoteMeta {
  const meta = readableMeta(data, key);
  if (!meta) throw noteNotFoundError(key);
  return meta;
}

/**
 * An open body goes before the one in the file, even when it is empty, since only a missing one
 * falls back.
 */
export async function noteSnapshot(data: DataLayerInternals, key: FileKey): Promise<PluginNoteSnapshot | null> {
  const meta = readableMeta(data, key);
  const note = meta && (await data.get(meta.id));
  // Access is asked for again because it may have been withdrawn while the file was being read.
  if (!note || isHidden(note.frontmatter) || !readableMeta(data, key)) return null;
  const { frontmatter, content } = note;
  const updated = frontmatter["updated"];
  return {
    meta: recordOfHeader({ ...frontmatter, id: meta.id }, meta),
    frontmatter,
    body: data.getOpenBody(meta.id) ?? content,
    updatedAt: typeof updated === "string" ? updated : (meta.updated ?? ""),
  };
}

/**
 * Outcomes stand in the order of the changes. A change that throws becomes a "failed" outcome and
 * doesn't stop the others.
 */
export async function updateProperties(
  data: DataLayerInternals,
  changes: readonly PluginPropertyChange[],
  origin: string,
): Promise<readonly PluginPropertyOutcome[]> {
  const batch = createIndexChangeBatch(origin);
  const outcomes = await runWithConcurrency(changes, NOTES_AT_ONCE, (change) =>
    changeProperties(data, change, origin, batch),
  );
  // All changes share one batch, committed after the last has settled, so listeners hear of them
  // together.
  await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  return outcomes.map((outcome) =>
    outcome.status === "fulfilled" ? outcome.value : { status: "failed", reason: outcome.reason },
  );
}

async function changeProperties(
  data: DataLayerInternals,
  { id, expectedPropertiesRevision, changes }: PluginPropertyChange,
  origin: string,
  batch: IndexChangeBatch,
): Promise<PluginPropertyOutcome> {
  const meta = requireReadable(data, id);
  // Null after the callback has run means that there is something to write or a task to complete;
  // other values are final answers.
  let outcome: PluginPropertyOutcome | null = null;
  let isTicked = false;
  const revise: TextChange = (_body, frontmatter) => {
    if (isHidden(frontmatter)) throw noteNotFoundError(id);
    // The revision is taken from a record formed as the index forms it, so that it equals the one
    // a plug-in worked out from index data.
    const present = recordOfHeader({ ...frontmatter, id: meta.id }, data.getFile(id) ?? meta);
    const propertiesRevision = propertiesRevisionOf(present);
    outcome = { status: "stale" };
    // Without an expected revision, the change applies to whatever the note holds now.
    if (expectedPropertiesRevision !== undefined && expectedPropertiesRevision !== propertiesRevision) return null;
    // Values that are there already drop out. With price 1 in the note, { price: 1, gone:
    // undefined } leaves no entries and ends as "unchanged".
    const entries = Object.entries(changes(frontmatter)).filter(
      ([key, value]) => !jsonEqual(ownValue(frontmatter, key), value),
    );
    outcome = { status: "unchanged", propertiesRevision };
    if (entries.length === 0) return null;
    outcome = null;
    const { status, ...others } = Object.fromEntries(entries);
    // The task is judged with the other new values but its old status, so a repeat rule set in the
    // same change counts.
    const next = { ...frontmatter, ...others, type: declaredNoteType(frontmatter) };
    isTicked = completesRepeatingTask(next, status);
    if (!isTicked) return { fields: Object.fromEntries(entries) };
    // The status of a ticked repeating task isn't written here, as completing the occurrence sees
    // to it. { status: "done", price: 2 } writes the price alone; { status: "done" } writes
    // nothing yet.
    return entries.length > 1 ? { fields: others } : null;
  };
  await data._text(id).revise(revise, { origin, batch });
  if (outcome) return outcome;
  // It comes back on its next day, whoever ticks it off. The plug-in doesn't know that day, so this is told to it, too.
  const [pluginOrigin] = origin.split("/", 1);
  if (isTicked) await data.completeTaskOccurrence(id, { source: origin, origin: pluginOrigin });
  // The file may hold a value in another form than it was given, such as a list for a single tag.
  return { status: "updated", propertiesRevision: propertiesRevisionOf(data.getFile(id) ?? meta) };
}

export async function editText(
  data: DataLayerInternals,
  key: FileKey,
  edits: readonly PluginTextEdit[],
  { expectedBodyRevision, origin, accept }: Parameters<PluginOperations["applyPluginTextEdits"]>[2],
): Promise<PluginTextOutcome> {
  const snapshot = await noteSnapshot(data, key);
  if (!snapshot) throw noteNotFoundError(key);
  // The edits count characters in the text the plug-in read. In any other text they would hit the
  // wrong places.
  if (bodyRevisionOf(snapshot.body) !== expectedBodyRevision) return { status: "stale" };
  const edited = data._normalizeBlockIdsForWrite(withPluginTextEdits(snapshot.body, edits));
  // As it is going to be written: the plug-in goes on from the revision of exactly that text.
  const next = withOwnLineEnds(snapshot.body, edited);
  // Compared after block IDs and line ends are settled, so an edit that comes to nothing neither
  // asks for acceptance nor writes.
  if (next === snapshot.body) return { status: "unchanged", bodyRevision: expectedBodyRevision };
  // A rejection here ends the edit before anything is written.
  await accept?.(next, snapshot.body);

  let outcome: PluginTextOutcome = { status: "stale" };
  const revise: TextChange = (body, frontmatter) => {
    if (isHidden(frontmatter)) throw noteNotFoundError(key);
    outcome = { status: "stale" };
    // The body may have changed during the wait for acceptance. As the whole of it is replaced, a
    // newer one would be lost without this second check.
    if (bodyRevisionOf(body) !== expectedBodyRevision) return null;
    outcome = { status: "updated", bodyRevision: bodyRevisionOf(next) };
    return { body: next };
  };
  await data._text(key).revise(revise, { origin });
  return outcome;
}

/**
 * Goes over the links twice: first to find those on this page whose line isn't known yet, then,
 * with these read, for the visitor itself.
 */
export async function visitBacklinks(
  data: DataLayerInternals,
  noteId: string,
  blockId: string | null,
  { offset, limit }: Parameters<PluginOperations["visitReadablePluginBacklinks"]>[2],
  visitor: Parameters<PluginOperations["visitReadablePluginBacklinks"]>[3],
): Promise<PluginVisit> {
  const { links } = data.index;
  await data.index.readLinks();
  const visit = (see: typeof visitor): PluginVisit => {
    // Asked in both rounds, as the note may become unreadable in between. It then looks like a
    // note without links.
    if (!readableMeta(data, noteId)) return { nextOffset: offset, exhausted: true };
    return links.visitBacklinks(noteId, blockId, offset, ({ source, occurrence }) => {
      const readable = readableMeta(data, source.id);
      // Returning true passes over an unreadable source, which still counts in the offset.
      return !readable || see({ source: readable, occurrence });
    });
  };
  // With their lines, the links of fewer notes fill the page, and those before it stay as they were.
  const withoutLine: string[] = [];
  let seen = 0;
  visit(({ source, occurrence }) => {
    if (!occurrence) withoutLine.push(source.id);
    seen += 1;
    // The limit bounds this first round alone. In the second, the visitor has to stop by itself.
    return seen < limit;
  });
  const vault = { links, get: (id: string) => data.get(id) };
  await runWithConcurrency(withoutLine, NOTES_AT_ONCE, (id) =>
    readLinkLines(vault, id, () => readableMeta(data, id) !== null),
  );
  return visit(visitor);
}

/**
 * Answers from the index without opening a file, and passes over unreadable notes in the same way
 * as visitBacklinks.
 */
export function visitMatches(
  data: DataLayerInternals,
  property: string,
  value: string | number | boolean,
  offset: number,
  visitor: (note: NoteMeta) => boolean,
): PluginVisit {
  return data.index.visitScalarPropertyBucket(property, value, offset, ({ id }) => {
    const readable = readableMeta(data, id);
    return !readable || visitor(readable);
  });
}
