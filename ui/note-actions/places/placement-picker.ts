/*
 * Asks in a modal dialog for a folder or a Collection and answers with the chosen place, or null
 * after a cancel. The folder tree, the Collections and the shared folders load together; after
 * that, each change of the text filters them anew and redraws the rows. Arrow keys and the pointer
 * move one active index, and Enter, the button and a click on a row all end in the same choice,
 * which can run a save before the dialog closes. The folder picker at the end builds on this
 * dialog and adds the recent folders of this device.
 */
import { isInFolder } from "../../../shared/fs/paths";
import { editorServices } from "../../editor/kit/services";
import { buildElement, shownText, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createFolderPickerDialog } from "../../kit/folder-picker";
import { createIcon } from "../../kit/icons";
import { keepTyping } from "../../kit/keep-typing";
import { openModalFrame } from "../../kit/modal-shell";
import type { FileCollection, PlacementParent } from "../../records/navigation/placements";
import type { FolderTreeNode } from "../../vault/index/listings";
import { allDestinations, type Destination, filterDestinations, moreDestinationsHint } from "./destinations";
import { RecentFolders } from "./recent-folders";
import "./placement-picker.css";

export interface PlacementPickerOptions {
  readonly heading: string;
  readonly message?: string;
  readonly confirmText?: string;
  readonly placeholder?: string;
  readonly ariaLabel?: string;
  /** Tells folders and Collections apart. */
  readonly showKindLabels?: boolean;
  getFolderTree(): FolderTreeNode | Promise<FolderTreeNode>;
  getPlacements?(): MaybePromise<{ readonly collections: readonly FileCollection[] }>;
  /**
   * Asked for again at every redraw, so also after each typed letter: it has to answer at once,
   * not with a promise.
   */
  getRecentDestinationKeys?(): readonly string[];
  rememberSelectedDestination?(destination: PlacementParent): void;
  /** Does what the place is for. The dialog closes after that, and stays open when it fails. */
  readonly save?: (parent: PlacementParent) => Promise<unknown>;
}

type MaybePromise<T> = T | Promise<T>;

