/*
 * Builds the pop-up menus for folders, files, shortcuts and selections, and hands them to
 * openMenu. A menu method asks the ports what is possible at that moment, then lists its entries
 * in groups, with false standing in for an entry that doesn't apply. The private open method drops
 * those gaps and sets the separators. The class keeps no state beyond its ports, so a menu shows
 * how things stood when it was opened, and choosing an entry only calls back into the ports.
 */
import { FolderSync, ShieldCheck, ShieldOff } from "lucide";
import { countOf } from "../../../shared/count-of";
import { noteTaskConversionLabel } from "../../editor/pane/note-task-conversion";
import type { MenuEntry } from "../../kit/menu";
import { openMenu } from "../../kit/menu";
import type { PopoverAnchor } from "../../kit/popover";
import { showFileInSystemBrowser, systemFileBrowserAvailable } from "../../note-actions/file-reveal";
import { isMergeableNote } from "../../note-actions/mergeable-notes";
import type { PlacementParent } from "../../records/navigation/placements";
import type { PageId } from "../../records/workspace/core-pages";
import { isEmailFile } from "../../viewers/email/message";
import type { Favourites } from "../workspace-renderer/ports";
import type { FileTree } from "./file-tree";
import type { PanelActions } from "./panel-actions";
import { type FileItem, type FolderItem, hasOtherFileName, type PanelItem } from "./panel-items";
import { isLink, type LinkItem, targetOf } from "./placed-items";
import type { PlacementActions } from "./placement-actions";
import type { ContainerItem } from "./search-scope";

export interface PanelMenuPorts {
  readonly favourites: Favourites;
  readonly tree: FileTree;
  readonly actions: PanelActions;
  readonly placements: PlacementActions;
  /**
   * openFile takes this method off the ports object and calls it on its own, so an implementation
   * can't depend on `this`.
   */
  hasPage(pageId: PageId): boolean;
}

/**
 * The false lets a condition stand in place, as in `mayMake && {…}`. Only false is filtered out
 * later, so a call that may return null or undefined needs `?? false` behind it.
 */
type Group = readonly (MenuEntry | false)[];

/** The menus of the panel. They offer only what can be done to the item at hand in this build. */
export class PanelMenus {
  constructor(private readonly ports: PanelMenuPorts) {}

  /** The menu of a row, or of the selection that it belongs to. */
  openFor(item: PanelItem | LinkItem, anchor: PopoverAnchor): void {
    // The test for membership below compares objects, not keys: the row must pass the very item
    // that selectedItems returns, or it gets the menu of a single file.
    const selected = this.ports.tree.selectedItems();
    // Folders are tested first, so a folder gets its own menu whatever is selected. A row outside
    // the selection also gets its own menu, and the selection stays out of it.
    if (item.kind === "folder") this.openFolder(item, anchor);
    else if (selected.length > 1 && selected.includes(item)) this.openSelection(selected, anchor);
    else if (item.kind === "link") this.ports.placements.openMenuFor(item, anchor);
    else this.openFile(item, anchor);
  }

  /**
   * Anything but a folder goes to the placement actions, which have their own menu for it.
   */
  openContainer(container: ContainerItem, anchor: PopoverAnchor): void {
    if (container.kind === "folder") this.openFolder(container, anchor);
    else this.ports.placements.openMenuFor(container, anchor);
  }

