/*
 * Shows what was deleted as a virtual list and puts entries back, one at a time or all that are
 * selected. A reading of the trash lands in `arrived` and moves into `entries` once the pointer is
 * off the list; render then derives the rows from `entries` and the selected, busy and restored
 * keys. Both ways of restoring ask first where newer texts could be replaced, then go through
 * bringBack, which updates `entries` file by file. Around the page, openTrash reads the list again
 * after deletions in the vault.
 */
import { countOf, countUntilStop } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { announce } from "../../ui/kit/announce";
import { buildElement, shownText } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { createIcon, iconFromMarkup } from "../../ui/kit/icons";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { showToast } from "../../ui/kit/toast";
import { itemTypePresentation } from "../../ui/note/types/presentation";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { type VirtualRow, VirtualRows } from "../../ui/shell/navigation-drawer/virtual-rows";
import { mountVaultPage } from "../../ui/shell/vault-page";
import type { ReplacedByRestore, TrashEntry } from "../../ui/vault/data-layer/operations/history";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { requireVaultData } from "../../ui/vault/data-layer/workspace-scope";
import { fileChangesOf } from "../../ui/vault/index/file-changes";
import { describeEntry, keyOf, titleOf } from "./entry-text";
import { entriesOf, joinCopies, type TrashItem } from "./joined-copies";
import { listenForMarquees } from "./marquee";
import { askForOlderTexts, mayReplace } from "./older-texts";
import "./trash.css";

/** How long a restore or deletion of many entries may run ahead of the list. */
const REDRAW_MS = 100;

/** What the page needs of the vault. */
export interface TrashPorts {
  listTrash(): Promise<readonly TrashEntry[]>;
  /**
   * Gives the path the file came back under, which may differ from the old one. `keptAt` is passed
   * when several files come back as one item.
   */
  restoreTrashEntry(entry: TrashEntry, keptAt?: number): Promise<string>;
  whatRestoreReplaces(entry: TrashEntry): Promise<ReplacedByRestore | null>;
}

export async function mount(container: HTMLElement, ctx: PageContext): Promise<PageInstance> {
  ctx.setTitle("Trash");
  let reading: Promise<void> | undefined;
  const mounted = mountVaultPage(container, "Trash", (data) => {
    const trash = openTrash(container, ctx, data);
    // Only now: a deletion may end while the list is read.
    reading = trash.page.load();
    return trash;
  });
  // Holds the mount back until the first list is drawn or its failure is told. A failed listing
  // doesn't reject here, as load reports it itself.
  await reading;
  return mounted;
}

/** The page of one vault, which reads it again after each deletion there. */
function openTrash(container: HTMLElement, ctx: PageContext, data: VaultDataLayer) {
  const page = new TrashPage(container, requireVaultData);
  // A note that was deleted since the last visit has to be here.
  let isStale = false;
  let reloading: ReturnType<typeof setTimeout> | undefined;
  // Reads only if something was deleted since the last reading, so moving about costs nothing
  // otherwise.
  const comeBack = () => {
    if (isStale) void page.load();
    isStale = false;
  };
  const stopWatching = data.onVaultChange((event) => {
    if (!fileChangesOf(event).some(({ kind }) => kind === "deleted")) return;
    isStale = true;
    // Also at once when somebody deletes in the drawer or another pane, with the trash in view.
    clearTimeout(reloading);
    // Each deletion starts the wait anew, so a run of them ends in one reading. A page out of view
    // just stays stale until somebody navigates or focuses it.
    if (container.checkVisibility()) reloading = setTimeout(comeBack, REDRAW_MS);
  });
  const stopListening = ctx.onNavigate(comeBack);
  return {
    page,
    focus() {
      comeBack();
      page.focus();
    },
    destroy() {
      // A reading still waiting would otherwise start on a page that is gone.
      clearTimeout(reloading);
      stopWatching();
      stopListening();
      page.destroy();
    },
  };
}

/**
 * What one row looked like at one drawing. These are replaced, not changed, so comparing with the
 * row before tells what differs.
 */
interface Row extends VirtualRow {
  readonly entry: TrashItem;
  readonly isSelected: boolean;
  readonly isBusy: boolean;
  readonly isBack: boolean;
}

interface Failure {
  readonly title: string;
  readonly message: string;
}

