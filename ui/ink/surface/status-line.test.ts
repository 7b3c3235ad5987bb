/*
 * Checks which of several competing facts the status line tells, and when writing counts as kept
 * on this device alone. Both tables start from one saved session and change only the fields that a
 * case is about, so a row shows what decides its outcome.
 */
import { expect, it } from "vitest";
import { createEmptyInkSheet } from "../../records/ink/ink-document";
import type { InkSessionState } from "../contracts/session";
import { isKeptHere, type StatusSources, statusLine } from "./status-line";

const SAVED: InkSessionState = {
  status: "saved",
  reason: null,
  error: null,
  conflict: null,
  choices: [],
  gesture: false,
  sheet: createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "s" }),
  segmentation: null,
  lastGestureId: null,
  canUndo: false,
  canRedo: false,
  isSafe: true,
};
/**
 * `choices` stays empty as in the saved state, so this conflict alone doesn't count as kept here.
 */
const conflict = (code: string): InkSessionState => ({
  ...SAVED,
  status: "conflict",
  conflict: { status: "conflict", reasons: [{ code }] },
});

// A row holds its title, the sources that differ, the expected text and whether all counts as
// saved. Several rows set two sources at once to pin down which wins.
it.each<[string, Partial<StatusSources>, RegExp, boolean]>([
  ["what is saved", { session: SAVED }, /^Saved$/, true],
  ["a notice before that", { session: SAVED, notice: "Address copied" }, /^Address copied$/, false],
  ["why there is no ink before a notice", { message: "Damaged", notice: "Address copied" }, /^Damaged$/, false],
  [
    "who has to choose",
    { session: conflict("both-changed"), notice: "Address copied" },
    /^This handwriting was/,
    false,
  ],
  ["that sync is still looking", { session: conflict("sync-pending") }, /^Looking for other versions/, false],
  [
    "why nothing can be written, with the cause",
    { session: { ...SAVED, status: "read-only", reason: "inaccessible", error: { message: "No disk" } } },
    /^Writing is paused \(.+: No disk\)$/,
    false,
  ],
])("tells %s", (_, sources, text, isSaved) => {
  // The row's sources are spread last and so replace these defaults.
  const line = statusLine({
    mode: "editing",
    session: null,
    message: null,
    notice: null,
    hasReadingFlag: true,
    canWriteInk: true,
    ...sources,
  });
  expect(line.text).toMatch(text);
  expect(line.isSaved).toBe(isSaved);
});

// The two conflicts differ only in `choices`, which decides the result.
it.each<[string, Partial<InkSessionState>, boolean]>([
  ["saved", {}, false],
  ["refused by the disk", { status: "failed" }, true],
  ["in conflict with what another program wrote", { status: "conflict", choices: ["keep", "discard"] }, true],
  ["on a page of which sync holds two versions", { status: "conflict" }, false],
])("knows of writing that only this device has: %s", (_, state, isHere) => {
  expect(isKeptHere({ ...SAVED, ...state })).toBe(isHere);
});
