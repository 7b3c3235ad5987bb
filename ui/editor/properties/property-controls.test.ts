// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { Doc } from "yjs";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { type EditorServices, installEditorServices } from "../kit/services";
import "../note-editor/create-editor";
import type { PropertyControlOptions } from "./contracts";
import { createPropertyControlAdapter } from "./property-control-adapter";
import { createPropertyEditorHost } from "./property-editor-host";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

const hosts: { destroy(): void }[] = [];
// Hosts go before the page is emptied, so an edit that is still open ends in a complete document.
// A host that its test has already destroyed is destroyed again here, so destroy has to bear a
// second call.
afterEach(() => {
  for (const host of hosts.splice(0)) host.destroy();
  document.body.replaceChildren();
  vi.useRealTimers();
});

function openHost() {
  const host = createPropertyEditorHost({ vault: null });
  hosts.push(host);
  return host;
}

/**
 * The key is "p" and the label "P" unless a test says otherwise, which is what the expectations on
 * onChange refer to. The query searches anew on each call, so it also finds the elements of a
 * control that an update has rebuilt.
 */
function openControl(field: Partial<PropertyFieldSpec>, value: unknown, options: Partial<PropertyControlOptions> = {}) {
  const onChange = vi.fn();
  const spec = { key: "p", label: "P", type: "text", ...field } as PropertyFieldSpec;
  const adapter = createPropertyControlAdapter(document.body, spec, value, onChange, { vault: null, ...options });
  const query = <T extends HTMLElement = HTMLInputElement>(selector: string) => adapter.el.querySelector<T>(selector)!;
  return { adapter, onChange, query };
}

/**
 * Hands the event back so that a test can ask whether its default was prevented.
 */
function press(target: Element, key: string, more: KeyboardEventInit = {}): KeyboardEvent {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...more });
  target.dispatchEvent(event);
  return event;
}

/**
 * Fires no blur and no change, so a test has to end the edit itself by blur, key or commit.
 */
function type(input: HTMLInputElement, text: string): void {
  input.value = text;
  input.dispatchEvent(new Event("input", { bubbles: true }));
}

/** The one small editor that is open. */
function editor(): EditorView {
  const views = document.querySelectorAll<HTMLElement>(".cm-editor");
  expect(views).toHaveLength(1);
  return EditorView.findFromDOM(views[0]!)!;
}

function write(text: string): void {
  const view = editor();
  // Replaces the whole text in one step. The user event marks it as a person's change, which is
  // what the filter for single lines looks for.
  view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text }, userEvent: "input.type" });
}

it("edits a text in the row's own place, and hands it over whatever ends the edit", () => {
  const host = openHost();
  const first = openControl({}, "one", { host });
  const second = openControl({}, "two", { host });
  press(first.query(".prop-field"), "Enter");
  write("[[Plan]]");
  // A key on the second field attaches the host there. Attaching first detaches the edit that is
  // open, and that commits "[[Plan]]" to the first field.
  press(second.query(".prop-field"), "a");
  expect(first.onChange).toHaveBeenCalledExactlyOnceWith("p", "[[Plan]]");
  expect(first.query(".md-wikilink").textContent).toBe("Plan");
  const onLink = vi.fn();
  first.adapter.el.addEventListener("wikilinkClick", onLink);
  // With Ctrl held, Enter follows the link in the field and opens no editor.
  press(first.query(".prop-field"), "Enter", { ctrlKey: true });
  expect(onLink).toHaveBeenCalledOnce();

  write("by key");
  press(editor().contentDOM, "Enter");
  expect(second.onChange).toHaveBeenLastCalledWith("p", "by key");
  // The editor that had the focus is gone after Enter, so endByKey gives it back to the field
  // around the editor.
  expect(document.activeElement).toBe(second.query(".prop-field"));

  press(second.query(".prop-field"), "Enter");
  write("given up");
  press(editor().contentDOM, "Escape");
  // Still the one call from "by key": Escape detaches without a commit.
  expect(second.onChange).toHaveBeenCalledOnce();

  press(second.query(".prop-field"), "Enter");
  write("at the end");
  // The window moves on by itself, unless somebody keeps the key.
  expect(press(editor().contentDOM, "Tab").defaultPrevented).toBe(false);
  expect(editor().state.doc.toString()).toBe("at the end");
  host.destroy();
  expect(second.onChange).toHaveBeenLastCalledWith("p", "at the end");
  // Destroying the host commits the open text first and refuses new edits from then on.
  expect(() => host.attach(document.body, { onCommit: () => {} })).toThrow("PropertyEditorHost is destroyed");
});