/** What the vault keeps after deletions, to be put back. */
export class TrashPage {
  /**
   * Starts without a label, since render writes it with the number selected.
   */
  private readonly bulkButton = createButton({
    label: "",
    kind: "primary",
    onClick: () => void this.restoreSelected(),
    attributes: { "data-testid": "trash-bulk-restore" },
  });
  private readonly cancelButton = createButton({ label: "Cancel", onClick: () => this.cancelRestoring() });
  private readonly list = buildElement("div", {
    class: "trash-list",
    role: "list",
    "aria-label": "Deleted items",
    "data-testid": "trash-list",
  });
  private readonly status = buildElement("div", { class: "trash-status", role: "status" });
  private readonly rows: VirtualRows<Row>;
  private readonly stopMarquees: () => void;
  private readonly endStops: () => void;
  /**
   * Keys whose own restore is under way, including while its question is open.
   */
  private readonly busy = new Set<string>();
  /**
   * By key, in the order of the list. Setting a key again keeps its place.
   */
  private entries = new Map<string, TrashItem>();
  /** What was put back while the list was being read, which may still name it. */
  private restored = new Set<string>();
  /** Rows that are back and keep their place: under a pointer, the next one would slide into the next press. */
  private readonly back = new Set<string>();
  private isPointedAt = false;
  /** What was read meanwhile. */
  private arrived: readonly TrashItem[] | null = null;
  private selected = new Set<string>();
  private isRestoringAll = false;
  /**
   * Looked at between two items of a bulk restore.
   */
  private isCancelled = false;
  private isLoaded = false;
  private isDestroyed = false;
  private shown = new Map<string, Row>();
  private drawing: ReturnType<typeof setTimeout> | undefined;

  constructor(
    container: HTMLElement,
    private readonly vault: () => TrashPorts,
  ) {
    this.bulkButton.classList.add("trash-btn", "trash-btn--primary", "trash-bulk-restore");
    this.bulkButton.hidden = true;
    this.cancelButton.hidden = true;
    container.replaceChildren(
      buildElement(
        "div",
        { class: "trash-page" },
        buildElement(
          "header",
          { class: "trash-header" },
          buildElement(
            "div",
            { class: "trash-header-row" },
            buildElement("h1", { text: "Trash" }),
            this.cancelButton,
            this.bulkButton,
          ),
          buildElement("p", {
            class: "trash-subtitle",
            text: "Deleted notes and files. What went on another device, or was replaced by another version, is kept for 30 days. A restored note has its earlier texts in its History.",
          }),
        ),
        this.status,
        this.list,
      ),
    );
    this.rows = new VirtualRows<Row>({
      container: this.list,
      createRow: (row) => this.createRow(row),
      updateRow: (element, row, previous) => this.updateRow(element, row, previous),
    });
    const { list, rows } = this;
    // While the pointer is over the list, new readings wait and restored rows stay, until letGo.
    list.addEventListener("pointerenter", () => {
      this.isPointedAt = true;
    });
    list.addEventListener("pointerleave", () => this.letGo());
    this.endStops = joinTabStops(list, "input, button");
    this.stopMarquees = listenForMarquees({
      list,
      selected: () => this.selected,
      keysWithin: (top, bottom) => rows.within(top, bottom).map(({ key }) => key),
      select: (keys) => {
        // A bulk restore takes its items off the selection as it goes, so a new marquee must not
        // replace it meanwhile.
        if (this.isRestoringAll) return;
        this.selected = new Set(keys);
        this.render();
      },
    });
  }

  async load(): Promise<void> {
    if (!this.isLoaded) this.say("Loading…");
    const restored = new Set<string>();
    // A fresh set for each reading does two jobs: it gathers the keys restored while the list is
    // read, and being the same object or not shows whether a later reading has begun.
    this.restored = restored;
    let entries: readonly TrashItem[];
    try {
      entries = joinCopies(await this.vault().listTrash());
    } catch (error) {
      // The entries from before stay in the list; only the status text changes.
      if (!this.isDestroyed) this.say(`Failed to read trash: ${messageOf(error)}`);
      return;
    }
    // A later reading knows more.
    if (this.isDestroyed || restored !== this.restored) return;
    this.isLoaded = true;
    this.arrived = entries;
    // An empty list has no rows that could slide away under the pointer, so it is filled at once.
    if (!this.isPointedAt || this.entries.size === 0) this.takeArrived();
  }

  private takeArrived(): void {
    if (!this.arrived) return;
    const entries = this.arrived.map((entry) => [keyOf(entry), entry] as const);
    // The listing may have been made before these were restored, and would bring their rows back.
    this.entries = new Map(entries.filter(([key]) => !this.restored.has(key)));
    this.arrived = null;
    this.back.clear();
    // Keys that are gone would still count on the bulk button.
    this.selected = new Set([...this.selected].filter((key) => this.entries.has(key)));
    if (this.entries.size > 0) this.say("");
    else this.sayEmpty("What you delete waits here, in case you want it back.");
    this.render();
  }

