// @vitest-environment happy-dom
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { flushOpenDocuments, storeBeforeClosing } from "../../../note-session/open-documents";
import { VAULT_DRAG_TYPE } from "../../../records/navigation/vault-drag";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { locateTextNear } from "../images/image-embeds";
import { findImageEmbeds, transclusionTargetOf } from "../images/image-markup";
import { installEditorServices } from "../services";
import { editorSourceNoteId, editorVault } from "../state-values";
import { openMarkedEditor, readMarked, vaultWith } from "../test-editor";
import { insertImageEmbed, insertImageFiles, uploadImageAsset } from "./insert-images";
import { editorPasteDropHandlers, pasteFromClipboard } from "./paste-drop";
import { imageFilesFromTransfer, imageUrlFromTransfer } from "./transfers";
import { resolveSavedViewDragWidgets, resolveVaultDragTargets } from "./vault-drag-targets";

// Registered while the module loads, before a test opens an editor, so listeners that are added to
// the document later for this event don't run. CodeMirror takes over the DOM's selection on it,
// which could move the selection that a test has set by its marks.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());
// Some tests look for a toast's words in the whole body: one left by an earlier test could make
// them pass.
afterEach(() => {
  document.body.replaceChildren();
});

/**
 * With a fixed time, two pictures of one name are alike in name, type, size and date, which the
 * test of transfers needs for its pair of equal pictures.
 */
const picture = (name: string) => new File(["x"], name, { type: "image/png", lastModified: 1 });

/**
 * Offers the same File objects by items and by files, so code that reads both meets each picture
 * twice. A type that isn't there gives an empty string, as in a real DataTransfer.
 */
function transferOf(texts: Record<string, string>, files: File[] = []): DataTransfer {
  const items = files.map((file) => ({ type: file.type, getAsFile: () => file }));
  return { items, files, types: Object.keys(texts), getData: (type: string) => texts[type] ?? "" } as never;
}

/**
 * Runs the handlers at once: pasted words can be read from the returned view directly, but
 * whatever comes from files is written later and has to be waited for. The event is made by hand,
 * so its clipboardData has to be put on it before it is dispatched.
 */
function paste(marked: string, transfer: DataTransfer, vault: VaultDataLayer | null = null) {
  const view = openMarkedEditor(marked, editorPasteDropHandlers(), editorVault.of(vault));
  const event = new Event("paste", { bubbles: true, cancelable: true });
  Object.assign(event, { clipboardData: transfer });
  view.contentDOM.dispatchEvent(event);
  return view;
}

// Two marks enclose a selection, one is the caret. In the second row the selected "the" touches a
// link, so the change grows to the whole link and keeps its label "the docs". In the third, the
// selection begins where [[Note]] ends, which doesn't count as touching. In the sixth, the end
// lies one past the line's end and is drawn back to it. An empty text leaves the word alone, while
// a blank is left to the editor's own paste and replaces it.
it.each([
  ["a |word| b", "https://a.org/x_(y)", "a [word](https://a.org/x_%28y%29)| b"],
  ["see [|the| docs](https://b.org) b", "https://a.org", "see [the docs](https://a.org)| b"],
  ["a [[Note]]| b|", "https://a.org", "a [[Note]][ b](https://a.org)|"],
  ["a |![b](c.png)|", "https://a.org", "a https://a.org|"],
  ["a |b\nc|", "https://a.org", "a https://a.org|"],
  ["|One line\n|next", "https://a.org", "[One line](https://a.org)|\nnext"],
  ["|- [ ] One item\n|next", "https://a.org", "- [ ] [One item](https://a.org)|\nnext"],
  ["a |word|", "see https://a.org", "a see https://a.org|"],
  ["a |https://b.org| b", "https://a.org", "a https://a.org| b"],
  ["```\ncurl |x|\n```", "https://a.org", "```\ncurl https://a.org|\n```"],
  ["a |word| b", '{"type":"excalidraw/clipboard","elements":[{"type":"line"},{"type":"text","text":"x"}]}', "a x| b"],
  ["a |word| b", '{"type":"excalidraw/clipboard","elements":[{"type":"line"}]}', "a |word| b"],
  ["a |word| b", "", "a |word| b"],
  ["a |word| b", " ", "a  | b"],
])("pastes over %j", (marked, text, expected) => {
  expect(readMarked(paste(marked, transferOf({ "text/plain": text })))).toBe(expected);
});

