/*
 * Checks on a test vault how the entry of a day is found or made, and that a day doesn't get a
 * second one. The cases differ in what is there beforehand: a file the saved index doesn't know, a
 * template, a file without an id, or several entries for one day. Most then call
 * ensureJournalEntry and look at what it returns and at the files of the vault.
 */
import { expect, it, vi } from "vitest";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { ensureJournalEntry, listJournalEntries } from "./journal-entry";

it("goes on with the day's entry that was made just before the application was killed", async () => {
  const first = await openTestVault({ "Plan.md": noteText("plan", "Plan") });
  await first.data.index.saveVaultIndex();
  // Its file is there, and the index that was saved last doesn't know it.
  const today = noteText("today", "Journal — 2026-05-01", "Up early", "type: journal\ndate: 2026-05-01\n");
  await first.fs.write("journal/Journal — 2026-05-01.md", new TextEncoder().encode(today));
  // Reconciliation is deferred, so the entry is found only because createEntry reconciles and
  // looks again before it makes one.
  const { data, paths } = await openTestVault(first.fs.restart(), { deferSourceReconciliation: true });
  expect(await ensureJournalEntry(data, "2026-05-01")).toMatchObject({ id: "today" });
  const isJournal = (path: string) => path.startsWith("journal/");
  expect((await paths()).filter(isJournal)).toHaveLength(1);
  // The second call starts while the first is pending and gets the same promise.
  const [one, other] = await Promise.all(["2026-05-02", "2026-05-02"].map((date) => ensureJournalEntry(data, date)));
  expect(one).toEqual(other);
});

it("tells where the template of a new day wants the caret, and nothing of that later", async () => {
  const template = "---\nid: t\ntitle: Day\ntemplate: true\n---\n# {{date:dddd}}\nGrateful for {{cursor}}.\n";
  const { data } = await openTestVault({ "Day.md": template });
  const registry = getNoteTypeRegistry();
  // The inner resolve still reaches the real method, as the spy passes calls through until
  // mockReturnValue is set.
  const resolve = vi.spyOn(registry, "resolve").mockReturnValue({ ...registry.resolve("journal"), template: "t" });
  const { id, cursorOffset } = await ensureJournalEntry(data, "2026-05-01");
  resolve.mockRestore();
  // The offset counts in the text without its header, and 2026-05-01 is a Friday.
  expect((await data.get(id))?.content.slice(0, cursorOffset)).toBe("# Friday\nGrateful for ");
  // This time the entry comes from the list, which carries no offset.
  expect(await ensureJournalEntry(data, "2026-05-01")).not.toHaveProperty("cursorOffset");
});

it("writes on in the file that another program made for a day", async () => {
  const text = "---\ntype: journal\ndate: 2026-05-01\n---\nUp early\n";
  const { data, paths } = await openTestVault({ "Diary/1 May.md": text });
  const { id } = await ensureJournalEntry(data, "2026-05-01");
  expect((await data.get(id))?.content).toBe("Up early\n");
  expect((await paths()).filter((path) => !path.startsWith("."))).toEqual(["Diary/1 May.md"]);
});

it("writes no day into the template of others", async () => {
  const { data } = await openTestVault({
    "Day.md": "---\ntype: journal\ntemplate: true\ndate: 2026-05-01\n---\n# Plan\n",
  });
  expect((await ensureJournalEntry(data, "2026-05-01")).title).toBe("Journal — 2026-05-01");
});

it("goes on in the first of two entries that devices made for one day, and names the other", async () => {
  // The hour sets who was first: b at 7 takes the place of a at 9, and c at 8 joins a among the
  // others.
  const entry = (id: string, hour: number) =>
    noteText(
      id,
      "Journal — 2026-05-01",
      "Up early",
      `type: journal\ndate: 2026-05-01\ncreated: 2026-05-01T0${hour}:00:00.000Z\n`,
    );
  const { data } = await openTestVault({ "a.md": entry("a", 9), "b.md": entry("b", 7), "c.md": entry("c", 8) });
  const [day, ...rest] = listJournalEntries(data);
  expect([day?.id, day?.others?.toSorted(), rest]).toEqual(["b", ["a", "c"], []]);
});
