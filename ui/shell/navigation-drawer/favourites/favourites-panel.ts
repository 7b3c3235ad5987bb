/*
 * Draws the favourites as a side panel of grouped rows and turns clicks, menus and drags into
 * edits of the shared store. The panel keeps no list of its own: an edit goes to the store, the
 * store tells its listeners, and the open panel rebuilds its whole list from the new record.
 * Changes of note types redraw it at once, those of the vault after a short wait. Its own state is
 * the vault's data layer for names and icons, the file panel's state from the last opening, and
 * the subject of a running drag. The prompts for group and session names are plain functions after
 * the class.
 */
import { PanelsTopLeft } from "lucide";
import { fileNameOf } from "../../../../shared/fs/paths";
import { buildElement } from "../../../kit/build-element";
import { createButton, createIconButton } from "../../../kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../../kit/dialogs";
import { createIcon } from "../../../kit/icons";
import { type MenuEntry, openMenu } from "../../../kit/menu";
import { openModalFrame } from "../../../kit/modal-shell";
import type { PopoverAnchor } from "../../../kit/popover";
import { itemTypePresentation } from "../../../note/types/presentation";
import { onNoteTypesChange } from "../../../note/types/shared-registry";
import { shellActions } from "../../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { FavouriteGroup, FavouriteItem } from "../../../vault/favourites/favourites";
import { DEFAULT_GROUP } from "../../../vault/favourites/favourites";
import { whenVaultOpens } from "../../workspace-vault";
import { createPanelSplitHandle } from "../panel-split";
import { SidePanel } from "../side-panel";
import { favouritesStore } from "./favourites-store";
import { tellIfRefused } from "./item-favourites";
import { nameOfFavourite, openFavourite } from "./open-favourite";
import { captureSessionWorkspace, saveSessionAndTell } from "./sessions";
import "./favourites.css";

/**
 * Put before the id in the drag's text. The drop handlers here go by the dragged field and don't
 * read that text back.
 */
const ITEM_DRAG = "fav:";
const GROUP_DRAG = "fav-group:";
/** How long changes of the vault are gathered before names are read anew. */
const REDRAW_MS = 200;

/** Notes, files and saved sessions that the person keeps at hand, in groups. */
export class FavouritesPanel {
  readonly panel: SidePanel;
  /**
   * Null until a vault opens, so drawing rows and icons has to work without it.
   */
  private data: VaultDataLayer | null = null;
  /** How the file panel was when this one came over it: a session saved from here means that. */
  private fileBrowser: unknown;
  /**
   * Set when a drag starts and cleared when it ends. The handlers ask this field because browsers
   * don't let a page read the transferred data during dragover.
   */
  private dragged: { readonly kind: "item" | "group"; readonly id: string } | null = null;
  /**
   * Undefined means that no redraw is waiting; the assignment that starts the timer relies on
   * that.
   */
  private redrawing: ReturnType<typeof setTimeout> | undefined;

  constructor(onToggled: () => void) {
    const addGroup = createIconButton({
      label: "Add group",
      icon: "add",
      onClick: () => void this.addGroup(),
      attributes: { id: "favourites-panel-add-group" },
    });
    this.panel = new SidePanel({
      id: "favourites-panel",
      title: "Favourites",
      pinLabel: "Pin favourites panel",
      unpinLabel: "Unpin favourites panel",
      buttons: [addGroup],
      entries: ".fav-open",
      onOpen: () => {
        // Taken anew at each opening, and undefined where no such action is registered.
        this.fileBrowser = shellActions.captureFileBrowserSessionState?.();
        // The list is there before the panel is.
        queueMicrotask(() => this.render());
      },
      onToggled,
    });
    this.panel.list.id = "favourites-list";
    this.panel.element.append(this.createFooter(), createPanelSplitHandle());
    favouritesStore.onFavouritesChange(() => this.renderIfOpen());
    onNoteTypesChange(() => this.renderIfOpen());
    whenVaultOpens((data) => {
      this.data = data;
      return data.onVaultChange(() => {
        // The first change starts the timer and later ones leave it alone: changes at 0, 50 and
        // 190 ms give one redraw at about 200 ms. As the wait isn't prolonged, a steady stream of
        // changes can't hold the redraw back.
        this.redrawing ??= setTimeout(() => this.renderIfOpen(), REDRAW_MS);
      });
    });
  }

  private renderIfOpen(): void {
    // A redraw for another reason covers the gathered changes too, so the waiting one is dropped.
    // Clearing the field lets the next change start a new timer. A closed panel isn't drawn, as
    // opening it renders anyway.
    clearTimeout(this.redrawing);
    this.redrawing = undefined;
    if (this.panel.isOpen) this.render();
  }

