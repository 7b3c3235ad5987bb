// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { singleReplacementChange } from "../../../note/text/single-replacement";
import { TestWorld } from "../../../note-session/test-world";
import { installPreviewServices } from "../../kit/preview/services";
import { resolveNoteProjection } from "../../kit/projection/note-projection";
import { mountLockedTransclusion } from "../locked-transclusion";
import { createNoteProjection } from "../projection/open-projection";
import { EmbeddedText } from "./embedded-text";
import { embeddedPartOf, transclusionMessage } from "./transclusion-message";

afterEach(() => document.body.replaceChildren());

const anchor = "<!--^=abcdefgh-->";

it.each([
  [{ title: "N", heading: "A" }, "", "Section not found: #A"],
  [{ title: "N", heading: "A" }, "# A\n# A", "Several headings have this name: #A"],
  [{ title: "N", blockId: "abcdefgh" }, "", "Block not found: ^abcdefgh"],
  [{ title: "N", blockId: "abcdefgh" }, `a ${anchor}\n\nb ${anchor}`, "Several blocks have this name: ^abcdefgh"],
  [{ title: "N", heading: "A", blockId: "abcdefgh" }, `a ${anchor}`, "This is no heading any more: ^abcdefgh"],
])("says why a part can't be shown: %j", (reference, body, expected) => {
  expect(transclusionMessage(reference, resolveNoteProjection(body, embeddedPartOf(reference)))).toBe(expected);
});

it.each([
  ["abcd", "abXd", { from: 2, to: 3, insert: "X" }],
  ["aaa", "aa", { from: 2, to: 3, insert: "" }],
  ["a", "a", null],
])("changes %j into %j in one place", (before, after, change) => {
  expect(singleReplacementChange(before, after)).toEqual(change);
});

async function embed(body: string, heading: string) {
  const world = new TestWorld(body);
  const source = await world.open();
  const projection = createNoteProjection(await world.open(), { kind: "heading", heading });
  const card = document.createElement("div");
  document.body.append(card);
  const text = new EmbeddedText({
    card,
    parent: card,
    projection,
    reference: { title: "Note", heading },
    title: "Note",
    caret: 0,
    extensions: [],
    origin: {},
    isHostReadOnly: false,
    onLeave: () => false,
    onResize: () => {},
  });
  const type = (insert: string) => text.view.dispatch({ changes: { from: text.view.state.doc.length, insert } });
  return { world, source, projection, card, text, type };
}

it("shows at once what the note says, and its last text while the part is gone", async () => {
  const { source, card, text, type } = await embed("# A\none\n# B", "A");
  type(" two");
  expect(source.getCurrent().body).toBe("# A\none two\n# B");
  source.replaceBody("# Other\none\n# B");
  expect(text.view.state.doc.toString()).toBe("# A\none two");
  expect(text.view.state.readOnly).toBe(true);
  expect(card.dataset).toMatchObject({ projectionState: "lost", projectionReason: "missing-heading" });
  source.replaceBody("# A\nthree\n# B");
  expect(text.view.state.doc.toString()).toBe("# A\nthree");
  expect(text.view.state.readOnly).toBe(false);
});

it("keeps what a note refuses, and writes it with the next key", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { source, projection, card, text, type } = await embed("# A\none\n\nlast", "A");
  const refuse = vi.spyOn(projection, "replace").mockImplementation(() => {
    throw new Error("no");
  });
  type(" typed");
  expect(card.textContent).toContain("isn't in the note yet");
  source.replaceRange(4, 7, "ONE");
  expect(text.view.state.doc.toString()).toBe("# A\nONE\n\nlast typed");
  refuse.mockRestore();
  type("!");
  expect(source.getCurrent().body).toBe("# A\nONE\n\nlast typed!");
  expect(card.querySelector<HTMLElement>(".cm-transclusion-notice")?.hidden).toBe(true);
});

it("draws what others write in a line once the word that is composed there is finished, and leaves the caret behind it", async () => {
  const { source, text } = await embed("# A\nHello my friend\nLast", "A");
  const { view } = text;
  const shown = () => view.state.doc.toString();
  const note = () => source.getCurrent().body;
  const write = (from: string, to: string) => source.replaceBody(note().replace(from, to));
  const composing = vi.spyOn(view, "composing", "get").mockReturnValue(true);
  const compose = (word: string, length = 0) => {
    const { head } = view.state.selection.main;
    const from = head - length;
    view.dispatch({ changes: { from, to: head, insert: word }, selection: { anchor: from + word.length } });
  };
  view.dispatch({ selection: { anchor: shown().indexOf("\nLast") } });
  compose("に");
  write("Last", "Last!");
  expect(shown(), "another line").toBe("# A\nHello my friendに\nLast!");
  write("Hello", "Well, hello");
  compose("にほん", 1);
  write("Last!", "At last!");
  compose("日本", 3);
  expect(shown()).toBe("# A\nHello my friend日本\nLast!");
  expect(note()).toBe("# A\nWell, hello my friend日本\nAt last!");
  composing.mockReturnValue(false);
  view.contentDOM.dispatchEvent(new Event("compositionend"));
  await expect.poll(shown).toBe(note());
  expect(view.state.sliceDoc(0, view.state.selection.main.head)).toBe("# A\nWell, hello my friend日本");
});

it("says that the note can't be saved, and tries again when asked", async () => {
  const { world, card, type } = await embed("# A\none", "A");
  world.failing = true;
  type(" two");
  await world.advance(1000);
  const retry = [...card.querySelectorAll("button")].find(({ textContent }) => textContent === "Try again");
  const notice = retry?.closest<HTMLElement>(".cm-transclusion-notice");
  expect(notice?.hidden).toBe(false);
  world.failing = false;
  retry?.click();
  await world.rest();
  expect(world.file).toBe("# A\none two");
  expect(notice?.hidden).toBe(true);
});

it("shows a locked note only while the locker is open, and never a part of it", async () => {
  let state: "locked" | "unlocked" = "locked";
  const listeners: (() => void)[] = [];
  const locker = {
    getLockerStatus: () => ({ state }),
    onLockerChange: (listener: () => void) => {
      listeners.push(listener);
      return () => {};
    },
    readLockedNoteContent: vi.fn(async () => ({ content: "secret" })),
    ensureLockerUnlocked: async () => {
      state = "unlocked";
      for (const listener of listeners) listener();
      return true;
    },
  };
  const uninstall = installPreviewServices({ locker: () => locker });
  const onOpen = vi.fn();
  const [whole, part] = [document.createElement("div"), document.createElement("div")];
  mountLockedTransclusion(part, { vault: null, noteId: "n", title: "Diary", partial: true });
  mountLockedTransclusion(whole, { vault: null, noteId: "n", title: "Diary", onOpen });
  expect(whole.textContent).toBe("“Diary” is locked.Unlock");
  whole.querySelector("button")?.click();
  await vi.waitFor(() => expect(whole.textContent).toBe("secret"));
  expect(onOpen).not.toHaveBeenCalled();
  expect(part.textContent).toBe("Open this locked note to read this section.");
  expect(locker.readLockedNoteContent).toHaveBeenCalledOnce();
  state = "locked";
  for (const listener of listeners) listener();
  expect(whole.textContent).not.toContain("secret");
  uninstall();
});
