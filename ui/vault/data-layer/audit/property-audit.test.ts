/*
 * Checks recorded property changes end to end on an in-memory vault: the note's text, the event
 * kept for each change, recovery after a crash or a failed write, and the pruning and export of
 * histories. The tests change note "a" through `_mutateAuditedProperties` with options from
 * audit(), then read the ledger back through eventsOf(). Revisions chain the calls: a change has
 * to name the properties revision that the one before it left, beginning with FIRST. Vaults from
 * open() are shut down after the test.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { canonicalJson } from "../../../../shared/json/canonical-json";
import { sha256Hex } from "../../../../shared/json/digest";
import type { NoteFrontmatter } from "../../../note/text/records";
import { writeAuditRecoveryJournal } from "../../../records/audit/journal";
import { propertyAuditJournalPath, propertyAuditPath } from "../../../records/audit/limits";
import type { AuditedProperty, PropertyAudit } from "../operations/audit";
import { openTestVault, type TestVault } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  // splice(0) empties the shared list as it hands the vaults over, so the next test doesn't shut
  // them down again.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const NOTE = "---\nid: a\ntitle: A\nprice: 1\n# mine\nmood: good\n---\nText";
/**
 * Leaves `updated` out of the hash. A write sets that field anew, so with it no caller could work
 * out the revision that a change will leave.
 */
const revisionOf = (_meta: unknown, { updated: _, ...properties }: NoteFrontmatter) =>
  sha256Hex(canonicalJson(properties));
/**
 * Has to list the same properties as NOTE. The "# mine" line is a YAML comment and doesn't count.
 */
const FIRST = revisionOf(null, { id: "a", title: "A", price: 1, mood: "good" });

const event = (eventId: string): AuditedProperty => ({
  eventId,
  actor: "automation",
  origin: "tabular-import",
  policyId: "prices",
  routineId: "r1",
  runId: "run-1",
});
/**
 * Only price gets an event. The default revision fits a note that nothing has changed yet; later
 * changes have to pass their own.
 */
const audit = (eventId: string, expectedPropertiesRevision = FIRST): PropertyAudit => ({
  expectedPropertiesRevision,
  propertiesRevision: revisionOf,
  auditedProperties: { price: event(eventId) },
  changeOrigin: "import",
  changeRunId: "run-1",
});

/**
 * Gives an empty list both without a ledger and without price in it, so "nothing recorded" can be
 * compared with [].
 */
const eventsOf = async ({ data }: TestVault) =>
  (await data.readPropertyAudit("a"))?.record.properties["price"]?.events.map(({ id, value }) => [id, value]) ?? [];

it("changes properties and keeps who did it, for a note that is what the caller has seen", async () => {
  const vault = await open({ "A.md": NOTE });
  const { data, text, paths } = vault;
  const changes: unknown[] = [];
  data.onVaultChange((change) => changes.push(change.changes));
  // An undefined value removes the property: the mood line goes, while the comment line above it
  // stays in the file.
  const first = await data._mutateAuditedProperties("a", { price: 2, mood: undefined }, audit("e1"));
  expect(first).toMatchObject({ status: "updated", changedProperties: ["price", "mood"] });
  expect(await text("A.md")).toMatch(/^---\nid: a\ntitle: A\nupdated: .*\nprice: 2\n# mine\n---\nText$/);
  expect(changes).toMatchObject([[{ id: "a", origin: "import", runId: "run-1" }]]);

  // audit() falls back to FIRST here, but the change above has moved the note on, so the call is
  // refused and "e2" stays free for use below.
  const stale = await data._mutateAuditedProperties("a", { price: 3 }, audit("e2"));
  expect(stale.status).toBe("stale");
  const next = audit("e2", first.propertiesRevision);
  // Price is 2 already, so no event is recorded and the revision stays. That is why the next call
  // can pass the same options again.
  expect((await data._mutateAuditedProperties("a", { price: 2 }, next)).status).toBe("unchanged");
  await data._mutateAuditedProperties("a", { price: "3" }, next);
  expect(await eventsOf(vault)).toEqual([
    ["e1", 2],
    ["e2", "3"],
  ]);
  expect((await paths()).filter((path) => path.includes("state/property-audit"))).toEqual([]);
  // The newest event comes first and the baseline last. Each previousValue is the value one entry
  // further down: 2 from e1, 1 from the baseline.
  expect((await data.getPropertyAuditHistory("a", { property: "price" })).items).toMatchObject([
    { kind: "event", id: "e2", previousValue: 2, routineUnavailable: true },
    { kind: "event", id: "e1", previousValue: 1 },
    { kind: "baseline", value: 1 },
  ]);
});

it("leaves the change and its record both or neither, wherever the application dies", async () => {
  const outcomes = new Set<string>();
  // Kills a fresh vault one step later in each round. The loop has no bound of its own and ends
  // once the change completes before the chosen step is reached.
  for (let step = 1; ; step += 1) {
    const fs = new MemoryVaultFs({ "A.md": NOTE });
    // Never shut down: it is dead.
    const { data } = await openTestVault(fs);
    const mutated = data._mutateAuditedProperties("a", { price: 2 }, audit("e1"));
    // True when the change finished first, false when the file system stopped at the step.
    const isDone = await Promise.race([mutated.then(() => true), fs.stopAt(step).then(() => false)]);
    const later = await open(fs.restart());
    // The note decides what the ledger has to say: with price 2 there must be exactly e1, with
    // price 1 no event.
    const note = (await later.text("A.md"))!.includes("price: 2");
    expect(await eventsOf(later), `killed before step ${step}`).toEqual(note ? [["e1", 2]] : []);
    expect(later.data.index.getNoteMeta("a")?.custom?.["price"]).toBe(note ? 2 : 1);
    // Opening the vault again has to settle the journal, whichever way it went.
    expect(await later.text(propertyAuditJournalPath("a"))).toBeNull();
    outcomes.add(String(note));
    if (isDone) break;
  }
  // Both results must have occurred, or the rounds would have shown only one side of the write.
  expect(outcomes.size).toBe(2);
});

it("finishes what a failure interrupted before the next change", async () => {
  const vault = await open({ "A.md": NOTE });
  const { data, fs } = vault;
  // Fails only the creation of the ledger file. The note has been written by then, so the next
  // change must name the revision with price 2.
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "writeNew" && path.startsWith(".quimbel/property-audit")) throw new Error("The disk is full.");
  };
  await expect(data._mutateAuditedProperties("a", { price: 2 }, audit("e1"))).rejects.toThrow("The disk is full.");
  fs.beforeStep = null;
  const revision = revisionOf(null, { id: "a", title: "A", price: 2, mood: "good" });
  // Records the interrupted e1 before it adds its own event, hence the order e1, e2.
  const second = await data._mutateAuditedProperties("a", { price: 3 }, audit("e2", revision));
  expect(second.status).toBe("updated");
  expect((await eventsOf(vault)).map(([id]) => id)).toEqual(["e1", "e2"]);
});