  openFolder(folder: FolderItem, anchor: PopoverAnchor): void {
    const { tree, actions, placements } = this.ports;
    const { path } = folder;
    // The root has the empty path. It can't be zoomed into, shared, trusted, renamed, moved or
    // deleted from here, so these entries depend on this flag.
    const isRoot = path === "";
    // When nothing is zoomed and the value is null, this is false for the root too, as null is not
    // "". The root then shows neither zoom entry, and its first group vanishes with its separator.
    const zoomedHere = tree.view.zoomedFolderPath === path;
    const mayMake = actions.offersNew;
    // The root may have no name, so the menu's label falls back to a fixed text.
    this.open(anchor, folder.name || "Vault root", [
      [
        !isRoot && !zoomedHere && { label: "Zoom in", icon: "zoom-in", onSelect: () => tree.zoomTo(path) },
        zoomedHere && { label: "Zoom out", icon: "zoom-out", onSelect: () => tree.zoomTo(null) },
      ],
      [
        mayMake && { label: "New note", icon: "new-file", onSelect: () => actions.newNote(path) },
        mayMake && { label: "New folder", icon: "new-folder", onSelect: () => actions.newFolder(path) },
        this.newCollectionIn({ kind: "folder", path }),
        placements.newViewEntry({ kind: "folder", path }) ?? false,
      ],
      mayMake ? placements.newSurfaces({ kind: "folder", path }, false) : [],
      [
        { label: "Sort files…", icon: "sort", onSelect: () => void actions.sort(path) },
        !isRoot &&
          actions.isOwnVault && { label: "Share…", icon: "open-outside", onSelect: () => void actions.share(folder) },
      ],
      isRoot ? [] : this.trustEntries(folder),
      [
        { label: "Collapse all", icon: "chevron-up", onSelect: () => tree.collapseAll() },
        { label: "Expand all", icon: "chevron-down", onSelect: () => tree.expandAll() },
      ],
      isRoot || zoomedHere || !actions.offers("rename", folder)
        ? []
        : [
            { label: "Rename folder", icon: "edit", onSelect: () => actions.rename(folder) },
            { label: "Move to…", icon: "folder", onSelect: () => void actions.moveTo([folder]) },
            actions.isEmpty(folder) && {
              label: "Delete folder",
              icon: "delete",
              danger: true,
              // Offered only where actions.isEmpty holds for the folder, and within the group that
              // needs the right to rename. A folder that is zoomed into lacks the whole group, so
              // it can't be renamed, moved or deleted while it fills the panel.
              onSelect: () => void actions.deleteFolder(folder),
            },
          ],
    ]);
  }

  /** Pages of HTML may use the scripts and pictures beside them where somebody has looked at these. */
  private trustEntries(folder: FolderItem): Group {
    const { actions } = this.ports;
    // Trusting for the first time and trusting again run the same action; only the label and the
    // icon differ.
    const review = () => void actions.trustPages(folder);
    return actions.trustsPages(folder)
      ? [
          { label: "Review and re-trust HTML pages…", icon: FolderSync, onSelect: review },
          { label: "Stop trusting HTML pages", icon: ShieldOff, onSelect: () => actions.stopTrustingPages(folder) },
        ]
      : [{ label: "Trust HTML pages in this folder…", icon: ShieldCheck, onSelect: review }];
  }

