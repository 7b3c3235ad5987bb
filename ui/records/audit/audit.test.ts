/*
 * Pins down the rules of audit records: what is accepted, how old events are cleared, how replicas
 * merge, how interrupted changes are finished and how a history is read or exported. Small
 * builders make numbered events, records and policies, so that an ID, a value and a minute all
 * follow from one number. Most records pass through validation when they are built, and the tests
 * then compact, merge, recover or query them. Refusals are checked by code, limit or a part of the
 * message, so rewording a message can break a test.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { auditLabel } from "./checks";
import { exportPropertyAuditCsv } from "./export";
import { queryPropertyAuditHistory, summarizeAuditRun } from "./history";
import {
  type AuditRecoveryJournal,
  isAuditEventDurable,
  parseAuditRecoveryJournal,
  readAuditRecoveryJournal,
  recoverPropertyAuditRecord,
  writeAuditRecoveryJournal,
} from "./journal";
import { assertAuditRecordAppendOnly, mergePropertyAuditRecords } from "./merge";
import { assertAuditedMutationOptions } from "./mutation-options";
import {
  parsePropertyAuditRecordBytes,
  propertyAuditRevision,
  serializePropertyAuditRecord,
  validatePropertyAuditRecord,
} from "./record";
import { compactPropertyAuditRecord, previewAuditRetention } from "./retention";
import type { PropertyAuditEvent, PropertyAuditRecord } from "./types";
import { normalizePropertyAuditValue } from "./value";

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * Months count from zero, so this is minutes after midnight UTC on 5 March 2024. Larger numbers
 * roll over into hours: 130 gives 02:10, which keeps long runs of events in order.
 */
const at = (minute: number) => new Date(Date.UTC(2024, 2, 5, 0, minute)).toISOString();
const baseline = { value: "start", capturedAt: at(0) };

/**
 * The changes are spread last, so a test can replace any field, the ID and time included. Without
 * changes, event 2 is e2 with the value 2 at 00:02.
 */
function event(n: number, changes: Partial<PropertyAuditEvent> = {}): PropertyAuditEvent {
  const source = { actor: "local-user", origin: "tabular-import", policyId: "p1" };
  return { id: `e${n}`, value: n, timestamp: at(n), ...source, ...changes };
}

/**
 * Validation runs while the record is built, so a test that wants a malformed one has to write the
 * data out itself.
 */
function record(events: readonly PropertyAuditEvent[], property = "status"): PropertyAuditRecord {
  return validatePropertyAuditRecord(
    { version: 1, noteId: "n1", properties: { [property]: { baseline, events } } },
    "n1",
    true,
  );
}

/**
 * Counts from 1, so that the first event lies a minute after the baseline, which holds minute 0.
 */
const events = (count: number) => Array.from({ length: count }, (_, index) => event(index + 1));
/**
 * The change ID follows from the generation alone, so two policies of one generation share it
 * unless a test replaces it.
 */
const policy = (generation: number, keepLatest: number, policyId = "p1") =>
  ({
    property: "status",
    policyId,
    generation,
    keepLatest,
    changeId: `c${generation}`,
    confirmedAt: at(0),
    confirmed: true,
  }) as const;
/**
 * Gives undefined when the record has no such property, so a missing stream can't pass for an
 * expected list.
 */
const ids = (of: PropertyAuditRecord) => of.properties["status"]?.events.map(({ id }) => id).join();

