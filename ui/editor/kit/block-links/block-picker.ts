/*
 * Opens a modal dialog with a search field and a list of blocks, and hands the chosen one to
 * `onPick`. `load` fetches items into `loaded`, `show` filters them by the typed words into
 * `shown` and draws the rows, and `select` marks one by its key, which `confirm` looks up again.
 * In the scope "note" the blocks are fetched once and typing only filters them; in "vault" each
 * input starts a new load and aborts the one before. The keys are handled while the focus stays in
 * the search field, so the marked row is reported through `aria-activedescendant`.
 */
import { countOf } from "../../../../shared/count-of";
import { buildElement, uniqueElementId } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import {
  type BlockPickerData,
  type BlockPickerItem,
  type BlockSearch,
  filterBlockPickerItems,
  loadBlockPickerItems,
} from "./block-picker-items";
import "./block-picker.css";

export interface BlockPickerOptions {
  /** The note whose blocks are offered in the scope "note". */
  readonly noteId?: string | null;
  readonly scope?: "note" | "vault";
  readonly heading: string;
  readonly message?: string;
  readonly initialQuery?: string;
  readonly dataModule: BlockPickerData | null;
  readonly dateContext?: BlockSearch["dateContext"];
  readonly onPick: (item: BlockPickerItem) => void;
  /** Hears of every end that isn't a choice. */
  readonly onClose?: () => void;
}

export interface BlockPickerHandle {
  readonly element: HTMLElement;
  /** Ends the picker as a cancel does. */
  close(): void;
  /** Removes it when its owner goes away. */
  teardown(): void;
}

const SHOWN_ITEMS = 100;

