// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, vi } from "vitest";
import type { PropertyPort, PropertyWriteResult } from "../kit/contracts/property-port";
import "../note-editor/create-editor";
import { createPropertyEditorHost } from "../properties/property-editor-host";
import { createNoteHeader } from "./note-header";

/**
 * Puts a header with a single property on the page and draws it. The document must hold it, since
 * focus and document.activeElement work for connected elements only. Later options replace the
 * defaults, so a test can pass its own host or callbacks.
 */
function showHeader(
  port: PropertyPort,
  property: { readonly key: string; readonly from: string; readonly headerDisplay?: "block" },
  options: Partial<Parameters<typeof createNoteHeader>[0]> = {},
) {
  const header = createNoteHeader({
    getPort: () => port,
    resolveType: () => ({ headerProperties: [{ create: true, ...property }] }),
    host: createPropertyEditorHost({ vault: null }),
    noteId: "a",
    controls: { vault: null },
    onError: vi.fn(),
    onUnwritten: vi.fn(),
    ...options,
  });
  document.body.append(header.el);
  header.refresh();
  return header;
}

// Typing alone writes nothing. Destroying the header has to bring the typed date to the port.
it("hands over a date that is being typed while its port still takes it", () => {
  const values = { type: "task", due: "2026-12-30" };
  const write = vi.fn(async () => ({ status: "written" as const }));
  const port = {
    snapshot: () => ({ revision: "1", values }),
    resolve: (key: string) => ({ key, label: "Due", type: "formatted-date" }),
    get: () => values.due,
    pending: () => false,
    write,
  } as unknown as PropertyPort;
  const header = showHeader(port, { key: "due", from: "task" });
  const input = header.el.querySelector("input")!;
  input.focus();
  // The key press comes before the change of the input's value, as it does when somebody types.
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "5", bubbles: true }));
  input.value = "30 May 2026";
  input.dispatchEvent(new Event("input"));
  expect(write).not.toHaveBeenCalled();
  header.destroy();
  // The words "30 May 2026" arrive as "2026-05-30". The expected value is the one from when the
  // chip was drawn, which lets the port notice a change by others.
  expect(write).toHaveBeenCalledExactlyOnceWith("due", "2026-05-30", {
    source: "inline",
    expected: { revision: "1", value: "2026-12-30" },
  });
});

// Both results mean that the text isn't in the note. The error of the second is a plain one, not a
// PropertyPortError, so it goes to onUnwritten with the text instead of to onError as a mere
// message.
it.each<[string, PropertyWriteResult]>([
  ["changed-elsewhere", { status: "conflict", current: null }],
  ["failed", { status: "rejected", error: new Error("The disk is full") }],
])("hands on a text that the note didn't take: %s", async (reason, result) => {
  const write = vi.fn(async () => result);
  const port = {
    snapshot: () => ({ revision: 3, values: { type: "book" } }),
    resolve: (key: string) => ({ key, label: "Summary", type: "text" }),
    get: () => "old",
    pending: () => false,
    write,
  } as unknown as PropertyPort;
  // Made here and not in showHeader, so that the test can detach the editor itself.
  const host = createPropertyEditorHost({ vault: null });
  const onUnwritten = vi.fn();
  const property = { key: "summary", from: "book", headerDisplay: "block" } as const;
  const header = showHeader(port, property, { host, onUnwritten });
  header.el.querySelector<HTMLElement>("button.note-header-text-display")!.click();
  const editor = EditorView.findFromDOM(header.el.querySelector<HTMLElement>(".cm-editor")!)!;
  // Replaces the three letters of "old".
  editor.dispatch({ changes: { from: 0, to: 3, insert: "new" } });
  host.detach();
  const expected = { revision: 3, value: "old" };
  // Nothing is awaited since the detach: the write has to start in the same turn, while the port
  // is still there.
  expect(write).toHaveBeenCalledExactlyOnceWith("summary", "new", { source: "inline", expected });
  // The refusal is known only once the promise of the write has settled.
  await vi.waitFor(() => expect(onUnwritten).toHaveBeenCalledExactlyOnceWith("summary", "new", reason));
  header.destroy();
  host.destroy();
});