it("stores every picture under a name that is free", async () => {
  const stored = new Set<string>();
  // Saving fills the set that resolveAssetPath looks in, so the second round finds the names of
  // the first one taken.
  const saveAsset = vi.fn(async (name: string) => void stored.add(name));
  const vault = vaultWith({ saveAsset, resolveAssetPath: async (name) => (stored.has(name) ? name : null) });
  // Without fake timers this sets just the date, so promises go on as usual. The date has to stand
  // still for both rounds, or their names would differ anyway and no name would be taken.
  vi.setSystemTime(new Date("2024-05-01T12:30:45Z"));
  const view = openMarkedEditor("te|xt\nend", editorVault.of(vault));
  const files = [picture("a"), picture("b")];
  await insertImageFiles(view, null, transferOf({}, files));
  await insertImageFiles(view, null, { files });
  vi.useRealTimers();
  // The number counts the pictures of one round, and the ending "-2" evades a taken name: -1.png
  // and -2.png come first, then -1-2.png and -2-2.png.
  expect([...stored]).toEqual(
    [1, 2].flatMap((time) => [1, 2].map((n) => `image-2024-05-01T12-30-45-${n}${time > 1 ? "-2" : ""}.png`)),
  );
  // The caret stood inside "text", yet the word stays whole: the pictures go below its line, the
  // second round behind the first.
  expect(readMarked(view)).toBe(`text\n${[...stored].map((name) => `![[${name}]]`).join("\n")}|\nend`);
  // A position far behind the end of the text counts as its end.
  insertImageEmbed(view, "x.png", 1e9);
  expect(readMarked(view)).toContain("end\n![[x.png]]|");
});

// An empty item takes the picture on its own line. Behind words it gets a new line, which repeats
// the quote's sign and is indented by two blanks, so that it still belongs to the item.
it.each([
  ["- |", "- ![[x.png]]|"],
  ["> - a|", "> - a\n>   ![[x.png]]|"],
])("keeps a picture in its list or quote: %j", (marked, expected) => {
  const view = openMarkedEditor(marked);
  insertImageEmbed(view, "x.png");
  expect(readMarked(view)).toBe(expected);
});

it("shows a picture where it was pasted, and leaves the caret to whoever has written on", async () => {
  let finish = () => {};
  // The promise runs its function at once, so finish is already the real one when the test calls
  // it to end the saving.
  const saved = new Promise<void>((resolve) => (finish = resolve));
  const vault = vaultWith({ saveAsset: () => saved, resolveAssetPath: async () => null });
  const view = openMarkedEditor("See:|\nend", editorVault.of(vault));
  const stored = insertImageFiles(view, null, { files: [picture("a"), picture("b")] });
  // Written while the pictures are still being saved. They must go to the place of the paste,
  // between "See:" and this line, not to where the caret is by then.
  view.dispatch(view.state.replaceSelection("\nA sent"), { userEvent: "input.type" });
  finish();
  await stored;
  // Completes "sentence" only if the caret stayed behind "A sent" when the pictures came in above
  // it.
  view.dispatch(view.state.replaceSelection("ence"), { userEvent: "input.type" });
  expect(readMarked(view)).toMatch(/^See:\n!\[\[.*\]\]\n!\[\[.*\]\]\nA sentence\|\nend$/);
});

