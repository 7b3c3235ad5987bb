/*
 * Queries a port for the references to some targets, a page at a time, and draws them as rows
 * grouped by owner. Refreshes come from the constructor, from change reports, from buttons and
 * from the caller; they don't overlap, and one asked for meanwhile runs afterwards. A row's view
 * is kept as long as its data stays equal, so loaded previews, focus and open state outlast a
 * refresh. Switching the panel off stops the previews, and destroying it aborts the signal that
 * late answers are checked against.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { ReferenceDetailSession } from "../../vault/references/detail-session";
import type { ReferenceQueryResult, ReferenceQueryRow, ReferenceTarget } from "../../vault/references/records";
import type { OpenReference, ReferencesPanelPorts } from "./ports";
import { PreviewLoads } from "./preview-loads";
import { ReferenceRowView } from "./reference-row";
import { createRepairReview } from "./repair-review";
import type { RowHost } from "./row-host";
import { referenceCheckStatusText } from "./wording";
import "./references-panel.css";

const PAGE_SIZE = 50;
/** How long backlinks wait for further changes: they stand beside a text that is being written. */
const BACKLINKS_DELAY_MS = 300;

export interface FileReferencesPanelOptions {
  /** Whose references are shown. A function is asked at every refresh. */
  readonly targets?: readonly ReferenceTarget[] | (() => readonly ReferenceTarget[]);
  /** References of these files are left out, as when they are about to be deleted. */
  readonly deletedOwnerPaths?: readonly string[];
  readonly onOpen?: OpenReference;
  /**
   * Called with each result that arrives while the panel lives, even if the rows are the same as
   * before; not after a failed query.
   */
  readonly onChange?: (result: ReferenceQueryResult) => void;
  /** For the backlinks of a note: rows alone. */
  readonly backlinks?: boolean;
  readonly flat?: boolean;
  /**
   * Unless given, the opposite of backlinks. Without it the status text is empty and the retry
   * button stays hidden.
   */
  readonly statusLine?: boolean;
}

export interface FileReferencesPanel {
  readonly el: HTMLElement;
  refresh(): Promise<void>;
  /** Searches the vault once more, then refreshes. */
  retry(): Promise<void>;
  getSnapshot(): ReferenceQueryResult | null;
  /** A panel out of use loads nothing. */
  setActive(active: boolean): void;
  destroy(): void;
}

/** Shows which files refer to some notes or files. */
export function createFileReferencesPanel(
  ports: ReferencesPanelPorts,
  options: FileReferencesPanelOptions = {},
): FileReferencesPanel {
  return new ReferencesPanel(ports, options);
}

class ReferencesPanel implements FileReferencesPanel {
  readonly el: HTMLElement;
  private readonly status = buildElement("p", { class: "file-references-status", role: "status" });
  private readonly retryButton = createButton({
    label: "Retry checking references",
    small: true,
    onClick: () => void this.retryFromButton(),
  });
  private readonly actions = buildElement("div", { class: "file-references-actions" }, this.retryButton);
  private readonly diagnostics = buildElement("details", { class: "file-references-diagnostics", hidden: true });
  private readonly repair = buildElement("div", { class: "file-references-repair" });
  private readonly list = buildElement("div", { class: "file-references-list" });