  private render(): void {
    const { list } = this.panel;
    // Has to be read before the rows are replaced, because the focus is lost with the element that
    // held it.
    const focused = document.activeElement?.closest<HTMLElement>("[data-fav-id]")?.dataset.favId;
    const hadFocus = list.contains(document.activeElement);
    const { groups, items } = favouritesStore.getFavourites();
    // The general group is in every record, so a single group means that no other was made. A
    // second group, even an empty one, brings up the sections, where things can be dropped.
    const isBare = items.length === 0 && groups.length === 1;
    list.replaceChildren(
      ...(isBare
        ? [
            buildElement("p", {
              class: "side-panel-empty fav-empty",
              text: "Keep notes, files and whole sessions at hand. Right-click a file or a tab and choose “Add to Favourites”.",
            }),
          ]
        : groups.map((group) =>
            this.createSection(
              group,
              items.filter(({ groupId }) => groupId === group.id),
            ),
          )),
    );
    // The new row is found by its id, which may hold a path and is therefore escaped. The focus
    // goes to the row's first button, the one that opens it, even if the menu button had it
    // before. Nothing happens when the row is gone.
    if (hadFocus && focused) list.querySelector<HTMLElement>(`[data-fav-id="${CSS.escape(focused)}"] button`)?.focus();
  }

  private createSection(group: FavouriteGroup, items: readonly FavouriteItem[]): HTMLElement {
    const more = createIconButton({
      label: `Actions for ${group.name}`,
      icon: "more",
      // The button is its own anchor. The name is already bound by then, as this runs at the click
      // and not while the button is made.
      onClick: () => this.openGroupMenu(group, more),
      attributes: { class: "kit-icon-button fav-more", "aria-haspopup": "menu" },
    });
    const heading = buildElement(
      "h3",
      {
        class: "side-panel-heading fav-section-heading",
        "aria-label": group.name,
        onContextmenu: (event) => {
          event.preventDefault();
          // A right-click has no button to hang the menu on, so it opens at the pointer.
          this.openGroupMenu(group, { x: event.clientX, y: event.clientY });
        },
      },
      this.createGrip({ kind: "group", id: group.id }),
      buildElement("span", { text: group.name }),
      more,
    );
    const section = buildElement(
      "section",
      { class: "fav-section", "aria-label": group.name },
      heading,
      items.length > 0
        ? items.map((item) => this.createRow(item))
        : buildElement("p", { class: "side-panel-empty fav-empty", text: "Nothing in this group yet." }),
    );
    // A group that is dropped here changes the order of the groups. An item only changes its group
    // and keeps its place in the overall order, so it needn't end up last in the section.
    this.takeDrops(section, (dragged) => {
      if (dragged.kind === "group") void this.reorderGroups(dragged.id, group.id);
      else void tellIfRefused(favouritesStore.moveFavouriteToGroup(dragged.id, group.id));
    });
    return section;
  }

  /**
   * A favourite whose file is gone keeps its row, but the button that opens it is disabled. Its
   * menu still offers to rename, move and remove it.
   */
  private createRow(item: FavouriteItem): HTMLElement {
    const { name, path, isMissing } = nameOfFavourite(this.data, item);
    const icon = buildElement("span", { class: "fav-icon", "aria-hidden": "true" });
    if (item.kind === "session") icon.append(createIcon(PanelsTopLeft));
    else icon.innerHTML = itemTypePresentation(iconSubjectOf(this.data, item), 16).icon;
    const more = createIconButton({
      label: `More actions for ${name}`,
      icon: "more",
      onClick: () => this.openItemMenu(item, more),
      attributes: { class: "kit-icon-button fav-more", "aria-haspopup": "menu" },
    });
    const row = buildElement(
      "div",
      {
        class: `fav-item${isMissing ? " fav-item--missing" : ""}`,
        "data-fav-id": item.id,
        "data-note-id": item.kind === "session" ? undefined : item.id,
        "data-asset-path": path,
        title: isMissing ? "This file is gone." : item.displayName ? (path ?? name) : undefined,
        onContextmenu: (event) => {
          event.preventDefault();
          this.openItemMenu(item, { x: event.clientX, y: event.clientY });
        },
      },
      this.createGrip({ kind: "item", id: item.id }),
      buildElement(
        "button",
        { type: "button", class: "fav-open", disabled: isMissing, onClick: () => this.open(item) },
        icon,
        buildElement("span", { class: "fav-title", text: name }),
      ),
      more,
    );
    // Only items land beside a row. A dragged group passes through to the section around it.
    this.takeDrops(row, (dragged, isAfter) => {
      if (dragged.kind === "item") void this.dropBeside(dragged.id, item, isAfter);
    });
    return row;
  }

