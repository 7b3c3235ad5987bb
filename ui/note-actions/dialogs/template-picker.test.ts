// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { foldText } from "../../search/fold-text";
import { showTemplatePickerDialog } from "./template-picker";

vi.mock("../../search/fold-text", async (load) => {
  const { foldText } = await load<typeof import("../../search/fold-text")>();
  return { foldText: vi.fn(foldText) };
});

const items = [
  { title: "Meeting", detail: "with an agenda", targetType: "note" },
  { title: "Recipe", targetType: "meal" },
];
const input = () => document.querySelector<HTMLInputElement>(".template-picker input")!;
const rows = () => [...document.querySelectorAll(".template-picker-list > *")].map((row) => row.textContent);
const press = (key: string) =>
  input().dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
const type = (text: string) => {
  input().value = text;
  input().dispatchEvent(new Event("input"));
};

it("finds an item by its title alone and gives back the item itself", async () => {
  const answer = showTemplatePickerDialog(items);
  expect(rows()).toEqual(["Meetingwith an agenda", "Recipetarget-type: meal"]);
  type("agenda");
  expect(rows()).toEqual(["No matches"]);
  press("ArrowDown");
  press("Enter");
  type("");
  press("ArrowDown");
  press("ArrowDown");
  press("Enter");
  expect(await answer).toBe(items[1]);
});

it("takes the exact name before those that only hold it", async () => {
  const notes = ["Water plants", "Old plan", "Plan"].map((title) => ({ title, subdir: "Home" }));
  const answer = showTemplatePickerDialog(notes);
  type("home/w");
  expect(rows()).toEqual(["Water plants"]);
  type("plan");
  expect(rows()).toEqual(["Plan", "Old plan", "Water plants"]);
  press("Enter");
  expect(await answer).toBe(notes[2]);
});

it("is dismissed with Escape", async () => {
  const answer = showTemplatePickerDialog([]);
  press("Enter");
  press("Escape");
  expect(await answer).toBeNull();
});

it("draws a long list only as far as one goes", async () => {
  const notes = Array.from({ length: 1000 }, (_, index) => ({ title: `Note ${index}` }));
  const answer = showTemplatePickerDialog(notes);
  expect(rows()).toHaveLength(100);
  for (let step = 0; step < 150; step += 1) press("ArrowDown");
  expect(document.querySelectorAll('.template-picker [aria-selected="true"]')).toHaveLength(1);
  press("Enter");
  expect(await answer).toBe(notes[150]);
});

it("reads each title of a long list once, however much is typed", async () => {
  const notes = Array.from({ length: 1000 }, (_, index) => ({ title: `Übung ${index}` }));
  vi.mocked(foldText).mockClear();
  const answer = showTemplatePickerDialog(notes);
  for (const text of ["u", "ub", "ubung 7"]) type(text);
  expect(rows()[0]).toBe("Übung 7");
  expect(vi.mocked(foldText).mock.calls.length).toBeLessThan(1010);
  press("Escape");
  await answer;
});