describe("records", () => {
  /** As the first version wrote it. */
  const STORED = JSON.stringify({
    version: 1,
    noteId: "n1",
    properties: {
      status: {
        baseline: { value: "start", capturedAt: "2024-03-05T00:00:00.000Z" },
        events: [
          {
            id: "e2",
            value: { a: "é", b: [1, null] },
            timestamp: "2024-03-05T00:02:00.000Z",
            actor: "local-user",
            origin: "tabular-import",
            policyId: "p2",
            policyIds: ["constructor", "p2"],
            routineLabel: "Import 👨‍👩‍👧",
          },
          {
            id: "e3",
            value: 3,
            timestamp: "2024-03-05T00:03:00.000Z",
            actor: "local-user",
            origin: "tabular-import",
            policyId: "p1",
          },
        ],
        retention: {
          policies: {
            p1: {
              policyId: "p1",
              generation: 1,
              keepLatest: 1,
              changeId: "c1",
              confirmedAt: "2024-03-05T00:00:00.000Z",
              confirmed: true,
            },
          },
          summaries: {
            p1: {
              policyId: "p1",
              prunedCount: 1,
              firstTimestamp: "2024-03-05T00:01:00.000Z",
              lastTimestamp: "2024-03-05T00:01:00.000Z",
              watermark: { timestamp: "2024-03-05T00:01:00.000Z", eventId: "e1" },
              generation: 1,
            },
          },
          tombstones: {
            e1: {
              eventId: "e1",
              timestamp: "2024-03-05T00:01:00.000Z",
              policyIds: ["p1"],
              policyGenerations: { p1: 1 },
            },
          },
        },
      },
    },
  });

  // The events, the members of the value and the policy IDs go in out of order. The comparison is
  // of strings, because the order of the fields is part of the stored form and toEqual would
  // overlook it.
  it("keep their stored form", () => {
    const full = record([
      event(2, {
        value: { b: [1, null], a: "é" },
        policyId: "p2",
        policyIds: ["p2", "constructor"],
        routineLabel: "Import 👨‍👩‍👧",
      }),
      event(1, { value: null }),
      event(3),
    ]);
    // Policy p1 owns e1 and e3 and keeps one, so e1 becomes a tombstone and e3 stays. The rule
    // doesn't touch e2, which belongs to other policies.
    const compact = compactPropertyAuditRecord(full, { policyChanges: [policy(1, 1)] });
    expect(JSON.stringify(compact)).toBe(STORED);
    // The digest is written out, so a change in how a revision is computed shows here even if
    // writing and reading still agree with each other.
    expect(propertyAuditRevision(compact)).toBe(
      "sha256:56f5731bb0a44ccba3db8e15ca5eb870be236048c5392a3c970c5e52f8564a32",
    );
    expect(parsePropertyAuditRecordBytes(bytes(STORED), "n1")).toEqual(compact);
    expect(parsePropertyAuditRecordBytes(serializePropertyAuditRecord(compact), "n1")).toEqual(compact);
  });

  // Two neighbouring events with one value both stay, since their IDs differ. Folding them
  // together would lose the second import.
  it("hold a value that came again after a change by hand", () => {
    expect(ids(record([event(1, { value: "A" }), event(2, { value: "A" })]))).toBe("e1,e2");
  });

  // Each row gives the fields laid over a valid record, then the error code and a part of the
  // message that must come. Fields are replaced whole, so a row with its own properties loses the
  // default one.
  it.each<[string, unknown, string, string]>([
    ["another version", { version: "1" }, "property-audit-invalid", "unsupported"],
    ["a newer version", { version: 2 }, "property-audit-future", "newer Quimbel"],
    ["another note", { noteId: "n2" }, "property-audit-invalid", "stable path"],
    ["an empty note id", { noteId: "" }, "property-audit-invalid", "note ID"],
    ["no property", { properties: {} }, "property-audit-forbidden-metadata", "empty"],
    ["a secret", { properties: { apiToken: {} } }, "property-audit-forbidden-metadata", "secret-like"],
    ["an unknown field", { more: 1 }, "property-audit-invalid", "more"],
    [
      "a baseline alone",
      { properties: { a: { baseline, events: [] } } },
      "property-audit-forbidden-metadata",
      "distinct event",
    ],
    [
      "nothing that changed",
      { properties: { a: { baseline, events: [event(1, { value: "start" })] } } },
      "property-audit-forbidden-metadata",
      "unchanged",
    ],
    [
      "an event twice",
      { properties: { a: { baseline, events: [event(1), event(1)] } } },
      "property-audit-invalid",
      "repeats event ID e1",
    ],
    [
      "one event in two properties",
      { properties: { a: { baseline, events: [event(1)] }, b: { baseline, events: [event(1)] } } },
      "property-audit-invalid",
      "reused across",
    ],
    [
      "an impossible day",
      { properties: { a: { baseline, events: [event(1, { timestamp: "2024-02-30T00:00:00.000Z" })] } } },
      "property-audit-invalid",
      "valid UTC",
    ],
    [
      "a policy list without the first",
      { properties: { a: { baseline, events: [event(1, { policyIds: ["p2"] })] } } },
      "property-audit-invalid",
      "primary policy",
    ],
    [
      "too many events",
      { properties: { a: { baseline, events: events(4_097) } } },
      "property-audit-record-limit",
      "too many retained events",
    ],
    ["a list for a map", [], "property-audit-invalid", "versioned object"],
  ])("are refused with %s", (_, changes, code, message) => {
    // Spreading an empty list into an object would add nothing and leave a valid record, so a list
    // takes the place of the whole document.
    const data = Array.isArray(changes)
      ? changes
      : { version: 1, noteId: "n1", properties: { a: { baseline, events: [event(1)] } }, ...(changes as object) };
    expect(() => parsePropertyAuditRecordBytes(bytes(JSON.stringify(data)), "n1")).toThrow(
      expect.objectContaining({ code, message: expect.stringContaining(message) }),
    );
  });

  // The byte 0xff occurs nowhere in UTF-8, so decoding has to fail rather than put in a
  // replacement character.
  it("are refused with broken bytes or 100,000 brackets", () => {
    expect(() => parsePropertyAuditRecordBytes(Uint8Array.of(0xff), "n1")).toThrow("malformed UTF-8");
    // Written as text, so that the test itself needn't walk 100,000 levels to serialize them. The
    // empty event would be refused as well, but the nesting has to be reported first.
    const deep = `{"version":1,"noteId":"n1","properties":{"a":{"baseline":{"value":${"[".repeat(1e5)}${"]".repeat(1e5)},"capturedAt":"${at(0)}"},"events":[{}]}}}`;
    expect(() => parsePropertyAuditRecordBytes(bytes(deep), "n1")).toThrow("nested too deeply");
  });
});

