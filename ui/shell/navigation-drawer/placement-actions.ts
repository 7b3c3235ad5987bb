/*
 * Carries out what the user does to Collections, shortcuts and Saved Views, from menus, dialogs
 * and the tree. A menu entry leads to a method that asks for a name, a place or a confirmation
 * where one is needed, and then changes the vault. Most changes run through attempt, which turns a
 * failure into a toast; the name dialogs let errors out of their save function instead. Nothing is
 * cached here: the vault is asked for anew through the ports, and changes of a Saved View pass on
 * the revision the caller saw.
 */
import { messageOf } from "../../../shared/error-message";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { openWhenLoaded } from "../../kit/keep-typing";
import { type MenuEntry, openMenu } from "../../kit/menu";
import type { PopoverAnchor } from "../../kit/popover";
import { showToast } from "../../kit/toast";
import { showFileInSystemBrowser, systemFileBrowserAvailable } from "../../note-actions/file-reveal";
import type { PlacementPickerOptions } from "../../note-actions/places/placement-picker";
import type { PlacementParent, PlacementTarget } from "../../records/navigation/placements";
import type { PageId } from "../../records/workspace/core-pages";
import type { ShellActions } from "../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FileTree } from "./file-tree";
import { newSurfaceEntries } from "./new-surfaces";
import type { PanelActions } from "./panel-actions";
import type { FileItem } from "./panel-items";
import {
  type CollectionItem,
  isLink,
  type LinkItem,
  type PlacedItem,
  type SavedViewItem,
  targetOf,
} from "./placed-items";
import { placementsOf } from "./placement-vault";

/**
 * What the actions need from the rest of the panel. The vault comes from a function, since another
 * one, or none, may be open by the next action.
 */
export interface PlacementActionPorts {
  readonly tree: FileTree;
  readonly actions: PanelActions;
  readonly shell: ShellActions;
  vault(): VaultDataLayer | null;
  hasPage(pageId: PageId): boolean;
  closeTemporary(): void;
  /** Shows the whole tree again. */
  closeSearch(): void;
  /**
   * Null means that no place was chosen, and the action then ends without a change.
   */
  pickPlacement(options: Pick<PlacementPickerOptions, "heading" | "confirmText">): Promise<PlacementParent | null>;
}

/** What is done to Collections, shortcuts and Saved Views. None of it touches the files themselves. */
export class PlacementActions {
  constructor(private readonly ports: PlacementActionPorts) {}

  /** Null in a vault that can't file things this way. */
  private get vault(): VaultDataLayer | null {
    return placementsOf(this.ports.vault());
  }

  /**
   * Tells whether a vault is open that supports placements, not merely whether one is open.
   */
  get isAvailable(): boolean {
    return this.vault !== null;
  }

  open(item: PlacedItem): void {
    if (item.kind === "collection") this.ports.tree.toggle(item);
    else if (item.kind === "saved-view") this.openView(item.view.id);
    else if (item.target) void this.ports.actions.open(item.target);
    else showToast({ message: "The file this shortcut points to is unavailable." });
  }

  /** A shortcut is called what its file is. */
  rename(item: PlacedItem): void {
    // The group of unplaced things has no collection behind it, so it can't be renamed, nor
    // deleted below.
    if (item.kind === "collection" && item.collection) {
      void this.renameCollection(item.collection.id, item.name);
    } else if (item.kind === "saved-view") void this.renameView(item.view);
  }

  delete(item: PlacedItem): void {
    // A shortcut goes without a question, as its file stays; the other two ask first.
    if (item.kind === "link") this.removeShortcuts([item]);
    else if (item.kind === "saved-view") void this.deleteView(item.view);
    else if (item.collection) void this.deleteCollection(item.collection.id, item.name);
  }

  private openView(savedViewId: string): void {
    this.ports.closeTemporary();
    this.ports.shell.shellNavigate?.("saved-views", { savedViewId });
  }

  // Collections

  async newCollection(parent: PlacementParent): Promise<void> {
    // Filled in by the save function, which runs while the dialog is open. It stays empty after a
    // cancel, a blank name or a missing vault, and then nothing is revealed.
    let id = "";
    await showPromptDialog({
      heading: "New Collection",
      placeholder: "Collection name",
      confirmText: "Create",
      save: async (name) => {
        if (name.trim()) id = (await this.vault?.createFileCollection(name.trim(), parent))?.id ?? "";
      },
    });
    if (id) await this.ports.tree.revealCollection(id);
  }