it.each([
  ["in a note", "n1"],
  ["in a text that is no note's", null],
])("loses no picture that is stored only after its text was left: %s", async (_, noteId) => {
  let finish = () => {};
  const saved = new Promise<void>((resolve) => (finish = resolve));
  // Has a line that the editor's text lacks, so writing the editor's whole text back would lose
  // "First": the change has to be merged into the body.
  let body = "First\nSee:\nend";
  const applyStructuralBody = async (_id: string, change: (body: string) => string) => {
    body = change(body);
  };
  const vault = vaultWith({ saveAsset: () => saved, resolveAssetPath: async () => null, applyStructuralBody });
  const view = openMarkedEditor("See:|\nend", editorSourceNoteId.of(noteId), editorVault.of(vault));
  const stored = insertImageFiles(view, null, { files: [picture("a"), picture("b")] });
  // Closed before the saving ends, so the links can no longer come into the note by way of this
  // view.
  view.destroy();
  finish();
  await stored;
  if (noteId) expect(body).toMatch(/^First\nSee:\n!\[\[.*-1\.png\]\]\n!\[\[.*-2\.png\]\]\nend$/);
  else expect(document.body.textContent).toContain("could not be written into its note");
});

// The columns are the mounted folders, the shared ones, the note, its data and the expected path.
// A note in Team/Trips stores in Team/assets, at the top of the shared folder and not beside the
// note. A private note, or one outside the shared folders, gets the bare name.
it.each([
  ["a member's", ["Ours"], [], null, {}, "Ours/assets/sea.png"],
  ["that of a note that its owner shares", [], ["Team"], "n", { subdir: "Team/Trips" }, "Team/assets/sea.png"],
  ["that of a private note there", [], ["Team"], "n", { subdir: "Team", private: true }, "sea.png"],
  ["that of a note that nobody else has", [], ["Team"], "n", { subdir: "Mine" }, "sea.png"],
])("stores a picture where everybody finds it who has its note: %s", async (_, mounted, shared, noteId, meta, path) => {
  const saveAsset = vi.fn(async () => {});
  const workspacePolicy = { roots: mounted.map((localMountPath) => ({ rootScopeId: "r", localMountPath })) };
  const getFile = () => ({ id: "n", type: "note", title: "", filename: "n.md", ...meta });
  const vault = vaultWith({ saveAsset, resolveAssetPath: async () => null, workspacePolicy, getFile });
  // Installs the services now and hands their removal to the test's end, so they are gone even if
  // an expectation fails.
  onTestFinished(installEditorServices({ listSharedFolders: async () => shared }));
  const file = picture("sea.png");
  // The name handed back is the same in every case: the folder shows in what saveAsset receives.
  expect(await uploadImageAsset(vault, file, noteId)).toBe("sea.png");
  // As private as the note, also if that is gone a moment later.
  expect(saveAsset).toHaveBeenCalledWith(path, file, "subdir" in meta ? `${meta.subdir}/n.md` : undefined);
});

// Brackets and the number sign have a meaning within a link, so the path has them encoded, and a
// label without the brackets keeps it readable. The stored file itself keeps its name unchanged.
it.each([
  ["bill.pdf", "application/pdf", "[[assets/bill.pdf]]"],
  ["books.unheardof", "", "[[assets/books.unheardof]]"],
  ["[a] bill #1.pdf", "application/pdf", "[[assets/%5Ba%5D bill %231.pdf|a bill #1.pdf]]"],
])("keeps a dropped document as a file, and not its bytes as words: %s", async (name, type, link) => {
  const saveAsset = vi.fn(async () => {});
  const vault = vaultWith({ saveAsset, resolveAssetPath: async () => null });
  const view = openMarkedEditor("|", editorPasteDropHandlers(), editorVault.of(vault));
  // There is no layout here to measure, so the place of the drop is given.
  view.posAtCoords = () => 0;
  const bill = new File(["%PDF"], name, { type });
  const event = new Event("drop", { bubbles: true, cancelable: true });
  Object.assign(event, { dataTransfer: transferOf({}, [bill]) });
  view.contentDOM.dispatchEvent(event);
  await vi.waitFor(() => expect(readMarked(view)).toBe(`${link}|`));
  expect(saveAsset).toHaveBeenCalledWith(name, bill, undefined);
  // The selected word is not replaced. The link goes to the selection's end, position 6, and gets
  // a blank before it because a letter stands there.
  const pasted = paste("a |word|", transferOf({}, [bill]), vault);
  await vi.waitFor(() => expect(readMarked(pasted)).toBe(`a word ${link}|`));
});

