import { messageOf } from "../../shared/error-message";
import { cloneJson } from "../../shared/json/values";
import { othersIn, whatHidingDoes, whatWordsLose } from "../editor/kit/agree-to-carry";
import { sharedFolderOf } from "../editor/kit/shared-folder-of";
import { showConfirmDialog } from "../kit/dialogs";
import { openWhenLoaded } from "../kit/keep-typing";
import { showToast } from "../kit/toast";
import { withDefinitions } from "../note/links/carried-definitions";
import type { WikilinkSpan } from "../note/links/records";
import { findWikilinks, parseWikilinkTarget, withoutAlias } from "../note/links/wikilinks";
import { recordFrom } from "../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../note/text/records";
import { PLANNING_KEYS } from "../note/types/builtins";
import { joinNotes, movedNote } from "../records/history/note-records";
import type { WordGuard } from "../vault/data-layer/operations/links";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { lastChangedFirst } from "../vault/index/changed-at";
import { habitFieldsFor } from "../vault/index/habit-fields";
import { notePath } from "../vault/index/path-rules";
import type { NoteMeta } from "../vault/index/records";
import { isWithheld } from "../vault/index/withheld";
import { isMergeableNote } from "./mergeable-notes";

const SOURCE = "note-merge";
/** What goes over to a note that doesn't say it yet, beside the properties of the person's own. */
const MOVED_FIELDS: readonly string[] = [...PLANNING_KEYS, ...habitFieldsFor("merging")];

/** The text arrived, but the first note is still there. */
class SourceKeptError extends Error {
  readonly mergeTargetSaved = true;
}

export function mergeNoteTitle({
  title,
  filename,
}: {
  readonly title?: string | undefined;
  readonly filename?: string;
}) {
  return (title || filename || "").trim() || "Untitled";
}

/** A body with another one below it. */
export function appendMergedBody(target: string, source: string): string {
  const added = source.trim();
  if (added === "") return target;
  const before = target.trimEnd();
  return `${before}${before === "" ? "" : "\n\n"}${added}\n`;
}

/** What a note is, and what is made of it: a task doesn't become a template by the words of one. */
const LEFT_BEHIND: ReadonlySet<string> = new Set(["type", "template", "target-type"]);

/** The tags of both notes, and what only the source says of itself. */
export function mergeNoteFields(
  target: NoteFrontmatter,
  source: Pick<NoteRecord, "tags" | "customProperties" | "frontmatter">,
): NoteFrontmatter {
  const fields: [string, FrontmatterValue][] = [];
  const own = target["tags"];
  const tags = [...new Set([...(Array.isArray(own) ? own : own ? [own] : []), ...source.tags])];
  if (tags.length > 0 || Object.hasOwn(target, "tags") || Object.hasOwn(source.frontmatter, "tags")) {
    fields.push(["tags", tags]);
  }
  const custom = Object.keys(source.customProperties).filter((key) => !LEFT_BEHIND.has(key));
  for (const key of [...custom, ...MOVED_FIELDS]) {
    const value = Object.hasOwn(source.frontmatter, key) ? source.frontmatter[key] : undefined;
    if (value !== undefined && value !== null && !Object.hasOwn(target, key)) fields.push([key, cloneJson(value)]);
  }
  // The meals of both recipes are those of one from now on.
  const { timesCooked: times, lastCooked: last } = source.frontmatter;
  const { timesCooked: ownTimes, lastCooked: ownLast } = target;
  if (typeof times === "number" && typeof ownTimes === "number") fields.push(["timesCooked", ownTimes + times]);
  if (typeof last === "string" && typeof ownLast === "string" && last > ownLast) fields.push(["lastCooked", last]);
  // Also where the other note says that it isn't private: that was said of its own words.
  if (source.frontmatter["private"] === true) fields.push(["private", true]);
  return recordFrom(fields);
}

export interface MergeRequest {
  readonly data: VaultDataLayer;
  readonly sourceId: string;
  readonly targetId: string;
  /** What the words of the first note may lose in the other one. */
  readonly agreed?: WordGuard | null;
}