  /** A new note. In a Collection, which holds no files, it gets a shortcut. */
  newNote(place: PlacementParent): void {
    if (place.kind === "folder") {
      this.ports.actions.newNote(place.path);
      return;
    }
    // The shortcut needs the id of the note, so it can only be made once the note exists.
    this.ports.shell.newNoteFromShell?.({
      onCreated: ({ id }) => {
        this.ports.shell.navigateToNote?.(id);
        void this.addNew(id, place);
      },
    });
  }

  /** Canvases, drawings and handwriting, made in the same way. */
  newSurfaces(place: PlacementParent, asksForName: boolean) {
    const folder = place.kind === "folder" ? place.path : "";
    // Asks the port directly, not the getter, so that files can also be made in a vault without
    // placements.
    const data = this.ports.vault();
    if (!data) return [];
    return newSurfaceEntries({ ...this.ports, data }, folder, asksForName, (id) => {
      // In a folder the new file is already where it belongs; only a Collection needs a shortcut
      // to it.
      if (place.kind === "collection") void this.addNew(id, place);
    });
  }

  private async addNew(id: string, parent: PlacementParent): Promise<void> {
    // Doesn't use attempt, because the note exists by now and the message has to say so.
    try {
      await this.vault?.addFileLinks([{ kind: "note", id }], parent);
    } catch (error) {
      showToast({ message: `Note created, but it could not be added to the Collection: ${messageOf(error)}` });
    }
  }

  private async renameCollection(id: string, name: string): Promise<void> {
    await showPromptDialog({
      heading: "Rename Collection",
      defaultValue: name,
      confirmText: "Rename",
      save: async (next) => {
        // A blank or unchanged name writes nothing. Both sides of the comparison matter: " Books "
        // is trimmed to "Books" before it is compared and saved.
        if (next.trim() && next.trim() !== name) await this.vault?.renameFileCollection(id, next.trim());
      },
    });
  }

  private async deleteCollection(id: string, name: string): Promise<void> {
    const sure = await showConfirmDialog({
      heading: `Delete Collection “${name}”?`,
      message:
        "This removes the Collection, nested Collections, and their shortcuts. Original files will not be deleted.",
      confirmText: "Delete Collection",
      cancelText: "Cancel",
      danger: true,
    });
    if (sure) await this.attempt("delete Collection", (vault) => vault.deleteFileCollection(id));
  }

  // Shortcuts

  async addShortcuts(targets: readonly PlacementTarget[]): Promise<void> {
    // Returns before the picker opens, so nobody is asked for a place for nothing.
    if (targets.length === 0) return;
    const parent = await this.ports.pickPlacement({
      heading: targets.length === 1 ? "Add shortcut to folder" : `Add ${targets.length} shortcuts to folder`,
      confirmText: "Add shortcut",
    });
    if (parent) await this.attempt("add shortcut", (vault) => vault.addFileLinks(targets, parent));
  }

  /** What files and shortcuts lead to, each once. */
  targetsOf(items: readonly (FileItem | LinkItem)[]): readonly PlacementTarget[] {
    // Takes the target stored in the link, not the file found for it, so a shortcut whose file is
    // gone still counts.
    const targets = items.map((item) => (item.kind === "link" ? item.link.target : targetOf(item)));
    // Objects are compared by identity, so their JSON text serves as key: a note and a shortcut to
    // it give one target. This relies on targets listing their properties in the same order.
    return [...new Map(targets.map((target) => [JSON.stringify(target), target])).values()];
  }

  /** Asks for another place: for several shortcuts, else for the first of the items. */
  move(items: readonly PlacedItem[]): void {
    const [item] = items;
    // A mixed selection that starts with a shortcut moves its shortcuts and leaves the rest where
    // they are.
    if (item?.kind === "link") void this.moveShortcuts(items.filter(isLink));
    else if (item?.kind === "saved-view") {
      // The revision is taken before the picker opens, so a change made elsewhere in the meantime
      // can be told apart.
      const { id, revision } = item.view;
      void this.place("Move Saved View", (vault, parent) => vault.moveSavedView(id, revision, parent));
    } else if (item?.collection) {
      const { id } = item.collection;
      void this.place("Move Collection", (vault, parent) => vault.moveFileCollection(id, parent));
    }
  }

  async moveShortcuts(items: readonly LinkItem[]): Promise<void> {
    const ids = items.map(({ link }) => link.id);
    // Also used in lower case for the failure message, such as "Could not move 3 shortcuts".
    const heading = ids.length === 1 ? "Move shortcut" : `Move ${ids.length} shortcuts`;
    await this.place(heading, (vault, parent) => vault.moveFileLinks(ids, parent));
  }

  removeShortcuts(items: readonly LinkItem[]): void {
    void this.attempt("remove shortcut", (vault) => vault.removeFileLinks(items.map(({ link }) => link.id)));
  }