  private open(item: FavouriteItem): void {
    this.panel.closeTemporary();
    void openFavourite(this.data, item);
  }

  private openItemMenu(item: FavouriteItem, anchor: PopoverAnchor): void {
    const { name, isMissing } = nameOfFavourite(this.data, item);
    const isSession = item.kind === "session";
    const { groups } = favouritesStore.getFavourites();
    const otherGroups = groups.filter(({ id }) => id !== item.groupId);
    // The first version is left out, so a session with one version gets no entries for others.
    // With two versions there is one pair of entries without a number; with three there are two
    // pairs, numbered 1 and 2.
    const variants = isSession ? (item.workspaceVariants ?? []).slice(1) : [];
    // Entries that don't apply become false in their place and are filtered out before the menu
    // opens, which keeps the order readable.
    const entries: (MenuEntry | false)[] = [
      !isMissing && { label: isSession ? "Restore session" : "Open", icon: "play", onSelect: () => this.open(item) },
      !isMissing && "separator",
      {
        label: isSession ? "Edit session" : "Edit display name",
        icon: "edit",
        onSelect: () => void (isSession ? this.editSession(item) : this.editName(item)),
      },
      !isMissing && {
        label: item.shortcut ? "Change shortcut…" : "Add shortcut…",
        icon: "settings",
        onSelect: () => shellActions.editFavouriteShortcut?.(item),
      },
      ...otherGroups.map((group) => ({
        label: `Move to “${group.name}”`,
        icon: "folder" as const,
        onSelect: () => void tellIfRefused(favouritesStore.moveFavouriteToGroup(item.id, group.id)),
      })),
      ...variants.flatMap(({ id }, index) =>
        this.versionEntries(item.id, id, variants.length > 1 ? ` ${index + 1}` : ""),
      ),
      "separator",
      {
        label: isSession ? "Remove session" : "Remove from favourites",
        icon: "delete",
        danger: true,
        onSelect: () => void tellIfRefused(favouritesStore.removeFavourite(item.id)),
      },
    ];
    openMenu({ anchor, label: name, entries: entries.filter((entry) => entry !== false) });
  }

  /** Two devices saved the session at the same time, and only one of the two shows. */
  private versionEntries(sessionId: string, id: string, number: string): readonly MenuEntry[] {
    const keep = () => void tellIfRefused(favouritesStore.preserveSessionVersion(sessionId, id));
    const discard = () => void tellIfRefused(favouritesStore.discardSessionVersion(sessionId, id));
    return [
      { label: `Keep other version${number} as a session`, icon: "copy", onSelect: keep },
      { label: `Discard other version${number}`, icon: "close", onSelect: discard },
    ];
  }

  private openGroupMenu(group: FavouriteGroup, anchor: PopoverAnchor): void {
    // The order is read when the menu opens, and both the choice of entries and the moves are
    // based on it.
    const ids = favouritesStore.listFavouriteGroups().map(({ id }) => id);
    const at = ids.indexOf(group.id);
    // Takes the group out and puts it back at its final index. For b in a, b, c the rest is a, c:
    // moving up inserts at 0 and gives b, a, c, and moving down inserts at 2 and gives a, c, b.
    // The entries are left out at either end, so the index stays in range.
    const move = (by: number) => {
      const next = ids.filter((id) => id !== group.id);
      next.splice(at + by, 0, group.id);
      void tellIfRefused(favouritesStore.reorderFavouriteGroups(next));
    };
    const entries: (MenuEntry | false)[] = [
      { label: "Rename group…", icon: "edit", onSelect: () => void this.renameGroup(group) },
      at > 0 && { label: "Move up", icon: "arrow-up", onSelect: () => move(-1) },
      at < ids.length - 1 && { label: "Move down", icon: "arrow-down", onSelect: () => move(1) },
      group.id !== DEFAULT_GROUP.id && {
        label: "Delete group",
        icon: "delete",
        danger: true,
        onSelect: () => void this.deleteGroup(group),
      },
    ];
    openMenu({ anchor, label: group.name, entries: entries.filter((entry) => entry !== false) });
  }

  private async addGroup(): Promise<void> {
    await askForGroupName("New group", "Create", (name) => favouritesStore.createFavouriteGroup(name));
  }

  /**
   * The group goes along so that the prompt starts with its name and doesn't count that name as
   * taken.
   */
  private async renameGroup(group: FavouriteGroup): Promise<void> {
    const rename = (name: string) => favouritesStore.renameFavouriteGroup(group.id, name);
    await askForGroupName("Rename group", "Rename", rename, group);
  }