describe("values", () => {
  // Counts brackets, not depth: nested(1) is an empty list. The rows below count the outermost
  // list as level zero, so nine brackets are eight levels.
  const nested = (levels: number) => JSON.parse("[".repeat(levels) + "]".repeat(levels));
  // One object that stands twice in a list. JSON would write it out twice, yet the value is
  // refused below.
  const shared = {};

  it("are equal whatever the order of their members", () => {
    // Compares text, because toEqual ignores the order of members. The members b and a come out as
    // a and b.
    expect(JSON.stringify(normalizePropertyAuditValue({ b: 1, a: [-0] }))).toBe('{"a":[0],"b":1}');
    // Whatever JSON value is generated, normalizing may reorder it but must not change what JSON
    // keeps of it.
    fc.assert(
      fc.property(fc.jsonValue({ maxDepth: 4 }), (value) => {
        try {
          expect(JSON.parse(JSON.stringify(normalizePropertyAuditValue(value)))).toEqual(
            JSON.parse(JSON.stringify(value)),
          );
        } catch (error) {
          // Generated keys may be text that audits don't accept, and only that refusal is let
          // through. A failed comparison above lands here too, and still fails the test because
          // its message is another.
          expect(error).toMatchObject({ message: "Audited object keys must be bounded canonical text." });
        }
      }),
    );
  });

  // A null limit means that the value is accepted. The text of 65,534 letters takes 65,536 bytes
  // with its quotes. The 40,000 accented letters stay below the bound on code units but need two
  // bytes each, 80,000 in all. The last list has the greatest length that JavaScript allows and no
  // entries, so it must be refused by its length and not by a walk through it.
  it.each<[string, unknown, string | null]>([
    ["eight levels", nested(9), null],
    ["nine levels", nested(10), "typedValue.maxDepth"],
    ["the longest text", "x".repeat(65_534), null],
    ["a longer text", "x".repeat(65_537), "typedValue.maxStringCodeUnits"],
    ["too many bytes", "é".repeat(40_000), "typedValue.maxSerializedBytes"],
    ["too many entries", Array(2_049).fill(1), "typedValue.maxContainerEntries"],
    ["a list without end", Array(2 ** 32 - 1), "typedValue.maxContainerEntries"],
  ])("have bounds: %s", (_, value, limit) => {
    // The limit on the error tells which bound was passed, so the right refusal for the wrong
    // reason fails.
    if (limit === null) expect(() => normalizePropertyAuditValue(value)).not.toThrow();
    else expect(() => normalizePropertyAuditValue(value)).toThrow(expect.objectContaining({ limit }));
  });

  // Each row wraps its value in a list, because it.each spreads a row into arguments. JSON.parse
  // makes "__proto__" a member of its own, which an object literal would not. Array(2) has holes,
  // which JSON would turn into null.
  it.each([
    [undefined],
    [Number.NaN],
    [new Date()],
    [[shared, shared]],
    [Array(2)],
    [JSON.parse('{"__proto__":1}')],
    [
      {
        // Reading an accessor runs code and may give another value each time, so it doesn't count
        // as plain data.
        get a() {
          return 1;
        },
      },
    ],
  ])("are plain JSON: not %o", (value) =>
    expect(() => normalizePropertyAuditValue(value)).toThrow(
      expect.objectContaining({ code: "property-audit-invalid" }),
    ),
  );

  it("have labels made of any name", () => {
    // The leading space goes and the line break becomes a space, which leaves 255 code units
    // before the emoji. That needs two more and is dropped whole, so no half of a surrogate pair
    // remains.
    expect(auditLabel(` a\n${"x".repeat(253)}👍`)).toBe(`a ${"x".repeat(253)}`);
    // A name with nothing visible in it gives no label at all, rather than an empty one.
    expect(auditLabel("\n")).toBeUndefined();
  });
});

