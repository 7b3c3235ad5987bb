// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { createModalShell } from "../../kit/modal-shell";
import { setIconReference } from "../../note/types/icon-reference";
import { renderIconRef } from "../../note/types/icons";
import { enhanceColorInput } from "./color-picker";
import { hexToHsv, hsvToHex } from "./color-space";
import { placeDropdown } from "./dropdown";
import { loadEmoji, loadIconSet } from "./icon-data";
import { searchIcons } from "./icon-grid";
import { ListPropertyPicker } from "./list-property-picker";
import { searchNamedColors } from "./named-colors";
import { filterReferenceCandidates, imageReferenceValue, type ReferenceCandidate } from "./reference-candidates";
import { ReferencePicker } from "./reference-picker";

// The pickers and their popups are put into the shared document, where the next test's selectors
// would find them.
afterEach(() => document.body.replaceChildren());

/**
 * Sends only the keydown. A synthetic key types no letter, so tests that need text set the value
 * and send an input event themselves. It bubbles, as handlers may sit on an element further out.
 */
function press(target: Element, key: string): KeyboardEvent {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
  target.dispatchEvent(event);
  return event;
}

const note = (id: string, title: string, subdir = ""): ReferenceCandidate => ({
  id,
  title,
  subdir,
  filename: `${title}.md`,
});

// In a window of 1000 by 600, the first field's list is widened from 200 to 288 and moved left to
// 1000 - 288 - 8 = 704, with its top 4 below the field. The second has only 20 left below, less
// than the 96 it needs, so it goes above: its bottom is counted from the window's lower edge, 600
// - 550 + 4 = 54.
it.each([
  [
    "at the right edge",
    { left: 900, top: 10, bottom: 30, width: 200 },
    { left: 704, width: 288, top: 34, bottom: null },
  ],
  ["with no room below", { left: 20, top: 550, bottom: 580, width: 300 }, { left: 20, top: null, bottom: 54 }],
])("keeps a list within the window: %s", (_, field, box) => {
  expect(placeDropdown(field, { width: 1000, height: 600 }, { minWidth: 288, minHeight: 96 })).toMatchObject(box);
});

// The expected order is the whole title, a title that begins with the text, a word within it,
// letters inside a word, and last the folder alone. Blanks, case and accents in the query don't
// matter.
it("finds the best titles first, and notes by their folder", () => {
  const notes = [
    note("1", "My plan", "a"),
    note("2", "Explanation"),
    note("3", "Plan B"),
    note("4", "plan"),
    note("5", "x", "plan"),
  ];
  expect(filterReferenceCandidates(notes, " PLAN").map(({ id }) => id)).toEqual(["4", "3", "1", "2", "5"]);
  expect(filterReferenceCandidates([note("6", "Café")], "cafe")).toHaveLength(1);
});

// The two names differ only in case, which is not enough to tell them apart, so the picture in the
// folder needs its path.
it("names a picture by as much of its folder as it needs", () => {
  const files = [
    { path: "cat.png", filename: "cat.png", subdir: "" },
    { path: "photos/Cat.png", filename: "Cat.png", subdir: "photos" },
  ];
  expect(files.map((file) => imageReferenceValue(file, files))).toEqual(["cat.png", "photos/Cat.png"]);
});