  /** The menu of one file. Entries of another list's own come first. */
  openFile(file: FileItem, anchor: PopoverAnchor, before: readonly MenuEntry[] = []): void {
    const { actions, placements, hasPage } = this.ports;
    // The place at the top goes by the item's key, whereas favourites go by a note's id or a
    // file's path.
    const atTop = placements.isAtTop(file.key);
    // Opening in a floating window, in a new tab or to the right needs a page for the file. The
    // plain "Open" asks canOpen instead and is left out for notes.
    const shown = actions.hasPageFor(file);
    // False for a Markdown file without an id as well. Such a file gets "Open" and "References"
    // but no entry that needs a note, such as merging or conversion.
    const isNote = file.kind === "note";
    // The label doubles as the test: null means that there is nothing to convert, and the entry is
    // left out.
    const conversion = isNote ? noteTaskConversionLabel(file.meta) : null;
    // Two separate permissions: this one covers changes to the file itself, such as renaming,
    // moving and deleting, while mayMake covers entries that create something from it.
    const mayChange = actions.offers("update", file);
    const mayMake = actions.offersNew;
    this.open(anchor, file.name, [
      before,
      [isNote && mayChange && actions.propertyEntry(file)],
      isEmailFile(file.path) && mayMake
        ? [
            { label: "Convert to note", icon: "file", onSelect: () => void actions.convertEmail(file) },
            { label: "Create task from email", icon: "tasks", onSelect: () => actions.createEmailTask(file) },
          ]
        : [],
      [
        actions.canOpen(file) && !isNote && { label: "Open", icon: "file", onSelect: () => void actions.open(file) },
        !isNote && { label: "References", icon: "link", onSelect: () => actions.showReferences(file) },
        shown && {
          label: "Open in floating window",
          icon: "floating",
          onSelect: () => void actions.open(file, "floating"),
        },
        shown && { label: "Open in new tab", icon: "new-tab", onSelect: () => void actions.open(file, "new-tab") },
        shown &&
          isNote && {
            label: "Open again to the right",
            icon: "panel-right",
            onSelect: () => void actions.open(file, "right"),
          },
        systemFileBrowserAvailable() && {
          label: "Show in system file browser",
          icon: "open-outside",
          onSelect: () => void showFileInSystemBrowser(file.path),
        },
        isNote && hasPage("ai") && { label: "Ask AI about this file", icon: "ai", onSelect: () => actions.askAi(file) },
      ],
      placements.isAvailable
        ? [
            {
              label: atTop ? "Remove from top of folder" : "Keep at top of folder",
              icon: atTop ? "unpin" : "pin",
              // One call serves both directions. The label was chosen from atTop when the menu
              // opened.
              onSelect: () => void placements.toggleAtTop([file]),
            },
            {
              label: "Add shortcut to folder…",
              icon: "link",
              onSelect: () => void placements.addShortcuts([targetOf(file)]),
            },
          ]
        : [],
      [this.ports.favourites.isOffered && favouriteEntry(this.ports.favourites, file)],
      [
        isNote &&
          mayMake && { label: "New linked note…", icon: "new-file", onSelect: () => actions.newLinkedNote(file) },
        mayChange && { label: "Rename", icon: "edit", onSelect: () => actions.rename(file) },
        isNote &&
          mayChange &&
          hasOtherFileName(file) && {
            label: "Use file name as title",
            icon: "file",
            // Shown only if hasOtherFileName finds that title and file name disagree; where they
            // match, the entry would have nothing to change.
            onSelect: () => void actions.useFileName(file),
          },
        isNote &&
          mayChange &&
          conversion !== null && { label: conversion, icon: "tasks", onSelect: () => void actions.convert(file) },
        isNote &&
          mayChange &&
          isMergeableNote(file.meta) && {
            label: "Merge into another file…",
            icon: "arrow-right",
            onSelect: () => void actions.merge(file),
          },
        mayChange && { label: "Move to…", icon: "folder", onSelect: () => void actions.moveTo([file]) },
        mayChange && { label: "Delete", icon: "delete", danger: true, onSelect: () => void actions.delete([file]) },
      ],
    ]);
  }

  /** The menu of one or several files, wherever they are listed. */
  openFiles(files: readonly FileItem[], anchor: PopoverAnchor): void {
    // An empty list opens no menu at all. A single file gets the full menu of openFile, so
    // openSelection can count on at least two items.
    const [first] = files;
    if (files.length === 1 && first) this.openFile(first, anchor);
    else if (first) this.openSelection(files, anchor);
  }

