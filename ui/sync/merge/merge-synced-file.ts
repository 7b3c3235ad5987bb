/*
 * Joins two versions of a synced file into one, or says why that can't be done. The path alone
 * decides the kind of a file, and the kind decides which merge gets the bytes; for notes and texts
 * these are decoded first and encoded again at the end. Each way ends in the same shape: a clean
 * outcome with new bytes, or a conflict with a reason. A merge that fails by throwing is turned
 * into a conflict by `attempt`. Nothing is kept between two calls.
 */
import { isInFolder } from "../../../shared/fs/paths";
import { jsonEqual } from "../../../shared/json/values";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { propertyAuditPath } from "../../records/audit/limits";
import { mergePropertyAuditRecords } from "../../records/audit/merge";
import { parsePropertyAuditRecordBytes, serializePropertyAuditRecord } from "../../records/audit/record";
import { mergeExcalidrawDrawing } from "../../records/drawing/merge";
import { isLockedNoteHeader } from "../../records/locked-notes/locked-note-file";
import { parseTasksViewConfig, serializeTasksViewConfig } from "../../records/search/tasks-view";
import { mergeTasksViewConfig } from "../../records/search/tasks-view-merge";
import type { HandwritingMerger, MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { hasColourKeys, syncedFileKind } from "../../records/sync/path-kinds";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { mergeFavouritesReplicas } from "../../vault/favourites/replica";
import { joinLockerRecords, LOCKER_FOLDER, parseLockerRecord } from "../../vault/locked/locker-record";
import { preserveColourKeysOnMerge } from "../../vault/settings/colour-keys";
import { mergeCanvasFile } from "./canvas-file";
import { mergeConflictReports } from "./conflict-reports";
import { encodeJson, mergeJsonDocument, readJson } from "./json-merge";
import { mergeLinkBindingDocument } from "./link-bindings";
import { mergeNoteText, mergePlainText } from "./note-text";
import { mergeTaskOccurrences } from "./task-occurrences";

/** Brings two versions of a file together, each kind of file in its own way. Reads and writes nothing. */
export function mergeSyncedFile(request: MergeRequest, handwriting: HandwritingMerger): MergeOutcome {
  const { path, base } = request;
  if (hasColourKeys(path)) {
    // Both sides are adjusted against the base before anything compares them, so the test for
    // equal bytes in `mergeByKind` sees the adjusted versions.
    const [ours, theirs] = [request.ours, request.theirs].map((side) => preserveColourKeysOnMerge(base, side));
    return mergeByKind({ ...request, ours: ours!, theirs: theirs! }, handwriting);
  }
  return mergeByKind(request, handwriting);
}

/**
 * The kinds fall into two groups, parted by the test for equal bytes. A kind belongs in the first
 * group if even equal versions need a look, as with a note whose id was changed alike on both
 * sides.
 */
function mergeByKind(request: MergeRequest, handwriting: HandwritingMerger): MergeOutcome {
  const { path, base, ours, theirs } = request;
  const kind = syncedFileKind(path);
  // These tell by themselves what became of equal versions.
  switch (kind) {
    case "favourites":
      // The base isn't passed on: the two replicas have to suffice.
      return attempt(request, "invalid or incomplete favourites replica", () => mergeFavouritesReplicas(ours, theirs));
    case "tasks-view":
      return attempt(request, "invalid or incompatible Tasks definitions", () => {
        // An empty base would be no definition to parse, so it is treated like an unknown one.
        const before = base.length === 0 || request.isBaseUnknown ? null : parseTasksViewConfig(base);
        const merged = mergeTasksViewConfig(before, parseTasksViewConfig(ours), parseTasksViewConfig(theirs));
        return serializeTasksViewConfig(merged);
      });
    case "opaque":
      return mergeOpaqueBytes(request);
    case "canvas":
      return sameBytes(ours, theirs) ? clean(theirs) : mergeCanvasFile(request);
    case "ink":
      return handwriting.merge(request);
    case "note":
      return mergeNoteFile(request);
  }
  // From here on equal versions are accepted unread. Two files with the same broken JSON come out
  // clean.
  if (sameBytes(ours, theirs)) return clean(ours);
  switch (kind) {
    case "drawing":
      // In a base without elements, no element can look as if one side had deleted it.
      return mergeExcalidrawDrawing(request.isBaseUnknown ? { ...request, base: EMPTY_DRAWING } : request);
    case "link-bindings":
      return mergeLinkBindingDocument(request);
    case "property-audit":
      return mergePropertyAuditFile(request);
    case "task-occurrences":
      return mergeTaskOccurrences(request);
    case "json":
      return isInFolder(path, LOCKER_FOLDER) ? mergeLockerFile(request) : mergeJsonDocument(request);
    case "conflict-report": {
      const merged = mergeConflictReports(request.isBaseUnknown ? null : base, ours, theirs);
      return merged ? clean(merged) : conflict(request, "unreadable conflict report");
    }
    case "text":
      return mergeTextFile(request);
  }
}

const EMPTY_DRAWING = new TextEncoder().encode('{"elements":[]}');

const clean = (bytes: Uint8Array): MergeOutcome => ({ kind: "clean", bytes });
const conflict = ({ theirs }: MergeRequest, reason: string): MergeOutcome => ({
  kind: "conflict",
  reason,
  conflictBytes: theirs,
});

/**
 * Any exception ends as a conflict with the given reason. The message of the error is dropped, so
 * what the callbacks below throw never reaches the caller.
 */
function attempt(request: MergeRequest, reason: string, merge: () => Uint8Array): MergeOutcome {
  try {
    return clean(merge());
  } catch {
    return conflict(request, reason);
  }
}

/** Files whose inside means nothing here: only one side may have changed them. */
export function mergeOpaqueBytes(request: MergeRequest): MergeOutcome {
  const { base, ours, theirs, isBaseUnknown } = request;
  if (sameBytes(ours, theirs)) return clean(ours);
  // An unknown base may come as empty bytes. Without the flag, an empty version of ours would then
  // pass for unchanged, and theirs would win.
  if (!isBaseUnknown && sameBytes(ours, base)) return clean(theirs);
  if (!isBaseUnknown && sameBytes(theirs, base)) return clean(ours);
  return conflict(request, "binary or unknown file edited on both sides");
}

export function mergePropertyAuditFile(request: MergeRequest): MergeOutcome {
  const reason = "invalid or incompatible property audit records prevent structured merge";
  return attempt(request, reason, () => {
    const [ours, theirs] = [request.ours, request.theirs].map((bytes) => parsePropertyAuditRecordBytes(bytes));
    // The note id inside the record has to lead back to this very path. Otherwise the error
    // becomes a conflict.
    if (propertyAuditPath(ours!.noteId) !== request.path) throw new Error("This is the ledger of another note.");
    return serializePropertyAuditRecord(mergePropertyAuditRecords(ours!, theirs!));
  });
}

/** Without a base nobody could tell a password that was replaced. */
function mergeLockerFile(request: MergeRequest): MergeOutcome {
  const reason = "the password of locked notes was changed on both sides";
  if (request.isBaseUnknown) return conflict(request, reason);
  return attempt(request, reason, () => {
    // Bytes that aren't UTF-8 are read as an empty text and so share the fate of an empty file.
    const [base, ours, theirs] = [request.base, request.ours, request.theirs].map((bytes) =>
      parseLockerRecord(readJson(decodeUtf8(bytes) ?? "")),
    );
    const joined = joinLockerRecords(base!, ours!, theirs!);
    if (!joined) throw new Error("These are different keys.");
    return encodeJson(joined);
  });
}

function mergeNoteFile(request: MergeRequest): MergeOutcome {
  const { path, ours, theirs, isBaseUnknown } = request;
  const texts = [request.base, ours, theirs].map(decodeUtf8);
  const [base, left, right] = texts;
  if (sameBytes(ours, theirs)) {
    // Equal versions still conflict if the base had an id and both now have another: with `a` in
    // the base and `b` on both sides, the reason is "note identity changed". A base without an id,
    // or an unknown one, sets no such condition.
    const id = base == null || isBaseUnknown ? undefined : parseFrontmatter(base).data["id"];
    const isOther = id != null && left != null && !jsonEqual(parseFrontmatter(left).data["id"], id);
    return isOther ? conflict(request, "note identity changed") : clean(ours);
  }
  // Also one that another program has damaged.
  if (texts.some((text) => text != null && isLockedNoteHeader(parseFrontmatter(text).data))) {
    // A lock in any of the three texts, the base included, rules out a merge by lines. A version
    // that only one side changed is still taken whole.
    const outcome = mergeOpaqueBytes(request);
    return outcome.kind === "clean" ? outcome : conflict(request, "locked note changed on both devices");
  }
  // The test is for `null` and not for emptiness, since an empty note is valid text.
  if (base == null || left == null || right == null) return conflict(request, "invalid utf-8 prevents text merge");
  const { acceptedIncoming, oursBy, theirsBy } = request;
  const merged = mergeNoteText({
    path,
    base: isBaseUnknown ? null : base,
    ours: left,
    theirs: right,
    ...(acceptedIncoming && { acceptedIncoming }),
    ...(oursBy !== undefined && { oursBy }),
    ...(theirsBy !== undefined && { theirsBy }),
  });
  if (merged.kind === "conflict") return conflict(request, merged.reason);
  // Turns each property name into a path of one step, the form that JSON files use with more
  // steps.
  const clashes = merged.clashes?.map((name) => [name]);
  return { ...clean(new TextEncoder().encode(merged.text)), ...(clashes && { clashes }) };
}

function mergeTextFile(request: MergeRequest): MergeOutcome {
  const [base, ours, theirs] = [request.base, request.ours, request.theirs].map(decodeUtf8);
  if (base == null || ours == null || theirs == null) return conflict(request, "invalid utf-8 prevents text merge");
  const merged = mergePlainText({ path: request.path, base: request.isBaseUnknown ? null : base, ours, theirs });
  if (merged.kind === "conflict") return conflict(request, merged.reason);
  // Two changes that fit line by line can still leave a comma too few.
  const isBroken = [ours, theirs].every((text) => readJson(text) !== undefined) && readJson(merged.text) === undefined;
  return isBroken && /\.json$/i.test(request.path)
    ? conflict(request, "array edits conflict")
    : clean(new TextEncoder().encode(merged.text));
}
