// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createPropertyEditorHost } from "../properties/property-editor-host";
import { inKindOf, PaneProperties, type PanePropertiesPorts } from "./pane-properties";
import { unsavedProperties } from "./unsaved-properties";

// In a list, an item that matches an old one as text takes the old one's kind, and a new item
// follows the first. So “2.5” finds 2.5 and “3” becomes a number like 1, while “7” stays text
// because the first item is “a”.
it.each([
  ["a number", 4, "5", 5],
  ["a number that becomes text", 4, "5 or so", "5 or so"],
  ["digits that can mean two numbers", 4, "1,250", "1,250"],
  ["text that looks like a number", "01", "02", "02"],
  ["a text in place of a list", ["a"], "b", ["b"]],
  ["items of a list", [1, 2.5], ["3", "2.5"], [3, 2.5]],
  ["items of several kinds", ["a", 2], ["a", "2", "7"], ["a", 2, "7"]],
])("keeps the kind of a value that is edited as text: %s", (_, before, typed, stored) => {
  expect(inKindOf(before, typed)).toEqual(stored);
});

// Rendering replaces the rows, and a menu belongs to its row. So `render` waits for
// `whenMenuCloses` before it drops the old panel.
it("draws its rows anew only once the menu of one has closed", async () => {
  const editProperty = vi.fn();
  const host = createPropertyEditorHost({ vault: null });
  const properties = new PaneProperties({
    noteId: "a",
    data: {},
    controls: () => ({ host }),
    isReadOnly: () => false,
    getNoteType: () => "note",
    onRendered() {},
    editProperty,
  } as unknown as PanePropertiesPorts);
  const container = document.body.appendChild(document.createElement("div"));
  const label = (key: string) => container.querySelector<HTMLElement>(`[data-property-key="${key}"] .prop-label`);
  // Other programs write a property without a value so, and it waits to be filled in.
  properties.attach({ snapshot: () => ({ values: { window: null } }), subscribe: () => () => {} } as never);
  // Before the first render there is no panel yet, so this only fills the working copy that the
  // rows are drawn from.
  properties.takeValue("room", "Blue");
  await properties.render(container);
  expect(label("window")).not.toBeNull();
  label("room")!.click();
  // Comes while the menu of “room” is open. The refresh below has to wait, and the menu item must
  // still be there to be clicked.
  properties.takeValue("floor", 2);
  properties.refresh();
  document.querySelector<HTMLElement>('[data-label="edit property"]')?.click();
  expect(editProperty).toHaveBeenCalledExactlyOnceWith("room");
  // The click closed the menu, which lets the waiting render finish. `rendered` is the promise of
  // that render.
  await properties.rendered;
  expect(label("floor")).not.toBeNull();

  // Whoever has gone on from a value doesn't come back into it.
  container.querySelector<HTMLElement>('[aria-label="Actions for room"]')!.focus();
  properties.refresh();
  await properties.rendered;
  // The old button went with its row, so this is the new one, to which `render` returned the
  // focus.
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Actions for room");
  properties.destroy();
  host.destroy();
});

it("says who else has the note as soon as its folder is shared, or another program has moved it", async () => {
  const host = createPropertyEditorHost({ vault: null });
  let folder: string | null = null;
  let tell = () => {};
  const properties = new PaneProperties({
    noteId: "a",
    data: {
      // Read anew at each call, so changing `folder` and calling `tell` is all it takes to play a
      // move or a new share.
      whatPrivateMeans: async () => folder,
      onAudienceChange(listener: () => void) {
        tell = listener;
        return () => {};
      },
    },
    controls: () => ({ host }),
    isReadOnly: () => false,
    getNoteType: () => "note",
    onRendered() {},
  } as unknown as PanePropertiesPorts);
  const container = document.body.appendChild(document.createElement("div"));
  // Without a value for “private” there is no row to explain, and explainPrivate returns before it
  // asks.
  properties.takeValue("private", false);
  await properties.render(container);
  for (const now of ["Team", "Club", null]) {
    folder = now;
    tell();
    // The explanation arrives asynchronously after `tell`, hence the polling. The last round
    // expects null, so an old explanation must also be taken away.
    await expect.poll(() => container.querySelector(".prop-note")?.textContent ?? null).toBe(now);
  }
  properties.destroy();
  host.destroy();
});

