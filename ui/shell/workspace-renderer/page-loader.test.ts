/*
 * Checks how the loader reads a build manifest, on small hand-made ones without any network: which
 * pages are built, which style sheets they need and in what order large files run. Two more tests
 * cover the signals and the wrapper of file viewers.
 */
import { expect, it, vi } from "vitest";
import { CORE_PAGES } from "../../records/workspace/core-pages";
import { combineAbortSignals, wrapFileViewerInstance } from "./file-viewer-glue";
import { builtPages, collectManifestCss, largeImports, readManifest } from "./page-loader";

/**
 * The entries form a circle, notes to later.ts and back, so a walk that didn't remember its visits
 * would never end. `kit.css` is named twice on purpose.
 */
const manifest = readManifest({
  "../core-pages/notes/index.ts": {
    file: "notes.js",
    css: ["notes.css"],
    imports: ["_kit"],
    dynamicImports: ["later.ts"],
  },
  _kit: { file: "kit.js", css: ["kit.css"], imports: ["later.ts"] },
  "later.ts": { file: "later.js", css: ["later.css", "kit.css"], imports: ["../core-pages/notes/index.ts"] },
});

it("finds the built pages, and every style sheet that one of them may come to need", () => {
  expect(builtPages(CORE_PAGES, manifest).map(({ id }) => id)).toEqual(["notes"]);
  // The key has lost its leading `../`. Imports come before dynamic imports, so `_kit` is walked
  // first and leads to `later.ts`, whose second `kit.css` adds nothing.
  expect(collectManifestCss(manifest, "core-pages/notes/index.ts")).toEqual(["notes.css", "kit.css", "later.css"]);
});

it("runs the large files of a page one by one, those first that others need", () => {
  const built = {
    page: { file: "page.js", imports: ["list", "editor"], dynamicImports: ["later"], isLarge: true },
    list: { file: "list.js", imports: ["small", "editor"], isLarge: true },
    small: { file: "small.js", imports: ["text"] },
    editor: { file: "editor.js", imports: ["text", "list"], isLarge: true },
    text: { file: "text.js", isLarge: true },
    later: { file: "later.js", isLarge: true },
  };
  // From page the walk goes list, small, text: text is done first. Then list goes on to editor,
  // which finds list already visited and so comes before it. The page itself is left out, as is
  // `later`, which is only loaded dynamically.
  expect(largeImports(built, "page").map(({ file }) => file)).toEqual(["text.js", "editor.js", "list.js"]);
});

it("combines signals, and leaves a single one as it is", () => {
  const [first, second] = [new AbortController(), new AbortController()];
  expect(combineAbortSignals(first.signal, null)).toBe(first.signal);
  const both = combineAbortSignals(first.signal, second.signal);
  second.abort();
  expect(both.aborted).toBe(true);
  expect(combineAbortSignals().aborted).toBe(false);
});

it("ends a file viewer only once, and stores nothing of it afterwards", async () => {
  const destroy = vi.fn();
  const viewer = wrapFileViewerInstance({ destroy, getState: () => ({ page: 3 }) }, () => {});
  expect(viewer.getState()).toEqual({ page: 3 });
  // The second call comes before the first has settled.
  await Promise.all([viewer.destroy(), viewer.destroy()]);
  expect(destroy).toHaveBeenCalledOnce();
  expect(viewer.getState()).toBeUndefined();
});
