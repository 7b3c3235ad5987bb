/*
 * Checks that check-ins kept as text in a note survive being read, edited, joined and merged. Many
 * cases start from one stored note that mixes both versions with an item that can't be read,
 * change it through `set` and read the outcome back through `checkIns` or `dates`. The merge cases
 * cut out the text between the fences with `log`, because that is what mergeHabitLogs takes, and
 * put fences around the result before they read it. Each helper returns new text, so no case
 * depends on another.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import {
  clearHabitLogEntry,
  editHabitLogEntry,
  type HabitLogEntryInput,
  joinHabitLogs,
  latestOfEachDay,
  readHabitLogItems,
} from "./habit-log";
import { mergeHabitLogs } from "./habit-log-merge";

const fence = "```";
/**
 * Takes day and time in UTC, so results don't hang on the time zone of the machine: "09T10:00" is
 * 10:00 on 9 May 2026.
 */
const at = (time: string) => Date.parse(`2026-05-${time}:00Z`);
/**
 * Equals the target spelled out in STORED, so the two must change together.
 */
const five = { mode: "atLeast", quantity: 5, unit: "km" };

/** Written by earlier versions and by hand; none of it may ever read differently. */
const STORED = `Why I run.

${fence}quimbel-habit-completions
# newest first
items:
  - version: 2
    id: run:2026-05-03
    date: 2026-05-03
    status: completed
    createdAt: 2026-05-03T07:00:00.000Z
    updatedAt: 2026-05-03T08:00:00.000Z
    completedAt: 2026-05-03T07:00:00.000Z
    value: 6.5
    note: |
      Rain.

        Wet shoes.
    target:
      mode: atLeast
      quantity: 5
      unit: km
    weather: { "sky": "grey" }
  # by hand
  - {date}: odd
    date: 2026-05-02
    status: done
  - completionId: run:2026-05-01
    due: 2026-05-01
    completedAt: 2026-05-01T07:00:00Z
    quantity: "4"
    unit: 'km'
${fence}

More.
`;

/**
 * The day is passed twice because an edit takes the day it comes from and the day it goes to;
 * equal ones mean no move. The default moment is later than all times in STORED.
 */
const set = (body: string, date: string, input: HabitLogEntryInput, now = at("09T10:00")) =>
  editHabitLogEntry(body, "run", date, date, input, now).body;
/**
 * Items that don't read as a check-in have a null record and drop out here, so a text can hold
 * more items than this returns.
 */
const checkIns = (body: string) =>
  latestOfEachDay(readHabitLogItems(body, "run").flatMap(({ record }) => record ?? []));
const dates = (body: string) => checkIns(body).map(({ date }) => date);

describe("reading", () => {
  it("finds the check-ins of both versions and passes over the rest", () => {
    // The item of the first version has only `completedAt`, which also serves as its created and
    // updated time.
    const first = "2026-05-01T07:00:00.000Z";
    // 2 May is absent because "done" is no known status. The note keeps its blank line and the two
    // spaces before "Wet shoes.", as only the indent of its first line is taken off.
    expect(checkIns(STORED)).toEqual([
      {
        ...{ id: "run:2026-05-03", date: "2026-05-03", status: "completed", value: 6.5 },
        ...{ createdAt: "2026-05-03T07:00:00.000Z", updatedAt: "2026-05-03T08:00:00.000Z" },
        ...{ completedAt: "2026-05-03T07:00:00.000Z", note: "Rain.\n\n  Wet shoes.", target: five },
      },
      {
        ...{ id: "run:2026-05-01", date: "2026-05-01", status: "completed", value: 4, unit: "km" },
        ...{ createdAt: first, updatedAt: first, completedAt: first, legacyVersion: 1 },
      },
    ]);
    expect(checkIns("No log.")).toEqual([]);
  });

  it("looks for no log in other code", () => {
    // Within the outer tildes the inner fence is mere text, so the log in it must be neither read
    // nor cleared.
    const quoted = `~~~markdown\n${STORED}~~~\n`;
    expect(dates(quoted)).toEqual([]);
    expect(clearHabitLogEntry(quoted, "run", "2026-05-03")).toEqual({ body: quoted, changed: false, cleared: false });
  });
});