it("lets the window close only once a dropped film is stored, and its note has the link", async () => {
  let finish = () => {};
  const saved = new Promise<void>((resolve) => (finish = resolve));
  const vault = vaultWith({ saveAsset: () => saved, resolveAssetPath: async () => null });
  const uninstall = installEditorServices({ storeBeforeClosing });
  const view = paste("|", transferOf({}, [new File(["x"], "film.mp4", { type: "video/mp4" })]), vault);
  // Starts to close while the film is still being saved, and reads the text at the moment when
  // closing may go on.
  const closing = flushOpenDocuments().then(() => readMarked(view));
  // Gives a flush that doesn't wait the time to end with an empty text, which the expectation
  // below would then show.
  await new Promise((resolve) => setTimeout(resolve));
  finish();
  expect(await closing).toBe("[[assets/film.mp4]]|");
  uninstall();
});

it("takes no name of a note, or of a file that is still being stored", async () => {
  // The note is found by its path alone, as resolveAssetPath knows of no file here.
  const statFile = async (path: string) => (path === "assets/Plan.md" ? { kind: "file" } : null);
  const vault = vaultWith({ saveAsset: async () => {}, resolveAssetPath: async () => null, statFile });
  // All three start before one is stored, so the second film can't learn from the vault that its
  // name is taken: names in use by a running upload have to count, too.
  const stored = ["film.mp4", "film.mp4", "Plan.md"].map((name) =>
    uploadImageAsset(vault, new File(["x"], name), null),
  );
  expect(await Promise.all(stored)).toEqual(["film.mp4", "film-2.mp4", "Plan-2.md"]);
});

it("takes in the words of a text that is pasted alone, also one of an older program", async () => {
  const latin = new Uint8Array([0x47, 0x72, 0xfc, 0xdf, 0x65]);
  // Words go in exactly at the selection's end, without the blank that a link would get, and the
  // selected "b" stays.
  const view = paste("a |b|", transferOf({}, [new File([latin], "a.txt", { type: "text/plain" })]));
  await vi.waitFor(() => expect(readMarked(view)).toBe("a bGrüße|"));
  // The type passes for a text, so the content has to decide: two control characters in a row make
  // the reading fail, and nothing is inserted.
  const film = paste("|", transferOf({}, [new File([new Uint8Array(9)], "a.ts", { type: "text/x-typescript" })]));
  await vi.waitFor(() => expect(document.body.textContent).toContain("The file could not be read. It isn't a text."));
  expect(readMarked(film)).toBe("|");
});

// The table alone would come in as words. One file beside it that isn't a text makes both of them
// attachments, with their links on separate lines.
it("keeps a text that is dropped together with other files", async () => {
  const vault = vaultWith({ saveAsset: async () => {}, resolveAssetPath: async () => null });
  const files = [
    new File(["%PDF"], "a.pdf", { type: "application/pdf" }),
    new File(["1,2"], "b.csv", { type: "text/csv" }),
  ];
  const view = paste("|", transferOf({}, files), vault);
  await vi.waitFor(() => expect(readMarked(view)).toBe("[[assets/a.pdf]]\n[[assets/b.csv]]|"));
});