it("hands over what is being typed after a pause, and when the window is hidden", () => {
  vi.useFakeTimers();
  const { query, onChange } = openControl({}, "", { host: openHost() });
  press(query(".prop-field"), " ");
  write("a");
  vi.advanceTimersByTime(1000);
  expect(onChange).toHaveBeenLastCalledWith("p", "a");
  write("ab");
  // The page may come back after this event, so the text is flushed while the editor stays open.
  window.dispatchEvent(new Event("pagehide"));
  expect(onChange).toHaveBeenLastCalledWith("p", "ab");
  expect(editor().state.doc.toString()).toBe("ab");
});

// Texts are written at 0, 400, 800 and 1200 ms, and the last wait ends at 1600. That "abc" was
// handed over shows that the clock doesn't wait for a pause without end: it fired after 800 and no
// later than 1200, though no gap was longer than 400.
it("hands over half a text of somebody who types without a pause, and takes it back with the rest", () => {
  vi.useFakeTimers();
  const { query, onChange } = openControl({}, undefined, { host: openHost() });
  const type = () => {
    for (const text of ["a", "ab", "abc", "abcd"]) {
      write(text);
      vi.advanceTimersByTime(400);
    }
  };
  press(query(".prop-field"), " ");
  type();
  expect(onChange).toHaveBeenLastCalledWith("p", "abc");
  press(editor().contentDOM, "Escape");
  // Escape also undoes what was handed over on the way, back to the undefined of the start and not
  // to an empty text.
  expect(onChange).toHaveBeenLastCalledWith("p", undefined);

  // Half a tag is another one.
  const onCommit = vi.fn();
  // In tag mode each change stops the clock before starting it again, so steady typing never
  // reaches the hand-over. Only the pause of a second yields "abcd".
  openHost().attach(document.body, { tagInputMode: true, onCommit });
  type();
  expect(onCommit).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(onCommit).toHaveBeenCalledExactlyOnceWith("abcd");
});

it("hands over a number that is being typed when its page goes", () => {
  const host = openHost();
  const { query, onChange } = openControl({ type: "number" }, 1, { host });
  // A number has its own input and not the host's editor. The host reaches it through the focused
  // control, so the field needs the focus before the host is destroyed.
  query("input").focus();
  type(query("input"), "42");
  host.destroy();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", 42);
});

it("edits shared text directly", () => {
  const text = new Doc().getText("p");
  text.insert(0, "shared");
  const { query, onChange } = openControl({}, "", { host: openHost(), getYText: () => text });
  press(query(".prop-field"), "Enter");
  write("together");
  press(editor().contentDOM, "Enter");
  expect(text.toString()).toBe("together");
  // The shared text already took each change while it was typed, so handOver returns early and
  // nothing is committed on top.
  expect(onChange).not.toHaveBeenCalled();
  expect(query(".prop-field-display").textContent).toBe("together");
});

it("shows records of other programs without offering to edit them, until they are plain values again", () => {
  // An object without a prototype has no toString, so turning it into a text the plain way would
  // throw.
  const person = Object.assign(Object.create(null), { name: "Ada", age: 3 });
  const { adapter, query } = openControl({ type: "list" }, [person, "Bo"]);
  expect(query(".prop-readonly-value").textContent).toBe("name: Ada, age: 3\nBo");
  // The list no longer holds a record, so the adapter swaps the shown value for a control with
  // inputs.
  adapter.update(["Bo"]);
  expect(query("input").value).toBe("Bo");
  const text = openControl({}, person, { host: openHost() });
  expect(text.query(".prop-field-display").textContent).toBe("name: Ada, age: 3");
});