  private async deleteGroup(group: FavouriteGroup): Promise<void> {
    const { items, groups } = favouritesStore.getFavourites();
    const count = items.filter(({ groupId }) => groupId === group.id).length;
    // The first other group is also what the store picks as the new home, so the message has to
    // choose it the same way.
    const target = groups.find(({ id }) => id !== group.id);
    // An empty group goes without a question, since nothing would move.
    const isSure =
      count === 0 ||
      (await showConfirmDialog({
        heading: `Delete “${group.name}”?`,
        message: `What is in it moves to “${target?.name}”.`,
        confirmText: "Delete group",
        danger: true,
      }));
    if (isSure) await tellIfRefused(favouritesStore.deleteFavouriteGroup(group.id));
  }

  private async editName(item: FavouriteItem): Promise<void> {
    // The placeholder is the name that shows without a display name of its own. Saving a blank
    // text brings that name back, because the store turns it into null.
    await showPromptDialog({
      heading: "Display name",
      defaultValue: item.displayName ?? "",
      placeholder: nameOfFavourite(this.data, { ...item, displayName: null }).name,
      confirmText: "Save",
      save: (name) => favouritesStore.updateFavourite(item.id, { displayName: name.trim() }),
    });
  }

  private async editSession(item: FavouriteItem): Promise<void> {
    await showSessionEditor(item.displayName ?? "", async (action, displayName) => {
      // Undefined, for a plain save, leaves the stored workspace alone and changes only the name.
      // Null ends the edit before anything is written, the new name included.
      const workspace = action === "update" ? captureSessionWorkspace(this.fileBrowser) : undefined;
      if (workspace === null) return;
      await favouritesStore.updateSessionFavourite(item.id, { displayName, ...(workspace && { workspace }) });
    });
  }

  private createFooter(): HTMLElement {
    const save = createButton({
      label: "Save session",
      onClick: async () => {
        // Stops a second click from saving the same session twice while the first save runs.
        save.disabled = true;
        save.textContent = "Saving…";
        await saveSessionAndTell(this.fileBrowser);
        save.disabled = false;
        save.textContent = "Save session";
      },
    });
    save.classList.add("fav-footer-save-session");
    return buildElement("div", { id: "favourites-panel-footer" }, save);
  }

  /**
   * Only this handle is draggable, not the row or heading around it. The subject is remembered as
   * kind and id, so the drop works even if the list was drawn anew in between.
   */
  private createGrip(subject: { readonly kind: "item" | "group"; readonly id: string }): HTMLElement {
    return buildElement("span", {
      class: "fav-drag-handle kit-glyph",
      "aria-hidden": "true",
      draggable: "true",
      text: "⋮⋮",
      onDragstart: (event) => {
        event.stopPropagation();
        this.dragged = subject;
        event.dataTransfer?.setData("text/plain", (subject.kind === "item" ? ITEM_DRAG : GROUP_DRAG) + subject.id);
        if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
      },
      // Fires after a drop and after a cancelled drag alike. The drop event comes first, so its
      // handler still finds the subject.
      onDragend: () => {
        this.dragged = null;
      },
    });
  }

  /**
   * Serves rows and whole sections. A row takes items, before or after itself; a section takes
   * items and groups. Rows lie inside sections, so whichever accepts an event stops it there, or
   * one drop would be carried out twice.
   */
  private takeDrops(
    element: HTMLElement,
    drop: (dragged: NonNullable<FavouritesPanel["dragged"]>, isAfter: boolean) => void,
  ): void {
    const isRow = element.classList.contains("fav-item");
    // The middle of the element divides before from after: with a top of 100 and a height of 40, a
    // pointer at 121 counts as after and one at 120 as before.
    const isAfter = ({ clientY }: DragEvent) => {
      const { top, height } = element.getBoundingClientRect();
      return clientY > top + height / 2;
    };
    const clear = () => element.classList.remove("drop-before", "drop-after", "drop-into");
    element.addEventListener("dragover", (event) => {
      // Returning without stopping the event lets a dragged group reach the section behind the
      // row.
      if (!this.dragged || (isRow && this.dragged.kind === "group")) return;
      // The browser sends a drop event only where dragover was prevented.
      event.preventDefault();
      event.stopPropagation();
      // The pointer may have crossed the middle since the last event, and the two marks must not
      // show together.
      clear();
      element.classList.add(isRow ? (isAfter(event) ? "drop-after" : "drop-before") : "drop-into");
    });
    // This also fires when the pointer moves onto a child of the element; the next dragover puts
    // the mark back.
    element.addEventListener("dragleave", clear);
    element.addEventListener("drop", (event) => {
      const { dragged } = this;
      clear();
      if (!dragged || (isRow && dragged.kind === "group")) return;
      event.preventDefault();
      event.stopPropagation();
      drop(dragged, isAfter(event));
    });
  }

