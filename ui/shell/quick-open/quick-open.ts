import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { rememberFocus } from "../../kit/focus-place";
import { createIcon } from "../../kit/icons";
import { openKeyLayer } from "../../kit/key-layers";
import { foldPath, joinRows, pathsOf, queryTerms, typedName } from "../../search/title-entries";
import { isSameEntry, isSearchQuery, matchesCommand, type QuickOpenEntry, type QuickOpenRows } from "./entries";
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
  /** Where a note is said to lie: in its folder, or more where another note there has its title. */
  placeOf?(noteId: string, folder: string): string;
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
  const overlay = new QuickOpenOverlay(ports);
  return { open: () => overlay.open(), close: () => overlay.close(), refresh: () => overlay.refresh() };
}

class QuickOpenOverlay implements QuickOpen {
  private readonly list = createResultList({
    id: "quick-open-results",
    onChoose: (entry) => this.choose(entry),
    placeOf: (noteId, folder) => this.ports.placeOf?.(noteId, folder) ?? folder,
  });
  private readonly input = buildElement("input", {
    id: "quick-open-input",
    type: "text",
    role: "combobox",
    placeholder: "Search notes, folders, favourites…",
    "aria-label": "Quick Open",
    "aria-controls": this.list.element.id,
    "aria-expanded": "true",
    "aria-autocomplete": "list",
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => this.build(),
  });
  private readonly footer = buildElement("button", {
    type: "button",
    class: "qo-footer",
    text: "Shift+Enter or click here to open in Search",
    onClick: () => this.handOver(),
  });
  private readonly dialog = buildElement(
    "div",
    { id: "quick-open-dialog", role: "dialog", "aria-modal": "true", "aria-label": "Quick Open" },
    buildElement("div", { class: "qo-field" }, createIcon("search"), this.input),
    this.list.element,
  );
  private readonly overlay = buildElement(
    "div",
    {
      id: "quick-open-overlay",
      hidden: true,
      onMousedown: (event) => {
        if (event.target !== this.overlay) return;
        event.preventDefault();
        this.close();
      },
    },
    this.dialog,
  );
  /** The rows are those of an earlier text. */
  private isOutdated = false;
  /** Enter came before the rows did, and means the best match. */
  private isConfirmed = false;
  /** Somebody has gone to another row than the best match. */
  private isBrowsing = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Counts the searches. The answer to an earlier one is dropped. */
  private searches = 0;
  private leave = () => {};

  constructor(private readonly ports: QuickOpenPorts) {
    document.body.append(this.overlay);
  }

  open(): void {
    if (!this.overlay.hidden) return;
    const restoreFocus = rememberFocus();
    const leaveKeys = openKeyLayer({ element: this.overlay, handleKey: (event) => this.handleKey(event) });
    this.leave = () => {
      leaveKeys();
      restoreFocus();
    };
    this.overlay.hidden = false;
    this.input.value = "";
    this.input.focus();
    this.build();
  }

  close(): void {
    if (this.overlay.hidden) return;
    clearTimeout(this.timer);
    this.overlay.hidden = true;
    this.list.show([]);
    this.leave();
  }

  private build(): void {
    clearTimeout(this.timer);
    this.isConfirmed = false;
    this.isBrowsing = false;
    this.isOutdated = this.waitsForVault(() => this.fill());
    if (!this.isOutdated) this.fill();
  }

  /** Right after a start much of a large vault isn't read yet. Nobody's key waits for that. */
  private waitsForVault(then: () => void): boolean {
    const query = this.input.value;
    const rest = queryTerms(query).length > 0 ? this.ports.vaultEntries()?.readRest() : null;
    void rest?.then(() => {
      if (!this.overlay.hidden && this.input.value === query) then();
    });
    return Boolean(rest);
  }

  private fill(): void {
    const query = this.input.value;
    const { searchVault } = this.ports;
    const isSearch = isSearchQuery(query);
    const entries = searchVault && isSearch ? [] : this.localEntries(query);
    if (entries.length > 0 || !searchVault || !query.trim()) {
      this.show(entries);
      return;
    }
    // What no name holds may stand in a text. Enter must not open what was found before.
    if (!isSearch) this.showSearching();
    this.isOutdated = true;
    this.timer = setTimeout(() => void this.search(query, searchVault), SEARCH_DELAY_MS);
  }

  private localEntries(query: string): QuickOpenRows {
    const terms = queryTerms(query);
    const known = this.ports.vaultEntries();
    if (terms.length === 0) {
      const recent = this.ports.recentEntries();
      const shown = new Set(recent.map(({ id }) => id));
      return [...recent, ...(known?.lastChanged().filter(({ id }) => !shown.has(id)) ?? [])];
    }
    const isNamed = ({ title }: QuickOpenEntry) => matchesCommand({ title }, terms);
    // What is called so stands before what has to do with it.
    const commands = this.ports
      .commands()
      .filter((command) => matchesCommand(command, terms))
      .sort((a, b) => Number(isNamed(b)) - Number(isNamed(a)));
    return joinRows([commands, known?.refresh().match(terms) ?? []]);
  }