it.each<[string, Partial<PropertyFieldSpec>, unknown]>([
  ["a number that is none", { type: "number" }, "4/5"],
  ["a text of several lines", { type: "text" }, "one\ntwo"],
  ["items with blanks and line breaks", { type: "list" }, [" one", "two\nthree", 4]],
])("changes nothing when the keyboard only passes through %s", (_, field, value) => {
  const { query, onChange } = openControl(field, value, { renderer: "inline" });
  // A blur without any input before it. Handing over the field's own reading here could lose line
  // breaks, blanks around an item or the type of the 4.
  query("input, textarea").dispatchEvent(new Event("blur"));
  expect(onChange).not.toHaveBeenCalled();
});

it("keeps the lines of a text that is changed within a line of another one", () => {
  const { adapter, query, onChange } = openControl({ type: "text" }, "one", { renderer: "inline" });
  adapter.update("one\ntwo");
  type(query("textarea"), "one\ntwo!");
  // Enter without Shift ends the edit and adds no line, while the break that was there already
  // stays.
  press(query("textarea"), "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", "one\ntwo!");
});

it("shows a reference that another program has written as a link", () => {
  const { query } = openControl({ type: "reference" }, "[[People/Ann|Ann]]");
  expect(query(".reference-picker__value").textContent).toBe("Ann");
});

