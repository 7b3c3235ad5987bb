/*
 * Merges three versions of a canvas file into bytes to store, or reports a conflict that carries
 * the incoming bytes. The versions are decoded and compared as whole canvases first; where
 * contents overlap, the words typed on both sides are joined and the comparison runs again. Layout
 * that the merge drops may go along as a backup.
 */
import { jsonEqual } from "../../../shared/json/values";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { joinTypedWords } from "../../note-session/canvas-words";
import { encodeCanvasFile } from "../../records/canvas/canvas-file";
import { type CanvasMergeResult, mergeCanvasThreeWay } from "../../records/canvas/three-way-merge";
import type { MergeBackup, MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { readJson } from "./json-merge";

const LOST_TO_DELETION = "Canvas deletion won over geometry-only changes; preserve the exact losing branch";
const INCOMING_LOST_TO_DELETION = "Preserve incoming Canvas geometry lost to deletion";
const UNSTAMPED =
  "Canvas legacy layout fallback preserved local bytes before applying layout from the accepted server head";
const STAMPED = "Canvas stamped layout merge preserved the discarded local layout branch";

export function mergeCanvasFile(request: MergeRequest): MergeOutcome {
  const { ours, theirs, acceptedIncoming = false } = request;
  // A base that can't be read stops the merge just as a side does, since the comparison needs all
  // three.
  const values = [request.base, ours, theirs].map((bytes) => readJson(decodeUtf8(bytes) ?? ""));
  if (values.includes(undefined)) {
    return conflict("invalid utf-8 or JSON prevents Canvas semantic merge", theirs);
  }
  const [base, left, right] = values;
  // Both rounds measure against the same base; the second one gets the two sides with their words
  // joined.
  const merge = (mine: unknown, other: unknown) =>
    mergeCanvasThreeWay(base, mine, other, { acceptedIncoming, allowDeletionOverLayout: true });
  const atOnce = merge(left, right);
  const isContested = atOnce.classification.classification === "overlapping-content";
  // The comparison has read all three as canvases.
  const merged = isContested ? merge(...joinTypedWords(...([base, left, right] as Canvases))) : atOnce;
  if (merged.kind === "conflict") return conflict(merged.reason, theirs);
  const { classification, changedSide } = merged.classification;
  // With joined words, neither side's file is the one that holds all.
  if (!isContested) {
    // The bytes of a side go out as they came, without being encoded anew.
    if (classification === "identical") return { kind: "clean", bytes: theirs };
    if (classification === "one-sided") return { kind: "clean", bytes: changedSide === "ours" ? ours : theirs };
  }
  // Equal values may still differ in bytes, such as by spacing. Where the result says what the
  // incoming file says, that file's own bytes are kept.
  const isTheirs = classification === "mixed-legacy" && jsonEqual(merged.value, right);
  const localBackup = backupOf(merged, request);
  return {
    kind: "clean",
    bytes: isTheirs ? theirs : encodeCanvasFile(merged.value),
    ...(localBackup && { localBackup }),
  };
}

type Canvases = Parameters<typeof joinTypedWords>;
type CleanCanvas = Extract<CanvasMergeResult, { kind: "clean" }>;

/** What the merge leaves behind: places that somebody gave to cards. */
function backupOf(merged: CleanCanvas, { ours, theirs }: MergeRequest): MergeBackup | null {
  const { discardedLocalLayout, discardedIncomingLayout, discardedDeletionLayout } = merged;
  // If local layout was discarded, ours is the main backup, and theirs is added when incoming
  // layout was lost as well. Otherwise theirs is the main one.
  if (discardedDeletionLayout) {
    const additional = [{ bytes: theirs, reason: INCOMING_LOST_TO_DELETION }];
    return {
      bytes: discardedLocalLayout ? ours : theirs,
      reason: LOST_TO_DELETION,
      required: true,
      ...(discardedLocalLayout && discardedIncomingLayout && { additional }),
    };
  }
  // Without a deletion, incoming layout that was dropped brings no backup.
  if (!discardedLocalLayout) return null;
  return { bytes: ours, reason: merged.classification.classification === "mixed-legacy" ? UNSTAMPED : STAMPED };
}

function conflict(reason: string, conflictBytes: Uint8Array): MergeOutcome {
  return { kind: "conflict", reason, conflictBytes };
}
