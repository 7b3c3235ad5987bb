/*
 * Pins down which properties a card offers and shows, and how a change reaches the cards
 * concerned. The first group passes plain objects to the property functions; the second drives a
 * hub through fake sources whose listeners the test keeps and calls itself.
 */
import { describe, expect, it } from "vitest";
import { cardPropertyCandidates, cardPropertyRows, cardPropertyValue } from "./card-properties";
import { createItemCardChangeHub } from "./change-hub";

const note = {
  type: "task",
  status: "todo",
  due: "2026-01-02",
  frontmatterKeys: ["id", "title", "due", "Mood", "constructor", "Unknown", "due"],
  customProperties: { Mood: "good", Done: false, Blank: "  " },
};
const definitions = {
  Mood: { type: "list", label: "How it feels", options: [{ value: "good", icon: "sun", color: "#00ff00" }] },
  Done: { type: "checkbox" },
};

describe("card properties", () => {
  it("offers what the note holds and someone defined", () => {
    // Of seven keys two remain: `id` and `title` aren't offered, the second "due" adds nothing,
    // and "Unknown" has no definition. Nor has "constructor", which a plain object merely
    // inherits.
    expect(cardPropertyCandidates({ note, definitions })).toEqual([
      { key: "due", label: "Due", source: "builtin" },
      { key: "custom:Mood", label: "How it feels", source: "custom" },
    ]);
  });

  it("takes a value from the note before the index", () => {
    expect(cardPropertyValue(note, { type: "note" }, "icon")).toBe("task");
    expect(cardPropertyValue(null, { custom: { Mood: "bad" } }, "custom:Mood")).toBe("bad");
    expect(cardPropertyValue(note, null, "constructor")).toBeUndefined();
    expect(cardPropertyValue(note, null, "Mood")).toBe("good");
  });

  it("shows the rows that have a value, each in its look", () => {
    const style = { color: "#ff0000" };
    // "Blank" holds only spaces and "priority" has no value, so both drop out, while `false`
    // counts as a value and stays.
    const rows = cardPropertyRows({
      cardProperties: ["custom:Mood", "custom:Blank", "custom:Done", "due", "priority"],
      note,
      meta: null,
      definitions,
      // The due date 2026-01-02 lies before 2026-02-01, so the rule applies and its style ends up
      // in the row.
      builtinConfig: (key) =>
        key === "due"
          ? { conditionalFormatting: { rules: [{ operator: "date-before", value: "2026-02-01", value2: "", style }] } }
          : null,
      theme: "light",
    });
    const colors = { color: "#00ff00" };
    expect(rows).toEqual([
      {
        key: "custom:Mood",
        label: "How it feels",
        value: "good",
        optionIcon: "sun",
        optionColors: colors,
        style: colors,
      },
      { key: "custom:Done", label: "Done", value: false },
      { key: "due", label: "Due", value: "2026-01-02", style },
    ]);
  });
});

describe("changes of what cards show", () => {
  it("reaches the cards of a note and watches a file as long as someone needs it", () => {
    let changeNotes: (ids: string[]) => void = () => {};
    let changeFile = () => {};
    const watched: string[] = [];
    const hub = createItemCardChangeHub({
      subscribeChanges: (listener) => {
        changeNotes = listener;
        return () => watched.push("end of notes");
      },
      onVaultFileChange: (path, listener) => {
        watched.push(path);
        changeFile = listener;
        return () => watched.push(`end of ${path}`);
      },
    });
    hub.start();
    const calls: string[] = [];
    // Leaves from within its own call, so "n1" is heard once although two batches name it three
    // times.
    const leave = hub.subscribe({ kind: "meta", id: "n1" }, () => {
      calls.push("n1");
      leave();
    });
    hub.subscribe({ kind: "asset", path: "a.png" }, () => calls.push("a.png"));
    changeNotes(["n1", "n1", "n2"]);
    changeNotes(["n1"]);
    // Both spellings mean the same file, so it is watched once, with two holders.
    const releases = [hub.retainAsset("a.png"), hub.retainAsset("/a.png")];
    changeFile();
    expect(calls).toEqual(["n1", "a.png"]);
    expect(hub.getRevision({ kind: "meta", id: "n1" })).toBe(1);

    releases[0]?.();
    // Releasing the same hold twice counts once; the watch ends only with the second holder.
    releases[0]?.();
    expect(watched).toEqual(["a.png"]);
    releases[1]?.();
    expect(watched).toEqual(["a.png", "end of a.png"]);
    hub.retainAsset("b.png");
    // Ends the watch on b.png although its hold was never released.
    hub.destroy();
    changeFile();
    expect(calls).toHaveLength(2);
    expect(watched.slice(2)).toEqual(["b.png", "end of notes", "end of b.png"]);
  });
});