  private async search(query: string, searchVault: NonNullable<QuickOpenPorts["searchVault"]>): Promise<void> {
    this.showSearching();
    const count = ++this.searches;
    let found: QuickOpenRows;
    let excerpts = false;
    let failure: string | null = null;
    try {
      const entries = await searchVault(query, SEARCH_LIMIT);
      found = entries;
      excerpts = entries.some(({ excerpt }) => excerpt);
    } catch (error) {
      console.warn("[quick-open] the search failed", error);
      found = this.localEntries(query);
      failure = messageOf(error);
    }
    // What was typed meanwhile has a search of its own.
    if (this.overlay.hidden || this.input.value !== query || count !== this.searches) return;
    this.show(found, { excerpts });
    if (failure !== null && found.length === 0) this.list.showMessage(`The search failed: ${failure}`);
  }

  private showSearching(): void {
    this.list.showMessage("Searching…");
    this.showFooter();
    this.markActive();
  }

  private show(entries: QuickOpenRows, shown: ShownRows = {}): void {
    this.isOutdated = false;
    this.list.show(entries, { first: findExactName(entries, this.input.value), ...shown });
    this.showFooter();
    this.markActive();
    if (this.isConfirmed) this.confirm();
  }

  private confirm(): void {
    // Right after a start, what is meant may still be on its way.
    const isArriving = !this.list.active && (this.ports.vaultEntries()?.isArriving ?? true);
    this.isConfirmed = this.isOutdated || isArriving;
    if (!this.isOutdated && this.list.active) this.choose(this.list.active);
  }

  private showFooter(): void {
    if (this.input.value.trim() && this.ports.canOpenSearch()) this.dialog.append(this.footer);
    else this.footer.remove();
  }

  private markActive(): void {
    this.input.setAttribute("aria-activedescendant", this.list.activeId);
  }

  private choose(entry: QuickOpenEntry): void {
    this.close();
    void this.ports.run(entry);
  }

  private handOver(): void {
    const query = this.input.value.trim();
    if (!query || !this.ports.canOpenSearch()) return;
    this.close();
    this.ports.openSearch(query);
  }

  private handleKey(event: KeyboardEvent): void {
    const act = this.actionOf(event);
    if (!act) return;
    event.preventDefault();
    // The window's own shortcuts would see the same key once the list is closed.
    event.stopPropagation();
    act();
  }

  private actionOf(event: KeyboardEvent): (() => void) | undefined {
    if (this.ports.isToggleKey(event)) return () => this.close();
    const onFooter = event.target === this.footer;
    switch (event.key) {
      case "ArrowDown":
        return () => this.move(1);
      case "ArrowUp":
        return () => this.move(-1);
      case "PageDown":
        return () => this.move(this.list.pageSize);
      case "PageUp":
        return () => this.move(-this.list.pageSize);
      case "Enter":
        if (event.shiftKey || onFooter) return () => this.handOver();
        return () => this.confirm();
      case "Escape":
        return () => this.close();
      case "Tab":
        // Between the input and the footer; the rows have the arrows.
        return () => (onFooter || !this.footer.isConnected ? this.input : this.footer).focus();
      default:
        return undefined;
    }
  }

  private move(by: number): void {
    this.isBrowsing = true;
    this.list.moveActive(by);
    this.markActive();
  }

  refresh(): void {
    if (this.overlay.hidden || isSearchQuery(this.input.value) || this.waitsForVault(() => this.refresh())) return;
    const entries = this.localEntries(this.input.value);
    if (entries.length > 0 || !this.ports.searchVault) {
      clearTimeout(this.timer);
      this.searches += 1;
      this.show(entries, this.keptPlace(entries));
    }
    // Without a name that fits, the list holds what was found in the texts. There may be more of them now.
    else if (!this.isOutdated && !this.list.active) this.fill();
  }

  /** Whoever looks through the list stays at the same row, wherever the vault's changes have moved it. */
  private keptPlace(entries: QuickOpenRows): ShownRows {
    const { active } = this.list;
    if (!active || (!this.isBrowsing && this.list.element.scrollTop === 0)) return {};
    for (let first = 0; first < Math.min(entries.length, KEPT_ROWS); first++) {
      if (isSameEntry(active, entries.at(first))) return { first, inPlace: true };
    }
    return {};
  }
}

/** Nobody goes further down by keys, and a large vault has many more. */
const KEPT_ROWS = 500;

/** Names are sorted by their length, so the very one is among the first behind the commands. */
const EXACT_NAME_ROWS = 50;

/** Who writes the whole name or path of a note, page or folder means that, in this order, and no other command. */
function findExactName(entries: QuickOpenRows, query: string): number {
  const name = foldPath(typedName(query));
  if (name === "") return 0;
  const isMeant = (entry: QuickOpenEntry) =>
    foldPath(entry.title) === name || (name.includes("/") && pathsOf(entry).includes(name));
  let seen = 0;
  let page: number | undefined;
  let folder: number | undefined;
  for (let at = 0; at < entries.length && seen < EXACT_NAME_ROWS; at++) {
    const entry = entries.at(at);
    if (!entry) continue;
    const { kind } = entry.target;
    if (kind !== "command") seen += 1;
    if ((kind === "command" && !entry.isPage) || !isMeant(entry)) continue;
    if (kind === "command") page ??= at;
    // The notes of a page mostly lie in a folder of its name.
    else if (kind === "folder") folder ??= at;
    else return at;
  }
  return page ?? folder ?? 0;
}
