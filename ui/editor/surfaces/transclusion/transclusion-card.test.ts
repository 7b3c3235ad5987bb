// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, onTestFinished } from "vitest";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../vault/data-layer/workspace-scope";
import { setNestedEditorExtensionsFactory } from "../../kit/nested-editors";
import { editorVault } from "../../kit/state-values";
import { openMarkedEditor } from "../../kit/test-editor";
import { editSharedText } from "../../note-editor/shared-text";
import { EditorEmbedHost } from "./editor-host";
import { TransclusionCard } from "./transclusion-card";

it("leaves an embedded file of another program as it is until something is typed, and goes on in the same editor", async () => {
  const { data, text } = await openTestVault({ "Old list.md": "bread" });
  installActiveDataLayer(data);
  setNestedEditorExtensionsFactory(({ ytext }) => editSharedText(ytext!));
  const place = { hostNoteId: null, depth: 0, ancestors: [], linkPolicy: null, behavior: null };
  const embed = () => {
    const host = new EditorEmbedHost(openMarkedEditor("|", editorVault.of(data)));
    const card = new TransclusionCard(host, { ...place, reference: { title: "Old list" } });
    onTestFinished(() => card.destroy());
    document.body.append(card.element);
    return card;
  };
  let card = embed();
  const findEditor = () => EditorView.findFromDOM(card.element.querySelector<HTMLElement>(".cm-editor")!)!;
  await expect.poll(() => card.element.textContent).toContain("bread");
  expect(await text("Old list.md")).toBe("bread");

  const editor = findEditor();
  editor.dispatch({ changes: { from: 5, insert: ", milk" } });
  await expect.poll(() => text("Old list.md")).toMatch(/^---\nid: [\s\S]*\n---\n\n?bread, milk$/);
  editor.dispatch({ changes: { from: 0, insert: "1 " } });
  await expect.poll(() => text("Old list.md")).toContain("1 bread, milk");
  expect(findEditor()).toBe(editor);

  // The note around it is opened anew, and whoever writes goes on where they were.
  editor.dispatch({ selection: { anchor: 7 } });
  card.destroy();
  card = embed();
  await expect.poll(() => card.element.textContent).toContain("bread");
  expect(findEditor().state.selection.main.head).toBe(7);
});

it.each([
  ["its heading, which got another name", "First", true],
  ["an older name of its heading", "Firs", true],
  ["another section", "Two", false],
  ["the whole note, which begins with it", undefined, false],
])("tells whether an embed in use shows what is named now: %s", async (_, heading, isSame) => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\n---\n# One\nbread\n# Two\n" });
  installActiveDataLayer(data);
  setNestedEditorExtensionsFactory(() => []);
  const place = { hostNoteId: null, depth: 0, ancestors: [], linkPolicy: null, behavior: null };
  const host = new EditorEmbedHost(openMarkedEditor("|", editorVault.of(data)));
  const card = new TransclusionCard(host, { ...place, reference: { title: "Plan", heading: "One" } });
  onTestFinished(() => card.destroy());
  document.body.append(card.element);
  await expect.poll(() => card.element.textContent).toContain("bread");
  const editor = EditorView.findFromDOM(card.element.querySelector<HTMLElement>(".cm-editor")!)!;
  editor.focus();
  editor.dispatch({ changes: { from: 2, to: 5, insert: "First" } });
  expect(card.follow({ ...place, reference: { title: "Plan", ...(heading && { heading }) } })).toBe(isSame);
});

it("keeps the blank behind a typed word before the mark of its block, while others write into the same one", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\nbread ^food\n" });
  installActiveDataLayer(data);
  setNestedEditorExtensionsFactory(() => []);
  const place = { hostNoteId: null, depth: 0, ancestors: [], linkPolicy: null, behavior: null };
  const host = new EditorEmbedHost(openMarkedEditor("|", editorVault.of(data)));
  const card = new TransclusionCard(host, { ...place, reference: { title: "Plan", blockId: "food" } });
  onTestFinished(() => card.destroy());
  document.body.append(card.element);
  await expect.poll(() => card.element.textContent).toContain("bread");
  const editor = EditorView.findFromDOM(card.element.querySelector<HTMLElement>(".cm-editor")!)!;
  editor.dispatch({ changes: { from: 5, insert: " milk " } });
  const read = async () => new TextDecoder().decode(await fs.read("Plan.md"));
  await expect.poll(read).toContain("bread milk");
  fs.put("Plan.md", (await read()).replace("bread", "good bread"));
  await data.discoverExternalChanges();
  await expect.poll(() => editor.state.doc.toString()).toBe("good bread milk ");
});
