import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { rememberFocus } from "../../kit/focus-place";
import { createIcon } from "../../kit/icons";
import { openKeyLayer } from "../../kit/key-layers";
import { foldText } from "../../search/fold-text";
import {
  isSameEntry,
  isSearchQuery,
  joinRows,
  matchesCommand,
  type QuickOpenEntry,
  type QuickOpenRows,
  queryTerms,
} from "./entries";
import { createResultList, type ShownRows } from "./result-list";
import type { VaultEntries } from "./vault-entries";
import "./quick-open.css";

export interface QuickOpenPorts {
  /** Null while no vault is open. */
  vaultEntries(): VaultEntries | null;
  /** What can be done now. */
  commands(): readonly QuickOpenEntry[];
  /** What was opened last, newest first, with a `recent` target. */
  recentEntries(): readonly QuickOpenEntry[];
  /** Finds notes by their text. Without it a search query is looked for in the titles. */
  searchVault?(query: string, limit: number): Promise<readonly QuickOpenEntry[]>;
  /** Shows the query on the Search page. */
  openSearch(query: string): void;
  /** Whether this build has such a page. */
  canOpenSearch(): boolean;
  run(entry: QuickOpenEntry): unknown;
  /** Whether a key press is the one that opens and closes the list. */
  isToggleKey(event: KeyboardEvent): boolean;
}

export interface QuickOpen {
  open(): void;
  close(): void;
  /** The vault has something else to offer than a moment ago. */
  refresh(): void;
}

/** Searching the text of all notes waits until the typing rests. */
const SEARCH_DELAY_MS = 200;
const SEARCH_LIMIT = 20;