describe("retention", () => {
  it("turns old events into tombstones, and none back", () => {
    // Keeping 20 of 30 clears e1 to e10.
    const kept = compactPropertyAuditRecord(record(events(30)), { policyChanges: [policy(1, 20)] });
    const { retention } = kept.properties["status"] ?? {};
    expect(kept.properties["status"]?.events).toHaveLength(20);
    // The summary spans the cleared events only, and its watermark names the newest of them, e10.
    expect(retention?.summaries["p1"]).toEqual({
      policyId: "p1",
      prunedCount: 10,
      firstTimestamp: at(1),
      lastTimestamp: at(10),
      watermark: { timestamp: at(10), eventId: "e10" },
      generation: 1,
    });
    // Room for 500 brings nothing back, because the values of cleared events are gone.
    const raised = compactPropertyAuditRecord(kept, { policyChanges: [policy(2, 500)] });
    expect(ids(raised)).toBe(ids(kept));
    // Old tombstones move on to the new generation, from 1 to 2, though their events were cleared
    // under the first.
    expect(raised.properties["status"]?.retention?.tombstones["e1"]?.policyGenerations).toEqual({ p1: 2 });
    // Applying the same rule again has to change nothing, so a repeated request does no harm.
    expect(compactPropertyAuditRecord(raised, { policyChanges: [policy(2, 500)] })).toEqual(raised);
  });

  // Plain objects inherit a member called "constructor", so a lookup that doesn't ask for own
  // members would find a function where no policy is stored.
  it("clears the events of a policy whatever its name", () => {
    // With 21 events and no rule given, e1 is cleared all the same, and its tombstone carries
    // generation 0.
    const named = events(21).map((one) => ({ ...one, policyId: "constructor" }));
    const { retention } = compactPropertyAuditRecord(record(named)).properties["status"] ?? {};
    expect(Object.values(retention?.tombstones["e1"]?.policyGenerations ?? {})).toEqual([0]);
  });

  it("keeps an event as long as one of its policies does", () => {
    const both = event(1, { policyIds: ["p1", "p2"] });
    const changes = { policyChanges: [policy(1, 1), policy(1, 1, "p2")] };
    // Under p1 only e3 is the newest, but p2 owns e1 alone and so keeps it. Nobody keeps e2.
    expect(ids(compactPropertyAuditRecord(record([both, event(2), event(3)]), changes))).toBe("e1,e3");
    const other = event(4, { policyId: "p2" });
    // Now e4 is the newest of p2 and e2 that of p1, so neither holds e1, and its tombstone names
    // both policies.
    const pruned = compactPropertyAuditRecord(record([both, event(2), other]), changes);
    expect(pruned.properties["status"]?.retention?.tombstones["e1"]?.policyIds).toEqual(["p1", "p2"]);
  });

  it.each([
    [
      "a policy that isn't the property's",
      policy(1, 1, "p9"),
      "Retention policy p9 does not own this property stream.",
    ],
    [
      "a property without history",
      { ...policy(1, 1), property: "due" },
      "Retention policy p1 does not own an audited due stream.",
    ],
    ["another number in one generation", policy(1, 2), "must advance beyond generation 1."],
    ["no confirmation", { ...policy(2, 2), confirmed: false as never }, "separately confirmed"],
  ])("refuses %s", (_, change, message) => {
    // The record already has generation 1 with one event to keep. That is why another number under
    // the same generation is refused: a rule can change only with a higher one.
    const present = compactPropertyAuditRecord(record(events(2)), { policyChanges: [policy(1, 1)] });
    expect(() => compactPropertyAuditRecord(present, { policyChanges: [change] })).toThrow(message);
  });

  it("counts beforehand what a change would clear", () => {
    // The property is called "any" while the records have "status", and their events still match:
    // the preview goes by the policy. Of 8 events 3 exceed the 5 to keep, of 3 none, hence 11
    // matching and 3 to prune in one note.
    const change = { property: "any", policyId: "p1", keepLatest: 5 };
    expect(previewAuditRetention([record(events(8)), record(events(3))], [change])).toEqual({
      scannedNotes: 2,
      affectedNotes: 1,
      affectedProperties: 1,
      matchingEvents: 11,
      eventsToPrune: 3,
      complete: true,
    });
    // One policy may stand only once in a preview, even under two properties.
    expect(() => previewAuditRetention([], [change, { ...change, property: "b" }])).toThrow("repeated");
    // The 129 changes are also repetitions, but their number has to be checked first.
    expect(() => previewAuditRetention([], Array(129).fill(change))).toThrow("Too many");
  });
});