it("joins the logs of two habits only where nothing but check-ins moves", () => {
  const own = set("", "2026-05-09", { status: "completed" });
  // The block in STORED also holds a comment and an unreadable item. Moving it would move more
  // than check-ins, so both texts come back unchanged; the other way round works.
  expect(joinHabitLogs(own, STORED)).toEqual([own, STORED]);
  const [joined, rest] = joinHabitLogs(STORED, own);
  expect([dates(joined), joined.includes("# newest first"), rest.trim()]).toEqual([
    ["2026-05-09", "2026-05-03", "2026-05-01"],
    true,
    "",
  ]);
});

it("joins two check-ins of one day, so that neither goes with the next change", () => {
  const [walked, skipped] = (["completed", "skipped"] as const).map((status) =>
    set("", "2026-05-09", { status, note: status }),
  ) as [string, string];
  for (const logs of [[walked, skipped] as const, [skipped, walked] as const]) {
    // Reads the items directly, since `checkIns` keeps one per day and would hide a second one
    // left in the text. The completed one wins in both orders, as joinCheckIns ranks it at 0
    // without a value and a skipped one at -1; the note of the lesser one comes first.
    const [item, ...more] = readHabitLogItems(joinHabitLogs(...logs)[0], "run");
    expect([item?.record, more]).toMatchObject([{ status: "completed", note: "skipped\ncompleted" }, []]);
  }
});