  /** The pointer is elsewhere: the rows may move. */
  private letGo(): void {
    this.isPointedAt = false;
    if (this.arrived) {
      this.takeArrived();
    } else if (this.back.size > 0) {
      this.dropRestored();
      // Only when nothing is said, so that a message such as where the last file was restored
      // stays readable.
      if (this.entries.size === 0 && this.status.textContent === "") this.sayEmpty();
      this.render();
    }
  }

  private dropRestored(): void {
    for (const key of this.back) this.entries.delete(key);
    this.back.clear();
  }

  focus(): void {
    this.list.querySelector<HTMLElement>(".trash-row input")?.focus({ preventScroll: true });
  }

  destroy(): void {
    // Restores already begun go on. From here on render does nothing, and tell shows a toast
    // instead of writing to the status.
    this.isDestroyed = true;
    clearTimeout(this.drawing);
    this.stopMarquees();
    this.endStops();
    this.rows.dispose();
  }

  private say(text: string): void {
    this.status.textContent = text;
  }

  /** Says what went wrong, also to somebody who has closed the page meanwhile: what was begun there goes on. */
  private tell(text: string): void {
    if (this.isDestroyed) showToast({ message: text });
    else this.say(text);
  }

  private sayEmpty(text?: string): void {
    this.status.replaceChildren(createEmptyState({ icon: "delete", title: "Nothing in trash.", text }));
  }

  private sayDone(): void {
    if (this.entries.size > 0) this.say("");
    else this.sayEmpty();
  }

  /** Many entries go within a moment, and are drawn once. */
  private scheduleRender(): void {
    // The first call starts the timer and later ones join it, so a long bulk restore draws about
    // once per REDRAW_MS instead of once per item.
    this.drawing ??= setTimeout(() => this.render(), REDRAW_MS);
  }

  private render(): void {
    // This drawing covers whatever a scheduled one would have shown.
    clearTimeout(this.drawing);
    this.drawing = undefined;
    if (this.isDestroyed) return;
    const shown = new Map<string, Row>();
    for (const [key, entry] of this.entries) {
      const isBack = this.back.has(key);
      const state = { isSelected: this.selected.has(key), isBusy: this.isRestoringAll || this.busy.has(key), isBack };
      const before = this.shown.get(key);
      // A row with nothing new keeps its object. A bulk restore makes every row busy, so there
      // they all change at its start and end.
      const isSame =
        before?.entry === entry &&
        before.isSelected === state.isSelected &&
        before.isBusy === state.isBusy &&
        before.isBack === isBack;
      shown.set(key, isSame ? before : { key, shape: "entry", entry, ...state });
    }
    this.shown = shown;
    this.list.hidden = shown.size === 0;
    this.status.classList.toggle("trash-status--alone", shown.size === 0);
    this.rows.setRows([...shown.values()]);
    const count = this.selected.size;
    this.bulkButton.hidden = count === 0;
    this.bulkButton.disabled = this.isRestoringAll;
    this.cancelButton.hidden = !this.isRestoringAll;
    this.cancelButton.disabled = this.isCancelled;
    // The number falls while restoring, because bringBack deselects each item: of three, the first
    // drawing after one is done says "Restoring 2…".
    this.bulkButton.textContent =
      count === 0 ? "" : this.isRestoringAll ? `Restoring ${count}…` : `Bulk restore (${count})`;
  }

  private createRow(row: Row): HTMLElement {
    const element = buildElement(
      "div",
      { class: "trash-row", role: "listitem", "data-testid": "trash-row" },
      buildElement("input", {
        type: "checkbox",
        class: "trash-row-check",
        "data-testid": "trash-row-check",
        onChange: ({ currentTarget }) => this.tick(currentTarget as HTMLInputElement),
      }),
      buildElement("span", { class: "trash-row-icon", "aria-hidden": "true" }),
      buildElement(
        "div",
        { class: "trash-row-info" },
        buildElement("div", { class: "trash-row-title" }),
        buildElement("div", { class: "trash-row-meta" }),
      ),
      createButton({
        label: "Restore",
        small: true,
        // The key is read from the element at the press, not taken from `row`, because updateRow
        // may have given the element to another entry since.
        onClick: () => void this.restore(element.dataset.key ?? ""),
        attributes: { "data-testid": "trash-restore" },
      }),
    );
    element.querySelector("button")?.classList.add("trash-btn", "trash-btn--primary");
    // Without a previous row nothing is skipped, so this fills in the texts and the icon too.
    this.updateRow(element, row);
    return element;
  }