/** Appends one note to another, with what is being typed in both, and puts it into the trash. */
export async function mergeNotes({
  data,
  sourceId,
  targetId,
  agreed: given,
}: MergeRequest): Promise<{ readonly targetTitle: string; readonly linkFailure?: string }> {
  if (!sourceId || !targetId || sourceId === targetId) throw new Error("Choose a different destination file.");
  const [source, target] = await Promise.all([data.get(sourceId), data.get(targetId)]);
  if (!source) throw new Error("The source file could not be found.");
  if (!target) throw new Error("The destination file could not be found.");
  if (![source, target].every(isMergeableNote)) throw new Error("Only note files can be merged.");
  const text =
    (await goOnWith(data, sourceId, targetId)) ??
    (await joinWords(data, { sourceId, targetId, source, target, agreed: given }));
  const half = keyOf(data, sourceId);
  const deadBefore = new Set((await data.listUnresolvedLinks()).map(({ normalizedTarget }) => normalizedTarget));
  let leadOn: Awaited<ReturnType<VaultDataLayer["planRedirect"]>> | undefined;
  try {
    const files = [data.getFile(sourceId), data.getFile(targetId)];
    const [from, to] = files.map((file) => file && notePath(file));
    if (from && to) leadOn = await data.planRedirect(from, to);
    // What was typed meanwhile isn't in the other note.
    if ((await readPresentText(data, sourceId)) !== text) throw new Error("The original changed while it was merged.");
    await data.delete_(sourceId, SOURCE);
  } catch (error) {
    throw new SourceKeptError(messageOf(error));
  }
  halfMergesOf(data).delete(half);
  const targetTitle = mergeNoteTitle(target);
  try {
    const ledOn = await leadOn?.();
    const dead = (await data.listUnresolvedLinks()).filter(({ normalizedTarget }) => !deadBefore.has(normalizedTarget));
    if (dead.length > 0) {
      const mended = dead.map(({ target: raw }) => ({ raw, targetId }));
      await data.mendUnresolvedLinks(mended, ledOn);
    }
  } catch (error) {
    // The notes are merged all the same.
    return { targetTitle, linkFailure: messageOf(error) };
  }
  return { targetTitle };
}

/** A merge whose words have arrived, while the first note could not go to the trash. */
interface HalfMerge {
  readonly targetId: string;
  /** What the first note said then. */
  readonly text: string;
  /** The other note before, and since. */
  readonly before: string;
  readonly after: string;
  /** What it got. */
  readonly added: string;
  readonly timesCooked: FrontmatterValue | undefined;
}

/** A file without an id gets one as it is merged. */
function keyOf(data: VaultDataLayer, noteId: string): string {
  return data.getFile(noteId)?.id ?? noteId;
}

/** By the first notes. */
const halfMerges = new WeakMap<VaultDataLayer, Map<string, HalfMerge>>();

function halfMergesOf(data: VaultDataLayer): Map<string, HalfMerge> {
  const known = halfMerges.get(data) ?? new Map<string, HalfMerge>();
  halfMerges.set(data, known);
  return known;
}

/**
 * What the first note says, where an earlier try has brought that over and only the rest is left to do. Null where it has to be
 * brought: whoever has written there since wants the new words, and not the old ones as well.
 */
async function goOnWith(data: VaultDataLayer, sourceId: string, targetId: string): Promise<string | null> {
  const half = halfMergesOf(data).get(keyOf(data, sourceId));
  if (half?.targetId !== keyOf(data, targetId)) return null;
  const { text, before, after, added, timesCooked } = half;
  const isHeldBy = (body: string) => body === after || (added !== "" && body.includes(added));
  if ((await readPresentText(data, sourceId)) === text && isHeldBy(await readPresentText(data, targetId))) return text;
  await data.reviseNote(targetId, SOURCE, (body) =>
    isHeldBy(body) ? { body: body === after ? before : body.replace(added, () => ""), fields: { timesCooked } } : null,
  );
  halfMergesOf(data).delete(keyOf(data, sourceId));
  return null;
}

interface Joining {
  readonly sourceId: string;
  readonly targetId: string;
  readonly source: NoteRecord;
  readonly target: NoteRecord;
  readonly agreed: WordGuard | null | undefined;
}

/** Writes the words of one note into the other, and gives them as they were. */
async function joinWords(
  data: VaultDataLayer,
  { sourceId, targetId, source, target, agreed: given }: Joining,
): Promise<string> {
  await data.keepPartsApart(sourceId, targetId);
  const text = await readPresentText(data, sourceId);
  const lost = data.guardLost(sourceId, targetId);
  // The other note becomes as private with the same write.
  const agreed = lost === "private" ? lost : (given ?? null);
  const going = movedNote({ ...source, content: text }, target.frontmatter);
  const { text: moved } = await data.carryText(going.content, {
    from: sourceId,
    to: targetId,
    source: SOURCE,
    agreed,
  });
  let [before, added] = ["", ""];
  let timesCooked: FrontmatterValue | undefined;
  await data.reviseNote(targetId, SOURCE, (body, frontmatter) => {
    before = body;
    timesCooked = frontmatter["timesCooked"];
    return {
      body: joinNotes(body, withoutEmbeds(data, moved, { of: targetId, in: sourceId }), (own, words) => {
        added = withDefinitions(words, words, own).trim();
        return joinBodies(data, own, added, { of: sourceId, in: targetId });
      }),
      fields: mergeNoteFields(frontmatter, going),
    };
  });
  const after = await readPresentText(data, targetId);
  halfMergesOf(data).set(keyOf(data, sourceId), {
    targetId: keyOf(data, targetId),
    text,
    before,
    after,
    added,
    timesCooked,
  });
  return text;
}

/** With what is being typed, and what another program has just written. */
async function readPresentText(data: VaultDataLayer, noteId: string): Promise<string> {
  let text = "";
  await data.reviseNote(noteId, SOURCE, (body) => {
    text = body;
    return null;
  });
  return text;
}

