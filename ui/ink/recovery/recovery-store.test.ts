/*
 * Tries the store and the encoder against an IndexedDB in memory, which the first import puts in
 * place of the global one. The helpers build a chain of changes that differ in the page's line
 * height and wrap them in a checkpoint. Each opened store gets a vault key of its own, so tests
 * that share the global database don't meet each other's ink. The last two tests leave the store
 * out and look at the encoded parts themselves.
 */
import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { sha256Hex } from "../../../shared/json/digest";
import { createEmptyInkSheet, encodeInkDocument } from "../../records/ink/ink-document";
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { diffInkSheets } from "../changes/changes";
import type { InkChange } from "../contracts/change";
import type { InkCheckpointInput, InkCheckpointParts } from "../contracts/recovery";
import { decodeInkCheckpoint, InkCheckpointEncoder } from "./checkpoint-codec";
import { createRecoveryStore } from "./recovery-store";

const BASE = createEmptyInkSheet({ id: "sheet", paragraphId: "p", styleId: "pen" });
/**
 * One array for all checkpoints, as the encoder recognises its base by identity.
 */
const BASE_BYTES = encodeInkDocument(BASE);
const PORTS = { checkRun: () => {} };

function withRows(sheet: InkSheet, lineHeight: number): InkSheet {
  return validateInkSheet({ ...sheet, page: { ...sheet.page, lineHeight } });
}

/**
 * `edits(110, 120)` gives one change from the base to 110 and one from 110 to 120, and the sheet
 * with 120. Every height must differ from the one before, or there is no change to return.
 */
function edits(...lineHeights: number[]): { readonly sheet: InkSheet; readonly changes: InkChange[] } {
  let sheet = BASE;
  const changes = lineHeights.map((lineHeight) => {
    const before = sheet;
    sheet = withRows(sheet, lineHeight);
    return diffInkSheets(before, sheet)!;
  });
  return { sheet, changes };
}

/**
 * The generation is the number of changes unless given, which is where the 1 and 2 in the
 * `acknowledge` calls come from.
 */
function checkpoint(changes: readonly InkChange[], given: Partial<InkCheckpointInput> = {}): InkCheckpointInput {
  return {
    sheetId: "sheet",
    checkpointId: "one",
    generation: changes.length,
    baseBytes: BASE_BYTES,
    baseRevision: `sha256:${sha256Hex(BASE_BYTES)}`,
    lifecycleRevision: "legacy",
    changes,
    run: null,
    ...given,
  };
}

let vaults = 0;

function openStore(factory = indexedDB) {
  vaults += 1;
  const options = { factory, key: `vault ${vaults}`, assertActive: () => {}, now: () => 7, ...PORTS };
  // A reopened store has the same vault and database but an empty encoder and no part keys, as
  // after a restart.
  return { store: createRecoveryStore(options), reopen: () => createRecoveryStore(options) };
}

it("gives unsaved ink back to the next start, and forgets exactly the checkpoint that was saved", async () => {
  const { store, reopen } = openStore();
  const { changes, sheet } = edits(110, 120);
  await store.put(checkpoint(changes.slice(0, 1)), null);
  // Names "one" as the checkpoint it replaces, so that one isn't kept aside and the list below has
  // a single entry.
  await store.put(checkpoint(changes, { checkpointId: "two", reviewRequired: true }), "one");
  const later = reopen();
  const read = await later.read("sheet");
  expect(read).toMatchObject({ status: "ready", record: { sheet, changes, reviewRequired: true, base: BASE } });
  expect(await later.list()).toEqual([{ sheetId: "sheet", checkpointId: "two", savedAt: 7 }]);
  // "one" has been replaced by now, so nothing matches and "two" must stay.
  expect(await later.acknowledge("sheet", "one", 1)).toBe(false);
  expect(await later.acknowledge("sheet", "two", 2)).toBe(true);
  expect(await later.read("sheet")).toEqual({ status: "missing" });
  expect(await later.list()).toEqual([]);
});

