/*
 * Brings the vault's link records up to date and then stores one binding for each link key it
 * finds. The first pass compares every listed note with its file and collects index changes in one
 * batch. That batch is committed before the second pass, because bindings are computed from the
 * links the index then holds. The results are merged into the binding document in one change,
 * after which the index recomputes where links lead. All phases share one set of counters, and
 * each progress report also checks the abort signal and the workspace guard.
 */
import { Slices } from "../../../../shared/slices";
import {
  createLinkBindingPreparation,
  createTargetLinkBinding,
  createUnresolvedLinkBinding,
  linkBindingKey,
} from "../../../note/links/link-bindings";
import type { LinkBinding } from "../../../note/links/records";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { noteTitleKey } from "../../../note/title-key";
import { createIndexChangeBatch } from "../../index/change-batch";
import { notePath } from "../../index/path-rules";
import type { DuplicateNoteIdEntry, NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type {
  AmbiguousTitleBucket,
  SharingPreparationProgress,
  SharingPreparationReport,
} from "../operations/bindings";
import type { VaultLinkBindings } from "./vault-link-bindings";

export interface SharingPreparationOptions {
  /**
   * Looked at when progress is reported, so an abort takes effect at the next report and not in
   * the middle of a file.
   */
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: SharingPreparationProgress) => void;
}

/** Binds every link of the vault to the note it means now. What is bound meanwhile stays as it is. */
export async function prepareVaultForSharing(
  data: DataLayerInternals,
  bindings: VaultLinkBindings,
  { signal, onProgress }: SharingPreparationOptions = {},
): Promise<SharingPreparationReport> {
  const { index } = data;
  if (data.deps.deferSourceReconciliation) await data.reconcileStartupSources();
  if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
  const assertWorkspace = data.workspace.guard();
  // Stamps every binding computed in this run. The write compares it with the `updatedAt` of what
  // is stored by then: with a start at 10:00:00, a binding from 09:59:00 is replaced and one from
  // 10:00:05 stays. ISO times in UTC sort as text, so comparing strings is enough.
  const startedAt = new Date(data.now()).toISOString();
  const listed = index.listNoteMeta();
  const counts = {
    totalNotes: listed.length,
    processedNotes: 0,
    bodyReadCount: 0,
    repairedLinkRecordCount: 0,
    bindingCount: 0,
    unresolvedCount: 0,
  };
  // Throws before it tells the listener, so nobody hears of progress in a run that has been
  // stopped. The listener gets a copy of the counters, which later steps don't change.
  const report = (phase: SharingPreparationProgress["phase"]) => {
    signal?.throwIfAborted();
    assertWorkspace();
    onProgress?.({ phase, ...counts });
  };

  report("checking-index");
  const batch = createIndexChangeBatch();
  const slices = new Slices();
  try {
    for (const { id } of listed) {
      const repaired = await repairLinkRecord(data, id, batch);
      // A note whose file is gone counts as repaired, but not as read.
      if (repaired !== "none") counts.repairedLinkRecordCount += 1;
      if (repaired === "read") counts.bodyReadCount += 1;
      counts.processedNotes += 1;
      report("checking-index");
      if (slices.due()) await slices.rest();
    }
  } finally {
    // Runs on an abort or an error, too, so that the repairs made up to then still reach the
    // index.
    await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }

  // Listed anew, because the repairs may have changed which notes there are. `noteCount` and the
  // ambiguous titles come from this list, `totalNotes` from the one before the repairs.
  const notes = index.listNoteMeta();
  const duplicateNoteIds = await collectDuplicateNoteIds(data);
  const duplicates = new Set(duplicateNoteIds.map(({ id }) => id));
  const records: LinkBinding[] = [];
  for (const { id } of notes) {
    records.push(...bindLinksOf(data, bindings, id, duplicates, startedAt));
    if (slices.due()) await slices.rest();
  }
  // Preliminary numbers for the next reports, taken from this run's records alone. After the
  // write, those of the whole document replace them.
  counts.bindingCount = records.filter(({ state }) => state === "target").length;
  counts.unresolvedCount = records.length - counts.bindingCount;
  report("resolving-bindings");
  report("writing-bindings");
  const { value: generation } = await bindings.document.change((draft) => {
    // A key without a stored binding compares as empty text, which sorts before any time, so its
    // record is always put.
    for (const record of records) {
      // The person has linked this anew since.
      if ((draft.get(record.key)?.updatedAt ?? "") < startedAt) draft.put(record);
    }
    // Counted over the whole draft, so bindings that this run didn't touch are included.
    // Tombstones go into neither number: 5 targets, 2 unresolved and 3 tombstones give 5 and 2.
    let [bindingCount, unresolvedCount] = [0, 0];
    for (const { state } of draft.all()) {
      if (state === "target") bindingCount += 1;
      if (state === "unresolved") unresolvedCount += 1;
    }
    const preparation = createLinkBindingPreparation({
      generation: (draft.preparation?.generation ?? 0) + 1,
      preparedAt: new Date(data.now()).toISOString(),
      bindingCount,
      unresolvedCount,
    });
    draft.prepare(preparation);
    return preparation;
  });
  // Must follow the write, since the backlinks are rebuilt here for all notes and listeners are
  // told that any link may have changed.
  await bindings.changed(null);
  counts.bindingCount = generation.bindingCount ?? counts.bindingCount;
  counts.unresolvedCount = generation.unresolvedCount ?? counts.unresolvedCount;
  report("complete");
  const { totalNotes: _, processedNotes: processedNoteCount, ...rest } = counts;
  return {
    generation,
    noteCount: notes.length,
    processedNoteCount,
    ...rest,
    ambiguousTitleBuckets: collectAmbiguousTitles(notes),
    duplicateNoteIds,
  };
}

