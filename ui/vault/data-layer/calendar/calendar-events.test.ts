/*
 * Checks how changes from a calendar become notes. An upsert creates or updates the one note of an
 * event; a tombstone moves it into the trash, or marks it cancelled when a person has added
 * something. Most tests send records through outcomes(), which returns what happened to each
 * operation and, as its last element, whether the checkpoint may move on, and then look at the
 * files. What recurs throughout is that the calendar's block follows the event while a person's
 * words survive.
 */
import { afterEach, expect, it, vi } from "vitest";
import { CALENDAR_DEFAULT_USER_BODY } from "../../../../shared/calendar/constants";
import type { CalendarEventRecord } from "../../../../shared/calendar/feed-records";
import { calendarEventNoteId } from "../../../../shared/calendar/identity";
import { calendarChangeToOperation } from "../../../../shared/calendar/operations";
import { sampleEvent } from "../../../../shared/calendar/sample-event";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

/** After the day on which test vaults are opened. */
const event = (changes: Partial<CalendarEventRecord> = {}) =>
  sampleEvent({ start: "2026-06-02T09:00:00.000Z", end: "2026-06-02T10:00:00.000Z", ...changes });
const upsert = (record: CalendarEventRecord) => ({ version: 1, kind: "upsert", record }) as const;
/**
 * Says that an event is gone. It carries only the fields that identify the event, no title or
 * time, with feed version 9 and the given date of change.
 */
const tombstone = (record: CalendarEventRecord, changedAt = "2026-05-01T10:00:00.000Z") => {
  const { eventKey, provider, calendarId, providerEventId, recurrenceId } = record;
  const identity = { eventKey, provider, calendarId, providerEventId, recurrenceId };
  return calendarChangeToOperation({ version: 1, kind: "tombstone", feedVersion: 9, changedAt, ...identity });
};
const idOf = calendarEventNoteId;
/**
 * The path where a new event note is made. It follows from the identity alone, so a changed title
 * or time doesn't move the file.
 */
const pathOf = (record: CalendarEventRecord) => `events/${idOf(record)}.md`;
const outcomes = async ({ data }: TestVault, ...operations: Parameters<typeof data.reconcileCalendarEvents>[0]) => {
  const { results, checkpointSafe } = await data.reconcileCalendarEvents(operations);
  // An error's code takes the place of the outcome, so a failure reads like ["created",
  // "calendar-write-failed", false].
  return [...results.map(({ outcome, error }) => error?.code ?? outcome), checkpointSafe];
};

it("makes a note of an event once, and reads and writes nothing while it stays as it is", async () => {
  const vault = await open();
  // Title and description are full of characters that mean something in YAML, in links or as a
  // divider, and must come through unharmed.
  const record = event({ title: '--- "x": [y]', description: "Now\n\nAttendees:\n---\n[x](y" });
  expect(await outcomes(vault, upsert(record))).toEqual(["created", true]);
  expect(vault.data.index.getNoteMeta(idOf(record))).toMatchObject({
    title: '--- "x": [y]',
    type: "event",
    calendarManagedBodyValid: true,
  });
  const steps: string[] = [];
  // Collects the path of each disk step, to show that an unchanged event is recognised without
  // opening its note.
  vault.fs.beforeStep = ({ path }) => void steps.push(path);
  expect(await outcomes(vault, upsert(record))).toEqual(["unchanged", true]);
  expect(steps).not.toContain(pathOf(record));
  vault.fs.beforeStep = null;
  expect(vault.data.getCalendarEventKey(idOf(record))).toBe(record.eventKey);
});

it("writes the notes of a daily event together, not one after the other", async () => {
  const vault = await open();
  const begun = new Set<string>();
  let goOn = () => {};
  const allBegun = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Holds back each step on an event note until eight different ones have begun. Writing one after
  // the other would leave the first waiting for good, and the test would time out. A path counts
  // once in the set, however many steps it takes.
  vault.fs.beforeStep = ({ path }) => {
    if (!path.startsWith("events/")) return undefined;
    if (begun.add(path).size === 8) goOn();
    return allBegun;
  };
  // Eight occurrences of one event, 2026-06-01 to 2026-06-08, told apart only by recurrenceId.
  const days = Array.from({ length: 8 }, (_, day) => event({ recurrenceId: `2026-06-0${day + 1}` }));
  expect(await outcomes(vault, ...days.map(upsert))).toEqual([...days.map(() => "created"), true]);
  vault.fs.beforeStep = null;
});