it("takes one of several references away, and changes nothing when somebody only looks", async () => {
  const { query, onChange } = openControl({ type: "reference" }, ["a", "[[Bo]]"]);
  const open = async () => {
    press(query(".reference-picker"), "Enter");
    // The choices appear some time after the press. Both held references have to be marked as
    // chosen, the plain "a" as well as the link.
    await vi.waitFor(() => expect(document.querySelectorAll('[aria-selected="true"]')).toHaveLength(2));
    return document.querySelector(".reference-picker__filter")!;
  };
  // Enter without an arrow key before it only closes the list. After ArrowDown it acts on the
  // marked entry, here the link to Bo, and "a" remains as it was written.
  press(await open(), "Enter");
  expect(document.querySelector(".reference-picker__filter")).toBeNull();
  expect(onChange).not.toHaveBeenCalled();
  const filter = await open();
  press(filter, "ArrowDown");
  press(filter, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", ["a"]);
});

// A bare "Ana" counts as a list of one. Items that nobody touched keep their type and their lines:
// 1.5 stays a number and "a\nb" one item.
it.each<[string, unknown, unknown[]]>([
  ["a single item without brackets", "Ana", ["Ana", "new"]],
  ["numbers and lines", [1.5, "a\nb"], [1.5, "a\nb", "new"]],
])("keeps what a list holds when an item is added: %s", (_, value, expected) => {
  const { adapter, query, onChange } = openControl({ type: "list" }, value);
  query(".prop-list-add").click();
  // The click has added an empty field at the end, so the last input is the new one.
  type([...adapter.el.querySelectorAll("input")].at(-1)!, "new");
  adapter.commit();
  expect(onChange).toHaveBeenLastCalledWith("p", expected);
});

it("keeps tags that can't be typed when another is typed beside them", () => {
  const tags = ["good food", "2020", "c++"];
  const { adapter, query, onChange } = openControl({ type: "tags" }, tags, { renderer: "inline" });
  // Only "#c++" is cut out of the text, so only that tag goes. "good food" with its blank and
  // "2020" keep their form and their place, and "new" counts as a tag without a leading #.
  type(query("input"), `${query("input").value.replace("#c++", "")} new`);
  adapter.commit();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", ["good food", "2020", "new"]);
});

it("keeps a number that doesn't fit in the field, and says why", () => {
  const onError = vi.fn();
  const { adapter, query, onChange } = openControl({ type: "number", decimals: 1, max: 10 }, 0, { onError });
  const input = query("input");
  // One decimal place gives a step of 0.1. The step doesn't round: 2.25 is handed over below as it
  // was typed.
  expect([input.value, input.step]).toEqual(["0", "0.1"]);
  type(input, "11");
  input.dispatchEvent(new Event("blur"));
  // 11 is above the maximum of 10, so it stays in the field with a message and never reaches
  // onChange. The next number that fits clears the mark and reports null to onError.
  expect(onChange).not.toHaveBeenCalled();
  expect(query('[role="alert"]').textContent).toBe("Enter 10 or less.");
  expect(input.getAttribute("aria-invalid")).toBe("true");
  type(input, "2.25");
  adapter.commit();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", 2.25);
  expect(input.hasAttribute("aria-invalid")).toBe(false);
  expect(onError).toHaveBeenLastCalledWith(null);
});

it("takes a date as its field shows it once that is left, and keeps what can't be read", () => {
  const field = { type: "formatted-date", dateFormat: "custom", dateCustomFormat: "MM/DD/YY" } as const;
  const { query, onChange } = openControl(field, "2024-05-01");
  const input = query("input");
  input.focus();
  // While the field has the focus the year has four digits, although the format asks for two. The
  // month comes first, so 03/06/2026 is read as 6 March, and the reading beside it says so before
  // anything is handed over.
  expect(input.value).toBe("05/01/2024");
  type(input, "03/06/2026");
  expect(query(".date-reading").textContent).toBe("Friday, 6 March 2026");
  expect(onChange).not.toHaveBeenCalled();
  input.blur();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", "2026-03-06");
  input.focus();
  type(input, "6 Mar 26");
  input.blur();
  expect([input.value, input.getAttribute("aria-invalid")]).toEqual(["6 Mar 26", "true"]);
  expect(query('[role="alert"]').textContent).toMatch(/^Write a date as /);
  // Escape returns to the last value that was taken, 6 March, and not to the one the control was
  // opened with. It hands nothing over, so the count of calls stays at one.
  press(input, "Escape");
  expect([input.value, input.hasAttribute("aria-invalid")]).toEqual(["03/06/26", false]);
  expect(onChange).toHaveBeenCalledOnce();
  type(input, "");
  input.dispatchEvent(new Event("blur"));
  // An emptied date is handed over as undefined, not as an empty text.
  expect(onChange).toHaveBeenLastCalledWith("p", undefined);
});

it.each(["date", "number"] as const)(
  "says that a %s was lost which nobody could read, once its field is gone",
  (kind) => {
    // The note's id is needed here, since destroy tells of a loss only where one is given.
    const { adapter, query, onChange } = openControl({ type: kind }, "", { sourceNoteId: "plan" });
    type(query("input"), "soon");
    query("input").dispatchEvent(new Event("blur"));
    adapter.commit();
    // While the field is there its words are still in sight, so neither the blur nor the commit
    // brings up the message. Only destroy does.
    expect(document.querySelector(".quimbel-toast")).toBeNull();
    adapter.destroy();
    expect(document.querySelector(".quimbel-toast")?.textContent).toMatch(/^“P” was not saved\. /);
    expect(onChange).not.toHaveBeenCalled();
  },
);

it("says the next morning that what was due tomorrow is due today", () => {
  // Months count from zero, so this is 31 December 2026 at 22:00, and 1 January is tomorrow. The
  // clock is then set to 8:00 the next day, and within a minute the field has to look at the date
  // again without any update.
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 22) });
  const { adapter, query } = openControl({ type: "formatted-date", dateFormat: "relative" }, "2027-01-01");
  expect(query("input").value).toBe("Tomorrow");
  vi.setSystemTime(new Date(2027, 0, 1, 8));
  vi.advanceTimersByTime(60_000);
  expect(query("input").value).toBe("Today");
  adapter.destroy();
  // The timer that watches for the new day must end with the control.
  expect(vi.getTimerCount()).toBe(0);
});

// The third time is 23:00 UTC on 1 May, which is 01:00 on 2 May in Berlin. Picking 12 May keeps
// 01:00 there, and that is 23:00 UTC on 11 May. A time without a zone stays without one.
it.each([
  ["2024-05-01T09:00", "2024-05-12T09:00"],
  ["2024-05-01T23:00:00.000Z", "2024-05-11T23:00:00.000Z"],
  ["2024-05-02T01:00:00+02:00", "2024-05-11T23:00:00.000Z"],
])("leaves the time and its zone behind a date whose day is picked anew: %s", (before, after) => {
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  onTestFinished(installEditorServices({ showMonth: async (month) => month.pick("2024-05-12") }));
  const { query, onChange } = openControl({ type: "date" }, before);
  query("input").click();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", after);
});