  /** Keeps files at the top of their folder, or stops doing so when all of them are there. */
  async toggleAtTop(files: readonly FileItem[]): Promise<void> {
    // With one of two files at the top, both are put there; with both there, both are released.
    const on = !files.every(({ key }) => this.isAtTop(key));
    await this.attempt("keep the file at the top", (vault) => vault.setFilesAtTop(files.map(targetOf), on));
  }

  isAtTop(key: string): boolean {
    // Before the tree has placed items, no file counts as being at the top.
    return this.ports.tree.placed?.isAtTop(key) ?? false;
  }

  // Saved Views

  /** Null where no page could show it. */
  newViewEntry(parent: PlacementParent): MenuEntry | null {
    if (!this.isAvailable || !this.ports.hasPage("saved-views")) return null;
    return { label: "New Saved View", icon: "filter", onSelect: () => void this.newView(parent) };
  }

  private async newView(parent: PlacementParent): Promise<void> {
    // Loading the dialog happens inside attempt too, so a failed import ends in a toast like a
    // failed save.
    await this.attempt("create Saved View", async (data) => {
      const dialog = import("../../results/create-saved-view");
      const view = await openWhenLoaded(dialog, ({ showCreateSavedViewDialog }) =>
        showCreateSavedViewDialog({ data, parent, editQuery: true }),
      );
      // Without a view, as after a cancel, the user stays where they are.
      if (view) this.openView(view.id);
    });
  }

  private async renameView({ id, revision, name }: SavedViewItem["view"]): Promise<void> {
    await showPromptDialog({
      heading: "Rename Saved View",
      defaultValue: name,
      confirmText: "Rename",
      save: async (next) => {
        if (!next.trim()) return;
        // The error is thrown on so that the save promise rejects and the dialog learns of it;
        // attempt would swallow it. Only the stale case gets another text.
        await this.vault?.updateSavedView(id, revision, { name: next.trim() }).catch((error: unknown) => {
          throw isStale(error) ? new Error(STALE) : error;
        });
      },
    });
  }

  private async deleteView({ id, revision, name }: SavedViewItem["view"]): Promise<void> {
    const sure = await showConfirmDialog({
      heading: `Delete Saved View “${name}”?`,
      message:
        "This deletes the Saved View definition. It does not delete any result files. There is no way to bring the Saved View back.",
      confirmText: "Delete",
      cancelText: "Cancel",
      danger: true,
    });
    if (sure) await this.attempt("delete Saved View", (vault) => vault.deleteSavedView(id, revision));
  }

  /**
   * Sends the revision along, as renaming and deleting do, so an outdated menu doesn't silently
   * replace a newer state.
   */
  private async setDefault({ id, revision }: SavedViewItem["view"], defaultPresentationId: string): Promise<void> {
    await this.attempt("set the default presentation", (vault) =>
      vault.updateSavedView(id, revision, { defaultPresentationId }),
    );
  }

  private async turnIntoFile({ id, revision, name }: SavedViewItem["view"]): Promise<void> {
    const sure = await showConfirmDialog({
      heading: `Turn Saved View “${name}” into a file?`,
      message: "You get a note that shows the same search. The Saved View goes to Trash.",
      confirmText: "Turn into file",
      cancelText: "Cancel",
      danger: true,
    });
    if (!sure) return;
    await this.attempt("turn Saved View into a file", async (vault) => {
      // The panel closes and the note opens only after the conversion. If it fails, both steps are
      // skipped and the user sees the toast where they were.
      const note = await vault.convertSavedViewToFile(id, revision);
      this.ports.closeTemporary();
      this.ports.shell.navigateToNote?.(note.id);
    });
  }

  // Menus

  openMenuFor(item: PlacedItem, anchor: PopoverAnchor): void {
    const entries =
      item.kind === "collection"
        ? this.collectionEntries(item)
        : item.kind === "link"
          ? this.linkEntries(item)
          : this.viewEntries(item);
    // The unplaced group has no entries, so no empty menu opens for it.
    if (entries.length > 0) openMenu({ anchor, label: item.name, entries });
  }

  private collectionEntries(item: CollectionItem): MenuEntry[] {
    const { collection } = item;
    if (!collection) return [];
    const { id } = collection;
    const inside: PlacementParent = { kind: "collection", id };
    const { tree } = this.ports;
    // Zooming is a toggle: the Collection that is already zoomed offers the way out instead.
    const zoomedHere = tree.view.zoomedCollectionId === id;
    const newView = this.newViewEntry(inside);
    return [
      zoomedHere
        ? { label: "Zoom out", icon: "zoom-out", onSelect: () => tree.zoomTo(null) }
        : { label: "Zoom in", icon: "zoom-in", onSelect: () => tree.zoomToCollection(id) },
      "separator",
      { label: "New note", icon: "new-file", onSelect: () => this.newNote(inside) },
      { label: "New Collection", icon: "board", onSelect: () => void this.newCollection(inside) },
      ...(newView ? [newView] : []),
      "separator",
      { label: "Rename Collection", icon: "edit", onSelect: () => this.rename(item) },
      {
        label: "Move Collection to…",
        icon: "folder",
        onSelect: () => this.move([item]),
      },
      {
        label: "Delete Collection",
        icon: "delete",
        danger: true,
        onSelect: () => this.delete(item),
      },
    ];
  }