it.each(["closed", "open"])("keeps what a person wrote in a %s note when the event changes", async (state) => {
  const vault = await open({ "Log.md": noteText("log", "Log", "See [[Planning]].") });
  const { data, text } = vault;
  const record = event();
  await outcomes(vault, upsert(record));
  const id = idOf(record);
  // Stands for a person who adds a property and a line below the calendar's block; both have to
  // outlast the next change of the event.
  await data.update(id, { mood: "good" }, `${(await data.get(id))!.content}\nMy own words`, "manual", "editor");
  const editor = typedText(`${(await data.get(id))!.content}, and more`);
  // Only in the open case does the vault know of the editor, whose text has words that aren't in
  // the file yet.
  if (state === "open") data.registerFileBackedReferenceSession(id, editor);
  const next = event({ title: "Moved", start: "2026-06-02T09:30:00.000Z", feedVersion: 8 });
  expect(await outcomes(vault, upsert(next))).toEqual(["updated", true]);
  const file = (await text(pathOf(record)))!;
  for (const part of ["title: Moved\n", "mood: good\n", "Time: 2026-06-02T09:30", "## Notes\n\nMy own words"]) {
    expect(file).toContain(part);
  }
  // A registered editor gets the new time as well. The other one is a mere object that nobody
  // updates.
  expect(editor.body.includes("Time: 2026-06-02T09:30")).toBe(state === "open");
  // The words typed but not yet saved have to reach the file together with the calendar's change.
  if (state === "open") expect(file).toContain("My own words, and more");
  // The event's new title changes the link in the other note too.
  expect(await text("Log.md")).toContain("[[Moved]]");
  expect(await outcomes(vault, upsert(next))).toEqual(["unchanged", true]);
});