  private updateRow(element: HTMLElement, row: Row, previous?: Row): void {
    const check = element.querySelector("input")!;
    check.checked = row.isSelected;
    const button = element.querySelector("button")!;
    check.disabled = row.isBusy || row.isBack;
    button.disabled = row.isBusy || row.isBack;
    button.querySelector("span")!.textContent = row.isBack ? "Restored" : "Restore";
    const { entry } = row;
    // The rest depends on the entry alone. That includes the age, which is therefore not reckoned
    // anew when just the selection changes.
    if (entry === previous?.entry) return;
    const title = titleOf(entry);
    element.dataset.kind = entry.kind;
    element.dataset.key = row.key;
    check.setAttribute("aria-label", `Select ${title}`);
    element.querySelector("button")!.setAttribute("aria-label", `Restore ${title}`);
    const titleElement = element.querySelector<HTMLElement>(".trash-row-title")!;
    titleElement.textContent = shownText(title);
    titleElement.title = entry.originalPath ?? title;
    element.querySelector(".trash-row-meta")!.textContent = describeEntry(entry, Date.now());
    showIcon(element.querySelector<HTMLElement>(".trash-row-icon")!, entry);
  }

  private tick(check: HTMLInputElement): void {
    const key = check.closest<HTMLElement>(".trash-row")?.dataset.key ?? "";
    if (check.checked) this.selected.add(key);
    else this.selected.delete(key);
    this.render();
  }

  private async restore(key: string): Promise<void> {
    const entry = this.entries.get(key);
    // A second press, a bulk restore or a row that is already back ends here, so no entry is
    // restored twice at once.
    if (!entry || this.isRestoringAll || this.busy.has(key) || this.back.has(key)) return;
    // Both are taken before the row is disabled, which can cost it the focus, and before it may
    // leave the list.
    const hadFocus = this.rows.elementOf(key)?.contains(document.activeElement) ?? false;
    const index = this.rows.indexOf(key);
    this.busy.add(key);
    this.render();
    // Where nothing can be replaced, all files of the entry come back without a question. Null
    // means that nothing does.
    const wanted = mayReplace(entry) ? await this.ask([entry]) : new Set(entriesOf(entry));
    try {
      if (wanted) await this.restoreEntry(key, entry, wanted);
    } catch (error) {
      this.tell(`Restore failed: ${messageOf(error)}`);
    }
    this.busy.delete(key);
    this.render();
    // Whoever restores by the keyboard goes on at the next one, which another Enter doesn't bring back unasked.
    const next = this.rows.at(Math.min(this.back.has(key) ? index + 1 : index, this.rows.length - 1));
    // Focus that has gone elsewhere meanwhile, say to a field the person clicked, is left there.
    const isLost = document.activeElement === null || document.activeElement === document.body;
    if (hadFocus && isLost && next && !this.isDestroyed) this.rows.reveal(next.key)?.querySelector("input")?.focus();
  }

  private async restoreEntry(key: string, entry: TrashItem, wanted: ReadonlySet<TrashEntry>): Promise<void> {
    const { path, left } = await this.bringBack(key, entry, wanted);
    this.sayDone();
    // Compares the old path with the one given back. Version histories are told apart because they
    // get a message of their own below.
    const isBeside = entry.kind.endsWith("-trash") && entry.originalPath !== undefined && entry.originalPath !== path;
    if (left > 0) this.say(`Somebody has written in ${countOf(left, "file")} since then. Nothing changes there.`);
    else if (isBeside) this.say(`Restored as ${path}, since another file has the old name.`);
    // History doesn't know in which folder a note was.
    else if (entry.kind === "orphan-version") this.say(`Restored as ${path}.`);
    // The eye sees it at the row.
    else announce(`Restored ${titleOf(entry)}`);
  }

  /** Null when nothing is to come back. */
  private async ask(items: readonly TrashItem[]): Promise<ReadonlySet<TrashEntry> | null> {
    try {
      return await askForOlderTexts(items, (entry) => this.vault().whatRestoreReplaces(entry));
    } catch (error) {
      // A question that could not be prepared counts as a refusal, so nothing is replaced unasked.
      this.tell(`Restore failed: ${messageOf(error)}`);
      return null;
    }
  }

