// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "disableIframePageLoading": true, "handleDisabledFileLoadingAsSuccess": true } }
import { expect, it, vi } from "vitest";
import type { NoteScene } from "../contracts";
import { createVideo } from "./video";

it("goes to the moment that a link asks for once, also while the video is being watched", async () => {
  const keepNav = vi.fn<(params: unknown) => void>();
  const main = document.createElement("div");
  const editor = document.createElement("div");
  main.append(editor);
  document.body.append(main);
  const video = createVideo({
    noteId: "talk",
    data: { getFile: () => null, onFileChange: () => () => {} },
    pane: {
      // getFile gives null here, so the address has to come from the note's own properties.
      getFrontmatter: () => ({ video: "https://youtu.be/abcdefgh" }),
      getMainEl: () => main,
      getEditorAreaEl: () => editor,
      // Without an editor there is no text to follow, and watch mode just shows the player.
      getEditor: () => null,
    },
    ctx: { keepNav },
    refreshActions() {},
  } as unknown as NoteScene);
  video.receive?.({ watchAtSeconds: 5 });
  // The first request loads the watch mode module before a frame exists, hence the polling.
  await expect.poll(() => main.querySelector("iframe")?.src).toMatch(/&start=5$/);
  const tell = vi.fn<(text: string) => void>();
  // An own property hides the element's real contentWindow, so the player's commands land in tell.
  Object.defineProperty(main.querySelector("iframe"), "contentWindow", { value: { postMessage: tell } });
  video.receive?.({ noteId: "talk", lineNumber: 3, watchAtSeconds: 75 });
  // No waiting is needed: with a player present, watch seeks and plays before its first await.
  expect(tell.mock.calls.map(([text]) => JSON.parse(text).func)).toEqual(["seekTo", "playVideo"]);
  // The moment is gone from what is kept, while the note and the line stay.
  expect(keepNav).toHaveBeenLastCalledWith({ noteId: "talk", lineNumber: 3 });
  video.dispose();
});
