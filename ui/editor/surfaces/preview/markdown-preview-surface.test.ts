// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { noteText, openTestVault, typedText } from "../../../vault/data-layer/test-vault";
import { installPreviewServices } from "../../kit/preview/services";
import { vaultWith } from "../../kit/test-editor";
import { type MarkdownPreviewOptions, mountMarkdownPreviewSurface } from "./markdown-preview-surface";
import { sourceNoteContextFromRecord } from "./source-note-context";
import { tickTasksOf } from "./tick-tasks";

afterEach(() => document.body.replaceChildren());

/**
 * The container has to stand in the document: a widget preview writes neither its result nor its
 * error into an element that isn't connected.
 */
function show(content: string, options: Partial<MarkdownPreviewOptions> = {}) {
  const container = document.createElement("div");
  document.body.append(container);
  return { container, preview: mountMarkdownPreviewSurface(container, { data: null, content, ...options }) };
}

it.each([
  ["```quimbel-search\nno anchor\n```", "Search preview unavailable: Search widget anchor is invalid"],
  ['```quimbel-search\n{"id":"s1"}\n```', "Search preview unavailable: The source note is unavailable"],
])("says in place why a live search can't be shown: %s", async (content, expected) => {
  // The view loads without trouble in both cases, so the messages come from the anchor: the first
  // body holds none, and the second names a block while no source note is given.
  const uninstall = installPreviewServices({ loadSearchView: async () => ({ mountSearchView: () => null }) });
  const { container } = show(content);
  await vi.waitFor(() => expect(container.textContent).toBe(expected));
  uninstall();
});

it("finds the pictures of a text, and names those that aren't there", async () => {
  const data = vaultWith({
    resolveAssetPath: async (name) => (name === "here.png" ? "files/here.png" : null),
    getAssetUrl: async (path) => `/asset/${path}`,
  });
  const { container } = show("![[here.png]]\n\n![[gone.png]]", { data });
  // The whole text is compared, which also shows that the picture that was found adds no words of
  // its own.
  await vi.waitFor(() => expect(container.textContent).toBe("Image not found: gone.png"));
  expect(container.querySelector("img")?.getAttribute("src")).toBe("/asset/files/here.png");
});

it("follows its source until it is destroyed", async () => {
  let text = "one";
  let tell = () => {};
  const stop = vi.fn();
  const contentSource = {
    getCurrent: () => ({ body: text }),
    subscribe: (listener: () => void) => {
      tell = listener;
      return stop;
    },
  };
  const { container, preview } = show("", { contentSource });
  // The text must change before `tell` is called, because the surface compares the source with
  // what it shows and ignores a call that brings nothing new. The drawing then waits for an
  // animation frame, hence the wait below.
  text = "two";
  tell();
  await vi.waitFor(() => expect(container.textContent).toBe("two"));
  preview.destroy();
  expect(stop).toHaveBeenCalledOnce();
});

// The first two give no context: an empty id, and properties that aren't an object. In the third,
// the record has no type of its own, so the note type comes from its frontmatter.
it.each([
  ["", { frontmatter: {} }, null],
  ["a", { frontmatter: "text" }, null],
  ["a", { frontmatter: { type: "task" } }, { values: { type: "task" }, noteType: "task" }],
])("reads whose text it is from a record: %j %j", (noteId, record, snapshot) => {
  expect(sourceNoteContextFromRecord(noteId, record)?.snapshot ?? null).toEqual(snapshot);
});

it("ticks a task of an open note as a step that undo takes back there", async () => {
  const [before, after] = ["- [ ] one\n", "- [x] one\n"];
  const { data } = await openTestVault({ "A.md": noteText("a", "A", before) });
  const editor = typedText(before);
  const applyBody = vi.spyOn(editor, "applyBody");
  // With the editor registered as the note's open session, the tick has to arrive there as a
  // change from `before` to `after`.
  data.registerFileBackedReferenceSession("a", editor);
  await tickTasksOf(data, "a", before)!(0, true);
  expect(applyBody).toHaveBeenCalledWith(after, before, true);
  await data.shutdown();
});