it("leaves an event its title and its time when its note gets an earlier text back", async () => {
  const vault = await open({ "Log.md": noteText("log", "Log", "See [[Planning]].") });
  const { data, text } = vault;
  await outcomes(vault, upsert(event()));
  const id = idOf(event());
  // Makes a version to return to. It is found below by the source "ai-1" and holds the text from
  // before "New words".
  await data.reviseNote(id, "ai-1", (body) => ({ body: `${body}New words` }));
  const moved = event({ title: "Moved", start: "2026-06-02T09:30:00.000Z", feedVersion: 8 });
  await outcomes(vault, upsert(moved));
  const first = (await data.getVersions(id)).find(({ source }) => source === "ai-1");
  // That text still has the old time in it. Putting it back unaltered would make the note
  // contradict the event.
  await data.restoreVersion(id, first!.filename);
  // The file ends right after the Notes heading, so the person's part did go back, while title and
  // time stay those of the moved event.
  expect(await text(pathOf(moved))).toMatch(/title: Moved\n[\s\S]*Time: 2026-06-02T09:30[\s\S]*## Notes\n$/);
  expect(await text("Log.md")).toContain("[[Moved]]");
  // The restored note already agrees with the event, so the next run has nothing to mend.
  expect(await outcomes(vault, upsert(moved))).toEqual(["unchanged", true]);
});

it("tells once of each event that gets another title", async () => {
  const vault = await open();
  const days = ["2026-06-01", "2026-06-02", "2026-06-03"].map((recurrenceId) => event({ recurrenceId }));
  await outcomes(vault, ...days.map(upsert));
  const told: string[] = [];
  // Collects ids with their repeats. An event told of twice would make the list longer than the
  // three expected.
  vault.data.onVaultChange(({ changes }) => told.push(...changes.map(({ id }) => id)));
  await outcomes(vault, ...days.map((record) => upsert({ ...record, title: "Moved", feedVersion: 8 })));
  expect(told.sort()).toEqual(days.map(idOf).sort());
});

it("mends a damaged block and leaves the words around it", async () => {
  const vault = await open();
  const record = event();
  await outcomes(vault, upsert(record));
  const before = (await vault.text(pathOf(record)))!;
  // Damages the block in two ways, a missing Time line and another room, and puts words on both
  // sides of it.
  await vault.data.reviseNote(idOf(record), "editor", (body) => ({
    body: `Above\n${body.replace(/Time: .*\n/, "").replace("Room 5", "Room 6")}Below`,
  }));
  // The record is the same as before; the damaged block alone is reason enough to write.
  expect(await outcomes(vault, upsert(record))).toEqual(["updated", true]);
  // The file begins with "---", so the first divider found with a line break before it closes the
  // frontmatter. The 5 is the length of that divider with its two line breaks.
  const bodyOf = (file: string) => file.slice(file.indexOf("\n---\n") + 5);
  expect(bodyOf((await vault.text(pathOf(record)))!)).toBe(`Above\n${bodyOf(before)}Below`);
});

it("keeps the lines that somebody wrote between those of the calendar, and nothing that it said before", async () => {
  const vault = await open();
  const record = event({ description: "Bring tea" });
  await outcomes(vault, upsert(record));
  // Adds words in two places inside the block: within the calendar's own Description line, and as
  // a new line below its text.
  await vault.data.reviseNote(idOf(record), "editor", (body) => ({
    body: body.replace("Description:", "Description: Mine:").replace("Bring tea", "Bring tea\nand my slides"),
  }));
  expect(await outcomes(vault, upsert(record))).toEqual(["updated", true]);
  // Both additions move below the end marker and above the Notes heading, without the calendar's
  // words around them.
  const kept = /:end -->\n\nMine:\nand my slides\n\n## Notes\n$/;
  expect(await vault.text(pathOf(record))).toMatch(kept);
  // Under another name, a change on two devices would be a conflict.
  await vault.data.rename(idOf(record), "My talk");
  expect(await vault.text(pathOf(record))).toContain("title: My talk\n");
  // The next update must leave the rescued lines where they are, not move or repeat them.
  const next = event({ description: "Bring coffee", feedVersion: 8 });
  expect(await outcomes(vault, upsert(next))).toEqual(["updated", true]);
  expect(await vault.text(pathOf(record))).toMatch(kept);
  // The old description must not be taken for something that a person wrote once the calendar says
  // "coffee".
  expect(await vault.text(pathOf(record))).not.toContain("tea");
});

it("moves the note of an event that is gone into the trash, but never one that holds words", async () => {
  const vault = await open();
  const { data, text } = vault;
  // One note stays untouched, one gets words, one only a tag, and one gets words but a tombstone
  // dated 1970.
  const [plain, written, tagged, ignored] = ["a", "b", "c", "d"].map((providerEventId) => event({ providerEventId }));
  const all = [plain!, written!, tagged!, ignored!];
  await outcomes(vault, ...all.map(upsert));
  for (const record of [written!, ignored!]) {
    await data.reviseNote(idOf(record), "editor", (body) => ({ body: `${body}Agenda` }));
  }
  await data.update(idOf(tagged!), { tags: ["team"] });
  const removals = [plain!, written!, tagged!].map((record) => tombstone(record));
  // "kept" covers two cases. The second and third stay because of what was added; the fourth
  // tombstone is too old to have an effect, which is why its status is still confirmed below.
  expect(await outcomes(vault, ...removals, tombstone(ignored!, new Date(0).toISOString()))).toEqual([
    "trashed",
    "kept",
    "kept",
    "kept",
    true,
  ]);
  // Only the note that nobody had added to leaves its folder.
  expect(await text(pathOf(plain!))).toBeNull();
  expect(await data.listTrash()).toMatchObject([{ id: idOf(plain!) }]);
  expect(await text(pathOf(written!))).toMatch(/calendarStatus: cancelled[\s\S]*Status: cancelled[\s\S]*Agenda/);
  // Without it, words from a device that hasn't heard yet would be in conflict with this.
  expect(await text(pathOf(written!))).toContain("calendarFeedVersion: 9\n");
  // The status was changed by the calendar itself, so the block must still count as undamaged.
  expect(data.index.getNoteMeta(idOf(written!))).toMatchObject({ calendarManagedBodyValid: true });
  expect(await text(pathOf(ignored!))).toContain("Status: confirmed");
  // A second tombstone finds no note any more and is no error. An upsert makes the cancelled event
  // confirmed again, with the agenda still there.
  expect(await outcomes(vault, tombstone(plain!), upsert(written!))).toEqual(["missing", "updated", true]);
  expect(await text(pathOf(written!))).toMatch(/Status: confirmed[\s\S]*Agenda/);
});

it("brings a deleted event back with what a person had written, and leaves the trash no second one", async () => {
  const vault = await open();
  const { data, text } = vault;
  const [written, plain] = ["a", "b"].map((providerEventId) => event({ providerEventId }));
  await outcomes(vault, upsert(written!), upsert(plain!));
  await data.reviseNote(idOf(written!), "editor", (body) => ({ body: `${body}Agenda`, fields: { mood: "good" } }));
  // Moved before it is deleted, to show that the event returns to the folder where the person had
  // put it.
  await data.moveFile(idOf(written!), "Team");
  for (const record of [written!, plain!]) await data.delete_(idOf(record));
  const again = [written!, plain!].map((record) => ({ ...record, title: "Again", feedVersion: 9 }));
  // The note with words comes back out of the trash and is then updated. The plain one is simply
  // made anew.
  expect(await outcomes(vault, ...again.map(upsert))).toEqual(["updated", "created", true]);
  const noteInTeam = `Team/${idOf(written!)}.md`;
  expect(await text(noteInTeam)).toMatch(/title: Again\n[\s\S]*mood: good\n[\s\S]*## Notes\nAgenda/);
  // Empty also of the plain note's old copy, or restoring that later would give the event a second
  // note.
  expect(await data.listTrash()).toEqual([]);
});

it("puts the words of a deleted event into the note that it has by now", async () => {
  const vault = await open();
  const { data } = vault;
  const record = event();
  await outcomes(vault, upsert(record));
  const id = idOf(record);
  // Kept from before the agenda was added, to play the part of the note that another device makes.
  const fresh = (await vault.text(pathOf(record)))!;
  await data.reviseNote(id, "editor", (body) => ({ body: `${body}Agenda` }));
  await data.delete_(id);
  // Another device has made it anew.
  await vault.fs.write(pathOf(record), new TextEncoder().encode(fresh));
  // The file was written past the data layer, so the folder has to be read again before the vault
  // knows of it.
  await data.refreshFolderChildren("events");
  const [entry] = await data.listTrash();
  // Returns the path of the existing note: the words are put into it instead of a second file with
  // the same id.
  expect(await data.restoreTrashEntry(entry!)).toBe(pathOf(record));
  expect(await vault.text(pathOf(record))).toContain("## Notes\nAgenda");
  // Exactly one event note is left, and the trash entry is used up.
  expect([await data.listTrash(), data.index.listNoteMetaOfType("event")]).toMatchObject([[], [{ id }]]);
});

it("keeps lines between those of the calendar also while the event is cancelled, and once it takes place after all", async () => {
  const vault = await open();
  const record = event({ description: "Bring tea" });
  await outcomes(vault, upsert(record));
  // The added line sits inside the calendar's block, not under Notes, and yet has to count as a
  // person's words.
  await vault.data.reviseNote(idOf(record), "editor", (body) => ({
    body: body.replace("Bring tea", "Bring tea\nand my slides"),
  }));
  expect(await outcomes(vault, tombstone(record))).toEqual(["kept", true]);
  expect(await vault.text(pathOf(record))).toMatch(/Status: cancelled[\s\S]*and my slides/);
  // Version 10 is above the 9 of the tombstone, so this is the later word on the event.
  expect(await outcomes(vault, upsert({ ...record, feedVersion: 10 }))).toEqual(["updated", true]);
  // By now the line has moved out of the block to the place just above Notes.
  expect(await vault.text(pathOf(record))).toMatch(/Status: confirmed[\s\S]*:end -->\n\nand my slides\n\n## Notes\n$/);
});

it("leaves alone what is no event note any more, and goes on with the others", async () => {
  const [own, foreign, locked, last] = ["a", "b", "c", "d"].map((providerEventId) => event({ providerEventId }));
  // The second event's path is taken by an ordinary file before the calendar writes there.
  const vault = await open({ [pathOf(foreign!)]: "Somebody else's" });
  await outcomes(vault, upsert(own!), upsert(locked!));
  // Without this property the note is no longer the calendar's, though its id and path still fit
  // the event.
  await vault.data.update(idOf(own!), { calendarManaged: undefined });
  const before = await vault.text(pathOf(own!));
  const changed = { ...own!, title: "Other" };
  // The three refusals don't stop the last event from being created, and the checkpoint may still
  // move on, unlike after a failed write.
  expect(await outcomes(vault, upsert(changed), upsert(foreign!), tombstone(own!), upsert(last!))).toEqual([
    "unmanaged-note",
    "path-collision",
    "unmanaged-note",
    "created",
    true,
  ]);
  expect(await vault.text(pathOf(own!))).toBe(before);
  expect(await vault.text(pathOf(foreign!))).toBe("Somebody else's");
});

it("stops where the disk fails, and tells how far it came", async () => {
  const vault = await open();
  const records = ["a", "b", "c"].map((providerEventId) => event({ providerEventId }));
  // Fails each step on the second note and lets the others through.
  vault.fs.beforeStep = ({ path }) => {
    if (path === pathOf(records[1]!)) throw new Error("The disk is full.");
  };
  // The results end at the failure: the third event isn't mentioned, and the checkpoint must stay
  // so that the events are sent again.
  expect(await outcomes(vault, ...records.map(upsert))).toEqual(["created", "calendar-write-failed", false]);
  vault.fs.beforeStep = null;
  // The third is unchanged because its note had been written in the first run, though that run
  // didn't report it. Sending everything again does no harm.
  expect(await outcomes(vault, ...records.map(upsert))).toEqual(["unchanged", "created", "unchanged", true]);
  // With a signal that is aborted beforehand there is a single result, whatever the number of
  // operations.
  const aborted = await vault.data.reconcileCalendarEvents(records.map(upsert), { signal: AbortSignal.abort() });
  expect(aborted).toMatchObject({ checkpointSafe: false, results: [{ error: { code: "aborted" } }] });
  // An operation of an unknown version makes the whole call fail instead of giving a result of its
  // own.
  await expect(vault.data.reconcileCalendarEvents([{ ...upsert(records[0]!), version: 2 } as never])).rejects.toThrow(
    "invalid or unsupported",
  );
});

it("takes in a note that is there already, and links keep what they mean", async () => {
  const record = event();
  const first = await open();
  await outcomes(first, upsert(record));
  const file = (await first.text(pathOf(record)))!;
  // This vault has a note of its own named Planning, and a link to it, before the event notes
  // arrive.
  const vault = await open({
    "Planning.md": noteText("p", "Planning", ""),
    "Log.md": noteText("l", "Log", "[[Planning]]"),
  });
  // Puts the first vault's note straight onto the disk, as if it came from elsewhere.
  await vault.fs.write(pathOf(record), new TextEncoder().encode(file));
  // "updated" and not "created" or "path-collision": the file is recognised as the note of this
  // event.
  expect(await outcomes(vault, upsert({ ...record, location: "Elsewhere" }))).toEqual(["updated", true]);
  expect(await vault.text(pathOf(record))).toContain("Location: Elsewhere");
  await outcomes(vault, upsert(event({ providerEventId: "other" })));
  // The link still leads to the ordinary note, even though event notes have joined the vault.
  expect([...vault.data.index.links.getBacklinkSources("p")]).toEqual(["l"]);
});

it("lets notes of past events go after the days that were given, and keeps those with words", async () => {
  const vault = await open();
  const { data } = vault;
  // The first two events end on 3 June, the third on 9 June.
  const [over, written, late] = ["a", "b", "c"].map((providerEventId, index) =>
    event({ providerEventId, end: `2026-06-0${index < 2 ? 3 : 9}T10:00:00.000Z` }),
  );
  await outcomes(vault, ...[over!, written!, late!].map(upsert));
  await data.reviseNote(idOf(written!), "editor", (body) => ({ body: `${body}It went well.` }));
  // Zero, 31 and fractions are refused at once, before a setting is changed.
  for (const days of [0, 31, 1.5]) expect(() => data.setCalendarEventRetentionDays(days)).toThrow(RangeError);
  data.setCalendarEventRetentionDays(2);
  // Two days after the end at 10:00 on 3 June is 10:00 on 5 June, and the clock given is one
  // second past that. The third event isn't over yet.
  expect(await data.purgeExpiredCalendarEvents(Date.parse("2026-06-05T10:00:01Z"))).toEqual({ events: 1 });
  // The second is as old as the first, but its words keep it.
  expect([over!, written!, late!].map((record) => data.index.getNoteMeta(idOf(record)) !== null)).toEqual([
    false,
    true,
    true,
  ]);
  // Staying beyond its days doesn't turn an event into a cancelled one.
  expect(await vault.text(pathOf(written!))).toContain("Status: confirmed");
  // This event lies long before the days that are kept, and without an end only its start can
  // tell. It must not come in as "created", or each run would make a note for the next purge to
  // remove.
  expect(await outcomes(vault, upsert(event({ start: "2026-04-01T09:00:00.000Z", end: null })))).toEqual([
    "unchanged",
    true,
  ]);
});

it("begins with an empty place for the person's notes", async () => {
  const vault = await open();
  await outcomes(vault, upsert(event()));
  // The default text comes last, after a blank line, so a person can write on at the end of the
  // file.
  expect((await vault.text(pathOf(event())))!.endsWith(`\n\n${CALENDAR_DEFAULT_USER_BODY}`)).toBe(true);
});