describe("writing", () => {
  it("has one stored form", () => {
    // Picked to reach each way of writing text: the note has two lines and becomes a block, and
    // the space in the unit forces quotes.
    const input = {
      status: "completed",
      value: 5,
      note: "One\ntwo",
      target: { ...five, unit: "kilo metres" },
    } as const;
    expect(set("Text", "2026-05-09", input)).toBe(`Text

${fence}quimbel-habit-completions
items:
  - version: 2
    id: run:2026-05-09
    date: 2026-05-09
    status: completed
    createdAt: 2026-05-09T10:00:00.000Z
    updatedAt: 2026-05-09T10:00:00.000Z
    completedAt: 2026-05-09T10:00:00.000Z
    value: 5
    note: |
      One
      two
    target:
      mode: atLeast
      quantity: 5
      unit: "kilo metres"
${fence}
`);
  });

  it("changes only the day it is about", () => {
    const edited = set(STORED, "2026-05-03", { status: "skipped" });
    // Starts at the dash, not at "# by hand" above it: a comment before the next dash is parsed as
    // part of the item before.
    const untouched = STORED.slice(STORED.indexOf("  - {date}"));
    expect(edited.startsWith(STORED.slice(0, STORED.indexOf("    status: completed")))).toBe(true);
    expect(edited.endsWith(untouched)).toBe(true);
    expect(edited).toContain('    weather: { "sky": "grey" }\n');
    expect(edited).not.toContain("Wet shoes");
    // The item of 2 May has no readable record but a readable date, so the edit replaces it rather
    // than adding a second one.
    expect(dates(set(STORED, "2026-05-02", { status: "skipped" }))).toEqual(["2026-05-03", "2026-05-02", "2026-05-01"]);
  });

  it("carries over what isn't said again", () => {
    // A blank note removes the old one, whereas the value and target, which aren't mentioned,
    // stay.
    const [record] = checkIns(set(STORED, "2026-05-03", { status: "completed", note: " " }));
    expect(record).toEqual({
      ...{ id: "run:2026-05-03", date: "2026-05-03", status: "completed", value: 6.5, target: five },
      ...{ createdAt: "2026-05-03T07:00:00.000Z", completedAt: "2026-05-03T07:00:00.000Z" },
      updatedAt: "2026-05-09T10:00:00.000Z",
    });
  });

  it("moves a check-in onto another day", () => {
    const body = set(STORED, "2026-05-05", { status: "skipped" });
    // Lands on a day that already has a check-in, which gives way. No moment is passed, so the
    // expectation leaves out `updatedAt`.
    const moved = editHabitLogEntry(body, "run", "2026-05-03", "2026-05-05", { status: "completed" });
    expect(moved).toMatchObject({ cleared: true, record: { value: 6.5, createdAt: "2026-05-03T07:00:00.000Z" } });
    expect(dates(moved.body)).toEqual(["2026-05-05", "2026-05-01"]);
  });

  it("clears a day, also one that can't be read", () => {
    const cleared = clearHabitLogEntry(STORED, "run", "2026-05-02");
    expect(cleared).toMatchObject({ changed: true, cleared: true });
    expect(cleared.body).not.toContain("odd");
    expect(dates(cleared.body)).toEqual(["2026-05-03", "2026-05-01"]);
  });

  it("takes no text away from a note whose block lost its end", () => {
    // Without its closing fence the block runs to the end of the note, and "More." becomes a line
    // after the last item.
    const open = STORED.replace(`${fence}\n\nMore.`, "\nMore.");
    expect(set(open, "2026-05-09", { status: "skipped" })).toContain("\nMore.\n");
    expect(clearHabitLogEntry(open, "run", "2026-05-01").body).toContain("\nMore.\n");
  });

  it("refuses what no check-in can hold", () => {
    const refused =
      (date: string, input: object, id = "run") =>
      () =>
        editHabitLogEntry(STORED, id, date, date, input as HabitLogEntryInput);
    expect(refused("2026-05-09", { status: "skipped" }, " ")).toThrow("habitId is required");
    expect(refused("2026-02-30", { status: "skipped" })).toThrow("date");
    expect(refused("2026-05-09", { status: "done" })).toThrow("status must be completed or skipped");
    expect(refused("2026-05-09", { status: "skipped", note: 1 })).toThrow("note must be a string");
    expect(refused("2026-05-09", { status: "skipped", note: "n".repeat(2001) })).toThrow("2000 characters or fewer");
  });

  it("reads back whatever it wrote", () => {
    // Purely random characters would seldom form what has a meaning in the stored text, so such
    // pieces are mixed in.
    const piece = fc.oneof(
      fc.string({ unit: "binary" }),
      fc.constantFrom("\n", " ", "- ", "```", "#", "|", "null", '"', ": "),
    );
    const text = fc.array(piece, { maxLength: 8 }).map((pieces) => pieces.join(""));
    fc.assert(
      fc.property(text, text, fc.double({ min: 0, max: 1e12 }), fc.boolean(), (note, unit, value, isCrLf) => {
        const body = isCrLf ? STORED.replaceAll("\n", "\r\n") : STORED;
        const input = { status: "completed", note, value, target: null, unit } as const;
        const { body: edited, record } = editHabitLogEntry(body, "run", "2026-05-04", "2026-05-04", input);
        const read = checkIns(edited);
        // Compared with the returned record, not the input, because an edit may tidy what it gets,
        // such as a blank note. The new day is the latest and so comes first.
        expect(read[0]).toEqual(record);
        expect(read.length).toBe(3);
        // Adding and then clearing a day must give back the exact text, line breaks included.
        expect(clearHabitLogEntry(edited, "run", "2026-05-04").body).toBe(body);
      }),
    );
  });
});

