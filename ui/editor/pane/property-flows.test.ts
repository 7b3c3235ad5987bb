// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { installPropertyServices } from "../../note/properties/services";
import { addPropertyToNote, editProperty, editPropertyOfCard, removePropertyFromNote } from "./property-flows";

// On a locked note a name may go to the settings if they know it already. “diagnosis” is in
// neither the definitions nor the built-in ones, so the panel stays shut and a toast says why.
it("tells the vault's settings no name that only a locked note has", async () => {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({ place: { type: "text" } }),
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  const uninstall = installPropertyServices({ store, currentTheme: () => "light" });
  // Null stands for a person who cancels, so an opened panel leads to no storing.
  const open = vi.fn(async () => null);
  await editProperty("diagnosis", open, { isLocked: true });
  expect(open).not.toHaveBeenCalled();
  expect(document.body.textContent).toContain("“diagnosis” can't be changed. This note is locked");
  for (const key of ["place", "due"]) await editProperty(key, open, { isLocked: true });
  // Two openings: “place” is defined in the store above, and “due” has a built-in config.
  expect(open).toHaveBeenCalledTimes(2);
  uninstall();
});

it("says why what was set up from a card isn't stored, and asks for nothing that can't be", async () => {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({ place: { type: "text" } }),
    // Loading works and storing fails, so the error comes after the panel has been filled in.
    changePropertyDefs: () => Promise.reject(new Error("The disk is full.")),
    registerPropertyDefs: async () => [],
  });
  const uninstall = installPropertyServices({ store, currentTheme: () => "light" });
  const open = vi.fn(async () => ({ name: "place", def: { type: "number" } }));
  expect(await editPropertyOfCard("place", open)).toBe(false);
  expect(document.body.textContent).toContain("The disk is full.");
  // The name is refused before the panel opens, which is why the count below stays at one.
  expect(await editPropertyOfCard("attendees", open)).toBe(false);
  expect(document.body.textContent).toContain("“Attendees” is a built-in property.");
  expect(open).toHaveBeenCalledTimes(1);
  uninstall();
});

it("keeps a value that comes from another device while the same property is added by hand", async () => {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({}),
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  const uninstall = installPropertyServices({ store, currentTheme: () => "light" });
  const setStringProperty = vi.fn(async () => {});
  const values: Record<string, unknown> = {};
  const add = (name: string, whileOpen: () => void) =>
    addPropertyToNote(
      {
        data: { setStringProperty, setValues: async () => ({}) },
        // whileOpen runs after the flow has collected the taken names and before it looks at the
        // values again, just where a change from another device would slip in.
        async openPropertyConfigPanel() {
          whileOpen();
          return { name, def: { type: "text" } };
        },
        setNoteType() {},
      },
      "a",
      values,
      {},
      () => {},
    );
  // “Bern” is there by the time the panel answers, so the flow returns the key without writing.
  expect(await add("place", () => (values["place"] = "Bern"))).toBe("place");
  expect(await add("mood", () => {})).toBe("mood");
  // One write in all: “mood” with its empty starting text. A second entry for “place” would mean
  // that “Bern” had been overwritten.
  expect(setStringProperty.mock.calls).toEqual([["a", "mood", ""]]);
  expect(values).toEqual({ place: "Bern", mood: "" });
  uninstall();
});

it("shows what the note holds when a property can't be added or removed", async () => {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({}),
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  const uninstall = installPropertyServices({ store, currentTheme: () => "light" });
  // With no deleteProperty here, removing falls back to a patch, which fails through setValues.
  const data = { setValues: () => Promise.reject(new Error("The disk is full.")) };
  // Two separate objects, since the flow has to restore the value in each.
  const [values, custom] = [{ place: "Bern" }, { place: "Bern" }];
  const openPropertyConfigPanel = async () => ({ name: "read", def: { type: "checkbox" as const } });
  const ports = { data, openPropertyConfigPanel, setNoteType() {} };
  await expect(addPropertyToNote(ports, "a", values, custom, () => {})).rejects.toThrow("full");
  await expect(removePropertyFromNote({ data }, "a", "place", values, custom, () => {})).rejects.toThrow("full");
  // “read” was put in before the write and taken out again; “place” was deleted from both and came
  // back as “Bern”.
  expect([values, custom]).toEqual([{ place: "Bern" }, { place: "Bern" }]);
  uninstall();
});
