/*
 * Measures how long a workspace takes from a stored layout to a drawn page. `measureRestore` makes
 * a layout of one tab group, gives it to the renderer through a store that answers each read with
 * it and drops what is written, and stops the clock one frame after the visible pages are mounted.
 * The document must hold an element with the id `workspace`.
 */
import { markdown } from "@codemirror/lang-markdown";
import { EditorView } from "@codemirror/view";
import { CORE_PAGES } from "../../../ui/records/workspace/core-pages";
import type { LayoutTabGroup } from "../../../ui/records/workspace/layout";
import type { PageModule } from "../../../ui/records/workspace/page-context";
import { workspaceState } from "../../../ui/records/workspace/workspace-state";
import { initWorkspaceRenderer } from "../../../ui/shell/workspace-renderer/workspace-renderer";

const TEXT = Array.from({ length: 2000 }, (_, line) => `${line % 20 ? "" : "## "}Line ${line} of a *note*`).join("\n");

/** Stands for the notes page: what costs is its editor. */
const notes: PageModule = {
  mount(parent) {
    const editor = new EditorView({ parent, doc: TEXT, extensions: [markdown()] });
    return { destroy: () => editor.destroy() };
  },
};

/**
 * A frame callback runs before the browser paints. The timer set inside it fires after that
 * callback, which gives the paint its turn first.
 */
const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

/** Opens a workspace that was left with so many tabs. Gives the time until its visible page was drawn. */
async function measureRestore(tabs: number): Promise<number> {
  workspaceState.pages = CORE_PAGES;
  const children = Array.from({ length: tabs }, (_, tab) => {
    const id = `leaf-${tab}-x`;
    return { type: "leaf", id, pageId: "notes", params: { noteId: id }, label: `Note ${tab}` } as const;
  });
  // The first tab is the active one, so there must be at least one: with none, `children[0]!.id`
  // throws.
  const root: LayoutTabGroup = { type: "tabs", id: "tg-100-x", children, activeIndex: 0 };
  const stored = JSON.stringify({ root, activeLeafId: children[0]!.id, floats: [] });
  const started = performance.now();
  const workspace = initWorkspaceRenderer(document.getElementById("workspace")!, {
    store: { getItem: () => stored, setItem: () => {}, removeItem: () => {} },
    vaultKey: () => "bench",
    loadPage: async () => notes,
  });
  await workspace.visiblePagesMounted;
  await nextFrame();
  const time = performance.now() - started;
  workspace.destroy();
  return time;
}

Object.assign(globalThis, { measureRestore });