it("keeps what is pasted together with a folder, and names the folder", async () => {
  // Fails for the folder, which comes first, so the test shows that one failure doesn't stop the
  // files after it. Their links are written before the toast tells of the failure.
  const saveAsset = async (name: string) => {
    if (name === "Holiday") throw new DOMException("A requested file could not be found.", "NotFoundError");
  };
  const vault = vaultWith({ saveAsset, resolveAssetPath: async () => null });
  const files = [new File([], "Holiday"), new File(["%PDF"], "a.pdf", { type: "application/pdf" })];
  const view = paste("|", transferOf({}, files), vault);
  await vi.waitFor(() => expect(readMarked(view)).toBe("[[assets/a.pdf]]|"));
  await vi.waitFor(() => expect(document.body.textContent).toContain("“Holiday”: Copy folders into your vault's"));
});

it("links to a file that is dragged from its place in a collection", async () => {
  // The dragged item has just the id of a placement. Its path is looked up here, and statFile has
  // to confirm that the file exists before it is linked.
  const links = [{ id: "l1", target: { kind: "file", path: "books/a.pdf" } }];
  const statFile = async () => ({ kind: "file" });
  const vault = vaultWith({ getFilePlacements: async () => ({ links }), statFile });
  const view = openMarkedEditor("|", editorPasteDropHandlers(), editorVault.of(vault));
  view.posAtCoords = () => 0;
  const items = [{ kind: "link", id: "l1" }];
  const event = new Event("drop", { bubbles: true, cancelable: true });
  Object.assign(event, { dataTransfer: transferOf({ [VAULT_DRAG_TYPE]: JSON.stringify({ version: 1, items }) }) });
  view.contentDOM.dispatchEvent(event);
  await vi.waitFor(() => expect(readMarked(view)).toBe("[[books/a.pdf]]|"));
});

it("pastes the cells of a spreadsheet by the menu, not their picture, and tells of a picture that can't be stored", async () => {
  const saveAsset = vi.fn(async () => Promise.reject(new Error("The disk is full.")));
  const vault = vaultWith({ saveAsset, resolveAssetPath: async () => null });
  // Read anew at each call of readText, so the later change to an empty text takes effect without
  // another stub.
  let text = "a b";
  const item = { types: ["text/plain", "image/png"], getType: async () => picture("x") };
  vi.stubGlobal("navigator", { clipboard: { readText: async () => text, read: async () => [item, item] } });
  const view = openMarkedEditor("|", editorPasteDropHandlers(), editorVault.of(vault));
  // The clipboard offers a picture as well, but it isn't even read as long as there are words.
  await pasteFromClipboard(view);
  expect(readMarked(view)).toBe("a b|");
  expect(saveAsset).not.toHaveBeenCalled();
  // Without words the pictures count, and the failing saveAsset has to end in a toast instead of
  // an error for the caller.
  text = "";
  await pasteFromClipboard(view);
  expect(document.body.textContent).toContain("The image could not be saved. The disk is full.");
  vi.unstubAllGlobals();
});

it("reads what a transfer holds", () => {
  const both = transferOf({}, [picture("a"), picture("a"), new File([""], "a.txt", { type: "text/plain" })]);
  expect(imageFilesFromTransfer(both)).toHaveLength(1);
  // A line with a number sign is a comment in a list of addresses, so the second line is the page.
  // The picture's "../b.png" is resolved against it: /page/ and one step up give /b.png.
  const html = transferOf({ "text/uri-list": "# x\nhttps://a.org/page/", "text/html": '<img src="../b.png">' });
  expect(imageUrlFromTransfer(html)).toBe("https://a.org/b.png");
  // Nothing in this address tells that it is a picture, so it is taken as one only where the
  // caller allows that.
  const bare = transferOf({ "text/plain": "https://a.org/photo" });
  expect(imageUrlFromTransfer(bare)).toBeNull();
  expect(imageUrlFromTransfer(bare, { allowExtensionless: true })).toBe("https://a.org/photo");
});