interface Embedded {
  readonly of: string;
  readonly in: string;
}

/** The places where a text shows all of a note. A part of itself a note may show, too. */
function findEmbeds(data: VaultDataLayer, body: string, embedded: Embedded): WikilinkSpan[] {
  return findWikilinks(body).filter(({ raw, isTransclusion }) => {
    const { heading, block } = parseWikilinkTarget(raw);
    const isWhole = isTransclusion && !heading && !block;
    return isWhole && data.resolveTitle(withoutAlias(raw), { sourceNoteId: embedded.in }) === embedded.of;
  });
}

/** A note can't show itself: what would is a link. */
function withoutEmbeds(data: VaultDataLayer, body: string, embedded: Embedded): string {
  return findEmbeds(data, body, embedded).reduceRight(
    (text, { start }) => text.slice(0, start) + text.slice(start + 1),
    body,
  );
}

/** Puts a text below another, or where that showed it before. */
function joinBodies(data: VaultDataLayer, body: string, added: string, embedded: Embedded): string {
  const place = findEmbeds(data, body, embedded).find(({ start, end }) => {
    const isLine = (body[start - 1] ?? "\n") === "\n" && /^[^\S\n]*(?:\n|$)/.test(body.slice(end));
    return isLine && added.trim() !== "";
  });
  if (!place) return appendMergedBody(withoutEmbeds(data, body, embedded), added);
  const [before, after] = [body.slice(0, place.start), body.slice(place.end)].map((part) =>
    withoutEmbeds(data, part, embedded),
  );
  const rest = after!.replace(/^(?:[^\S\n]*\n)+|^\s+$/, "");
  return appendMergedBody(before!, added) + (rest === "" ? "" : `\n${rest}`);
}

/** Asks for a destination and merges the note into it. `onMerged` hears of the destination, also after another try. */
export async function mergeOpenNote(
  data: VaultDataLayer,
  sourceId: string,
  onMerged: (targetId: string) => void,
): Promise<void> {
  const source = data.getFile(sourceId);
  if (!source) return;
  const target = await chooseMergeTarget(source, data.listFiles());
  if (!target) return;
  const targetTitle = mergeNoteTitle(target);
  const place = { folder: target.subdir, private: true };
  const agreed = data.guardLost(sourceId, source.private ? place : target.id);
  const isForOthers = !source.private && !agreed && !isWithheld(target);
  const changes = [
    source.private && (await whatHidingDoes(data, target.id)).message,
    agreed && (await whatWordsLose(data, agreed, sourceId, target.id)),
    isForOthers && (await whoElseReads(data, source, target)),
  ];
  const isSure = await showConfirmDialog({
    heading: `Merge “${mergeNoteTitle(source)}” into “${targetTitle}”?`,
    message: [
      "The source content will be appended to the destination. The original source file will then be moved to Trash.",
      ...changes.filter(Boolean),
    ].join(" "),
    confirmText: "Merge and move to Trash",
    cancelText: "Cancel",
    danger: true,
    careful: changes.some(Boolean),
  });
  if (!isSure) return;
  await mergeAndTell({ data, sourceId, targetId: target.id, agreed }, onMerged);
}

async function mergeAndTell(request: MergeRequest, onMerged: (targetId: string) => void): Promise<void> {
  try {
    const { targetTitle, linkFailure } = await mergeNotes(request);
    const links = linkFailure ? ` Not every link leads there yet. ${linkFailure}` : "";
    showToast({ message: `Merged into “${targetTitle}”; the original is in Trash.${links}` });
    onMerged(request.targetId);
  } catch (error) {
    if (error instanceof SourceKeptError) {
      showToast({
        message: "The destination was updated, but the original could not be moved to Trash.",
        detail: { label: "Why?", text: error.message },
        action: { label: "Try again", onClick: () => void mergeAndTell(request, onMerged) },
        duration: 0,
      });
    } else showToast({ message: `Could not merge files: ${messageOf(error)}` });
  }
}

/** Says who can read the words of a note in the other one, and has only that. */
async function whoElseReads(data: VaultDataLayer, source: NoteMeta, target: NoteMeta): Promise<string | null> {
  const { roots } = data.workspacePolicy;
  const [from, to] = await Promise.all([source, target].map(({ subdir }) => sharedFolderOf(roots, subdir)));
  const others = from === to ? null : await othersIn(data, target.subdir);
  return others && `In “${mergeNoteTitle(target)}”, ${others} can read it.`;
}

async function chooseMergeTarget(source: NoteMeta, notes: readonly NoteMeta[]): Promise<NoteMeta | null> {
  const items = lastChangedFirst(notes.filter((note) => note.id !== source.id && isMergeableNote(note))).map((note) => {
    return { title: mergeNoteTitle(note), subdir: note.subdir, detail: notePath(note), note };
  });
  const chosen = await openWhenLoaded(import("./dialogs/template-picker"), ({ showTemplatePickerDialog }) =>
    showTemplatePickerDialog(items, { heading: "Merge into…", placeholder: "Search notes…" }),
  );
  return chosen?.note ?? null;
}