it("says which hour is stored where clocks skip the one that was typed", () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { adapter, query, onChange } = openControl({ type: "datetime" }, "2027-03-01T10:00:00.000Z");
  query("input").focus();
  // On that night Berlin's clocks go from 02:00 to 03:00, so 02:30 doesn't exist. It is moved on
  // to 03:30 summer time, which is 01:30 UTC.
  type(query("input"), "28 Mar 2027 02:30");
  expect(query(".date-reading").textContent).toBe("Sunday, 28 March 2027, 03:30");
  adapter.commit();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", "2027-03-28T01:30:00.000Z");
});

it("keeps the form in which a time is stored, and the time where only another day is typed", () => {
  // Times are built from local parts and then turned into UTC, so the expectations hold in
  // whatever zone the test runs.
  const { query, onChange } = openControl({ type: "datetime" }, new Date(2024, 4, 1, 10).toISOString());
  const input = query("input");
  type(input, "2 May 2024, 5:30 pm");
  input.dispatchEvent(new Event("blur"));
  expect(onChange).toHaveBeenLastCalledWith("p", new Date(2024, 4, 2, 17, 30).toISOString());
  type(input, "3 May 2024");
  input.dispatchEvent(new Event("blur"));
  // Only a day was typed, so the time comes from the value handed over just before, 17:30, and not
  // from the 10:00 of the start.
  expect(onChange).toHaveBeenLastCalledWith("p", new Date(2024, 4, 3, 17, 30).toISOString());

  // What takes the whole day goes on to do so.
  const ofDay = openControl({ type: "datetime" }, "2024-05-01");
  type(ofDay.query("input"), "2 May 2024");
  ofDay.adapter.commit();
  expect(ofDay.onChange).toHaveBeenLastCalledWith("p", "2024-05-02");
});

it.each([
  [{ type: "number" }, 1, "23", 5, 23],
  [{ type: "text" }, "a", "typed", "other", "typed"],
  [{ type: "list" }, ["a"], "typed", ["other"], ["typed"]],
  [{ type: "date", dateFormat: "iso" }, "2024-01-01", "2025-02-02", "2026-03-03", "2025-02-02"],
] as const)(
  "leaves what is being typed alone when the value changes elsewhere: %j",
  (field, value, text, other, result) => {
    const { adapter, query, onChange } = openControl(field, value, { renderer: "creation" });
    const input = query("input");
    input.focus();
    press(input, "1");
    type(input, text);
    adapter.update(other);
    // The update arrives in the middle of an edit and must not replace the typed text. The blur
    // then hands over what was typed, and only the next update is shown.
    expect(input.value).toBe(text);
    input.blur();
    expect(onChange).toHaveBeenCalledExactlyOnceWith("p", result);
    adapter.update(other);
    // An array of one text turns into that text, so the same comparison serves the list as well.
    expect(query("input").value).toBe(String(other));
  },
);