  /**
   * Moves an item to the target's group and to a place next to it. These are two edits, run one
   * after the other. The first writes nothing when the item is in that group already.
   */
  private async dropBeside(id: string, target: FavouriteItem, isAfter: boolean): Promise<void> {
    if (id === target.id) return;
    const { items } = favouritesStore.getFavourites();
    // Taken out first, so that the target's index is counted without it. For a dropped after c in
    // a, b, c the rest is b, c; the index 1 plus 1 gives b, c, a. The list spans all groups, and
    // each section shows its part in the same order.
    const ids = items.map((item) => item.id).filter((other) => other !== id);
    ids.splice(ids.indexOf(target.id) + Number(isAfter), 0, id);
    await tellIfRefused(favouritesStore.moveFavouriteToGroup(id, target.groupId ?? DEFAULT_GROUP.id));
    await tellIfRefused(favouritesStore.reorderFavourites(ids));
  }

  private async reorderGroups(id: string, targetId: string): Promise<void> {
    if (id === targetId) return;
    // The index comes from the full list but is used in the shortened one. In a, b, c, dragging a
    // onto c inserts at 2 and gives b, c, a; dragging c onto a inserts at 0 and gives c, a, b.
    const all = favouritesStore.listFavouriteGroups().map((group) => group.id);
    const ids = all.filter((other) => other !== id);
    // Downwards it lands behind the other, upwards before it.
    ids.splice(all.indexOf(targetId), 0, id);
    await tellIfRefused(favouritesStore.reorderFavouriteGroups(ids));
  }
}

/**
 * An asset is judged by its file name alone. Anything else is looked up in the vault, and counts
 * as a plain note while no vault is open or the file isn't found.
 */
function iconSubjectOf(data: VaultDataLayer | null, item: FavouriteItem): Parameters<typeof itemTypePresentation>[0] {
  if (item.kind === "asset") return { type: "file", filename: fileNameOf(item.path ?? item.id) };
  return data?.getFile(item.id) ?? { type: "note" };
}

function askForGroupName(
  heading: string,
  confirmText: string,
  save: (name: string) => Promise<unknown>,
  group?: FavouriteGroup,
): Promise<string | null> {
  // A group's own name isn't among the others, so a rename may change just its upper and lower
  // case.
  const others = favouritesStore.listFavouriteGroups().filter(({ id }) => id !== group?.id);
  return showPromptDialog({
    heading,
    placeholder: "Group name",
    confirmText,
    save,
    ...(group && { defaultValue: group.name }),
    // An empty string means that the name is fine. The store checks again when it writes, because
    // the names here were read when the prompt opened.
    validate: (text) => {
      const name = text.trim().toLocaleLowerCase();
      if (name === "") return "Enter a group name.";
      return others.some((other) => other.name.toLocaleLowerCase() === name) ? "There is a group of this name." : "";
    },
  });
}

/** Renames a saved session, or puts what is open now in its place. */
function showSessionEditor(
  name: string,
  save: (action: "save" | "update", name: string) => Promise<unknown>,
): Promise<void> {
  return new Promise((resolve) => {
    // Uses the frame and the field that are declared further down, which works because it runs
    // only on a key or a click. The promise stays pending if the dialog doesn't close, so another
    // try is possible.
    const answer = async (action: "save" | "update") => {
      if (await shell.closeAfter(() => save(action, input.value.trim()))) resolve();
    };
    const shell = openModalFrame({
      testIdPrefix: "session-editor",
      onCancel: resolve,
      onKey: (event) => {
        // Enter saves only from the text field; on a button it presses that button, and during
        // composition it belongs to the input method.
        if (event.key !== "Enter" || event.target !== input || event.isComposing) return false;
        event.preventDefault();
        void answer("save");
        return true;
      },
    });
    shell.titleEl.textContent = "Edit session";
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: "Session name",
      "aria-label": "Session name",
      autocomplete: "off",
    });
    input.value = name;
    shell.body.append(input);
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({
        label: "Update",
        onClick: () => void answer("update"),
        attributes: { "data-tooltip": "Saves what is open now" },
      }),
      createButton({ label: "Save", kind: "primary", onClick: () => void answer("save") }),
    );
    input.focus();
    input.select();
  });
}
