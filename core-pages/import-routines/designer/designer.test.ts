// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { planImportRoutinePreview } from "../../../ui/import/preview/plan-preview";
import { testPlannerPorts } from "../../../ui/import/preview/test-ports";
import { testRoutine } from "../../../ui/import/routines/test-routine";
import { vaultPlannerPorts } from "../../../ui/import-jobs/plans/planner-ports";
import { buildPropertyCatalog } from "../../../ui/note/properties/catalog";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { draftToRoutineInput } from "../draft/draft";
import { applyTemplate } from "./creation-step";
import { RoutineDesigner } from "./designer";
import { createMappingStep } from "./mapping-step";
import { createPropertySelect } from "./property-select";
import type { ReferenceData } from "./reference-data";
import { saveRoutine } from "./save-routine";
import { createSourceStep } from "./source-step";
import { DesignerState } from "./state";

/**
 * This vault serves the tests below except the one about dates, which needs a template file and
 * opens its own.
 */
const { data } = await openTestVault();
afterEach(() => data.shutdown());

// Each case makes its change by a click or a key press instead of typing. Leaving must be free
// before it and must bring up the question after it.
it("asks before it loses what was changed without a field", async () => {
  const moveDown = new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true });
  for (const [step, selector, event] of [
    ["4. New notes", ".import-columns button", new MouseEvent("click")],
    ["3. Properties", '[data-field="all"]', new MouseEvent("click")],
    ["3. Properties", "li:not(:last-child) .import-handle", moveDown],
  ] as const) {
    const container = document.body.appendChild(document.createElement("div"));
    const designer = new RoutineDesigner(container, {
      data,
      routine: testRoutine(),
      headers: ["ID", "Name", "Amount", "Other"],
      seed: null,
      leave() {},
      run() {},
    });
    // The tabs are found by their full text, number included, so renaming or reordering the steps
    // breaks these cases.
    [...container.querySelectorAll("button")].find(({ textContent }) => textContent === step)!.click();
    await vi.waitFor(() => expect(container.querySelector(selector)).not.toBeNull());
    // Opening a step must not count as a change; without this check the question below could have
    // come from that alone.
    expect(await designer.mayLeave()).toBe(true);
    container.querySelector(selector)!.dispatchEvent(event);
    // The promise can't be awaited yet, because it settles only after a button in the dialog has
    // been pressed.
    const leaving = designer.mayLeave();
    await vi.waitFor(() => expect(document.querySelector('[role="dialog"]')?.textContent).toContain("Leave without"));
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Keep editing")!.click();
    expect(await leaving).toBe(false);
    // The designer goes before the next case starts, so its listeners and elements don't stay
    // behind.
    designer.destroy();
  }
});

it("finds notes by the property that is called like the first column, and compares them as that holds its values", () => {
  const state = new DesignerState(data, null, ["Order", "Name"], null, () => {});
  // The column "Order" and the property "order" differ in case and must still be matched. The
  // property's type, number, has to be carried into the identity.
  const offered = [{ id: "order", label: "Order", type: "number" }];
  state.takeReferences({ offered } as unknown as ReferenceData);
  expect(state.draft.identity).toEqual({ sourceField: "Order", property: "order", type: "number" });
});

it("leaves the button in place whose press ends the typing of columns", async () => {
  const draw = vi.fn();
  const state = new DesignerState(data, null, [], null, draw);
  const input = createSourceStep(state).querySelector<HTMLInputElement>('[data-field="Or enter its columns"]')!;
  // While the body claims to match whatever selector it is asked about, the step behaves as if a
  // press were under way and holds back its redraw.
  const pressed = vi.spyOn(document.body, "matches").mockReturnValue(true);
  input.value = "Date, Payee";
  input.dispatchEvent(new Event("change"));
  // The typed columns are in the draft at once, split and trimmed, although nothing has been drawn
  // yet.
  expect([state.draft.headers, draw.mock.calls]).toEqual([["Date", "Payee"], []]);
  pressed.mockRestore();
  // Once the real matches is back, the delayed redraw has to follow, or the page would go on
  // showing the old columns.
  await vi.waitFor(() => expect(draw).toHaveBeenCalled());
});

it("names the property that no import can fill", async () => {
  const state = new DesignerState(data, testRoutine(), ["ID", "Amount", "Password"], null, () => {});
  // Password is defined in the catalogue here, so the refusal can't be due to an unknown property.
  const catalogue = buildPropertyCatalog({ customer: {}, amount: { type: "number" }, Password: { type: "text" } });
  state.takeReferences({ catalogue, offered: [] } as unknown as ReferenceData);
  // The mappings are confirmed so that a missing confirmation isn't what stops the save.
  for (const mapping of state.draft.mappings) mapping.confirmed = true;
  expect(await saveRoutine(state)).toEqual({ status: "problem", step: 3 });
  expect(state.errors.save).toContain("fill “Password”");
});