// Revision and value stay the same throughout, so the date format alone has to bring about the new
// drawing.
it("shows a value anew once its property has another format", () => {
  const field = { key: "due", label: "Due", type: "formatted-date", dateFormat: "long" };
  const port = {
    snapshot: () => ({ revision: 1, values: { type: "task" } }),
    // A fresh copy each time, so that the later change to the field doesn't reach into what the
    // header already holds.
    resolve: () => ({ ...field }),
    get: () => "2026-01-31",
    pending: () => false,
  } as unknown as PropertyPort;
  const header = showHeader(port, { key: "due", from: "task" });
  const chip = header.el.querySelector(".note-header-chip")!;
  header.refresh();
  // The very same element, not an equal one: a refresh without a change must leave the chip alone.
  expect(header.el.querySelector(".note-header-chip")).toBe(chip);
  field.dateFormat = "iso";
  header.refresh();
  expect(header.el.querySelector("input")?.value).toBe("2026-01-31");
  header.destroy();
});

// The permission is asked for at each refresh, so it may be withdrawn while the header is open.
it("offers nothing to change to somebody who may only read the note", () => {
  const port = {
    snapshot: () => ({ revision: 1, values: { type: "task" } }),
    resolve: () => ({ key: "due", label: "Due", type: "formatted-date", dateFormat: "iso" }),
    get: () => "2026-01-31",
    pending: () => false,
  } as unknown as PropertyPort;
  let isReadOnly = false;
  const header = showHeader(port, { key: "due", from: "task" }, { isReadOnly: () => isReadOnly });
  // Counts what can still be used: the one date input at first, then nothing.
  const controls = () => header.el.querySelectorAll("input:not([disabled]), button:not([disabled])").length;
  expect(controls()).toBe(1);
  isReadOnly = true;
  header.refresh();
  // An input's value is no part of textContent, so finding the date there shows that it is now
  // drawn as text.
  expect([controls(), header.el.textContent]).toEqual([0, expect.stringContaining("2026-01-31")]);
  header.destroy();
});

// The list has changed in the note while its second item is being filled in. Drawing the chip anew
// would remove that input and the focus with it.
it("leaves whoever fills in a list in the item that is being written", () => {
  let attendees = ["Ann"];
  const port = {
    snapshot: () => ({ revision: 1, values: { type: "event" } }),
    resolve: (key: string) => ({ key, label: "Attendees", type: "list" }),
    get: () => attendees,
    pending: () => false,
    write: async () => ({ status: "written" }),
  } as unknown as PropertyPort;
  const header = showHeader(port, { key: "attendees", from: "event" });
  header.el.querySelector<HTMLElement>(".prop-list-add")!.click();
  // The press on the add button has put an empty second input after "Ann".
  const second = header.el.querySelectorAll("input")[1]!;
  attendees = ["Ann", "Bob"];
  header.refresh();
  expect(document.activeElement).toBe(second);
  header.destroy();
});

// An empty place kept by the calendar is left out, a filled one is shown without a button, and
// one's own empty event offers "Add location". The label and the text have no space between them,
// as textContent joins them.
it.each([
  ["", false, ""],
  ["Room 5", false, "LocationRoom 5"],
  ["", true, "LocationAdd location"],
])(
  "offers no place %j to write in that the calendar keeps, unless the event is one's own: %s",
  (location, isOwn, shown) => {
    const port = {
      // Only an event that isn't one's own carries the calendarManaged mark.
      snapshot: () => ({ revision: 1, values: { type: "event", location, ...(!isOwn && { calendarManaged: true }) } }),
      resolve: (key: string) => ({ key, label: "Location", type: "text" }),
      get: () => location,
      pending: () => false,
    } as unknown as PropertyPort;
    const header = showHeader(port, { key: "location", from: "event" });
    expect([header.el.textContent, header.el.querySelector("button.note-header-text-display") !== null]).toEqual([
      shown,
      isOwn,
    ]);
    header.destroy();
  },
);