describe("merging", () => {
  // The end is searched from "items:" on, or the opening fence could match. The + 1 keeps the last
  // line break, which the closing fence needs when the block is put together again.
  const log = (body: string) =>
    body.slice(body.indexOf("items:"), body.indexOf(`\n${fence}`, body.indexOf("items:")) + 1);
  const base = set("", "2026-05-01", { status: "completed", note: "base" }, at("01T08:00"));
  // Each edit starts from `base`, so two of them are like changes made on two devices since the
  // same state.
  const edit = (day: string, note: string, now: string) => set(base, day, { status: "completed", note }, at(now));
  const without = clearHabitLogEntry(base, "run", "2026-05-01").body;

  // Notes are listed with the latest day first. In "an edit adds", b is earlier, so its lines
  // "base" and "b" come first and only "a" is added, as "base" is already there.
  it.each([
    ["both add a day", edit("2026-05-02", "a", "02T08:00"), edit("2026-05-03", "b", "03T08:00"), ["b", "a", "base"]],
    ["ours edits", edit("2026-05-01", "a", "02T08:00"), base, ["a"]],
    ["theirs edits", base, edit("2026-05-01", "b", "02T08:00"), ["b"]],
    ["both edits stay", edit("2026-05-01", "a", "02T09:00"), edit("2026-05-01", "b", "02T08:00"), ["b\na"]],
    [
      "an edit adds",
      edit("2026-05-01", "base\na", "02T09:00"),
      edit("2026-05-01", "base\nb", "02T08:00"),
      ["base\nb\na"],
    ],
    ["one removes", without, base, []],
    ["an edit outweighs a removal", without, edit("2026-05-01", "b", "02T08:00"), ["b"]],
  ])("%s", (_, ours, theirs, notes) => {
    // Each device sees its own text as ours, so swapping the sides must not change the result.
    for (const [left, right] of [
      [ours, theirs],
      [theirs, ours],
    ] as const) {
      const merged = mergeHabitLogs(log(base), log(left), log(right))!;
      const body = `${fence}quimbel-habit-completions\n${merged}${fence}\n`;
      expect(checkIns(body).map(({ note }) => note)).toEqual(notes);
    }
  });

  it("takes the later amount of a day, whoever has only said something about it since", () => {
    const day = "2026-05-02";
    const amount = (body: string, value: number, now: string) =>
      set(body, day, { status: "completed", value }, at(now));
    const first = amount(base, 3, "02T07:00");
    const more = amount(first, 5, "02T08:00");
    // Gives no value, so the 3 from `first` is carried along. That equals the value before both
    // changes, which is how the merge knows that the later 3 says nothing new and takes the 5.
    const said = set(first, day, { status: "completed", note: "Rain" }, at("02T09:00"));
    const values = (left: string, right: string, before = first) => {
      const merged = mergeHabitLogs(log(before), log(left), log(right))!;
      const [{ value, note } = {}] = checkIns(`${fence}quimbel-habit-completions\n${merged}${fence}\n`);
      return [value, note];
    };
    // In the second row the later 4 differs from the 3 before, so it wins over 5. In the third the
    // day is new on both sides and the later one has no value, so 5 stays.
    for (const [one, other, before, expected] of [
      [more, said, first, [5, "Rain"]],
      [more, amount(first, 4, "02T10:00"), first, [4, undefined]],
      [more, set(base, day, { status: "completed", note: "Done" }, at("02T09:00")), base, [5, "Done"]],
    ] as const) {
      expect(values(one, other, before)).toEqual(expected);
      expect(values(other, one, before)).toEqual(expected);
    }
  });

  it("gives up rather than lose a line that is no check-in", () => {
    // One item without a readable day makes its whole side unreadable, and the merge returns null
    // instead of dropping it.
    const broken = log(base).replace("date: 2026-05-01", "date: soon");
    expect(mergeHabitLogs(log(base), log(base), broken)).toBeNull();
    expect(mergeHabitLogs(log(base), "my list", log(base))).toBeNull();
    const comment = (text: string) => `# ${text}\n${log(base)}`;
    // Both sides changed the lines before the list in different ways, which isn't settled by
    // guessing. A change on one side only, as below, is taken over as it stands.
    expect(mergeHabitLogs(log(base), comment("a"), comment("b"))).toBeNull();
    expect(mergeHabitLogs(log(base), log(base), comment("b"))).toBe(comment("b"));
  });
});