  /**
   * Gives the path of the first file that came back, and how many stay in the list. So does one that can't be brought back,
   * with those behind it.
   */
  private async bringBack(
    key: string,
    item: TrashItem,
    wanted: ReadonlySet<TrashEntry>,
  ): Promise<{ readonly path: string | undefined; readonly left: number }> {
    const entries = entriesOf(item);
    const coming = entries.filter((entry) => wanted.has(entry));
    const left = entries.filter((entry) => !wanted.has(entry));
    // Puts the remaining files under the item's old key, with the first of them as its face, so
    // the row keeps its place and its selection. An empty list changes nothing.
    const show = ([first, ...others]: readonly TrashEntry[]) => first && this.entries.set(key, { ...first, others });
    // The texts that go for them come into the trash as one, too.
    const keptAt = entries.length > 1 ? Date.now() : undefined;
    let path: string | undefined;
    for (const [at, entry] of coming.entries()) {
      // Done before each further file, so that a failure leaves exactly what isn't back yet. With
      // A, B and C, of which A and B are wanted, the row holds B and C while B is restored, and C
      // alone at the end.
      if (at > 0) show([...coming.slice(at), ...left]);
      // The joined copies are taken off, so the vault is handed one file at a time.
      const { others: _, ...single }: TrashItem = entry;
      const restored = await this.vault().restoreTrashEntry(single, keptAt);
      path ??= restored;
    }
    if (left.length > 0) show(left);
    else this.forget(key);
    // Also when some files stay. A failure throws before this line, so restoreSelected deselects
    // such an item itself.
    this.selected.delete(key);
    return { path, left: left.length };
  }

  private async restoreSelected(): Promise<void> {
    // The others are on their way already.
    const wanted = [...this.entries].filter(([key]) => this.selected.has(key) && !this.busy.has(key));
    if (this.isRestoringAll || wanted.length === 0) return;
    this.isRestoringAll = true;
    this.isCancelled = false;
    this.say("");
    this.render();
    // One question for the whole selection. The rows are already busy while it is open.
    const allowed = await this.ask(wanted.map(([, entry]) => entry));
    const failures: Failure[] = [];
    let left = wanted.length;
    for (const [key, entry] of allowed ? wanted : []) {
      if (this.isCancelled) break;
      // Counted down before the attempt, so `left` holds only the items that were not begun, and
      // failures are counted apart.
      left -= 1;
      try {
        await this.bringBack(key, entry, allowed!);
      } catch (error) {
        failures.push({ title: titleOf(entry), message: messageOf(error) });
        // Failed items leave the selection, while those a cancellation spared stay in it for
        // another press.
        this.selected.delete(key);
      }
      this.scheduleRender();
    }
    this.isRestoringAll = false;
    // Refused: the selection stays as it was.
    if (!allowed) return this.render();
    const [first] = failures;
    // Of 5 items, cancelled after 3 with one failure, 2 are left and 5 - 2 - 1 = 2 were restored.
    const restored = wanted.length - left - failures.length;
    const outcome = [
      left > 0 && `Restored ${countUntilStop(restored, countOf(wanted.length, "item"))}.`,
      first && failures.length === 1 && `Restore failed for ${first.title}: ${first.message}`,
      first &&
        failures.length > 1 &&
        `${failures.length} items could not be restored. The first is “${first.title}”: ${first.message}`,
    ].filter(Boolean);
    if (outcome.length > 0) this.tell(outcome.join(" "));
    else this.sayDone();
    this.render();
  }

  /** What is on its way comes back whole. */
  private cancelRestoring(): void {
    // The loop sees this before its next item, so the current one is finished, joined copies
    // included. The button is disabled until then.
    this.isCancelled = true;
    this.render();
  }

  private forget(key: string): void {
    // A reading that is under way may still list the entry; takeArrived leaves out what is noted
    // here.
    this.restored.add(key);
    // Added before the sizes are compared below, so that the last row counts itself. Once all rows
    // are back, they go together even under the pointer.
    this.back.add(key);
    // The last one leaves nothing that could slide.
    if (!this.isPointedAt || this.back.size === this.entries.size) this.dropRestored();
  }
}

/**
 * Two kinds have an icon of their own. The others show that of their item type, and count as a
 * note when the type is missing.
 */
function showIcon(element: HTMLElement, { kind, type }: TrashEntry): void {
  if (kind === "sync-trash") element.replaceChildren(createIcon("archive"));
  else if (kind === "saved-view-trash") element.replaceChildren(createIcon("search"));
  else element.replaceChildren(iconFromMarkup(itemTypePresentation({ type: type || "note" }, 16).icon));
}
