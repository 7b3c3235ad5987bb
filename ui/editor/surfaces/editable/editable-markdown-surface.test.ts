// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { NotePersistenceView } from "../../../note-session/records";
import type { EditableSource, EditableSurfaceOptions, SurfaceEditorRequest } from "./contracts";
import { createEditableMarkdownSurface } from "./editable-markdown-surface";

// The tests look for buttons and toasts in the whole document, so what one test leaves there would
// be counted by the next.
afterEach(() => document.body.replaceChildren());

/**
 * A source in memory whose replace counts as a change like one from outside: it sets the body and
 * tells the listeners, so the surface hears the echo of its own writing too.
 */
function fakeSource(body: string) {
  const listeners = new Set<() => void>();
  const source = {
    body,
    replace: vi.fn((text: string) => source.change(text)),
    release: vi.fn(),
    getCurrent: () => ({ body: source.body }),
    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    change(text: string) {
      source.body = text;
      // Goes through a copy, so that a listener added during the round is first called at the next
      // change.
      for (const listener of [...listeners]) listener();
    },
  };
  return source;
}

/** An editor in which the test types. */
function fakeEditor({ container, content, onChange }: SurfaceEditorRequest<string>) {
  // Typing moves the caret to the end of the text and reports the edit. setContent does neither,
  // so a change that comes in from the source leaves the caret where typing put it.
  let text = content;
  let selection = { anchor: 0, head: 0 };
  const element = document.createElement("textarea");
  container.append(element);
  return {
    type(next: string) {
      text = next;
      selection = { anchor: next.length, head: next.length };
      onChange(next);
    },
    destroy: () => element.remove(),
    setReadOnly: vi.fn(),
    getContent: () => text,
    setContent: (next: string) => {
      text = next;
    },
    focus: vi.fn(),
    focusAtCoords: vi.fn(),
    getSelectionPositions: () => selection,
    setSelectionPositions: vi.fn(() => true),
  };
}

/**
 * Mounts a surface on a source that arrives at once, unless a test passes its own acquire. The
 * editors are kept in the order in which they were made, so editors[1] is the one of a second
 * activation.
 */
function open(source: EditableSource, more: Partial<EditableSurfaceOptions<string>> = {}) {
  const editors: ReturnType<typeof fakeEditor>[] = [];
  const container = document.createElement("div");
  document.body.append(container);
  const surface = createEditableMarkdownSurface<string>(container, {
    target: "day",
    data: null,
    acquire: async () => source,
    createEditor: (request) => {
      editors.push(fakeEditor(request));
      return editors.at(-1)!;
    },
    ...more,
  });
  return { surface, container, editors };
}

it("swaps the page for an editor and back, with the caret where it was", async () => {
  const source = fakeSource("# Today");
  const { surface, container, editors } = open(source);
  await surface.activate();
  expect(container.querySelector("h1")).toBeNull();
  editors[0]!.type("# Tomorrow");
  // This comes from outside while the editor is open, and has to reach it without being typed.
  source.change("# Tomorrow, early");
  expect(editors[0]!.getContent()).toBe("# Tomorrow, early");
  surface.deactivate();
  expect(container.querySelector("h1")?.textContent).toBe("Tomorrow, early");
  await surface.activate();
  // The caret stood at 10, the length of "# Tomorrow", when the first editor went. The second is a
  // new one and gets that place from the surface.
  expect(editors[1]!.setSelectionPositions).toHaveBeenCalledWith({ anchor: 10, head: 10 });
});

it("keeps a text that can't be written, and writes it with what came in meanwhile", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const source = fakeSource("one\n\ntwo");
  // While replace throws, the typed text exists only in the surface. The page has to show it after
  // the editor is gone, although the source still says "one".
  source.replace.mockImplementation(() => {
    throw new Error("no room");
  });
  const { surface, container, editors } = open(source);
  await surface.activate();
  editors[0]!.type("one typed\n\ntwo");
  surface.deactivate();
  expect(container.textContent).toContain("one typed");
  // The first paragraph was changed here and the last one in the source. The retry has to keep
  // both changes instead of putting one text over the other.
  source.change("one\n\ntwo written");
  source.replace.mockImplementation((text) => source.change(text));
  const retry = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Try again");
  retry?.click();
  expect(source.body).toBe("one typed\n\ntwo written");
});