/** Makes sure that the index knows the links that a note's file holds. */
async function repairLinkRecord(
  data: DataLayerInternals,
  noteId: string,
  batch: ReturnType<typeof createIndexChangeBatch>,
): Promise<"none" | "gone" | "read"> {
  const { index, backgroundFs } = data;
  const meta = index.getNoteMeta(noteId);
  if (!meta) return "none";
  const path = notePath(meta);
  // A failing stat is treated like a missing file, and so is a folder at this path: both are
  // passed to the index as a deletion.
  const stat = await backgroundFs.stat(path).catch(() => null);
  if (stat?.kind !== "file") {
    await index.reindexVaultPath(backgroundFs, path, "deleted", batch);
    return "gone";
  }
  // An unchanged time isn't enough on its own. A note whose link specs the index lacks is read
  // again as well.
  if (stat.modifiedAt === meta.lastModified && index.links.getFileReferenceSpecs(noteId)) return "none";
  await index.reindexVaultPath(backgroundFs, path, "modified", batch, { authoritative: true });
  return "read";
}

/**
 * Yields one binding per link key. A usable target is kept without a new lookup, so the link stays
 * with its note even if the title would now lead elsewhere; just the time is renewed.
 */
function* bindLinksOf(
  { index }: DataLayerInternals,
  bindings: VaultLinkBindings,
  noteId: string,
  duplicates: ReadonlySet<string>,
  updatedAt: string,
): Generator<LinkBinding> {
  // Links written differently can share a key, and a second record for it would be counted twice.
  const seen = new Set<string>();
  for (const raw of index.links.getOutgoingLinkMap(noteId).keys()) {
    const link = parseWikilinkTarget(raw);
    if (link.target.trim() === "") continue;
    const { key } = linkBindingKey(noteId, link);
    if (seen.has(key)) continue;
    seen.add(key);
    const known = bindings.document.get(key);
    // An id that several files carry doesn't say which of them is meant, so neither end of a
    // binding may have one. A link bound to such an id is looked up again below, and ends as
    // unresolved if the new target is no better.
    const isUsable = (binding: LinkBinding | null) =>
      binding?.state === "target" && !duplicates.has(noteId) && !duplicates.has(binding.target.noteId);
    if (known?.state === "target" && isUsable(known)) {
      yield createTargetLinkBinding(noteId, link, known.target, { updatedAt });
      continue;
    }
    // A binding that led nowhere was decided so; only a link without one is looked up.
    const found = known && known.state !== "target" ? null : bindings.resolve(noteId, link, updatedAt);
    yield found && isUsable(found) ? found : createUnresolvedLinkBinding(noteId, link, { updatedAt });
  }
}

/**
 * The index's candidates are checked on disk first, because some may no longer exist. Of three
 * candidates with two files left, a group of two is reported; with one left, the id is no
 * duplicate.
 */
async function collectDuplicateNoteIds({ index, backgroundFs }: DataLayerInternals): Promise<DuplicateNoteIdEntry[]> {
  const groups: DuplicateNoteIdEntry[] = [];
  for (const { id, candidates } of index.listDuplicateNoteIds()) {
    const present = await backgroundFs.statMany(candidates.map(({ path }) => path));
    const files = candidates.filter(({ path }) => present.get(path)?.kind === "file");
    if (files.length > 1) groups.push({ id, candidates: files.sort((a, b) => a.path.localeCompare(b.path)) });
  }
  return groups.sort((a, b) => a.id.localeCompare(b.id));
}

/**
 * Groups by title key, so titles that differ in spelling but share a key fall together. The bucket
 * shows the title of its first note in list order.
 */
function collectAmbiguousTitles(notes: readonly NoteMeta[]): AmbiguousTitleBucket[] {
  const buckets = new Map<string, NoteMeta[]>();
  for (const meta of notes) {
    const key = noteTitleKey(meta.title);
    if (key === "") continue;
    const bucket = buckets.get(key);
    if (bucket) bucket.push(meta);
    else buckets.set(key, [meta]);
  }
  const ambiguous = [...buckets.values()].filter((bucket) => bucket.length > 1);
  return ambiguous
    .map((bucket) => ({
      title: bucket[0]!.title,
      candidates: bucket
        .map((meta) => {
          const { id, title, subdir, filename } = meta;
          // Spreading `false` adds nothing, so the entry has no `private` field where the note has
          // none.
          const isPrivate = meta.private !== undefined && { private: meta.private };
          return { id, title, path: notePath(meta), subdir, filename, ...isPrivate };
        })
        .sort((a, b) => a.path.localeCompare(b.path)),
    }))
    .sort((a, b) => a.title.localeCompare(b.title));
}
