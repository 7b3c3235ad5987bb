/*
 * Moves files and folders within the vault, with the questions before and the messages and undo
 * after. `moveInto` asks about links, remembers where each item was and calls `move`, which
 * settles name clashes, shows the result ahead in the tree and then has the vault do the work. An
 * undo runs the same `move` once for each former folder. The keys handed to the vault stand in the
 * same order as the moved items, and failures are matched by those keys.
 */
import { countOf } from "../../../shared/count-of";
import { failureMessage, messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { isInFolder, joinPath, splitPath } from "../../../shared/fs/paths";
import { showToast, toastWhileSlow } from "../../kit/toast";
import { agreeToMove } from "../../note-actions/places/agree-to-move";
import { confirmNameClashes, type FileWay, rememberNames } from "../../note-actions/places/name-clashes";
import type { LinkAnswer, MoveFailure } from "../../vault/data-layer/operations/moves";
import { isWithheld } from "../../vault/index/withheld";
import type { FileTree } from "./file-tree";
import { type FolderItem, folderKey, moveKeyOf, type PanelItem, refOf } from "./panel-items";
import type { PanelVault } from "./panel-vault";
import { followFolder } from "./view-state";

/** The items that a move into the folder would really move. */
export function movableInto(tree: FileTree, items: readonly PanelItem[], folder: string): readonly PanelItem[] {
  // If folder "a" and file "a/b.md" are both selected, only "a" is moved, since the file comes
  // along. If "a" is to go into "a/c", nothing moves at all, not even the other items.
  const folders = items.filter((item): item is FolderItem => item.kind === "folder");
  // Nothing goes into itself, and what lies in a moved folder goes with it.
  if (folders.some(({ path }) => isInFolder(folder, path))) return [];
  return items.filter((item) => {
    if (folders.some((other) => other !== item && isInFolder(item.path, other.path))) return false;
    return homeOf(tree, item) !== folder;
  });
}

/**
 * The root is an empty string, while undefined means the tree doesn't know the file. Such a file
 * counts as movable, as undefined equals no folder.
 */
function homeOf(tree: FileTree, item: PanelItem): string | undefined {
  return item.kind === "folder" ? splitPath(item.path).subdir : tree.tree?.folderOf(item.key)?.path;
}

/**
 * Moves files and folders into a folder. The tree shows them there at once; a failure puts them back and says so. What
 * was dropped on a closed folder is out of sight, so a message tells where it went and leads back.
 */
export async function moveInto(
  tree: FileTree,
  vault: PanelVault,
  items: readonly PanelItem[],
  folder: string,
): Promise<void> {
  const files = movableInto(tree, items, folder).map((item) => ({
    ...{ name: item.name, path: item.path },
    isWithheld: item.kind === "note" && isWithheld(item.meta),
  }));
  const links = await agreeToMove(vault, files, folder);
  if (!links) return;
  // Read before the move, because afterwards the tree gives the new folder as their home.
  const homes = new Map(items.map((item) => [item, homeOf(tree, item)]));
  const { moved, giveNamesBack } = await move(tree, vault, items, folder, links);
  const [first] = moved.keys();
  if (!first) return;
  const undo = async () => {
    const files: FileWay[] = [];
    // One call of `move` has one target, so items are grouped by where they came from: three items
    // from "a", "a" and "b" go back in two moves.
    for (const home of new Set([...moved.keys()].map((item) => homes.get(item)))) {
      if (home === undefined) continue;
      const those = [...moved].filter(([item]) => homes.get(item) === home);
      // The keys are new objects with the present path. `move` returns these same objects, so the
      // lookup below by identity finds the original item.
      const before = new Map(those.map(([item, path]) => [itemAt(path, item), item]));
      // Others have read the old names before.
      const back = await move(tree, vault, [...before.keys()], home, links);
      for (const [item, path] of back.moved) {
        if (item.kind === "bare" || item.kind === "asset") files.push([before.get(item)!.path, path]);
      }
    }
    // Waits until every group is back, and is the last step because it takes the pairs of former
    // and present path from all of them.
    await giveNamesBack(files).catch((error: unknown) => {
      showToast({ message: `Not everything has its old name again: ${messageOf(error)}` });
    });
  };
  const what = moved.size === 1 ? `“${first.name}”` : `${moved.size} items`;
  const where = folder === "" ? "the vault root" : `“${splitPath(folder).filename}”`;
  showToast({ message: `Moved ${what} to ${where}.`, action: { label: "Undo", onClick: () => void undo() } });
}

/** The same thing once it lies elsewhere. */
function itemAt(path: string, item: PanelItem): PanelItem {
  // A note's key stays as it is. The other keys end in the path, so only the part up to the colon
  // is kept: "raw:a/x.pdf" at "b/x.pdf" becomes "raw:b/x.pdf".
  if (item.kind === "note") return { ...item, path };
  return { ...item, path, key: item.key.slice(0, item.key.indexOf(":") + 1) + path };
}

interface Moves {
  /** What was moved, and its path now. */
  readonly moved: ReadonlyMap<PanelItem, string>;
  /** For an undo, after everything went back: see `rememberNames`. */
  giveNamesBack(files: readonly FileWay[]): Promise<void>;
}

/**
 * Stands for a move that left nothing to undo, so `moveInto` shows no success message.
 */
const NOTHING: Moves = { moved: new Map(), giveNamesBack: async () => {} };

async function move(
  tree: FileTree,
  vault: PanelVault,
  items: readonly PanelItem[],
  folder: string,
  links?: LinkAnswer,
): Promise<Moves> {
  // Filtered again, as the tree may have changed while the user was answering, and an undo comes
  // here without any earlier filter.
  const moved = movableInto(tree, items, folder);
  if (moved.length === 0) return NOTHING;
  // Has the same order as `moved`; `nameOf` and the list of results below find items by this
  // index.
  const keys = moved.map((item) => moveKeyOf(refOf(item)));
  const onConflict = await confirmNameClashes(vault, keys, folder);
  if (onConflict === null) return NOTHING;

  const nameOf = (key: string) => moved[keys.indexOf(key)]?.name;
  const files = new Map(moved.flatMap((item) => (item.kind === "folder" ? [] : [[item.key, folder] as const])));
  const folders = new Map(
    moved.flatMap((item) => (item.kind === "folder" ? [[item.path, joinPath(folder, item.name)] as const] : [])),
  );
  // Done before the tree is drawn ahead, so the state of the view already belongs to the new
  // paths. Folders that fail are turned back below, and all of them if an error is thrown.
  for (const [from, to] of folders) followFolder(tree.view, from, to);
  const paths = new Map<string, string>();
  const onFileMoved = (key: string, path: string) => paths.set(key, path);
  try {
    // Has to come before the move, while the files still have their old names.
    const giveNamesBack = await rememberNames(vault, keys, folder, onConflict);
    const moveAll = (signal: AbortSignal) =>
      tree.showAhead({ files, folders }, () =>
        vault.moveFiles(keys, folder, { onConflict, onFileMoved, signal, links }),
      );
    // Where names are taken, others have made way for files that would stay.
    const canCancel = moved.length > 1 && onConflict === undefined;
    const failures = canCancel
      ? await toastWhileSlow(`Moving ${moved.length} items…`, moveAll, { canCancel })
      : await moveAll(new AbortController().signal);
    const failed = new Set(failures.map(({ item }) => item));
    for (const [from, to] of folders) {
      if (failed.has(folderKey(from))) followFolder(tree.view, to, from);
    }
    tree.render();
    if (failures.length > 0) showToast({ message: messageOfFailures(failures, nameOf) });
    // The path reported by the vault goes first, as a file may have got another name. Without a
    // report, the old name in the new folder is assumed.
    const pathOf = (item: PanelItem, key: string) => paths.get(key) ?? joinPath(folder, splitPath(item.path).filename);
    const done = moved.flatMap((item, index) => {
      const key = keys[index]!;
      return failed.has(key) ? [] : [[item, pathOf(item, key)] as const];
    });
    return { moved: new Map(done), giveNamesBack };
  } catch (error) {
    for (const [from, to] of folders) followFolder(tree.view, to, from);
    tree.render();
    showToast({ message: `Not everything could be moved: ${messageOf(error)}` });
    return NOTHING;
  }
}

/**
 * Items left over by a cancelled move carry an AbortError and are no faults. Two of those alone
 * give "Stopped"; one real fault beside them gives the count of all three; a single fault is told
 * with its name and reason.
 */
function messageOfFailures(failures: readonly MoveFailure[], nameOf: (key: string) => string | undefined): string {
  const faults = failures.filter(({ reason }) => !isErrorNamed(reason, "AbortError"));
  if (faults.length === 0) return `Stopped. ${countOf(failures.length, "item")} stayed in place.`;
  const [first] = faults;
  if (!first || failures.length > 1) return `${countOf(failures.length, "item")} could not be moved.`;
  return failureMessage(`“${nameOf(first.item) ?? "Untitled"}” could not be moved.`, first.reason);
}