/** The window's way to everything by typing. Its elements stay in the page from the start. */
export function initQuickOpen(ports: QuickOpenPorts): QuickOpen {
  const list = createResultList({ id: "quick-open-results", onChoose: choose });
  const input = buildElement("input", {
    id: "quick-open-input",
    type: "text",
    role: "combobox",
    placeholder: "Search notes, folders, favourites…",
    "aria-label": "Quick Open",
    "aria-controls": list.element.id,
    "aria-expanded": "true",
    "aria-autocomplete": "list",
    autocomplete: "off",
    spellcheck: "false",
    onInput: build,
  });
  const footer = buildElement("button", {
    type: "button",
    class: "qo-footer",
    text: "Shift+Enter or click here to open in Search",
    onClick: handOver,
  });
  const dialog = buildElement(
    "div",
    { id: "quick-open-dialog", role: "dialog", "aria-modal": "true", "aria-label": "Quick Open" },
    buildElement("div", { class: "qo-field" }, createIcon("search"), input),
    list.element,
  );
  const overlay = buildElement(
    "div",
    {
      id: "quick-open-overlay",
      hidden: true,
      onMousedown: (event) => {
        if (event.target !== overlay) return;
        event.preventDefault();
        close();
      },
    },
    dialog,
  );
  document.body.append(overlay);

  /** The rows are those of an earlier text. */
  let isOutdated = false;
  /** Enter came before the rows did, and means the best match. */
  let isConfirmed = false;
  /** Somebody has gone to another row than the best match. */
  let isBrowsing = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Counts the searches. The answer to an earlier one is dropped. */
  let searches = 0;
  let leave = () => {};

  function open(): void {
    if (!overlay.hidden) return;
    const restoreFocus = rememberFocus();
    const leaveKeys = openKeyLayer({ element: overlay, handleKey });
    leave = () => {
      leaveKeys();
      restoreFocus();
    };
    overlay.hidden = false;
    input.value = "";
    input.focus();
    build();
  }

  function close(): void {
    if (overlay.hidden) return;
    clearTimeout(timer);
    overlay.hidden = true;
    list.show([]);
    leave();
  }

  function build(): void {
    clearTimeout(timer);
    isConfirmed = false;
    isBrowsing = false;
    isOutdated = waitsForVault(fill);
    if (!isOutdated) fill();
  }

  /** Right after a start much of a large vault isn't read yet. Nobody's key waits for that. */
  function waitsForVault(then: () => void): boolean {
    const query = input.value;
    const rest = queryTerms(query).length > 0 ? ports.vaultEntries()?.readRest() : null;
    void rest?.then(() => {
      if (!overlay.hidden && input.value === query) then();
    });
    return Boolean(rest);
  }

  function fill(): void {
    const query = input.value;
    const { searchVault } = ports;
    const isSearch = isSearchQuery(query);
    const entries = searchVault && isSearch ? [] : localEntries(query);
    if (entries.length > 0 || !searchVault || !query.trim()) {
      show(entries);
      return;
    }
    // What no name holds may stand in a text. Enter must not open what was found before.
    if (!isSearch) showSearching();
    isOutdated = true;
    timer = setTimeout(() => void search(query, searchVault), SEARCH_DELAY_MS);
  }

  function localEntries(query: string): QuickOpenRows {
    const terms = queryTerms(query);
    const known = ports.vaultEntries();
    // Before a word is typed, the recent things stand first: a large vault's notes may follow.
    const vault = terms.length > 0 ? known?.refresh() : known?.refreshSome();
    const isNamed = ({ title }: QuickOpenEntry) => matchesCommand({ title }, terms);
    // What is called so stands before what has to do with it.
    const commands = ports
      .commands()
      .filter((command) => matchesCommand(command, terms))
      .sort((a, b) => Number(isNamed(b)) - Number(isNamed(a)));
    if (terms.length > 0) return joinRows([commands, vault?.match(terms) ?? []]);
    const recent = ports.recentEntries();
    const shown = new Set(recent.map(({ id }) => id).filter(Boolean));
    return joinRows([recent, vault?.match([], ({ id, type }) => type !== "pdf" && !(id && shown.has(id))) ?? []]);
  }

  async function search(query: string, searchVault: NonNullable<QuickOpenPorts["searchVault"]>): Promise<void> {
    showSearching();
    const count = ++searches;
    let found: QuickOpenRows;
    let excerpts = false;
    let failure: string | null = null;
    try {
      const entries = await searchVault(query, SEARCH_LIMIT);
      found = entries;
      excerpts = entries.some(({ excerpt }) => excerpt);
    } catch (error) {
      console.warn("[quick-open] the search failed", error);
      found = localEntries(query);
      failure = messageOf(error);
    }
    // What was typed meanwhile has a search of its own.
    if (overlay.hidden || input.value !== query || count !== searches) return;
    show(found, { excerpts });
    if (failure !== null && found.length === 0) list.showMessage(`The search failed: ${failure}`);
  }

  function showSearching(): void {
    list.showMessage("Searching…");
    showFooter();
    markActive();
  }

  function show(entries: QuickOpenRows, shown: ShownRows = {}): void {
    isOutdated = false;
    list.show(entries, { first: findExactName(entries, input.value), ...shown });
    showFooter();
    markActive();
    if (isConfirmed) confirm();
  }

  function confirm(): void {
    // Right after a start, what is meant may still be on its way.
    const isArriving = !list.active && (ports.vaultEntries()?.isArriving ?? true);
    isConfirmed = isOutdated || isArriving;
    if (!isOutdated && list.active) choose(list.active);
  }

  function showFooter(): void {
    if (input.value.trim() && ports.canOpenSearch()) dialog.append(footer);
    else footer.remove();
  }

  function markActive(): void {
    input.setAttribute("aria-activedescendant", list.activeId);
  }

  function choose(entry: QuickOpenEntry): void {
    close();
    void ports.run(entry);
  }

  function handOver(): void {
    const query = input.value.trim();
    if (!query || !ports.canOpenSearch()) return;
    close();
    ports.openSearch(query);
  }

  function handleKey(event: KeyboardEvent): void {
    const act = actionOf(event);
    if (!act) return;
    event.preventDefault();
    // The window's own shortcuts would see the same key once the list is closed.
    event.stopPropagation();
    act();
  }

  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    if (ports.isToggleKey(event)) return close;
    const onFooter = event.target === footer;
    switch (event.key) {
      case "ArrowDown":
        return () => move(1);
      case "ArrowUp":
        return () => move(-1);
      case "PageDown":
        return () => move(list.pageSize);
      case "PageUp":
        return () => move(-list.pageSize);
      case "Enter":
        if (event.shiftKey || onFooter) return handOver;
        return confirm;
      case "Escape":
        return close;
      case "Tab":
        // Between the input and the footer; the rows have the arrows.
        return () => (onFooter || !footer.isConnected ? input : footer).focus();
      default:
        return undefined;
    }
  }

  function move(by: number): void {
    isBrowsing = true;
    list.moveActive(by);
    markActive();
  }

  function refresh(): void {
    if (overlay.hidden || isSearchQuery(input.value) || waitsForVault(refresh)) return;
    const entries = localEntries(input.value);
    if (entries.length > 0 || !ports.searchVault) {
      clearTimeout(timer);
      searches += 1;
      show(entries, keptPlace(entries));
    }
    // Without a name that fits, the list holds what was found in the texts. There may be more of them now.
    else if (!isOutdated && !list.active) fill();
  }

  /** Whoever looks through the list stays at the same row, wherever the vault's changes have moved it. */
  function keptPlace(entries: QuickOpenRows): ShownRows {
    const { active } = list;
    if (!active || (!isBrowsing && list.element.scrollTop === 0)) return {};
    for (let first = 0; first < Math.min(entries.length, KEPT_ROWS); first++) {
      if (isSameEntry(active, entries.at(first))) return { first, inPlace: true };
    }
    return {};
  }

  return { open, close, refresh };
}

/** Nobody goes further down by keys, and a large vault has many more. */
const KEPT_ROWS = 500;

/** Names are sorted by their length, so the very one is among the first behind the commands. */
const EXACT_NAME_ROWS = 50;

/** Who writes the whole name of a note, page or folder means that, in this order, and no other command. */
function findExactName(entries: QuickOpenRows, query: string): number {
  const name = foldText(query.trim());
  if (name === "") return 0;
  let seen = 0;
  let page: number | undefined;
  let folder: number | undefined;
  for (let at = 0; at < entries.length && seen < EXACT_NAME_ROWS; at++) {
    const entry = entries.at(at);
    if (!entry) continue;
    const { kind } = entry.target;
    if (kind !== "command") seen += 1;
    if ((kind === "command" && !entry.isPage) || foldText(entry.title) !== name) continue;
    if (kind === "command") page ??= at;
    // The notes of a page mostly lie in a folder of its name.
    else if (kind === "folder") folder ??= at;
    else return at;
  }
  return page ?? folder ?? 0;
}