  private linkEntries(item: LinkItem): MenuEntry[] {
    const { link, target } = item;
    // False or null when there is no such entry, and the spread below then adds nothing.
    const property = target?.kind === "note" && this.ports.actions.propertyEntry(target);
    return [
      ...(property ? [property] : []),
      { label: "Open", disabled: !target, onSelect: () => this.open(item) },
      {
        label: "Show original",
        onSelect: () => {
          // Has to come before reveal, since the search may be hiding the original. Without a
          // target the search stays open and only the toast appears.
          if (target) this.ports.closeSearch();
          if (!target || !this.ports.tree.reveal(target.key)) {
            showToast({ message: "The original file is unavailable." });
          }
        },
      },
      ...(target && systemFileBrowserAvailable()
        ? [{ label: "Show in system file browser", onSelect: () => void showFileInSystemBrowser(target.path) }]
        : []),
      "separator",
      {
        label: "Move shortcut to…",
        onSelect: () => this.move([item]),
      },
      { label: "Add shortcut to folder…", icon: "link", onSelect: () => void this.addShortcuts([link.target]) },
      {
        label: "Remove shortcut",
        icon: "delete",
        danger: true,
        onSelect: () => this.delete(item),
      },
    ];
  }

  private viewEntries(item: SavedViewItem): MenuEntry[] {
    const { view } = item;
    const { id, revision } = view;
    return [
      ...(this.ports.hasPage("saved-views")
        ? ([{ label: "Open", onSelect: () => this.open(item) }, "separator"] as const)
        : []),
      { label: "Rename", icon: "edit", onSelect: () => this.rename(item) },
      {
        label: "Move to…",
        onSelect: () => this.move([item]),
      },
      {
        label: "Duplicate",
        icon: "copy",
        onSelect: () =>
          void this.attempt("duplicate Saved View", async (vault) => {
            // Opens the copy, not the view whose menu was used.
            this.openView((await vault.duplicateSavedView(id, revision)).id);
          }),
      },
      "separator",
      ...view.config.views.map(({ id: presentation, name }) =>
        presentation === view.defaultPresentationId
          ? { label: `Default: ${name} ✓`, onSelect() {} }
          : { label: `Set default: ${name}`, onSelect: () => void this.setDefault(view, presentation) },
      ),
      "separator",
      { label: "Turn into file", onSelect: () => void this.turnIntoFile(view) },
      { label: "Delete", icon: "delete", danger: true, onSelect: () => this.delete(item) },
    ];
  }

  /** Asks for another place, and puts something there. */
  private async place(
    heading: string,
    move: (vault: VaultDataLayer, parent: PlacementParent) => Promise<unknown>,
  ): Promise<void> {
    // The heading doubles as the text of a failure: "Move Collection" becomes "Could not move
    // collection".
    const parent = await this.ports.pickPlacement({ heading, confirmText: "Move" });
    if (parent) await this.attempt(heading.toLowerCase(), (vault) => move(vault, parent));
  }

  /** The tree hears of what changed; only a failure has to be told. */
  async attempt(what: string, work: (vault: VaultDataLayer) => Promise<unknown>): Promise<void> {
    // Read once, so the check and the work use the same vault. Without one, nothing happens and
    // nothing is said.
    const vault = this.vault;
    if (!vault) return;
    try {
      // Awaited here so that a rejection reaches the catch. The promise of attempt then resolves
      // even after a failure, which lets callers drop it with void, but also means they can't tell
      // how it ended.
      await work(vault);
    } catch (error) {
      showToast({ message: isStale(error) ? STALE : `Could not ${what}: ${messageOf(error)}` });
    }
  }
}

/**
 * Shown both in toasts and in the rename dialog. It may stand below the class because it is read
 * only when a method runs, after the module has loaded.
 */
const STALE = "The Saved View changed elsewhere. Reopen the menu and try again.";

function isStale(error: unknown): boolean {
  // Anything can be thrown, even null or a plain string; without this code they count as ordinary
  // failures.
  return (error as { code?: unknown } | null)?.code === "saved-view-stale";
}