  private readonly isBacklinks: boolean;
  private readonly hasStatusLine: boolean;
  private readonly loads = new PreviewLoads();
  private readonly details: ReferenceDetailSession | null;
  private readonly abort = new AbortController();
  private readonly host: RowHost;
  private readonly rows = new Map<string, ReferenceRowView>();
  /**
   * Groups start open and rows start closed, so the exceptions are kept: closed groups here, open
   * rows below. Both outlive the views, which come and go.
   */
  private readonly closedGroups = new Set<string>();
  private readonly openRows = new Set<string>();
  private readonly unsubscribe: readonly (() => void)[];
  private snapshot: ReferenceQueryResult | null = null;
  private offset = 0;
  private targetsKey = "";
  /**
   * What the list shows, as JSON; null makes the next render draw even if the rows are equal.
   */
  private rowsKey: string | null = null;
  private isActive = true;
  private isRefreshing = false;
  private isRefreshWanted = false;
  private refreshTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly ports: ReferencesPanelPorts,
    private readonly options: FileReferencesPanelOptions,
  ) {
    this.isBacklinks = options.backlinks === true;
    this.hasStatusLine = options.statusLine ?? !this.isBacklinks;
    const { canvasDetail } = ports;
    this.details = canvasDetail
      ? new ReferenceDetailSession({ canvasDetail: (row, how = {}) => canvasDetail.call(ports, row, how) })
      : null;
    const { details, abort } = this;
    this.host = {
      ports,
      isFlat: options.flat ?? this.isBacklinks,
      onOpen: options.onOpen,
      loads: this.loads,
      signal: abort.signal,
      // Alive is asked before a late answer is used, active before new work begins: a panel that
      // is switched off still takes in query results but starts no previews.
      isAlive: () => !abort.signal.aborted,
      isActive: () => !abort.signal.aborted && this.isActive,
      loadDetail: details && ((row) => details.load(row, { signal: abort.signal })),
    };
    this.el = buildElement("div", { class: "file-references" }, [
      this.status,
      this.actions,
      this.diagnostics,
      this.repair,
      this.list,
    ]);
    this.actions.hidden = true;
    this.showStatus("Checking references…");
    // Subscribed before the first refresh, so that a change during it is noted and leads to a
    // repeat.
    this.unsubscribe = [
      ports.onReferencesChanged(() => this.followChange()),
      ports.onDetailsChanged(() => this.refreshDetails(true)),
    ];
    void this.refresh();
  }

  getSnapshot(): ReferenceQueryResult | null {
    return this.snapshot;
  }

  /**
   * Three calls during one run lead to a single further run. Those calls return at once, without
   * waiting for it; the running call waits for both. A failed query is shown, not thrown.
   */
  async refresh(): Promise<void> {
    if (!this.isAlive()) return;
    if (this.isRefreshing) {
      this.isRefreshWanted = true;
      return;
    }
    this.isRefreshing = true;
    try {
      await this.load();
    } catch (error) {
      if (this.isAlive()) this.showFailure(error);
    }
    this.isRefreshing = false;
    if (!this.isRefreshWanted) return;
    this.isRefreshWanted = false;
    await this.refresh();
  }

  async retry(): Promise<void> {
    await this.ports.checkAgain();
    await this.refresh();
  }

  setActive(active: boolean): void {
    if (active === this.isActive || !this.isAlive()) return;
    this.isActive = active;
    if (active) {
      // Switching off dropped the watched elements. Without a forced render, equal rows would stay
      // unwatched and load nothing.
      this.rowsKey = null;
      this.details?.invalidate();
      void this.refresh();
      return;
    }
    this.loads.unwatchAll();
    // Outdates answers on their way and marks the texts as not shown, without loading anew.
    this.refreshDetails(false);
  }

  destroy(): void {
    if (!this.isAlive()) return;
    // Comes first: from here on, queries still awaited find the panel gone and draw nothing.
    this.abort.abort();
    clearTimeout(this.refreshTimer);
    for (const remove of this.unsubscribe) remove();
    this.loads.unwatchAll();
    this.dropRows();
    this.details?.destroy();
  }

  private isAlive(): boolean {
    return !this.abort.signal.aborted;
  }

  private async load(): Promise<void> {
    const { ports, options } = this;
    const targets = typeof options.targets === "function" ? options.targets() : (options.targets ?? []);
    const targetsKey = JSON.stringify(targets);
    // New targets begin on their first page: a panel at offset 50 for one note asks from offset 0
    // for the next. The views of the old rows are of no more use and are disposed.
    if (targetsKey !== this.targetsKey) {
      this.targetsKey = targetsKey;
      this.offset = 0;
      this.rowsKey = null;
      this.details?.invalidate();
      this.dropRows();
    }
    const { deletedOwnerPaths = [] } = options;
    const query = { cached: true, deletedOwnerPaths, offset: this.offset, limit: PAGE_SIZE };
    const result = await ports.getFileReferences(targets, query);
    if (!this.isAlive()) return;
    this.snapshot = result;
    const { count, sourceCount, status } = result;
    const found = `${countOf(count, "reference")} from ${countOf(sourceCount, "source")}.`;
    this.showStatus(`${found} ${referenceCheckStatusText(status)}`.trim());
    this.actions.hidden = !this.hasStatusLine || status.state === "ready" || status.state === "indexing";
    this.render(result);
    options.onChange?.(result);
    if (this.isBacklinks) return;
    await this.showDiagnostics();
    await this.showRepair();
  }

  private showStatus(text: string): void {
    this.status.hidden = !this.hasStatusLine;
    const shown = this.hasStatusLine ? text : "";
    // The same text again would be read out again.
    if (this.status.textContent !== shown) this.status.textContent = shown;
  }

  private showFailure(error: unknown): void {
    console.warn("The references of a file can't be shown:", error);
    for (const element of [this.list, this.diagnostics, this.repair]) element.replaceChildren();
    this.diagnostics.hidden = true;
    this.dropRows();
    // So that the same rows are drawn again once a query succeeds, since the list was emptied.
    this.rowsKey = null;
    this.showStatus("Couldn’t check references. Retry when the vault is available.");
    this.actions.hidden = !this.hasStatusLine;
  }

  private async retryFromButton(): Promise<void> {
    this.retryButton.disabled = true;
    try {
      await this.retry();
    } catch {
      // Refreshing shows its own failures, so what ends here is a failure of the renewed search.
      this.showStatus("Couldn’t finish checking references. Retry when the vault is available.");
    }
    this.retryButton.disabled = false;
  }

  private render({ rows, status, hasMore }: ReferenceQueryResult): void {
    // An empty page says more once the check is through.
    const rowsKey = JSON.stringify([rows, hasMore, rows.length === 0 && status.state]);
    // Equal rows leave the page untouched, with its scroll position, focus and loaded previews.
    if (rowsKey === this.rowsKey) return;
    this.rowsKey = rowsKey;
    this.loads.unwatchAll();
    // Noted before the list is replaced, which takes the focus away. If the same element comes
    // back, it gets the focus; otherwise the place leads to its successor.
    const focused = this.list.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    const place = focused?.closest<HTMLElement>("[data-place]")?.dataset["place"];

    const groups = new Map<string, ReferenceQueryRow[]>();
    // A map keeps the order in which groups first appear: rows of a, b and a again give group a
    // with two rows, then b.
    for (const row of rows) groups.set(groupKey(row), [...(groups.get(groupKey(row)) ?? []), row]);
    const shown = new Map(rows.map((row) => [JSON.stringify(row), this.rowView(row)]));
    const sections = [...groups].map(([key, members]) => {
      const elements = members.map((row) => shown.get(JSON.stringify(row))!.element);
      return this.groupSection(key, members[0]!, elements);
    });
    for (const [key, view] of this.rows) {
      if (shown.has(key)) continue;
      view.dispose();
      this.rows.delete(key);
    }
    // While a check is still running more may turn up, so the list says nothing yet.
    if (rows.length === 0 && status.state === "ready") {
      sections.push(buildElement("p", { class: "backlinks-empty", text: "No incoming references" }));
    }
    // In one step, so that the page keeps its place.
    this.list.replaceChildren(...sections, ...this.pager(hasMore));
    // After the rows are in the page: without an observer the loaders run at once, and they leave
    // elements outside the page alone.
    for (const view of shown.values()) view.watch();

    if (focused && this.list.contains(focused)) focused.focus({ preventScroll: true });
    else if (place !== undefined) this.focusPlace(place);
  }

  private rowView(row: ReferenceQueryRow): ReferenceRowView {
    // The revision is part of this key, so a written file gets a fresh view and its preview loads
    // anew.
    const key = JSON.stringify(row);
    const known = this.rows.get(key);
    if (known) return known;
    // A row stays open while its file is written.
    const openKey = JSON.stringify({ ...row, revision: "" });
    const view = new ReferenceRowView(this.host, row, this.openRows.has(openKey), (isOpen) => {
      if (isOpen) this.openRows.add(openKey);
      else this.openRows.delete(openKey);
    });
    // The focus is found again by this place, as it outlasts a new revision.
    view.element.dataset["place"] = openKey;
    this.rows.set(key, view);
    return view;
  }

  /**
   * The title opens the first row of the group, whereas a click elsewhere on the summary folds it.
   */
  private groupSection(key: string, first: ReferenceQueryRow, rows: readonly HTMLElement[]): HTMLElement {
    const title = buildElement("button", {
      type: "button",
      class: "backlink-title",
      "data-place": key,
      text: (first.kind === "import-source" && first.label) || first.source.title,
      onClick: (event) => {
        // The summary around it would close the group.
        event.preventDefault();
        event.stopPropagation();
        this.options.onOpen?.(first);
      },
    });
    const section = buildElement(
      "details",
      { class: "backlink-group", open: !this.closedGroups.has(key) },
      buildElement("summary", {}, title),
      rows,
    );
    section.addEventListener("toggle", () => {
      if (section.open) this.closedGroups.delete(key);
      else this.closedGroups.add(key);
    });
    return section;
  }

  /** A row whose file was written has a new element, and the keyboard goes on from there. */
  private focusPlace(place: string): void {
    const elements = [...this.list.querySelectorAll<HTMLElement>("[data-place]")];
    const element = elements.find((candidate) => candidate.dataset["place"] === place);
    // A group's title is itself the button to focus; a row gives its summary or first button.
    const control = element?.matches("button") ? element : element?.querySelector<HTMLElement>("summary, button");
    control?.focus({ preventScroll: true });
  }

  private pager(hasMore: boolean): HTMLElement[] {
    // At offset 50 the buttons lead to 0 and 100. The rows key doesn't hold the offset, so it is
    // cleared: two pages with equal rows would otherwise keep the old buttons.
    const turn = (label: string, offset: number) =>
      createButton({
        label,
        kind: "quiet",
        small: true,
        onClick: () => {
          this.offset = offset;
          this.rowsKey = null;
          void this.refresh();
        },
      });
    const buttons = [
      ...(this.offset > 0 ? [turn("Previous", Math.max(0, this.offset - PAGE_SIZE))] : []),
      ...(hasMore ? [turn("Next", this.offset + PAGE_SIZE)] : []),
    ];
    return buttons.length > 0 ? [buildElement("div", { class: "file-references-actions" }, buttons)] : [];
  }

  private async showDiagnostics(): Promise<void> {
    const found = await this.ports.diagnostics();
    if (!this.isAlive()) return;
    this.diagnostics.hidden = found.length === 0;
    this.diagnostics.replaceChildren(
      buildElement("summary", { text: "Files that could not be fully checked" }),
      ...found.map(({ source, reason }) =>
        buildElement("p", {
          text: `${source.title}: ${reason === "unreadable" ? "could not read file" : "unsupported content"}`,
        }),
      ),
    );
  }

  /**
   * Catches its own failures, so that a record that can't be read costs a message in its box and
   * not the list of references.
   */
  private async showRepair(): Promise<void> {
    try {
      const record = await this.ports.getFileReferenceRepair();
      if (!this.isAlive()) return;
      const isPending = record && record.stage !== "complete";
      this.repair.replaceChildren(...(isPending ? [createRepairReview(record, this.ports, () => this.refresh())] : []));
    } catch {
      if (this.isAlive()) this.repair.textContent = "The reference repair record could not be read.";
    }
  }

  /**
   * Details go stale at once, the query may wait. For backlinks each change restarts the delay:
   * changes at 0, 200 and 400 ms lead to one refresh at 700 ms.
   */
  private followChange(): void {
    this.details?.invalidate();
    if (!this.isBacklinks) {
      void this.refresh();
      return;
    }
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => void this.refresh(), BACKLINKS_DELAY_MS);
  }

  private refreshDetails(reload: boolean): void {
    this.details?.invalidate();
    for (const view of this.rows.values()) view.refreshDetail(reload);
  }

  /**
   * Open rows are remembered apart from the views, so a row that comes back is open again.
   */
  private dropRows(): void {
    for (const view of this.rows.values()) view.dispose();
    this.rows.clear();
  }
}

/** References of one note stand together, whichever of its files holds them. Routines stand alone. */
function groupKey({ source, kind, locator }: ReferenceQueryRow): string {
  // Two routines in r.json become "r.json:Bank" and "r.json:Shop", while a note and its canvas
  // share the note's path.
  return kind === "import-source" ? `${source.ownerPath}:${locator}` : source.ownerPath;
}
