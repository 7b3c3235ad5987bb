/*
 * Mounts the real FileTree over a vault made of plain functions, and returns four times in
 * milliseconds: opening a folder, selecting a row, the slowest scroll step, and showing an added
 * note. Most of the vault answers with nothing; what matters is the list of notes and the listener
 * that the tree registers. The steps build on each other, as selecting and scrolling need the
 * folder that was opened before them.
 */
import { FileTree } from "../../../ui/shell/navigation-drawer/file-tree";
import type { PanelVault } from "../../../ui/shell/navigation-drawer/panel-vault";
import type { VaultIndexChangeEvent } from "../../../ui/vault/index/changes";
import "../../../ui/kit/kit.css";

/**
 * A timer set in a frame's callback fires after that callback, when the browser has had its chance
 * to lay out and paint the frame.
 */
const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

/** A tree of so many notes in one open folder: opening it, selecting, scrolling, and a note that another program adds. */
async function measureTree(count: number): Promise<Record<string, number>> {
  document.body.replaceChildren();
  const noteAt = (index: number) => {
    // The factor scatters the titles, so the list doesn't arrive sorted: index 12 gives 95028 and
    // index 13 gives 2944. No title repeats below 100,003 notes, because the two numbers share no
    // divisor.
    const title = `Note ${(index * 7919) % 100_003}`;
    return { id: `n${index}`, type: "note", title, subdir: "Notes", filename: `${title}.md`, lastModified: 1 };
  };
  let notes = Array.from({ length: count }, (_, index) => noteAt(index));
  let tell: (event: VaultIndexChangeEvent) => void = () => {};
  const vault = {
    listFiles: () => notes,
    listAssets: async () => [],
    listFolderTree: async () => ({ name: "", path: "", children: [], files: [] }),
    refreshFolderChildren: async () => ({}),
    listNoteEditors: () => [],
    listUnreadable: () => [],
    onNoteEditorsChange: () => () => {},
    followFileOperations: () => () => {},
    onVaultFileChange: () => () => {},
    readFile: async () => null,
    getFile: () => null,
    onVaultChange(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  } as unknown as PanelVault;
  let rendered = () => {};
  const tree = new FileTree(
    { canOpen: () => true, search: () => null, onRendered: () => rendered() },
    { getItem: () => null, setItem() {}, removeItem() {} },
  );
  const panel = document.createElement("div");
  panel.style.cssText = "position: relative; width: 264px; height: 700px";
  panel.append(tree.element);
  document.body.append(panel);
  // Resolves at the next rendering. It has to be called before the work that renders, or that
  // rendering goes by unheard.
  const shown = () => new Promise<void>((resolve) => (rendered = resolve));
  const ready = shown();
  tree.open(vault);
  await ready;
  // Nobody is faster than this.
  await new Promise((resolve) => setTimeout(resolve, 500));
  const timed = async (work: () => unknown) => {
    await nextFrame();
    const start = performance.now();
    work();
    await nextFrame();
    return performance.now() - start;
  };

  const opening = await timed(() => tree.toggle(tree.tree!.folder("Notes")!));
  const selecting = await timed(() => tree.select([tree.rows.at(5)!.key]));
  let scrolling = 0;
  let distance = 600;
  for (let step = 0; step < 20; step++) {
    const { scrollTop, scrollHeight, clientHeight } = tree.element;
    // Turns round before a step that would leave the range. With 1,500 to scroll, the positions
    // are 600, 1200, then 600 again, so no step is wasted at an edge.
    if (scrollTop + distance < 0 || scrollTop + distance > scrollHeight - clientHeight) distance = -distance;
    const time = await timed(() => tree.element.scrollBy(0, distance));
    // Steps 0 to 2 are a warm-up and don't count.
    if (step > 2) scrolling = Math.max(scrolling, time);
  }
  // The vault reads this variable at each call, so the new array is what the tree gets once it is
  // told.
  notes = [...notes, noteAt(count)];
  let change = 0;
  const drawn = new Promise<void>((resolve) => {
    // Not the wait for more changes, but the work that ends in the new picture.
    const { listFiles } = vault;
    vault.listFiles = () => {
      change = performance.now();
      // Putting the first function back at once keeps later calls from starting the clock again.
      vault.listFiles = listFiles;
      return listFiles();
    };
    rendered = () => void nextFrame().then(() => resolve());
  });
  const flags = { fullReset: false, indexChanged: true, assetIndexChanged: false, folderStructureChanged: false };
  tell({ paths: [], affectedTypes: [], changes: [], files: [], ...flags });
  await drawn;
  // Until here the variable held the moment of the first listing; now it becomes the time since
  // then.
  change = performance.now() - change;
  tree.open(null);
  return { opening, selecting, scrolling, change };
}

Object.assign(globalThis, { measureTree });
