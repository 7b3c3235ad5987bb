// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, it } from "vitest";
import { mediaEmbeds } from "./media-embeds";

const VIDEO = "https://www.youtube.com/watch?v=abcdef123&t=1m5s";
const POST = "https://x.com/ann/status/123";

it("draws a video or post only for an address alone on its line, and loads nothing unasked", () => {
  const doc = `Text\n  ${VIDEO} \n${VIDEO} and more\n${POST}\nhttps://x.com/ann\n[a](${POST})\nEnd`;
  const view = new EditorView({ parent: document.body, state: EditorState.create({ doc, extensions: mediaEmbeds }) });
  const drawn = () => [...view.dom.querySelectorAll<HTMLElement>(".cm-media-embed")].map(({ className }) => className);
  expect(drawn()).toEqual(["cm-media-embed cm-media-youtube", "cm-media-embed cm-media-tweet"]);
  expect(view.dom.querySelector("iframe")).toBeNull();
  view.dom.querySelector<HTMLButtonElement>(".cm-media-youtube .kit-button")!.click();
  expect(view.dom.querySelector("iframe")?.getAttribute("src")).toMatch(/\/embed\/abcdef123\?start=65$/);

  view.dispatch({ changes: { from: doc.indexOf(POST), insert: "see " } });
  expect(drawn()).toHaveLength(1);
  view.dispatch({ changes: { from: view.state.doc.length, insert: `\n${POST}\n` } });
  expect(drawn()).toHaveLength(2);
  view.destroy();
});
