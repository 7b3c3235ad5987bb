/*
 * Checks the path of a cell's new value to the note and back to the shown row: how tag lists are
 * merged with what the note holds by then, what a write leaves in the file's text and in a
 * recipe's count, how a mention is cut out, and how a row is patched. The tests that write open a
 * vault from file texts, write through it, read the result back and shut it down last.
 */
import { describe, expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import type { ViewRow } from "../contract/columns";
import { patchRowValue, withRowValue } from "./patch-row";
import { removeFromList, removeInlineToken } from "./pills";
import { mergeTags, writeCellValue } from "./write-cell";

describe("tags that a cell gives a note", () => {
  // Each row gives the note's tags now, those the cell started from, those it ended with, and the
  // result. In the second, the cell went from a to a, b, so only b counts as added, and x, which
  // the cell never showed, stays. With no start given, the cell's list is taken as it is.
  it.each([
    ["one in, one out", ["a", "b"], ["a", "b"], ["b", "c"], ["b", "c"]],
    ["one that was added elsewhere meanwhile", ["a", "x"], ["a"], ["a", "b"], ["a", "x", "b"]],
    ["out what was taken out elsewhere meanwhile", [], ["a"], ["a", "b"], ["b"]],
    ["a header of another program", "a, b", [], ["c"], ["a", "b", "c"]],
    ["a number, untouched", [2024, "a"], [2024, "a"], ["2024"], [2024]],
    ["exactly these, for many notes at once", ["a", "b"], undefined, ["c"], ["c"]],
  ])("keep %s", (_, current, before, next, merged) => {
    expect(mergeTags(current, before, next)).toEqual(merged);
  });
});

it("adds no empty property to a note that is cleared of one it doesn't have", async () => {
  const plan = "---\nid: plan\ntitle: Plan\narea: b\n---\n";
  const { data, text } = await openTestVault({ "Plan.md": plan });
  const clear = (name: string, value: unknown) => writeCellValue(data, { noteId: "plan", name, value, origin: "view" });
  await clear("due", "");
  await clear("tags", []);
  // The note has neither property, so its text must stay exactly the same; area exists, so
  // clearing it leaves the name with an empty text.
  expect(await text("Plan.md")).toBe(plan);
  await clear("area", "");
  expect(await text("Plan.md")).toContain('area: ""');
  await data.shutdown();
});

it("changes, empties and gives back a property whose name another computer has put together", async () => {
  // Here the ö is an o followed by a combining mark, while the write below uses the single
  // character. The two names look alike but are unequal strings.
  const written = "Gro\u0308\u00dfen";
  const { data, text } = await openTestVault({
    "Plan.md": `---\nid: plan\ntitle: Plan\n${written}: [a, b, theirs]\n---\n`,
  });
  const write = { noteId: "plan", name: written.normalize("NFC"), origin: "view" };
  const replaced: unknown[] = [];
  const onReplace = (old: unknown) => replaced.push(old);
  await writeCellValue(data, { ...write, before: ["a", "b"], value: ["a", "c"], onReplace });
  // The whole old list is handed over, theirs included, though the cell had only seen a and b.
  expect(replaced).toEqual([["a", "b", "theirs"]]);
  expect(await text("Plan.md")).toMatch(new RegExp(`\n${written}: \\[a, (theirs, c|c, theirs)\\]\n`));
  await writeCellValue(data, {
    ...write,
    known: [
      ["a", "theirs", "c"],
      ["a", "c", "theirs"],
    ],
    value: "",
  });
  expect(await text("Plan.md")).not.toContain("theirs");
  // The composed spelling must not turn up as a second property beside the one that was there.
  expect(await text("Plan.md")).not.toContain(write.name);
  await data.shutdown();
});

it("counts a meal that a cell marks as cooked for its recipe, until that is undone", async () => {
  const { data } = await openTestVault({
    "Soup.md": "---\nid: soup\ntype: recipe\ntitle: Soup\n---\n",
    "Dinner.md": "---\nid: dinner\ntype: meal\ntitle: Dinner\ndate: 2026-05-04\nrecipe: soup\n---\n",
  });
  const write = { noteId: "dinner", name: "mealStatus", origin: "view" };
  const replaced: unknown[] = [];
  await writeCellValue(data, { ...write, value: "cooked", onReplace: (old) => replaced.push(old) });
  expect(data.getFile("dinner")?.mealPlanning?.mealStatus).toBe("cooked");
  expect(data.getFile("soup")?.mealPlanning).toMatchObject({ timesCooked: 1, lastCooked: "2026-05-04" });
  const onKeep = vi.fn();
  // This undo expects planned, but the note holds cooked. So the note keeps its value, onKeep is
  // told, and the count stays 1.
  await writeCellValue(data, { ...write, value: "skipped", undoes: { written: "planned", onKeep } });
  expect(onKeep).toHaveBeenCalledOnce();
  expect(data.getFile("soup")?.mealPlanning?.timesCooked).toBe(1);
  await writeCellValue(data, { ...write, value: replaced[0], undoes: { written: "cooked", onKeep } });
  expect(data.getFile("soup")?.mealPlanning?.timesCooked).toBeUndefined();
  expect(onKeep).toHaveBeenCalledOnce();
  await data.shutdown();
});

// The number says which of several equal mentions goes, counted from 0.
it.each([
  ["ask @ann and @ann again", "@ann", 1, "ask @ann and again"],
  ["ask @ann", "@ann", 0, "ask"],
  ["#anna #ann", "#ann", 0, "#anna"],
  ["none", "#ann", 0, "none"],
])("takes a mention out of %j", (text, token, index, rest) => {
  expect(removeInlineToken(text, token, index)).toBe(rest);
});

// Here the count runs through the whole list: the mentions in the first two items are 0 and 1, so
// 2 lies in the third.
it.each([
  [["@ann", "@bob", 3], "@bob", 0, ["@ann", 3]],
  [["ask @ann", "@ann", "@ann or @bob"], "@ann", 2, ["ask @ann", "@ann", "or @bob"]],
  [["@anna"], "@ann", 0, ["@anna"]],
])("takes a mention out of the list %j", (items, token, index, rest) => {
  expect(removeFromList(items, token, index)).toEqual(rest);
});

it("patches a row without touching what the index holds", () => {
  // Frozen, because the index shares this object: a patch has to give the row a new one.
  const custom = Object.freeze({ Area: "a" });
  const row = { id: "a", status: "todo", tags: [], custom } as unknown as ViewRow;
  patchRowValue(row, "custom:Area", "b");
  patchRowValue(row, "status", "done");
  patchRowValue(row, "attendees", ["Ann"]);
  expect(row).toMatchObject({ status: "done", attendees: ["Ann"], custom: { Area: "b" } });
  expect(custom.Area).toBe("a");
  const repeating = withRowValue(row, "repeat", { enabled: true, frequency: "weekly" });
  expect(repeating).toMatchObject({ isRecurring: true, repeatFrequency: "weekly" });
  expect(row.isRecurring).toBeUndefined();
  expect(withRowValue(repeating, "repeat", null).custom).toEqual({ Area: "b" });
});