it("leaves alone what it can't make out, and finishes the rest", async () => {
  const fs = new MemoryVaultFs({ "A.md": NOTE, "B.md": NOTE.replace("id: a", "id: b") });
  const journal = {
    version: 1,
    id: "j",
    notePath: "A.md",
    createdAt: "2026-01-01T00:00:00.000Z",
    stage: "note-written",
    expectedPropertiesRevision: "r",
    ledgerBeforeRevision: null,
    ledgerAfterRevision: null,
  } as const;
  // A journal entry that says price went from 7 to `after`. Recovery compares both values with
  // what the note holds.
  const change = (after: number) => ({
    property: "price",
    before: { present: true, value: 7 },
    after: { present: true, value: after },
    baseline: null,
    event: null,
  });
  // Note "a" holds 1, which is neither 7 nor 8, so its journal can't be settled. For "b" the value
  // after is 1, which matches the note.
  await writeAuditRecoveryJournal(fs, { ...journal, noteId: "a", changes: [change(8)] });
  await writeAuditRecoveryJournal(fs, { ...journal, noteId: "b", notePath: "B.md", changes: [change(1)] });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { data, text } = await open(fs);
  expect(await text(propertyAuditJournalPath("a"))).not.toBeNull();
  expect(await text(propertyAuditJournalPath("b"))).toBeNull();
  // Opening the vault only passes over the unclear journal, but asking for recovery outright fails
  // while it is there.
  await expect(data.recoverPropertyAuditMutations()).rejects.toMatchObject({
    code: "property-audit-recovery-ambiguous",
  });
});

it("stores a history only over the one that the caller knows", async () => {
  const vault = await open({ "A.md": NOTE });
  const { data, fs } = vault;
  await data._mutateAuditedProperties("a", { price: 2 }, audit("e1"));
  const { record, revision } = (await data.readPropertyAudit("a"))!;
  const steps = fs.steps;
  const heard = vi.fn();
  data.index.subscribeVaultFile(propertyAuditPath("a"), heard);
  // The same record gives the same revision, so nobody is told and only a few steps are spent on
  // the disk.
  expect((await data.writePropertyAudit("a", record, { expectedRevision: revision })).revision).toBe(revision);
  expect(heard).not.toHaveBeenCalled();
  expect(fs.steps - steps).toBeLessThan(5);
  const stale = { code: "property-audit-stale" };
  // Null says that the caller knows of no history. There is one, so this is stale too.
  await expect(data.writePropertyAudit("a", record, { expectedRevision: null })).rejects.toMatchObject(stale);
});

it("keeps fewer events once the person has confirmed it, and exports them before", async () => {
  const vault = await open({ "A.md": NOTE });
  const { data } = vault;
  let revision = FIRST;
  // Prices 2 to 5 make four events, e2 to e5, each based on the revision that the last result
  // returned.
  for (let price = 2; price < 6; price += 1) {
    const result = await data._mutateAuditedProperties("a", { price }, audit(`e${price}`, revision));
    revision = result.propertiesRevision;
  }
  const csv = await new Response(data.exportPropertyAuditHistory(["prices"])).text();
  expect(csv.trim().split("\r\n")).toHaveLength(6);
  // Throws at once instead of returning a stream that fails later, so the call is wrapped in a
  // function.
  expect(() => data.exportPropertyAuditHistory([])).toThrow(RangeError);

  const changes = [{ property: "price", policyId: "prices", keepLatest: 1 }];
  await expect(data.applyPropertyAuditRetention(changes, {} as never)).rejects.toThrow("explicit confirmation");
  // Keeping one of four events leaves three to prune. The preview only counts: four are still
  // there afterwards.
  expect(await data.previewPropertyAuditRetention(changes)).toMatchObject({ affectedNotes: 1, eventsToPrune: 3 });
  expect(await eventsOf(vault)).toHaveLength(4);
  await data.applyPropertyAuditRetention(changes, { confirmed: true });
  expect(await eventsOf(vault)).toEqual([["e5", 5]]);
  // A second run finds nothing more to prune and must leave the revision as it is.
  const before = (await data.readPropertyAudit("a"))!.revision;
  await data.applyPropertyAuditRetention(changes, { confirmed: true });
  expect((await data.readPropertyAudit("a"))!.revision).toBe(before);
});