  private openSelection(items: readonly (FileItem | LinkItem)[], anchor: PopoverAnchor): void {
    const { actions, placements } = this.ports;
    // The two lists split the items between them. Three shortcuts give links 3 and count 0; two
    // files and a shortcut give links 1 and count 2. The entries below depend on which side is
    // empty.
    const links = items.filter(isLink);
    const files = items.filter((item) => item.kind !== "link");
    const count = files.length;
    // The label of the shortcut entry counts these targets, not the selected items, as it is the
    // targets that are passed on.
    const targets = placements.targetsOf(items);
    // With no files, every() is true, here and for mayChange. The entries that use them therefore
    // also check that there are no links, or that there are enough files.
    const atTop = files.every(({ key }) => placements.isAtTop(key));
    const bare = files.filter(({ kind }) => kind === "bare");
    // Markdown files with and without an id both count here; only assets are left out.
    const notes = files.filter(({ kind }) => kind !== "asset");
    // One file that can't be updated hides the entries for tags, moving and deleting for the whole
    // selection.
    const mayChange = files.every((file) => actions.offers("update", file));
    // Two files and a shortcut read "3 items"; without the shortcut the label is "2 files".
    this.open(anchor, links.length > 0 ? `${items.length} items` : `${count} files`, [
      [
        bare.length > 0 && {
          label: bare.length === 1 ? "Open" : `Open ${bare.length} files`,
          // Only the files without an id are opened, even if the selection holds notes or assets
          // too.
          onSelect: () => void actions.openAll(bare),
        },
        placements.isAvailable && {
          label: targets.length === 1 ? "Add shortcut to folder…" : `Add ${targets.length} shortcuts to folder…`,
          icon: "link",
          onSelect: () => void placements.addShortcuts(targets),
        },
        placements.isAvailable &&
          links.length === 0 && {
            label: atTop ? `Remove ${count} from top of folder` : `Keep ${count} at top of folder`,
            icon: atTop ? "unpin" : "pin",
            onSelect: () => void placements.toggleAtTop(files),
          },
        mayChange &&
          notes.length > 1 && {
            label: `Tags… (${notes.length} files)`,
            icon: "tag",
            // The label counts the Markdown files, but the call passes the assets along: two notes
            // and a picture read "2 files" and pass three.
            onSelect: () => void actions.editTags(files),
          },
        mayChange &&
          links.length === 0 && {
            label: `Move ${count} files to…`,
            icon: "folder",
            // Without links, count equals the number of items and is at least two, so the plural
            // can be fixed. A mixed selection gets no entry for moving, as files and shortcuts
            // move by different actions.
            onSelect: () => void actions.moveTo(files),
          },
        count === 0 && {
          label: `Move ${links.length} shortcuts to…`,
          icon: "folder",
          onSelect: () => void placements.moveShortcuts(links),
        },
        links.length > 0 && {
          label: links.length === 1 ? "Remove shortcut" : `Remove ${links.length} shortcuts`,
          icon: "delete",
          danger: true,
          onSelect: () => placements.removeShortcuts(links),
        },
        mayChange &&
          count > 0 && {
            label: `Delete ${countOf(count, "file")}`,
            icon: "delete",
            danger: true,
            // countOf is used here because a mixed selection may hold a single file. The shortcuts
            // beside it aren't passed on.
            onSelect: () => void actions.delete(files),
          },
      ],
    ]);
  }

  /** What can be made in a folder or Collection, from one of the panel's New buttons. */
  openNew(place: PlacementParent, anchor: PopoverAnchor): void {
    const { actions, placements } = this.ports;
    this.open(anchor, "New", [
      [
        { label: "New note", icon: "new-file", onSelect: () => placements.newNote(place) },
        place.kind === "folder" && {
          label: "New folder",
          icon: "new-folder",
          // Only a folder has a path to make a folder in, so a Collection doesn't get this entry.
          onSelect: () => actions.newFolder(place.path),
        },
        this.newCollectionIn(place),
        placements.newViewEntry(place) ?? false,
      ],
      placements.newSurfaces(place, true),
    ]);
  }

  private newCollectionIn(place: PlacementParent): MenuEntry | false {
    const { placements } = this.ports;
    // Runs only when the entry is chosen. Where placements aren't available, the method returns
    // false and the entry disappears from its group.
    const create = () => void placements.newCollection(place);
    return placements.isAvailable && { label: "New Collection", icon: "board", onSelect: create };
  }

  /**
   * A separator goes in only before a group that still has entries, and only after earlier ones,
   * so none leads, trails or doubles. Groups of 2, 0 and 3 entries give 2 + 1 + 3 = 6.
   */
  private open(anchor: PopoverAnchor, label: string, groups: readonly Group[]): void {
    const entries: MenuEntry[] = [];
    for (const group of groups) {
      const shown = group.filter((entry) => entry !== false);
      if (shown.length > 0 && entries.length > 0) entries.push("separator");
      entries.push(...shown);
    }
    openMenu({ anchor, label, entries });
  }
}

function favouriteEntry(favourites: Favourites, file: FileItem): MenuEntry {
  const isNote = file.kind === "note";
  // A note is remembered by its id, which doesn't contain its path; other files, those without an
  // id included, are remembered by path.
  const id = isNote ? file.meta.id : file.path;
  // A note with an empty title falls back to the name of its row, as do files that aren't notes.
  const name = (isNote && file.meta.title) || file.name;
  return favourites.isFavourite(id)
    ? { label: "Remove from Favourites", icon: "favourite", onSelect: () => void favourites.remove(id) }
    : {
        label: "Add to Favourites",
        icon: "favourite",
        onSelect: () => void favourites.addFavouriteWithDialog(id, name),
      };
}