describe("replicas", () => {
  // Devices merge in whatever order they meet, so the result must not depend on it, and merging
  // again must add nothing.
  it("merge into one history, whichever comes first", () => {
    // Events 2 and 3 carry the same value on different devices. Both survive the merge, ordered by
    // time.
    const a = record([event(1), event(3, { value: "same" })]);
    const b = record([event(1), event(2, { value: "same" })]);
    const merged = mergePropertyAuditRecords(a, b);
    expect(ids(merged)).toBe("e1,e2,e3");
    expect(mergePropertyAuditRecords(b, a)).toEqual(merged);
    expect(mergePropertyAuditRecords(merged, merged)).toEqual(merged);
    // A merged history must also pass as a successor of what a device already has, or it couldn't
    // be stored there.
    assertAuditRecordAppendOnly(a, merged);
  });

  it("clear what either has cleared, under the newest rule", () => {
    const all = record(events(4));
    // This replica keeps only e4, the other e2 to e4. Their rules differ in nothing but the number
    // to keep and the change ID.
    const short = compactPropertyAuditRecord(all, { policyChanges: [policy(1, 1)] });
    const longer = compactPropertyAuditRecord(all, { policyChanges: [{ ...policy(1, 3), changeId: "c2" }] });
    const merged = mergePropertyAuditRecords(short, longer);
    // The rule that keeps three wins, yet e2 and e3 stay cleared, because a tombstone on either
    // side outweighs the event on the other.
    expect(ids(merged)).toBe("e4");
    expect(merged.properties["status"]?.retention?.policies["p1"]?.keepLatest).toBe(3);
  });

  it("merge where two devices have made the same note by the same import", () => {
    // Both devices give the first event the ID e1 but their own time, and then add an event of
    // their own.
    const made = (minute: number): PropertyAuditRecord => {
      const properties = {
        status: {
          baseline: { value: null, capturedAt: at(minute) },
          events: [event(1, { timestamp: at(minute) }), event(minute)],
        },
      };
      return { version: 1, noteId: "n1", properties };
    };
    // The earlier import wins: the baseline and e1 take minute 5, and e5 and e9 both stay.
    const merged = mergePropertyAuditRecords(made(9), made(5));
    expect(merged.properties["status"]?.baseline.capturedAt).toBe(at(5));
    expect(merged.properties["status"]?.events).toEqual([event(1, { timestamp: at(5) }), event(5), event(9)]);
    expect(mergePropertyAuditRecords(made(5), made(9))).toEqual(merged);
  });

  // Only the baseline's value differs, 0 against "start". Unlike a different time, that leaves no
  // common beginning to build on.
  it("never merge when their beginnings differ", () => {
    const other = {
      version: 1,
      noteId: "n1",
      properties: { status: { baseline: { ...baseline, value: 0 }, events: events(1) } },
    } as const;
    expect(() => mergePropertyAuditRecords(record(events(1)), other)).toThrow("conflicts across replicas");
  });

  // Each row is a next state that must not replace a record with e1 and e2. The last one adds e3
  // to e131, which makes 129.
  it.each<[string, PropertyAuditRecord, string]>([
    ["an event is gone", record([event(2)]), "cannot be removed without its exact durable tombstone"],
    ["an event says something else", record([event(1, { value: "x" }), event(2)]), "Audit event e1 is immutable"],
    ["a property is gone", record(events(2), "due"), "baseline for status cannot be removed"],
    ["129 events are new", record([...events(2), ...events(131).slice(2)]), "cannot append this many"],
  ])("only ever grow: not when %s", (_, next, message) => {
    const current = record(events(2));
    expect(() => assertAuditRecordAppendOnly(current, next)).toThrow(message);
    // Losing e1 is allowed here, since compacting leaves a tombstone for it.
    assertAuditRecordAppendOnly(current, compactPropertyAuditRecord(current, { policyChanges: [policy(1, 1)] }));
    // From 2 to 130 events is 128 new ones, the most that this test shows to pass at once.
    assertAuditRecordAppendOnly(current, record(events(130)));
  });
});