it("finds what dropped items stand for", async () => {
  const links = [
    { id: "l1", target: { kind: "note", id: "a" } },
    { id: "l2", target: { kind: "file", path: "Folder" } },
  ];
  const items = [
    { kind: "note", id: "a" },
    { kind: "note", id: "gone" },
    { kind: "file", path: "x.pdf" },
    { kind: "link", id: "l1" },
    { kind: "link", id: "l2" },
    { kind: "folder", path: "F" },
  ] as const;
  // The note "a" comes twice, by itself and through l1, and both stay, in the order of the items.
  // The link to a directory gives no target. Three of the six items are left out but two are
  // counted, so being left out is not the same as being unavailable.
  const { targets, unavailable } = await resolveVaultDragTargets(items, {
    getMetaById: (id) => id === "a",
    getFilePlacements: async () => ({ links }),
    statFile: async () => ({ kind: "directory" }),
  });
  expect(targets).toEqual([
    { kind: "meta", id: "a" },
    { kind: "asset", path: "x.pdf" },
    { kind: "meta", id: "a" },
  ]);
  expect(unavailable).toBe(2);
  const config = { query: "x", views: [] };
  // The blank name makes the title fall back to "Saved View", and the default presentation becomes
  // the widget's active view.
  const record = { id: "v", name: " ", config, defaultPresentationId: "p" };
  const views = await resolveSavedViewDragWidgets([{ kind: "saved-view", id: "v" }], {
    getSavedView: async () => record,
  });
  expect(views.targets).toEqual([
    { kind: "search-widget", id: "v", title: "Saved View", config: { ...config, activeView: "p" } },
  ]);
  // Equality above can't tell a copy from the same list. Were it shared, a change to the widget's
  // views would change the saved view's, too.
  expect(views.targets[0]!.config["views"]).not.toBe(config.views);
});

it.each([
  ["![[photo.PNG]]", { filename: "photo.PNG", width: null }],
  ["![[photo.png\\|300x200]]", { width: 300, height: 200, wikiSyntax: true }],
  ["![[photo.png|A caption|300]]", { filename: "photo.png", alt: "A caption", width: 300 }],
  ['![a](<my photo.png> "Title")', { filename: "my photo.png", alt: "a", externalUrl: null }],
  ["![](https://a.org/x)", { externalUrl: "https://a.org/x", alt: "https://a.org/x" }],
])("finds the picture in %s", (line, expected) => {
  // The index is 5 because "text " comes before the picture. Each row names just the fields that
  // matter to it. A last part that is a number or a size gives the width, and the part before it
  // stays the caption.
  expect(findImageEmbeds(`text ${line}`)).toEqual([expect.objectContaining({ index: 5, raw: line, ...expected })]);
});

it("tells pictures from embedded notes", () => {
  // What counts is the target before the bar: a label that looks like a picture's name makes no
  // picture of a note.
  expect(findImageEmbeds("![[Meeting notes|photo.png]] ![[Meeting notes]]")).toEqual([]);
  expect(transclusionTargetOf("Meeting notes", null)).toEqual({ title: "Meeting notes" });
  expect(transclusionTargetOf("Plan#Goals^b1", null)).toEqual({ title: "Plan", heading: "Goals", blockId: "b1" });
  // Null says that the target is a picture and not a note to embed.
  expect(transclusionTargetOf("photo.png|300", null)).toBeNull();
});

it("finds a text again at the nearest place", () => {
  const { state } = openMarkedEditor("ab--ab--ab|");
  expect(locateTextNear(state, 4, 6, "ab")).toEqual({ from: 4, to: 6 });
  // The text stands at 0, 4 and 8. From 2 the first two are equally far, and the earlier one wins.
  expect(locateTextNear(state, 2, 4, "ab")).toEqual({ from: 0, to: 2 });
  expect(locateTextNear(state, 0, 1, "x")).toBeNull();
});
