// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it, vi } from "vitest";
import { editorVault } from "../kit/state-values";
import { vaultWith } from "../kit/test-editor";
import { mediaEmbeds } from "./media-embeds";
import { playerEmbeds } from "./player-embeds";

/**
 * The mark 1m5s comes to 60 + 5 = 65 seconds, which the iframe's address must carry as start=65.
 */
const VIDEO = "https://www.youtube.com/watch?v=abcdef123&t=1m5s";
const POST = "https://x.com/ann/status/123";

it("draws a video or post only for an address alone on its line, and loads nothing unasked", () => {
  // Two of these lines qualify: the video between blanks, which trimming takes off, and the bare
  // post. Words after an address, a profile without a post and a Markdown link stay text.
  const doc = `Text\n  ${VIDEO} \n${VIDEO} and more\n${POST}\nhttps://x.com/ann\n[a](${POST})\nEnd`;
  const view = new EditorView({ parent: document.body, state: EditorState.create({ doc, extensions: mediaEmbeds }) });
  const drawn = () => [...view.dom.querySelectorAll<HTMLElement>(".cm-media-embed")].map(({ className }) => className);
  expect(drawn()).toEqual(["cm-media-embed cm-media-youtube", "cm-media-embed cm-media-tweet"]);
  expect(view.dom.querySelector("iframe")).toBeNull();
  view.dom.querySelector<HTMLButtonElement>(".cm-media-youtube .kit-button")!.click();
  expect(view.dom.querySelector("iframe")?.getAttribute("src")).toMatch(/\/embed\/abcdef123\?start=65$/);

  // The first match of POST is the bare line, not the link below it, so this leaves only the video
  // drawn.
  view.dispatch({ changes: { from: doc.indexOf(POST), insert: "see " } });
  expect(drawn()).toHaveLength(1);
  view.dispatch({ changes: { from: view.state.doc.length, insert: `\n${POST}\n` } });
  expect(drawn()).toHaveLength(2);
  view.destroy();
});

it("reads a recording only when somebody plays it, and once, however often they press meanwhile", async () => {
  // This promise never settles, so the first reading is still under way when the second press
  // comes.
  const readFile = vi.fn(() => new Promise(() => {}));
  const vault = vaultWith({ readFile, resolveAssetPath: async (path) => path });
  const extensions = [editorVault.of(vault), playerEmbeds];
  // The embed takes positions 0 to 13 and the next line begins at 14, so a caret at 15 doesn't
  // reveal the source.
  const state = EditorState.create({ doc: "![[talk.mp3]]\nEnd", selection: { anchor: 15 }, extensions });
  const view = new EditorView({ parent: document.body, state });
  await new Promise((resolve) => setTimeout(resolve));
  expect(readFile).not.toHaveBeenCalled();
  const play = view.dom.querySelector<HTMLButtonElement>('[aria-label="Play talk.mp3"]')!;
  play.click();
  play.click();
  // The path is resolved asynchronously before the file is read, so the count is right only after
  // a turn of the event loop.
  await new Promise((resolve) => setTimeout(resolve));
  expect(readFile).toHaveBeenCalledOnce();
  view.destroy();
});