describe("interrupted changes", () => {
  // The event's value equals the value after the change, as a journal demands. All changes made
  // here concern one property, so two of them can't share a journal.
  const change = (n: number) =>
    ({
      property: "status",
      before: { present: false },
      after: { present: true, value: n },
      baseline,
      event: event(n),
    }) as const;
  const journal: AuditRecoveryJournal = {
    version: 1,
    id: "j1",
    noteId: "n1",
    notePath: "a/b.md",
    createdAt: at(0),
    stage: "prepared",
    expectedPropertiesRevision: "r",
    ledgerBeforeRevision: null,
    ledgerAfterRevision: null,
    changes: [change(1)],
  };

  it("come back from disk, with properties that no audit would accept", async () => {
    const fs = new MemoryVaultFs();
    // A record would refuse this name as secret-like. The journal takes it because the baseline
    // and the event are both null, so nothing of it enters the history.
    const removed = {
      property: "apiToken",
      before: { present: true, value: "x" },
      after: { present: false },
      baseline: null,
      event: null,
    } as const;
    const written = { ...journal, changes: [removed, change(1)] };
    await writeAuditRecoveryJournal(fs, written);
    // Reads the file directly, which also pins its place: one journal for a note, named by the
    // note's ID.
    expect(parseAuditRecoveryJournal(await fs.read(".quimbel/state/property-audit/n1.json"), "n1")).toEqual(written);
  });

  it("are finished once, however often that is tried", () => {
    // Null stands for a note without a record, so recovery has to create one from the journal.
    const recovered = recoverPropertyAuditRecord(null, journal);
    expect(isAuditEventDurable(null, change(1))).toBe(false);
    expect(isAuditEventDurable(recovered, change(1))).toBe(true);
    // A crash may come after the record was written but before the journal is gone, so a second
    // recovery must find its work done.
    expect(recoverPropertyAuditRecord(recovered, journal)).toEqual(recovered);
    const pruned = compactPropertyAuditRecord(record(events(2)), { policyChanges: [policy(1, 1)] });
    // A tombstone counts as proof that the event was once stored. Otherwise recovery would bring
    // back what retention has cleared.
    expect(isAuditEventDurable(pruned, change(1))).toBe(true);
    expect(recoverPropertyAuditRecord(pruned, journal)).toEqual(pruned);
    // The same ID with the value "x" instead of 1 is a conflict, and recovery must not overwrite
    // it.
    expect(() => recoverPropertyAuditRecord(record([event(1, { value: "x" })]), journal)).toThrow(
      "conflicting immutable content",
    );
  });

  // Each row spoils one part of a valid journal. A baseline and an event come together or not at
  // all, so one without the other is refused.
  it.each<[string, object, string]>([
    ["no change", { changes: [] }, "exceeds its bounds"],
    ["a path out of the vault", { notePath: "a/../b.md" }, "exceeds its bounds"],
    ["another field", { more: 1 }, "closed versioned object"],
    ["a property twice", { changes: [change(1), change(2)] }, "repeats a property"],
    ["an event of another value", { changes: [{ ...change(1), after: { present: false } }] }, "exact after value"],
    ["half the evidence", { changes: [{ ...change(1), baseline: null }] }, "invalid audit evidence"],
  ])("are refused with %s", (_, changes, message) => {
    expect(() => readAuditRecoveryJournal({ ...journal, ...changes }, "n1")).toThrow(message);
  });
});

