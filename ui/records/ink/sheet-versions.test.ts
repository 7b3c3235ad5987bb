/*
 * Runs chains of random edits on a table and compares each version with a plain copy of what it
 * should hold.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { InkTableDraft, inkTableIds, inkTableSize } from "./sheet-versions";
import type { InkTable } from "./types";

it("keeps each version of a table as it was, however many edits follow", () => {
  // Ids run up to 400 while the first table holds 0 to 299, so edits also meet ids without a
  // record.
  const edit = fc.record({ id: fc.nat({ max: 400 }).map(String), isThere: fc.boolean() });
  // With up to 150 edits in a step, a few steps can pass the number at which a new draft copies
  // all records instead of sharing them.
  const edits = fc.array(fc.array(edit, { maxLength: 150 }), { minLength: 5, maxLength: 12 });
  const check = fc.property(edits, (steps) => {
    const first: Record<string, object> = Object.fromEntries(Array.from({ length: 300 }, (_, id) => [id, { id }]));
    const versions: [InkTable<unknown>, Record<string, object>][] = [[first, { ...first }]];
    for (const step of steps) {
      const [before, records] = versions.at(-1)!;
      const draft = new InkTableDraft(before);
      const expected = { ...records };
      for (const { id, isThere } of step) {
        const record = isThere ? { id } : null;
        draft.set(id, record);
        if (record) expected[id] = record;
        else delete expected[id];
      }
      versions.push([draft.records, expected]);
    }
    // Compared after the last edit, so that a later draft writing into an earlier version would
    // show.
    for (const [table, expected] of versions) {
      const ids = Object.keys(expected);
      expect(Object.keys(table).sort()).toEqual(ids.sort());
      expect([...inkTableIds(table)].sort()).toEqual(ids);
      expect(inkTableSize(table)).toBe(ids.length);
      for (let id = 0; id <= 400; id++) {
        expect(table[id]).toBe(expected[id]);
        expect(Object.hasOwn(table, id)).toBe(Object.hasOwn(expected, id));
      }
    }
  });
  fc.assert(check, { numRuns: 20 });
});