it("says once that an open note isn't saved, until it is", async () => {
  // Replaced by the surface's own listener as soon as it subscribes, so that the test can report
  // states of saving by hand.
  let tell = (_view: NotePersistenceView) => {};
  const view = (error: string | null, lastSaveFailed = true): NotePersistenceView => ({
    status: error ? "error" : "pending",
    // Somebody types on all the time.
    dirty: true,
    lastSaveFailed,
    revision: 1,
    error: error ? new Error(error) : null,
  });
  const stop = vi.fn();
  const { surface } = open({
    ...fakeSource("one"),
    subscribePersistence(listener) {
      tell = listener;
      return stop;
    },
    getPersistence: () => view("The disk is full."),
    flushPersistence: async () => view("The disk is full."),
  });
  await surface.activate();
  const notices = () => document.querySelectorAll(".quimbel-toast:not(.quimbel-toast--leaving)").length;
  // The second state has no error but still says that the last save failed, so the notice stays.
  // Only the fourth, with lastSaveFailed false, takes it away, although the note is dirty in all
  // four.
  const seen = [view("The disk is full."), view(null), view("The disk is full."), view(null, false)].map((next) => {
    tell(next);
    return notices();
  });
  expect(seen).toEqual([1, 1, 1, 0]);
  // Brings the notice back, so that destroy has one to remove besides ending the subscription.
  tell(view("The disk is full."));
  await surface.destroy();
  expect([notices(), stop.mock.calls.length]).toEqual([0, 1]);
});

it("lets go of what arrives for a target that is gone", async () => {
  const [early, late] = [fakeSource("first"), fakeSource("second")];
  let arrive = (_: EditableSource) => {};
  const { surface, container, editors } = open(early, {
    acquire: (target) =>
      target === "day" ? new Promise<EditableSource>((resolve) => (arrive = resolve)) : Promise.resolve(late),
  });
  // The activation waits for the source of "day", which arrives only after the target has changed.
  // That source must be released, and no editor may open for it or for the new target.
  const activation = surface.activate();
  await surface.setTarget("next");
  arrive(early);
  expect(await activation).toBeNull();
  expect(early.release).toHaveBeenCalledOnce();
  expect(editors).toEqual([]);
  expect(container.textContent).toBe("second");
  await surface.destroy();
  expect(late.release).toHaveBeenCalledOnce();
  expect(container.childElementCount).toBe(0);
});

it("keeps one editor in place that only activation makes writable", async () => {
  const { surface, editors } = open(fakeSource("text"), { continuousEditor: true });
  // Nobody has activated anything yet: the editor mounts as soon as the source is there, and is
  // read-only until activation.
  await vi.waitFor(() => expect(editors).toHaveLength(1));
  const { setReadOnly } = editors[0]!;
  expect(setReadOnly).toHaveBeenLastCalledWith(true);
  await surface.activate();
  expect(setReadOnly).toHaveBeenLastCalledWith(false);
  surface.deactivate();
  expect(setReadOnly).toHaveBeenLastCalledWith(true);
  expect(editors).toHaveLength(1);
});

it("follows a link in the page instead of opening the editor", async () => {
  const { surface, container } = open(fakeSource("[[Plan]] and words"));
  // Once the source is held, a press opens the editor without waiting, so isEditing can be read
  // right after it.
  await vi.waitFor(() => expect(surface.getSource()).not.toBeNull());
  const press = (element: Element | null) =>
    element?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  press(container.querySelector(".md-wikilink"));
  expect(surface.isEditing()).toBe(false);
  press(container.querySelector("p"));
  expect(surface.isEditing()).toBe(true);
});

it("opens its editor without taking the keys from somebody who types elsewhere by then", async () => {
  const { surface, editors } = open(fakeSource("One"));
  // Called off while the source was on its way: the surface returns to its page and can be
  // activated again, as the next call does.
  expect(await surface.activate(undefined, { isWanted: () => false })).toBeNull();
  expect([surface.isEditing(), editors]).toEqual([false, []]);
  await surface.activate(undefined, { mayFocus: () => false });
  expect(surface.isEditing()).toBe(true);
  expect(editors[0]!.focus).not.toHaveBeenCalled();
  surface.destroy();
});

it("gives its one editor also to who asks again before it is there, as by a double click", async () => {
  const { surface, editors } = open(fakeSource("One"));
  // The second call has no mayFocus, but it gets the promise of the first, whose options alone
  // count.
  const [first, second] = await Promise.all([
    surface.activate(undefined, { mayFocus: () => false }),
    surface.activate(),
  ]);
  expect(first).toBe(editors[0]);
  expect(second).toBe(first);
  surface.destroy();
});