describe("history", () => {
  const routine = { routineId: "r1", routineLabel: "Import", runId: "run-1" };

  it("pages from the newest to the beginning", () => {
    // The baseline counts as an entry, so 119 events make 120. Pages hold 50 by default: 50, 50
    // and the last 20, after which the next offset is null.
    const long = record(events(119));
    const pages = [0, 50, 100].map((offset) => queryPropertyAuditHistory(long, { property: "status", offset }));
    expect(pages.map(({ items, nextOffset, total }) => [items.length, nextOffset, total])).toEqual([
      [50, 50, 120],
      [50, 100, 120],
      [20, null, 120],
    ]);
    expect(pages[2]?.items.at(-1)).toEqual({ kind: "baseline", timestamp: at(0), value: "start" });
    // The oldest event takes its previous value from the baseline, since nothing was cleared
    // between them.
    expect(pages[2]?.items.at(-2)).toMatchObject({ id: "e1", hasPreviousValue: true, previousValue: "start" });
  });

  it("shows where events were cleared, and claims no value before", () => {
    // Keeping two of three clears e1, so e2 has lost its predecessor.
    const pruned = compactPropertyAuditRecord(record([event(1), event(2, routine), event(3)]), {
      policyChanges: [policy(1, 2)],
    });
    const page = queryPropertyAuditHistory(pruned, { property: "status", activeRoutineIds: [] });
    // The list of active routines is empty, so r1 is marked unavailable, but its label remains
    // from the event.
    expect(page.sources).toEqual([{ policyId: "p1", label: "Import", routineId: "r1", unavailable: true }]);
    // For e3 the value before is known from e2. For e2 it is not, and the baseline must not stand
    // in for it, so a gap is shown between them.
    expect(page.items.map((item) => (item.kind === "event" ? `${item.id} ${item.previousValue}` : item.kind))).toEqual([
      "e3 2",
      "e2 undefined",
      "gap",
      "baseline",
    ]);
    const filter = (query: object) => queryPropertyAuditHistory(pruned, { property: "status", ...query });
    // Sources are listed whatever the filter, so a choice that matches nothing can still be
    // changed.
    expect(filter({ policyId: "p9" })).toMatchObject({ sources: [{}], items: [], total: 0 });
    expect(filter({ to: "2024-03-04" }).total).toBe(0);
    // A bare day as the end includes all of that day, so e3 at 00:03 still counts.
    expect(filter({ from: at(3), to: "2024-03-05" }).total).toBe(1);
    expect(() => filter({ from: "2024-03-06", to: "2024-03-05" })).toThrow("must not follow");
    expect(queryPropertyAuditHistory(pruned, { property: "due" })).toMatchObject({ sources: [], total: 0 });
  });

  it("sums up a run", () => {
    // Events 1 and 3 belong to the run. The one between them has no run and must not be counted,
    // though it lies within the run's time.
    const one = record([event(1, routine), event(2), event(3, routine)]);
    expect(summarizeAuditRun(one, "run-1")).toMatchObject({
      firstTimestamp: at(1),
      lastTimestamp: at(3),
      changedEventCount: 2,
      changedProperties: ["status"],
    });
    expect(summarizeAuditRun(one, "run-2")).toBeNull();
  });

  it("leaves as CSV that no spreadsheet runs", () => {
    // The leading equals sign gets an apostrophe before it so that it reads as text, the quotes
    // are doubled, and the line break stays within the quoted field.
    const shared = event(1, { value: '=A1,"x"\n', policyIds: ["p1", "p2"] });
    // An event of both chosen policies is written once, under the first. The event of p3 was not
    // asked for and is left out.
    expect([
      ...exportPropertyAuditCsv([record([shared, event(2, { value: -5, policyId: "p3" })])], ["p1", "p2"]),
    ]).toEqual([
      "recordType,noteId,property,timestamp,value,policyId,routineLabel,runLabel,sourceLabel,rowReference\r\n",
      `baseline,n1,status,${at(0)},start,,,,,\r\n`,
      `event,n1,status,${at(1)},"'=A1,""x""\n",p1,,,,\r\n`,
    ]);
    // Each record is within its own bound, but together they hold 5,001 events, and the export
    // counts across records.
    const many = [record(events(4_000)), record(events(1_001))];
    expect(() => [...exportPropertyAuditCsv(many, ["p1"])]).toThrow("safe event limit");
    expect(() => [...exportPropertyAuditCsv([], [])]).toThrow("unique bounded");
  });
});