it("edits a list item by item", () => {
  const { query, onChange } = openControl({ type: "list" }, ["a"]);
  query(".prop-list-add").click();
  const input = document.activeElement as HTMLInputElement;
  // The press on the add button has moved the focus to the new item. Its blanks are cut off when
  // it is taken, so " b " becomes "b".
  expect(input.getAttribute("aria-label")).toBe("P item 2");
  type(input, " b ");
  press(input, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", ["a", "b"]);
  // The first remove button belongs to "a", which leaves "b" alone.
  query(".prop-list-remove").click();
  expect(onChange).toHaveBeenLastCalledWith("p", ["b"]);
});

it("chooses the tag that an arrow was meant for, although the tags came after it", async () => {
  // Replaced by the resolver of the promise once the control asks for the tags, so the test
  // decides when they arrive.
  let comeWith = (_: readonly unknown[]) => {};
  const listTagsWithCounts = () => new Promise((resolve) => (comeWith = resolve));
  const tags = () => ({ listTagsWithCounts }) as unknown as ReturnType<NonNullable<EditorServices["tags"]>>;
  onTestFinished(installEditorServices({ tags }));
  const { query, onChange } = openControl({ type: "tags" }, []);
  const input = query("input");
  input.focus();
  type(input, "trav");
  // There is nothing to move to yet. The arrow has to be remembered and applied to "travel" when
  // the list comes.
  press(input, "ArrowDown");
  comeWith([{ tag: "travel", count: 1 }]);
  await vi.waitFor(() => expect(query('[aria-selected="true"]').textContent).toBe("travel"));
  press(input, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", ["travel"]);
});

it("hands over its text and goes on by Tab within a line", () => {
  const onNavigate = vi.fn();
  const { query, onChange } = openControl({ type: "tags" }, ["work"], { renderer: "inline", onNavigate });
  const input = query("input");
  expect(input.value).toBe("#work");
  type(input, "#work; home,home");
  expect(press(input, "Tab", { shiftKey: true }).defaultPrevented).toBe(true);
  // Semicolon, comma and blank all part the tags, the # may be missing, and the second "home" is
  // dropped. The adapter commits before it calls onNavigate, with -1 because Shift is held.
  expect(onChange).toHaveBeenCalledExactlyOnceWith("p", ["work", "home"]);
  expect(onNavigate).toHaveBeenCalledExactlyOnceWith(-1);
});

it("shows what the page's dialog answers, and keeps the value when it was cancelled or can't be stored", async () => {
  // Each click takes the next answer: undefined keeps "Yearly", null clears the rule, and the
  // third sets it to daily. The fourth click finds no answer left and fails, so "Daily" stays and
  // the alert shows the message.
  const answers = [undefined, null, { enabled: true, frequency: "daily" }];
  const onEditRepeat = vi.fn(async () => {
    if (answers.length === 0) throw new Error("The disk is full");
    return answers.shift();
  });
  const { query, onChange } = openControl({ type: "repeat" }, { enabled: true, frequency: "yearly" }, { onEditRepeat });
  const button = query<HTMLButtonElement>("button");
  for (const text of ["Yearly", "Does not repeat", "Daily", "Daily"]) {
    button.click();
    expect(button.disabled).toBe(true);
    await vi.waitFor(() => expect(button.disabled).toBe(false));
    expect(button.textContent).toBe(text);
  }
  expect(query('[role="alert"]').textContent).toBe("The disk is full");
  // The answers only change what the button shows. They don't go through onChange.
  expect(onChange).not.toHaveBeenCalled();
});

it.each([
  [{ type: "select", options: ["", "a"], optionLabels: { a: "A" } }, "a", "A"],
  [{ type: "checkbox" }, 1, "true"],
  [{ type: "list" }, ["a", "b"], "a\nb"],
  [{ type: "tags" }, ["work", "@ann"], "#work @ann"],
  [{ type: "formatted-date", dateFormat: "iso" }, null, "No date"],
  [{ type: "icon" }, "lucide:sun", "lucide:sun"],
  [{ type: "habit-schedule" }, null, "No habit schedule"],
] as const)("shows a value that can't be edited here: %j", (field, value, text) => {
  // Each type has its own wording when read only: the label of an option, true for a 1, one line
  // for each item, and a phrase where the value is null.
  const { adapter, query } = openControl(field as Partial<PropertyFieldSpec>, value, { readOnly: true });
  expect(query(".prop-readonly-value").textContent).toBe(text);
  expect(adapter.el.getAttribute("aria-readonly")).toBe("true");
});

it("takes the type that was typed, and none that the word passed", () => {
  vi.useFakeTimers();
  const { onChange, query } = openControl(
    { key: "type", type: "select", options: ["note", "meal", "meeting"] },
    "note",
  );
  const select = query<HTMLSelectElement>("select");
  // Stands for what a browser does with a select while "mee" is typed: "m" and "me" lead to meal,
  // "mee" to meeting. It fires change only when the value differs, so the second key fires none.
  for (const [key, value] of [
    ["m", "meal"],
    ["e", "meal"],
    ["e", "meeting"],
  ] as const) {
    press(select, key);
    vi.advanceTimersByTime(130);
    if (select.value === value) continue;
    select.value = value;
    select.dispatchEvent(new Event("change"));
  }
  // Just 390 ms have passed and the last key is 130 ms old, so the choice still waits. Once the
  // timers have run, meeting is handed over alone, and meal never was.
  expect(onChange).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("type", "meeting");
});