it("counts a property that comes from elsewhere also while they are folded away", () => {
  const onRendered = vi.fn();
  const ports = {
    noteId: "a",
    data: {},
    isReadOnly: () => false,
    getNoteType: () => "note",
    onValues() {},
    onRendered,
  };
  // The panel is never rendered here. Without a container, takeNewFields draws nothing and only
  // reports the number of fields.
  const properties = new PaneProperties(ports as unknown as PanePropertiesPorts);
  let tell: (event: unknown) => void = () => {};
  const subscribe = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  properties.attach({ snapshot: () => ({ values: {} }), subscribe } as never);
  // A key that wasn't there before changes the schema, which leads to the count: one field,
  // “room”.
  tell({ kind: "value", snapshot: { values: { room: "Blue" } } });
  expect(onRendered).toHaveBeenCalledExactlyOnceWith(1);
  properties.destroy();
});

it("says that an order of properties wasn't saved, since it is gone when the note is opened again", async () => {
  const host = createPropertyEditorHost({ vault: null });
  // There is no `getPropertyOrder`, so the first render has no saved order to wait for.
  const properties = new PaneProperties({
    noteId: "a",
    data: { putPropertyOrder: () => Promise.reject(new Error("The disk is full.")) },
    controls: () => ({ host }),
    isReadOnly: () => false,
    getNoteType: () => "note",
    onRendered() {},
  } as unknown as PanePropertiesPorts);
  const container = document.body.appendChild(document.createElement("div"));
  properties.takeValue("room", "Blue");
  properties.takeValue("floor", 2);
  await properties.render(container);
  // Alt+Shift+ArrowUp moves the focused property's row up, which hands the new order to
  // `putPropertyOrder`.
  const keys = { key: "ArrowUp", altKey: true, shiftKey: true, bubbles: true };
  container.querySelector('[data-property-key="floor"]')!.dispatchEvent(new KeyboardEvent("keydown", keys));
  await expect.poll(() => document.body.textContent).toContain("was not saved: The disk is full.");
  properties.destroy();
  host.destroy();
});

it("keeps a value that no disk takes, through leaving the note, until it is written", async () => {
  vi.useFakeTimers();
  let disk: Error | null = new Error("The disk is full");
  const written: unknown[] = [];
  // Holds the messages that stand at the moment: reporting adds one, and the function returned by
  // onWriteFailed takes it out again.
  const said: string[] = [];
  const snapshot = { revision: 1, values: { author: "Ann" } };
  // Called twice for the same note, as when somebody leaves it and comes back. The file's snapshot
  // says “Ann” both times, so “Max” can only come from unsavedProperties.
  const openPane = () => {
    const properties = new PaneProperties({
      noteId: "unsaved",
      data: {},
      isReadOnly: () => false,
      getNoteType: () => "note",
      onValues() {},
      onPropertyChange() {},
      async writeProperty(key: string, value: unknown) {
        if (disk) throw disk;
        written.push([key, value]);
        return { status: "written" };
      },
      onWriteFailed(key: string, error: Error) {
        const text = `${key}: ${error.message}`;
        said.push(text);
        return () => said.splice(said.indexOf(text), 1);
      },
    } as unknown as PanePropertiesPorts);
    properties.attach({ snapshot: () => snapshot, subscribe: () => () => {} } as never);
    return properties;
  };
  const first = openPane();
  (first as unknown as { edit(key: string, value: unknown): void }).edit("author", "Max");
  // Advancing by nothing lets pending promises settle, here the rejected write.
  await vi.advanceTimersByTimeAsync(0);
  expect(said).toEqual(["author: The disk is full"]);
  // Destroying the pane reports the failure again, and `report` takes back the earlier message
  // first, so one remains.
  first.destroy();
  await vi.advanceTimersByTimeAsync(60_000);
  // Later tries fail with the same message, and the failure then just waits on without telling
  // anybody again.
  expect(said).toEqual(["author: The disk is full"]);
  await expect(unsavedProperties.flush()).rejects.toThrow("author");

  const second = openPane();
  // `attach` puts the unsaved value over the one from the file. It also drops the first pane's
  // failure with its timer and message, and writes anew from a microtask.
  expect(second.values["author"]).toBe("Max");
  await vi.advanceTimersByTimeAsync(0);
  disk = null;
  await vi.advanceTimersByTimeAsync(60_000);
  // Written exactly once: the retry of the first pane was stopped when the second took over.
  // Success also withdraws the message.
  expect([written, said]).toEqual([[["author", "Max"]], []]);
  await unsavedProperties.flush();
  second.destroy();
  vi.useRealTimers();
});