it("keeps a checkpoint aside that the new one doesn't follow", async () => {
  const { store, reopen } = openStore();
  await store.put(checkpoint(edits(110).changes), null);
  const later = reopen();
  // Null says that the writer knew of no earlier checkpoint, though "one" is there.
  await later.put(checkpoint(edits(150).changes, { checkpointId: "other" }), null);
  const entries = await later.list();
  expect(entries.map(({ checkpointId }) => checkpointId).sort()).toEqual(["one", "other"]);
  const aside = entries.find(({ checkpointId }) => checkpointId === "one")!;
  // The entry's `sheetId` is the place where the ink was put aside, not the plain "sheet", which
  // now leads to "other".
  expect(await later.read(aside.sheetId)).toMatchObject({ record: { sheet: { page: { lineHeight: 110 } } } });
  expect(await later.acknowledge(aside.sheetId, "one", 1)).toBe(true);
  expect(await later.read("sheet")).toMatchObject({ record: { sheet: { page: { lineHeight: 150 } } } });
});

it("finds what was kept before the vault's folder was moved, and offers it once", async () => {
  // A database of its own, since `takeOver` looks through the keys of all vaults in it.
  const device = new IDBFactory();
  const { store: old } = openStore(device);
  const { store, reopen } = openStore(device);
  const { changes, sheet } = edits(110);
  await old.put(checkpoint(changes), null);
  const isGone = async () => false;
  await store.takeOver(new Set(["another sheet"]), isGone);
  // Neither call may take anything: the first asks for a different sheet, and in the second the
  // old vault is still there.
  await store.takeOver(new Set(["sheet"]), async () => true);
  expect(await store.list()).toEqual([]);
  await store.takeOver(new Set(["sheet"]), isGone);
  // The page itself stays as it is: the vault may be a copy.
  expect(await store.read("sheet")).toEqual({ status: "missing" });
  const [entry] = await reopen().list();
  expect(await store.read(entry!.sheetId)).toMatchObject({ status: "ready", record: { sheet } });
  expect(await store.acknowledge(entry!.sheetId, "one", 1)).toBe(true);
  // The old checkpoint is marked by now, so it doesn't come back even after its copy was
  // acknowledged.
  await store.takeOver(new Set(["sheet"]), isGone);
  expect(await store.list()).toEqual([]);
  expect(await old.read("sheet")).toMatchObject({ status: "ready", record: { sheet } });
});

it("encodes only what is new, and the same each time", () => {
  const encoder = new InkCheckpointEncoder();
  const { changes } = edits(110, 120, 130);
  const first = encoder.encode(checkpoint(changes.slice(0, 2)));
  const second = encoder.encode(checkpoint(changes));
  // `toBe` asks for the same object, not equal bytes, because the store's part keys depend on
  // that.
  expect(second.base).toBe(first.base);
  expect(second.changes.slice(0, 2).every((part, index) => part === first.changes[index])).toBe(true);
  // An encoder without any memory has to arrive at the same bytes.
  expect(new InkCheckpointEncoder().encode(checkpoint(changes))).toEqual(second);
});

/**
 * These two let a row alter one field of a real header and leave the others sound.
 */
const json = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
const parse = (bytes: Uint8Array) => JSON.parse(new TextDecoder().decode(bytes));

it.each<[string, (parts: InkCheckpointParts) => Partial<InkCheckpointParts>]>([
  ["a review that is false", ({ header }) => ({ header: json({ ...parse(header), reviewRequired: false }) })],
  [
    "a revision in upper case",
    ({ header }) => ({ header: json({ ...parse(header), baseRevision: `sha256:${"A".repeat(64)}` }) }),
  ],
  ["another sheet", ({ header }) => ({ header: json({ ...parse(header), sheetId: "other" }) })],
  ["an empty change", () => ({ changes: [json([])] })],
  [
    "a record that changes twice",
    ({ changes }) => ({ changes: [json([...parse(changes[0]!), ...parse(changes[0]!)])] }),
  ],
  ["a change of something else", ({ changes }) => ({ changes: [changes[0]!, changes[0]!] })],
])("refuses a checkpoint with %s", (_, damage) => {
  // Each row replaces only the parts it damages. In the last one the same change comes twice: the
  // first moves the line height to 110, so the `before` of the second no longer fits.
  const parts = new InkCheckpointEncoder().encode(checkpoint(edits(110).changes));
  expect(() => decodeInkCheckpoint({ ...parts, ...damage(parts) }, "sheet", PORTS)).toThrow(
    expect.objectContaining({ code: "corrupt" }),
  );
});