/** Asks for a folder or a Collection. Arrows move through the list while one types; null when cancelled. */
export function showFilePlacementPickerDialog(options: PlacementPickerOptions): Promise<PlacementParent | null> {
  const { placeholder = "Search folders and Collections…", ariaLabel = "Destination", showKindLabels = true } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "placement-picker", onCancel: cancel, onKey });
    // The ids of the rows derive from this one, and the field points to them, so two pickers must
    // not share it.
    const listId = uniqueElementId("placements");
    let all: readonly Destination[] = [];
    /** What other people have, too. */
    let sharedFolders: readonly string[] = [];
    let shown: readonly Destination[] = [];
    // Index into the shown rows; -1 while none is marked.
    let active = 0;
    let isLoading = true;
    /** A key that goes through the folders came before they did. It waits for them, and what is typed after it, too. */
    let handOverTyping: ReturnType<typeof keepTyping> | undefined;
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      role: "combobox",
      placeholder,
      "aria-label": ariaLabel,
      "aria-expanded": "true",
      "aria-autocomplete": "list",
      "aria-controls": listId,
      autocomplete: "off",
      spellcheck: "false",
      onInput: show,
    });
    const list = buildElement("div", {
      id: listId,
      class: "kit-list placement-picker-list",
      role: "listbox",
      tabindex: "-1",
      "aria-label": ariaLabel,
    });
    const status = buildElement("p", { class: "placement-picker-status", role: "status", text: "Loading folders…" });
    const confirm = createButton({
      label: options.confirmText ?? "Move",
      kind: "primary",
      disabled: true,
      onClick: () => void choose(shown[active]),
      attributes: { "data-testid": "placement-picker-confirm" },
    });
    shell.titleEl.textContent = shownText(options.heading);
    shell.body.append(
      ...(options.message ? [buildElement("p", { class: "quimbel-dialog-message", text: options.message })] : []),
      input,
      buildElement("div", { class: "placement-picker-results" }, list, status),
    );
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), confirm);
    input.focus();
    void load();

    async function load(): Promise<void> {
      try {
        // One failure fails the whole load, also that of the shared folders. The two optional
        // sources may be missing: they then give undefined, which counts as no Collections and as
        // an empty list.
        const [tree, placements, shared = []] = await Promise.all([
          options.getFolderTree(),
          options.getPlacements?.(),
          editorServices().listSharedFolders?.(),
        ]);
        sharedFolders = shared;
        all = allDestinations(tree, placements?.collections);
        // Must come before the kept keys are handed over, since arrows and Enter are held back as
        // long as this is true.
        isLoading = false;
        show();
        // Comes after the rows are drawn, so that a kept arrow or Enter finds them. The argument
        // is false when the dialog was closed meanwhile.
        handOverTyping?.(!shell.isClosed());
      } catch (error) {
        console.error("[file-panel] Failed to load folders:", error);
        isLoading = false;
        status.textContent = "Could not load folders";
        handOverTyping?.(false);
      }
    }

    function cancel(): void {
      handOverTyping?.(false);
      resolve(null);
    }

    function show(): void {
      shown = filterDestinations(all, input.value, options.getRecentDestinationKeys?.() ?? []);
      const hint = shown.length > 0 && moreDestinationsHint(all.length, shown.length, input.value);
      list.replaceChildren(
        ...shown.map(rowOf),
        ...(hint ? [buildElement("p", { class: "placement-picker-more", text: hint })] : []),
      );
      status.textContent = shown.length === 0 ? "No matching folders" : "";
      // Before anything was typed, a hasty Enter shouldn't choose the root.
      activate(input.value.trim() ? 0 : -1);
    }

    function rowOf(destination: Destination, index: number): HTMLElement {
      return buildElement(
        "div",
        {
          id: `${listId}-${index}`,
          class: "kit-row",
          role: "option",
          // Moves within the active row are skipped, which saves marking all rows again at each
          // event.
          onPointermove: () => index !== active && activate(index),
          // The focus stays in the field.
          onMousedown: (event) => event.preventDefault(),
          onClick: () => void choose(destination),
        },
        createIcon(destination.kind === "folder" ? "folder" : "board"),
        buildElement("span", { class: "kit-row-label", text: destination.label }),
        isShared(destination) && buildElement("span", { class: "kit-row-note", text: "Shared" }),
        showKindLabels &&
          buildElement("span", {
            class: "kit-row-note",
            text: destination.kind === "folder" ? "Folder" : "Collection",
          }),
      );
    }

    function isShared({ parent }: Destination): boolean {
      return parent.kind === "folder" && sharedFolders.some((folder) => isInFolder(parent.path, folder));
    }

    function activate(index: number): void {
      active = index;
      // Only options count, not the hint below them, so the positions here match those in the list
      // of shown places. For -1 there is no row: the field then points to nothing and the button
      // is disabled.
      const rows = list.querySelectorAll("[role=option]");
      for (const [at, row] of rows.entries()) row.setAttribute("aria-selected", String(at === index));
      const row = rows[index];
      row?.scrollIntoView({ block: "nearest" });
      if (row) input.setAttribute("aria-activedescendant", row.id);
      else input.removeAttribute("aria-activedescendant");
      confirm.disabled = !row;
    }

    function onKey(event: KeyboardEvent): boolean {
      // Keys on other elements keep their usual effect: Enter on the Cancel button has to press
      // that button.
      if (event.target !== input) return false;
      // The steps wrap at both ends. Of three rows, down from 2 gives (2 + 1 + 3) % 3 = 0, and up
      // from 0 gives 2. With none marked, down gives (-1 + 1 + 3) % 3 = 0, while up counts from 0
      // and gives 2, the last row. An empty list skips this, as a remainder by 0 would be no
      // index.
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (isLoading && (step || event.key === "Enter")) handOverTyping ??= keepTyping({ first: event });
      else if (step && shown.length > 0)
        activate((Math.max(active, step > 0 ? -1 : 0) + step + shown.length) % shown.length);
      else if (event.key === "Enter") void choose(shown[active]);
      else return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    }

    async function choose(destination: Destination | undefined): Promise<void> {
      if (!destination) return;
      const { parent } = destination;
      options.rememberSelectedDestination?.(parent);
      const { save } = options;
      // The promise resolves only once the frame has closed; otherwise it stays pending, and the
      // person can choose again or cancel.
      if (await shell.closeAfter(save && (() => save(parent)))) resolve(parent);
    }
  });
}

const recentFolders = new RecentFolders();

/** Asks for a folder: "" is the vault's root, null a cancel. */
export const showFolderPickerDialog = createFolderPickerDialog<FolderTreeNode | Promise<FolderTreeNode>>({
  showFilePlacementPickerDialog,
  // A function rather than a list, so that each reading sees the folders chosen since.
  recentFolders: () => recentFolders.list(),
  rememberFolder: (path) => recentFolders.remember(path),
});