// Each case pairs a third column with part of the message expected for it. The columns have no
// definition in the catalogue, so saving would have to create a property for them.
it.each([
  ["content", "“content” stands for the text of a note."],
  ["API-Token", "“API-Token” sounds like a secret"],
  ["calendarId", "“calendarId” is kept by Quimbel."],
])("makes no property that an import couldn't fill: %s", async (column, problem) => {
  const state = new DesignerState(data, testRoutine(), ["ID", "Amount", column], null, () => {});
  const catalogue = buildPropertyCatalog({ customer: {}, amount: { type: "number" } });
  state.takeReferences({ catalogue, offered: [], undefinedProperties: new Map() } as unknown as ReferenceData);
  for (const mapping of state.draft.mappings) mapping.confirmed = true;
  // Step 3 is where the properties are mapped, and the designer moves there on such an outcome.
  expect(await saveRoutine(state)).toEqual({ status: "problem", step: 3 });
  expect(state.errors.save).toContain(problem);
});

it("warns of titles in a property that leads to other notes", () => {
  const state = new DesignerState(data, testRoutine(), ["ID", "Amount", "Client"], null, () => {});
  state.takeReferences({ offered: [{ id: "client", label: "Client", type: "reference" }] } as unknown as ReferenceData);
  for (const mapping of state.draft.mappings) mapping.confirmed = true;
  // ID is the identity of the routine and gets no mapping row, which leaves Amount and Client, in
  // that order.
  const [amount, client] = createMappingStep(state).querySelectorAll(".import-mapping");
  expect([amount, client].map((row) => row?.querySelector(".import-warning") !== null)).toEqual([false, true]);
});

// The test goes the whole way: a template is loaded into a draft, the draft becomes a routine, and
// a preview is planned on a fixed day.
it("gives each new note the date on which it is imported, where its template asks for that", async () => {
  const text =
    "---\nid: t\ntitle: Customer\ntemplate: true\nsince: '{{date}}'\n---\n{{Name}}, {{title}}, {{date:YYYY}}";
  // Name is a column of the table, while title and date are not, so those two must be taken from
  // the new note. The frontmatter holds a date mark as well, which covers defaults next to the
  // body.
  const vault = await openTestVault({ "Customer.md": text });
  const state = new DesignerState(vault.data, testRoutine(), ["ID", "Name", "Amount"], null, () => {});
  state.takeReferences({ catalogue: buildPropertyCatalog({ since: {} }), offered: [] } as unknown as ReferenceData);
  expect(await applyTemplate(state, "t")).toBeNull();
  await vault.data.shutdown();

  const routine = { ...testRoutine(), create: draftToRoutineInput(state.draft).create };
  const rows = [
    ["ID", "Name", "Amount"],
    ["1", "Ada", ""],
  ];
  const { templates } = vaultPlannerPorts(vault.data, null as never, new AbortController().signal);
  // Months count from 0 in this constructor, so 4 is May and the day is 2031-05-06.
  vi.setSystemTime(new Date(2031, 4, 6));
  const { operations } = await planImportRoutinePreview("r1", { ...testPlannerPorts(routine, rows), templates });
  // The real clock is back before the expectation, so a mismatch there can't leave the fixed date
  // to later tests.
  vi.useRealTimers();
  // The first "Ada" comes from the column and the second from the note's title, which is the same
  // here. The year follows the format in the body, and the property gets the full date.
  expect(operations).toMatchObject([{ destination: { body: "Ada, Ada, 2031" }, properties: { since: "2031-05-06" } }]);
});

it("makes a new property only once that is taken, and not while its entry is looked for by its letters", async () => {
  const state = new DesignerState(data, null, ["Order"], null, () => {});
  const select = createPropertySelect(state, { value: "", proposedName: "Order", choose() {} });
  document.body.append(select);
  const press = (key: string) => select.dispatchEvent(new KeyboardEvent("keydown", { key }));
  const dialog = () => document.querySelector('[role="dialog"]');
  // A letter key followed by a change is what a browser sends when somebody looks for an entry by
  // typing.
  press("N");
  select.value = "new:";
  select.dispatchEvent(new Event("change"));
  // One turn of the timer gives a dialog the chance to open; without it the check below would pass
  // too early to mean anything.
  await new Promise((resolve) => setTimeout(resolve));
  expect(dialog()).toBeNull();
  // Enter takes the entry that is already selected, with no further change event.
  press("Enter");
  await vi.waitFor(() => expect(dialog()?.textContent).toContain("New property"));
  // The select goes back to its empty value while the dialog is open, as the property doesn't
  // exist yet.
  expect(select.value).toBe("");
});