// “2” is the second candidate and “elsewhere” is none of them; in both cases the first Enter only
// opens the list and the second must give back the value that was there.
it.each(["2", "elsewhere"])("offers the present note first, so that Enter alone changes nothing: %s", async (value) => {
  const onChange = vi.fn();
  const loadCandidates = async () => [note("1", "A"), note("2", "B")];
  const picker = new ReferencePicker({ vault: null, value, loadCandidates, onChange });
  document.body.append(picker.el);
  press(picker.el, "Enter");
  // The candidates arrive asynchronously, so a selected row shows that they are there.
  await vi.waitFor(() => expect(document.querySelector('[aria-selected="true"]')).not.toBeNull());
  press(document.querySelector(".reference-picker__filter")!, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith(value);
});

// The list holds “”, “a” and “odd”, and opens with the third row active. The value is offered for
// choosing but does not become one of the property's options.
it("offers a present value that is none of the options, so that Enter alone changes nothing", () => {
  const onChange = vi.fn();
  const picker = new ListPropertyPicker({ value: "odd", options: ["", "a"], onChange });
  document.body.append(picker.el);
  // Taking the focus is what opens the list.
  picker.input.focus();
  press(picker.input, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("odd");
  expect(picker.getOptions().map(({ value: option }) => option)).toEqual(["", "a"]);
});

it("chooses among 20,000 notes by keyboard, and draws only those in view", async () => {
  const notes = Array.from({ length: 20_000 }, (_, index) => note(String(index), `Note ${index}`));
  const onChange = vi.fn();
  const picker = new ReferencePicker({ vault: null, loadCandidates: async () => notes, onChange });
  document.body.append(picker.el);
  press(picker.el, "Enter");
  const filter = document.querySelector<HTMLInputElement>(".reference-picker__filter")!;
  await vi.waitFor(() => expect(document.querySelectorAll('[role="option"]').length).toBeGreaterThan(5));
  expect(document.querySelectorAll('[role="option"]').length).toBeLessThan(60);
  // Up from the first row wraps to the last, which has to be drawn before its id can be found in
  // the document.
  press(filter, "ArrowUp");
  expect(document.getElementById(filter.getAttribute("aria-activedescendant")!)?.textContent).toBe("Note 19999");
  // Also matches Note 7770 to Note 7779, so the whole title has to come first for Enter to choose
  // 777.
  filter.value = "note 777";
  filter.dispatchEvent(new Event("input"));
  press(filter, "Enter");
  expect(onChange).toHaveBeenCalledExactlyOnceWith("777");
  expect(document.activeElement).toBe(picker.el);
  expect(document.querySelector(".reference-picker__popover")).toBeNull();
});

// The last column holds the expected calls of onChange: one with “b”, or none at all.
it.each([
  ["chooses by an Enter that came before the notes", "", [["b"]]],
  ["forgets that Enter when the filter is changed after it", "pl", []],
])("%s", async (_, later, chosen) => {
  const onChange = vi.fn();
  const picker = new ReferencePicker({
    vault: null,
    loadCandidates: async () => [note("a", "Plan"), note("b", "Road")],
    onChange,
  });
  document.body.append(picker.el);
  // The first letter opens the list, and arrives in its filter.
  press(picker.el, "r");
  const filter = document.querySelector<HTMLInputElement>(".reference-picker__filter:focus")!;
  // Object.assign returns the filter itself, so the value is set before the event goes out.
  const type = (value: string) => Object.assign(filter, { value }).dispatchEvent(new Event("input"));
  type("ro");
  press(filter, "Enter");
  if (later) type(later);
  // Without waiting for the notes, the case that expects no call would pass before anything could
  // have been chosen.
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Loading files…"));
  expect(onChange.mock.calls).toEqual(chosen);
  picker.destroy();
});

// The first row is active at the start, so one remembered step down ends on the second.
it("goes down by an arrow that came before the notes", async () => {
  const picker = new ReferencePicker({
    vault: null,
    loadCandidates: async () => [note("a", "Plan"), note("b", "Road")],
  });
  document.body.append(picker.el);
  picker.open();
  press(document.querySelector(".reference-picker__filter")!, "ArrowDown");
  await vi.waitFor(() => expect(document.querySelector('[aria-selected="true"]')?.textContent).toBe("Road"));
  picker.destroy();
});

it("doesn't claim that nothing matches while it has no notes to look through", async () => {
  const picker = new ReferencePicker({ vault: null, loadCandidates: () => Promise.reject(new Error("No search")) });
  document.body.append(picker.el);
  picker.open();
  const status = document.querySelector(".reference-picker__status")!;
  await vi.waitFor(() => expect(status.textContent).toBe("Could not load files"));
  // Typing filters again, and must leave the message about the failed loading in place.
  document.querySelector(".reference-picker__filter")!.dispatchEvent(new Event("input"));
  expect(status.textContent).toBe("Could not load files");
  picker.destroy();
});

it("says that a picture isn't set whose field closed while it was stored", async () => {
  const onChange = vi.fn();
  // Replaced once onUpload runs, so that the test decides when the storing ends.
  let store = (_name: string) => {};
  const onUpload = () => new Promise<string>((resolve) => (store = resolve));
  const picker = new ReferencePicker({ vault: null, kind: "image", onUpload, onChange });
  document.body.append(picker.el);
  picker.open();
  const input = document.querySelector<HTMLInputElement>('input[type="file"]')!;
  // A script can't fill the files of an input with a plain array, so the property is redefined on
  // this one element.
  Object.defineProperty(input, "files", { value: [new File(["x"], "beach.png")] });
  input.dispatchEvent(new Event("change"));
  // Destroyed before the upload ends: the message must still appear in the document, while the
  // value is not reported.
  picker.destroy();
  store("beach.png");
  await vi.waitFor(() => expect(document.body.textContent).toContain("“beach.png” was stored"));
  expect(onChange).not.toHaveBeenCalled();
});

// The first Escape closes the list and cancels the picker only. With no list open, the second one
// reaches the dialog.
it("closes only what lies on top by Escape", () => {
  const onDialogCancel = vi.fn();
  const onCancel = vi.fn();
  const dialog = createModalShell({ testIdPrefix: "test", onCancel: onDialogCancel });
  const picker = new ListPropertyPicker({ options: ["a", "b"], onCancel });
  dialog.body.append(picker.el);
  picker.input.focus();
  expect(document.querySelector('[role="listbox"]')).not.toBeNull();
  press(picker.input, "Escape");
  expect(document.querySelector('[role="listbox"]')).toBeNull();
  expect(onCancel).toHaveBeenCalledOnce();
  expect(onDialogCancel).not.toHaveBeenCalled();
  press(picker.input, "Escape");
  expect(onDialogCancel).toHaveBeenCalledOnce();
});

it("adds an option, unless one of that name is there, and says why it could not", async () => {
  const onChange = vi.fn();
  // One mock serves both outcomes: “bad” fails with a message that the list must show, and any
  // other text is added as it is.
  const onAddOption = vi.fn(async (text: string) => {
    if (text === "bad") throw new Error("No more options fit.");
    return { value: text };
  });
  const picker = new ListPropertyPicker({ options: ["", "Café", "की"], allowNewOptions: true, onAddOption, onChange });
  document.body.append(picker.el);
  // The list is drawn anew within the input event, so the rows can be read straight after it.
  const type = (text: string) => {
    picker.input.value = text;
    picker.input.dispatchEvent(new Event("input"));
    return [...document.querySelectorAll('[role="option"]')].map((option) => option.textContent);
  };
  picker.input.focus();
  expect(type("cafe")).toEqual(["Café"]);
  // Whoever types an accent means it.
  expect(type("Cafè")).toEqual(["Café", "Add new “Cafè”"]);
  // Not an accent: these marks make another word.
  expect(type("का")).toEqual(["Add new “का”"]);
  expect(type("bad")).toEqual(["Add new “bad”"]);
  // The row that adds is the only one here and therefore active, so Enter chooses it.
  press(picker.input, "Enter");
  await vi.waitFor(() => expect(document.querySelector('[role="alert"]')?.textContent).toBe("No more options fit."));
  // Typing on after the failure gives a working list again, without reopening the field.
  expect(type("Tea")).toEqual(["Add new “Tea”"]);
  press(picker.input, "Enter");
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledExactlyOnceWith("Tea"));
  expect(picker.getOptions().map(({ value }) => value)).toEqual(["", "Café", "की", "Tea"]);
});

// Covers greys, which have no hue, and colours close to black and white, where rounding on the way
// to HSV and back would show first.
it.each(["#ff0000", "#3f7fd0", "#808080", "#0a0b0c", "#fffffe"])(
  "keeps a colour on its way through the picker: %s",
  (color) => {
    expect(hsvToHex(hexToHsv(color))).toBe(color);
  },
);

it("knows named colours", () => {
  // None of these names begins with “rod”, so they rank alike and come in alphabetical order.
  expect(searchNamedColors("Rod").map(({ name }) => name)).toEqual([
    "Dark Golden Rod",
    "Golden Rod",
    "Light Golden Rod Yellow",
    "Pale Golden Rod",
  ]);
});

it("gives back the colour from before by Escape", async () => {
  const input = document.createElement("input");
  input.type = "color";
  input.value = "#112233";
  document.body.append(input);
  const closed = vi.fn();
  input.addEventListener("quimbel:color-picker-close", closed);
  enhanceColorInput(input);
  input.click();
  const area = document.querySelector('[role="slider"]')!;
  press(area, "ArrowRight");
  // The step changes the input at once, so Escape has something to undo.
  expect(input.value).not.toBe("#112233");
  press(area, "Escape");
  expect(input.value).toBe("#112233");
  // Waited for, so the test doesn't depend on the closing being announced within the key press
  // itself.
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
  expect(document.querySelector(".quimbel-color-picker")).toBeNull();
});

it("takes a colour that was typed, also by a press elsewhere", () => {
  const input = document.createElement("input");
  input.type = "color";
  input.value = "#112233";
  document.body.append(input);
  const picked = vi.fn();
  input.addEventListener("change", () => picked(input.value));
  enhanceColorInput(input);
  input.click();
  const hex = document.querySelector<HTMLInputElement>('[aria-label="Hex colour"]')!;
  hex.focus();
  // No input or change event follows, so the press elsewhere alone has to take the typed text
  // over, and report it just once.
  hex.value = "#445566";
  document.body.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect(picked).toHaveBeenCalledExactlyOnceWith("#445566");
});

it("draws icons of the set once they are loaded", async () => {
  const icons = await loadIconSet();
  const emoji = await loadEmoji();
  expect(icons.length).toBeGreaterThan(1500);
  expect(emoji.length).toBeGreaterThan(1500);
  const plain = renderIconRef("asset");
  // Any icon that draws the same as “asset” is listed here. Only the file icon may, so another
  // name in the list is one without a drawing of its own.
  expect(icons.filter(({ ref }) => renderIconRef(ref) === plain).map(({ ref }) => ref)).toEqual(["lucide:file"]);
  expect(renderIconRef("lucide:arrow-down-0-1")).not.toBe(plain);
});

it("finds icons by what they mean", async () => {
  const icons = await loadIconSet();
  // Neither word is part of the icon's name, so a search through names alone would fail.
  for (const [word, name] of [
    ["money", "wallet"],
    ["holiday", "plane"],
  ]) {
    expect(searchIcons(icons, word!).map(({ ref }) => ref)).toContain(setIconReference(name!));
  }
});