// The columns are key, value before, their value, own value, the value held afterwards, and what
// is written on request. For the lists, they replaced “b” with “c” and “mine” was added here, so
// the join gives “a”, “mine”, “c” and there is nothing to ask.
it.each([
  ["author", "Ann", "Bob", "Max", "Bob", "Max"],
  ["aliases", ["a", "b"], ["a", "c"], ["a", "b", "mine"], ["a", "mine", "c"], undefined],
])(
  "keeps what somebody else writes into a property that is being edited: %s",
  (key, before, theirs, own, expected, onRequest) => {
    const container = document.body.appendChild(document.createElement("div"));
    const host = createPropertyEditorHost({ vault: null });
    const written: unknown[] = [];
    const asked: (() => void)[] = [];
    let tell: (event: unknown) => void = () => {};
    const properties = new PaneProperties({
      noteId: "shared",
      data: {},
      controls: () => ({ host }),
      isReadOnly: () => false,
      getNoteType: () => "note",
      onRendered() {},
      onValues() {},
      onPropertyChange() {},
      async writeProperty(_: string, value: unknown) {
        written.push(value);
        return { status: "written" };
      },
      // The fourth argument is `useOwn`; keeping it lets the test answer the question later.
      onChangedElsewhere(...[, , , useOwn]: Parameters<PanePropertiesPorts["onChangedElsewhere"]>) {
        asked.push(useOwn);
        return () => {};
      },
    } as unknown as PanePropertiesPorts);
    const snapshot = (value: unknown) => ({ revision: 1, values: { [key]: value } });
    properties.attach({
      snapshot: () => snapshot(before),
      subscribe(listener: (event: unknown) => void) {
        tell = listener;
        return () => {};
      },
    } as never);
    // With no saved order and no open menu, `render` reaches no await, so the row exists on the
    // next line already.
    void properties.render(container);
    const row = container.querySelector<HTMLElement>(`[data-property-key="${key}"]`)!;
    // The focus marks the row as being edited. Only then does `hear` remember the value still
    // shown, which `edit` needs to notice that its basis is outdated.
    row.focus();
    tell({ kind: "value", snapshot: snapshot(theirs) });
    (properties as unknown as { edit(key: string, value: unknown): void }).edit(key, own);
    expect(properties.values[key]).toEqual(expected);
    if (onRequest === undefined) expect(written).toEqual([expected]);
    else {
      // Single values can't be joined, so theirs stands and nothing is written until `useOwn` is
      // called. The write then starts in the same call, so no wait is needed before the last
      // check.
      expect(written).toEqual([]);
      asked[0]!();
      expect(written).toEqual([onRequest]);
    }
    properties.destroy();
    host.destroy();
  },
);