/** Lets a person choose a heading, paragraph, quote or list item of one note or of the whole vault. */
export function BlockPicker(options: BlockPickerOptions): BlockPickerHandle {
  const { scope = "note", noteId = null, dataModule, dateContext, onClose } = options;
  let loaded: readonly BlockPickerItem[] = [];
  // The items whose rows are drawn, at most `SHOWN_ITEMS`. Arrow keys and `confirm` work on these
  // alone, so `showStatus` empties it when a message takes the place of the rows.
  let shown: readonly BlockPickerItem[] = [];
  // A key and not an item, as a new load may bring new objects for the same blocks.
  let selectedKey: string | null = null;
  let loading = new AbortController();
  let isLoading = false;
  /** What was typed when an Enter came before any block did. It means the best match. */
  let confirmedQuery: string | null = null;

  const shell = openModalFrame({ testIdPrefix: "block-picker", onKey: handleKey, onCancel: end });
  const listId = uniqueElementId("block-picker-list");
  const list = buildElement("div", {
    id: listId,
    class: "quimbel-block-picker-list",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Blocks",
  });
  const search = buildElement("input", {
    type: "search",
    class: "kit-input quimbel-block-picker-search",
    placeholder: scope === "vault" ? "Search all notes" : "Search this note",
    value: options.initialQuery ?? "",
    role: "combobox",
    "aria-label": "Search blocks",
    "aria-controls": listId,
    "aria-expanded": "true",
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => (scope === "vault" ? void load() : show()),
  });
  const confirmButton = createButton({ label: "Choose", kind: "primary", onClick: confirm });
  shell.card.classList.add("quimbel-block-picker-dialog");
  shell.titleEl.textContent = options.heading;
  if (options.message) shell.body.append(buildElement("p", { class: "quimbel-dialog-message", text: options.message }));
  shell.body.append(search, list);
  shell.footer.classList.add("quimbel-block-picker-actions");
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), confirmButton);
  search.focus();
  // What is typed at once takes the place of what was looked for first.
  search.select();
  void load();

  async function load(): Promise<void> {
    loading.abort();
    loading = new AbortController();
    const { signal } = loading;
    isLoading = true;
    // What is known already answers at once, so that Enter takes what was typed and never what was there before.
    show();
    try {
      const query = scope === "vault" ? search.value : "";
      const items = await loadBlockPickerItems({ noteId, scope, query, dataModule, dateContext, signal });
      // A later load, a choice or a cancel has aborted this one. Its answer must not overwrite
      // `loaded` or end the `isLoading` of its successor.
      if (signal.aborted) return;
      isLoading = false;
      loaded = items;
      show();
      // An early Enter takes the row that `show` has just marked, but only if the field still
      // holds the same text. After "pla", Enter and one more "n", the kept "pla" differs from
      // "plan" and nothing is chosen.
      if (confirmedQuery === search.value) confirm();
      confirmedQuery = null;
    } catch {
      if (signal.aborted) return;
      isLoading = false;
      showStatus("Could not load blocks");
    }
  }

  function show(): void {
    // In the scope "vault" this also sifts the items of the previous query while the next load
    // runs.
    const found = filterBlockPickerItems(loaded, search.value);
    if (found.length === 0 && isLoading) {
      showStatus("Loading blocks...");
      return;
    }
    if (found.length === 0) {
      showStatus(loaded.length === 0 ? "No blocks found" : "No matching blocks", "quimbel-block-picker-empty");
      return;
    }
    shown = found.slice(0, SHOWN_ITEMS);
    const rows = shown.map((item) => renderBlockPickerRow(item, scope === "vault", select, confirm));
    // Of 130 matches, 100 get a row and the other 30 are only counted below them.
    const rest = found.length - shown.length;
    const clipped =
      rest > 0 &&
      buildElement("p", { class: "quimbel-block-picker-clipped", text: countOf(rest, "more match", "more matches") });
    list.replaceChildren(...rows, ...(clipped ? [clipped] : []));
    // The marked row stays marked while it is still shown, otherwise the first takes its place.
    // There is a first one, as an empty result has returned above.
    select(shown.find(({ key }) => key === selectedKey) ?? shown[0]!);
  }

  function showStatus(text: string, className = "quimbel-block-picker-status"): void {
    shown = [];
    selectedKey = null;
    search.removeAttribute("aria-activedescendant");
    confirmButton.disabled = true;
    list.replaceChildren(buildElement("p", { class: className, role: "status", text }));
  }

  function select({ key }: BlockPickerItem): void {
    selectedKey = key;
    confirmButton.disabled = false;
    for (const row of list.querySelectorAll<HTMLElement>("[role=option]")) {
      const isSelected = row.dataset.key === key;
      row.setAttribute("aria-selected", String(isSelected));
      if (!isSelected) continue;
      search.setAttribute("aria-activedescendant", row.id);
      row.scrollIntoView?.({ block: "nearest" });
    }
  }

  function handleKey(event: KeyboardEvent): boolean {
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
    // Enter on Cancel or Choose is left to that button's own click. Rows are buttons too, but
    // their role `option` makes them count as part of the list.
    const isOnButton = event.target instanceof HTMLButtonElement && event.target.getAttribute("role") !== "option";
    const isConfirm = event.key === "Enter" && !event.isComposing && !isOnButton;
    if (step === 0 && !isConfirm) return false;
    event.preventDefault();
    event.stopPropagation();
    if (isConfirm && isLoading && selectedKey === null) confirmedQuery = search.value;
    else if (isConfirm) confirm();
    else {
      // The step stops at both ends: Up from row 0 gives max(0, -1) = 0, and Down from the last of
      // 100 rows gives min(100, 99) = 99. With no rows, `next` is undefined and nothing gets
      // marked.
      const index = shown.findIndex(({ key }) => key === selectedKey);
      const next = shown[Math.max(0, Math.min(index + step, shown.length - 1))];
      if (next) select(next);
    }
    return true;
  }

  function confirm(): void {
    const item = shown.find(({ key }) => key === selectedKey);
    if (!item || shell.isClosed()) return;
    // Stops a search that is still running, so that its late answer can't redraw the list or
    // confirm again.
    loading.abort();
    shell.close();
    options.onPick(item);
  }

  function end(): void {
    loading.abort();
    onClose?.();
  }

  return {
    element: shell.card,
    close: () => shell.cancel(),
    teardown: () => shell.cancel(),
  };
}

function renderBlockPickerRow(
  item: BlockPickerItem,
  withNote: boolean,
  select: (item: BlockPickerItem) => void,
  confirm: () => void,
): HTMLElement {
  const { key, label, kindLabel, noteTitle, context, depth, block } = item;
  const meta = [kindLabel, withNote && noteTitle, context].filter(Boolean).join(" · ");
  return buildElement(
    "button",
    {
      type: "button",
      id: uniqueElementId("block-picker-row"),
      class: "quimbel-block-picker-row",
      role: "option",
      tabindex: "-1",
      "data-key": key,
      "data-kind": block.kind,
      style: `--depth: ${Math.min(depth, 5)}`,
      // The search keeps the focus.
      onMousedown: (event: MouseEvent) => event.preventDefault(),
      // A click only marks the row. The clicks of a double click have marked it by the time
      // `confirm` looks for it.
      onClick: () => select(item),
      onDblclick: confirm,
    },
    buildElement("span", { class: "quimbel-block-picker-label", text: label }),
    buildElement("span", { class: "quimbel-block-picker-meta", text: meta }),
  );
}
