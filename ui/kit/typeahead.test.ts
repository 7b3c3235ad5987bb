// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { autocompleteMatchScore, filterAutocompleteItems } from "./autocomplete-utils";
import { buildElement } from "./build-element";
import { createTypeahead, flashScrollTarget, highlightTerms, makeTypeaheadEntry } from "./typeahead";

describe("ranking", () => {
  // A label that begins with the query scores far lower than one that has it further in; -1 means
  // no match.
  it.each([
    ["plan", 4],
    ["deplan", 10_006],
    ["note", -1],
  ])("scores pla in %s as %d", (label, score) => expect(autocompleteMatchScore("pla", label)).toBe(score));

  // An empty query keeps the given order. The space in "plan " counts, so only "plan b" fits. With
  // words apart, "b plan" also finds "Big plan", whose B is enough for the first word, but not
  // "Plan".
  it.each([
    ["", false, ["Big plan", "Plan", "plan b"]],
    ["plan", false, ["Plan", "plan b", "Big plan"]],
    ["plan ", false, ["plan b"]],
    ["b plan", true, ["plan b", "Big plan"]],
  ])("filters by %j, words apart: %s", (query, matchAllTerms, expected) => {
    const items = ["Big plan", "Plan", "plan b"];
    expect(filterAutocompleteItems(items, query, { labelFn: (item) => item, matchAllTerms })).toEqual(expected);
  });
});

// In the second case "ban" takes the first three letters, so the "an" inside it isn't marked
// again, only the one after it.
it.each([
  ["banana", ["an"], "b[an][an]a"],
  ["banana", ["ban", "an"], "[ban][an]a"],
  ["Banana", ["x"], "Banana"],
])("marks in %s the terms %j", (label, terms, expected) => {
  // Plain parts are strings and marked ones elements; the brackets make the marks visible in one
  // string.
  const drawn = highlightTerms(label, terms).map((part) => (typeof part === "string" ? part : `[${part.textContent}]`));
  expect(drawn.join("")).toBe(expected);
});

describe("the typeahead", () => {
  // "dark" stands in the first entry's keywords, at the start of the second's label and inside the
  // third's, so one query tests the whole ranking. The last entry is found by a word of its path
  // together with one of its description.
  const entries = [
    { label: "Themes", keywords: "colour dark" },
    { label: "Dark mode at night", path: ["Settings", "Look"] },
    { label: "A dark corner" },
    { label: "Backups", path: ["Settings"], desc: "copies" },
  ].map(makeTypeaheadEntry);
  const onSelect = vi.fn();
  let input: HTMLInputElement;
  let typeahead: ReturnType<typeof createTypeahead>;

  // Setting `value` from code raises no event, so one is sent by hand. The labels are read
  // straight after it, so the results have to be drawn before the event returns.
  const type = (text: string) => {
    input.value = text;
    input.dispatchEvent(new Event("input"));
    return [...document.querySelectorAll(".typeahead-result-label")].map((label) => label.textContent);
  };
  const press = (key: string) => input.dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true }));
  // The focus stays in the input, which names the active row by id; without such an id this gives
  // null.
  const activeRow = () => document.getElementById(input.getAttribute("aria-activedescendant") ?? "");

  beforeEach(() => {
    onSelect.mockReset();
    input = buildElement("input", { id: "help" });
    document.body.replaceChildren(input);
    typeahead = createTypeahead({ input, container: document.body, getEntries: () => entries, onSelect });
  });

  it("puts labels before keywords and finds words in different fields", () => {
    expect(type("dark")).toEqual(["Dark mode at night", "A dark corner", "Themes"]);
    expect(type("settings copies")).toEqual(["Backups"]);
    expect(type("nowhere")).toEqual([]);
    expect(document.querySelector(".typeahead-empty")?.textContent).toBe("No matches");
  });

  it("chooses by keyboard, around both ends", () => {
    type("dark");
    // Up goes round to the last of the three rows, "Themes", and Down from there to the first,
    // "Dark mode at night", which is `entries[1]`.
    press("ArrowUp");
    expect(activeRow()?.textContent).toBe("Themes");
    press("ArrowDown");
    press("Enter");
    expect(onSelect).toHaveBeenCalledWith(entries[1], { viaKeyboard: true });
    expect([input.value, input.getAttribute("aria-expanded")]).toEqual(["", "false"]);
  });

  it("closes with the first Escape and clears with the second", () => {
    type("dark");
    press("Escape");
    // The text survives the first Escape; only the list closes.
    expect([input.value, input.getAttribute("aria-expanded")]).toEqual(["dark", "false"]);
    press("Escape");
    expect(input.value).toBe("");
  });

  it("leaves nothing behind", () => {
    type("dark");
    typeahead.destroy();
    expect(document.querySelector(".typeahead-results")).toBeNull();
    // The input is still in the page and still gets the event, but nothing may answer it any more.
    expect(type("dark")).toEqual([]);
  });
});

describe("the flash", () => {
  beforeEach(() => {
    vi.useFakeTimers();
  });
  afterEach(() => vi.useRealTimers());

  it("ends with its own animation, or after two seconds", () => {
    const inner = buildElement("button", { type: "button" });
    const target = buildElement("section", {}, inner);
    document.body.replaceChildren(target);
    flashScrollTarget(target, { focusControl: true });
    expect(document.activeElement).toBe(inner);
    // This comes from an animation of the button inside and only bubbles up to the section, so the
    // flash has to go on.
    inner.dispatchEvent(new Event("animationend", { bubbles: true }));
    expect(target.className).toBe("typeahead-spotlight");
    target.dispatchEvent(new Event("animationend"));
    // No timer may be left either, or the two-second limit of this flash could cut a later one
    // short.
    expect([target.className, vi.getTimerCount()]).toEqual(["", 0]);
    flashScrollTarget(target);
    // No `animationend` comes this time, so only the time limit can take the class away.
    vi.advanceTimersByTime(2000);
    expect(target.className).toBe("");
  });
});