describe("requests to change properties", () => {
  const options = { expectedPropertiesRevision: "r", propertiesRevision: () => "r", auditedProperties: {} };
  const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, n) => [`p${n}`, n]));

  it("may change, add and remove what is a property", () => {
    // The 127 values and one removal, written as undefined, make 128 changes, which still pass.
    assertAuditedMutationOptions({ ...many(127), gone: undefined }, { ...options, changeRunId: "run-1" });
    // Only the third argument lets the type through; the same change is refused without it below.
    assertAuditedMutationOptions({ type: "task" }, options, true);
  });

  // The first row has 129 changes, one of them a reserved ID, and the count is reported first.
  it.each<[string, object, object, string]>([
    ["too many changes", { ...many(128), id: 1 }, {}, "too many property changes"],
    ["a type", { type: "task" }, {}, "reserved or invalid"],
    ["an id", { id: "x" }, {}, "reserved or invalid"],
    ["a value that is no JSON", { a: new Date() }, {}, "non-JSON"],
    ["an event without its change", { a: 1 }, { auditedProperties: { b: {} } }, "only submitted"],
    ["more about the event than is kept", { a: 1 }, { auditedProperties: { a: { note: 1 } } }, "only submitted"],
    ["a run without a name", { a: 1 }, { changeRunId: "-run" }, "options are invalid"],
  ])("are refused with %s", (_, changes, more, message) => {
    // The row's options come last, so they replace the valid defaults whole.
    expect(() => assertAuditedMutationOptions(changes, { ...options, ...more })).toThrow(message);
  });
});
