/*
 * Shows a note's kept versions and property changes in a panel beside the text, and can bring an
 * earlier version back. The factory holds at most one panel, which moves between two tabbed lists
 * and the details opened from them. Each view takes a new number, draws a first state, loads from
 * the data layer, and draws the result only if its number is still the current one. Restoring
 * first saves what was typed, then replaces the text, closes the panel and has the page reopen the
 * note.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createIconButton } from "../../ui/kit/controls";
import { copyTextAction } from "../../ui/kit/copy-text-action";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { keepTyping } from "../../ui/kit/keep-typing";
import { markRecentlyCreatedNote, whenNewNoteSettles } from "../../ui/kit/new-note-focus";
import { restoreAgreedVersion } from "../../ui/note-actions/agree-to-restore";
import { formatHistoryTime, versionSourceLabel } from "../../ui/note-actions/history-text";
import { acquireNoteSession } from "../../ui/note-session/note-sessions";
import type { HistoryVersion } from "../../ui/vault/data-layer/operations/history";
import { offersChange } from "../../ui/vault/data-layer/workspace/workspace-policies";
import { notePath } from "../../ui/vault/index/path-rules";
import type { NoteExtraFactory, NoteScene } from "./contracts";
import { createRunDetails, loadPropertyHistory } from "./property-history";
import "./history-panel.css";

/** The note's earlier texts in a panel beside it, to read and to bring back. */
export const createHistory: NoteExtraFactory = (scene) => {
  // Null while the panel is closed. The History button reads its on state from this.
  let panel: HistoryPanel | null = null;
  // The panel gets this function too, so Escape, its close button and a finished restore all clear
  // the field and redraw the History button.
  const close = () => {
    panel?.destroy();
    panel = null;
    scene.refreshActions();
  };
  return {
    actions: [
      {
        label: "History",
        icon: "history",
        inBar: true,
        isOn: () => panel !== null,
        run() {
          if (panel) return close();
          panel = new HistoryPanel(scene, close);
          scene.refreshActions();
        },
      },
    ],
    // Unlike close, this redraws no buttons, because the note itself is going.
    dispose() {
      panel?.destroy();
      panel = null;
    },
  };
};

/** In a narrower page the panel would leave too little of the text, so it lies over it. In pixels. */
const ROOM = 800;

const TABS = [
  ["versions", "Version History"],
  ["properties", "Property History"],
] as const;
/**
 * Derived from the table above, so it is "versions" or "properties" and follows a change there.
 */
type Tab = (typeof TABS)[number][0];

class HistoryPanel {
  private readonly element: HTMLElement;
  private readonly resized: ResizeObserver;
  /** Counts the views. What was loaded for an earlier one is dropped. */
  private view = 0;
  /** From what is being read back to the list. */
  private goBack: (() => void) | null = null;
  /**
   * Undoes the joined tab stops of the last version list. Does nothing until there has been one.
   */
  private endStops = () => {};
  /** The versions that are listed now. Null while something else is shown. */
  private list: HTMLElement | null = null;
  private readonly stopFollowing: () => void;

  constructor(
    private readonly scene: NoteScene,
    private readonly close: () => void,
  ) {
    this.element = buildElement("aside", {
      class: "history-panel history-panel--open",
      "aria-label": "History",
      tabindex: "-1",
      onKeydown: (event) => {
        // A key that something inside the panel has already handled is left alone. Otherwise
        // Escape goes one step at a time: from a version to the list, and from the list out of the
        // panel. It is stopped here so that nothing further out acts on it as well.
        if (event.key !== "Escape" || event.defaultPrevented) return;
        event.preventDefault();
        event.stopPropagation();
        if (this.goBack) this.goBack();
        else this.leave();
      },
    });
    scene.layout.append(this.element);
    // A width of 799 lays the panel over the text, and 800 leaves it beside. A missing entry
    // counts as wide enough. The observer also reports once when observing begins, which sets the
    // first state.
    this.resized = new ResizeObserver(([entry]) =>
      this.element.classList.toggle("history-panel--over", (entry?.contentRect.width ?? ROOM) < ROOM),
    );
    this.resized.observe(scene.layout);
    this.stopFollowing = scene.data.onVersionKept((noteId) => noteId === scene.noteId && void this.takeInVersions());
    void this.showVersionList();
  }

  destroy(): void {
    // Makes the number of each load still under way outdated, so that none draws into the removed
    // panel.
    this.view += 1;
    this.stopFollowing();
    this.endStops();
    this.resized.disconnect();
    // The layout belongs to the page and outlives the panel, so its class has to be taken off
    // here.
    this.markReading(false);
    this.element.remove();
  }

  private markReading(isReading: boolean): void {
    this.element.classList.toggle("history-panel--reading", isReading);
    this.scene.layout.classList.toggle("notes-layout--reads-version", isReading);
  }

  private leave(): void {
    this.close();
    // Removing the panel takes the focused element with it, so the keys are given back to the
    // note.
    this.scene.pane.focus();
  }

  private show(header: ElementChild, ...content: ElementChild[]): void {
    // Cleared at each view, so that newly kept versions are not added to a list no longer shown.
    // The version list sets the field again after it is drawn.
    this.list = null;
    // Asked before the content is replaced, because the focused tab is removed with it.
    const wasOnTab = this.isOnTab;
    const closeButton = createIconButton({ label: "Close history", icon: "close", onClick: () => this.leave() });
    const body = buildElement("div", { class: "history-body" }, ...content);
    this.element.replaceChildren(buildElement("div", { class: "history-header" }, header, closeButton), body);
    // Only the text of a version puts such an element directly into the body. Lists, errors and
    // loading lines therefore end the reading state.
    this.markReading(body.querySelector(":scope > .history-content") !== null);
    if (wasOnTab) this.element.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus();
  }

  /** Whoever goes from list to list by their tabs stays there. */
  private get isOnTab(): boolean {
    return this.element.querySelector('[role="tab"]:focus') !== null;
  }

  private showList(active: Tab, ...content: ElementChild[]): void {
    // With two tabs, the left and the right arrow both lead to the other one. Only the selected
    // tab is in the tab order, so the arrows are the way across.
    const other = active === "versions" ? "properties" : "versions";
    const open = (tab: Tab) => void (tab === "versions" ? this.showVersionList() : this.showPropertyHistory());
    const tabs = TABS.map(([tab, label]) =>
      buildElement("button", {
        type: "button",
        role: "tab",
        "aria-selected": String(tab === active),
        tabindex: tab === active ? "0" : "-1",
        text: label,
        onClick: () => open(tab),
        onKeydown: (event) => {
          if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
          event.preventDefault();
          open(other);
        },
      }),
    );
    this.show(
      buildElement("h2", { class: "history-title", text: "History" }),
      buildElement("div", { class: "kit-segmented history-tabs", role: "tablist", "aria-label": "History view" }, tabs),
      ...content,
    );
  }

  private async showPropertyHistory(property?: string): Promise<void> {
    const { data, noteId } = this.scene;
    // Taken before the wait. If another view begins or the panel is destroyed meanwhile, the
    // numbers differ and the result is dropped.
    const view = ++this.view;
    this.goBack = null;
    this.showList(
      "properties",
      buildElement("p", { class: "history-loading", role: "status", text: "Loading changes…" }),
    );
    const openRun = (runId: string, shown: string) => void this.showPropertyRun(runId, shown);
    try {
      const content = await loadPropertyHistory({ data, noteId, property, openRun });
      if (view === this.view) this.showList("properties", ...content);
    } catch (error) {
      if (view === this.view) this.showList("properties", alertOf(error, "Property history could not be loaded."));
    }
    // Replacing the content may have removed the focused element. The panel takes the focus so
    // that Escape still reaches it, unless somebody is moving along the tabs.
    if (view === this.view && !this.isOnTab) this.element.focus();
  }

  private async showPropertyRun(runId: string, property: string): Promise<void> {
    const { data, noteId } = this.scene;
    const view = ++this.view;
    // Remembers the property, so that the way back leads to the history the run was opened from.
    this.goBack = () => void this.showPropertyHistory(property);
    const back = createButton({
      label: "Back to property history",
      icon: "arrow-left",
      kind: "quiet",
      small: true,
      onClick: this.goBack,
    });
    this.show(back, buildElement("p", { class: "history-loading", role: "status", text: "Loading run details…" }));
    back.focus();
    // Success and failure both end in something to show, so one check of the view number serves
    // for both.
    const content = await data
      .getPropertyAuditRun(noteId, runId)
      .then(createRunDetails, (error) => alertOf(error, "Run details could not be loaded."));
    if (view !== this.view) return;
    this.show(back, content);
    // The same button is put in again, but replacing the content took its focus away.
    back.focus();
  }

  private async showVersionList(focusOn?: string): Promise<void> {
    const { data, noteId } = this.scene;
    const view = ++this.view;
    this.goBack = null;
    this.showList(
      "versions",
      buildElement("p", { class: "history-loading", role: "status", text: "Loading versions…" }),
    );
    if (!this.isOnTab) this.element.focus();
    let versions: readonly HistoryVersion[];
    // Failing to save does not keep the list from loading.
    try {
      // What replaced an earlier text a moment ago may not be in the file yet, and the earlier text not in the list.
      await withSavedText(noteId, async () => {}).catch(() => {});
      versions = await data.getVersions(noteId, "also-shared");
    } catch (error) {
      if (view === this.view) this.showList("versions", alertOf(error, "Version history could not be loaded."));
      return;
    }
    if (view !== this.view) return;
    const rows = versions.map((version) => this.createRow(version));
    const list = buildElement("div", { class: "history-list" }, rows);
    const empty = createEmptyState({
      icon: "history",
      title: "No versions yet",
      text: "When this note changes, its earlier text is kept here.",
    });
    this.showList("versions", list, empty);
    // Has to come after the list is drawn, since show sets the field to null.
    this.list = list;
    // The joining of the previous list ends before the new one begins.
    this.endStops();
    this.endStops = joinTabStops(list, "button");
    // Coming back from a version, the focus goes to its row, or to the first row if that version
    // is no longer listed.
    if (!this.isOnTab) (rows.find((row) => row.dataset.version === focusOn) ?? rows[0])?.focus();
  }

  /**
   * The filename on the row identifies it later, both for returning to it and for adding new
   * versions around it.
   */
  private createRow(version: HistoryVersion): HTMLElement {
    return buildElement(
      "button",
      {
        type: "button",
        class: "history-row",
        "data-version": version.filename,
        onClick: () => void this.showVersion(version),
      },
      buildElement("span", { class: "history-ts", text: formatHistoryTime(version.timestamp) }),
      buildElement("span", { class: "history-source", text: versionSourceLabel(version.source) }),
      version.preview && buildElement("span", { class: "history-preview", text: version.preview }),
    );
  }

  /** Adds what was kept while somebody looks at the list. The rows stay, and whoever is on one. */
  private async takeInVersions(): Promise<void> {
    const { data, noteId } = this.scene;
    // Held across the wait and compared afterwards. If the list was replaced or left meanwhile,
    // nothing is changed, and a failed load leaves the rows as they are.
    const { list } = this;
    const versions = list && (await data.getVersions(noteId, "also-shared").catch(() => null));
    if (!versions || this.list !== list) return;
    const rows = new Map(
      [...list.querySelectorAll<HTMLElement>(".history-row")].map((row) => [row.dataset.version, row]),
    );
    // Reuses the element of each version already listed, so that its focus and place in the
    // document last.
    const wanted = versions.map((version) => rows.get(version.filename) ?? this.createRow(version));
    for (const row of rows.values()) if (!wanted.includes(row)) row.remove();
    // Moves only what is out of place. With rows B, A and wanted C, B, A, the new C goes in before
    // B, and then B and A are already at 1 and 2 and stay untouched.
    wanted.forEach((row, at) => {
      if (list.children[at] !== row) list.insertBefore(row, list.children[at] ?? null);
    });
  }

  private async showVersion(version: HistoryVersion): Promise<void> {
    const { data, noteId } = this.scene;
    const view = ++this.view;
    this.goBack = () => void this.showVersionList(version.filename);
    const back = createButton({
      label: "Back to list",
      icon: "arrow-left",
      kind: "quiet",
      small: true,
      onClick: this.goBack,
    });
    const meta = buildElement("p", {
      class: "history-meta",
      text: `${formatHistoryTime(version.timestamp)} — ${versionSourceLabel(version.source)}`,
    });
    this.show(back, meta);
    back.focus();
    // The preview stands in when the full text can't be read. Only without a preview does the
    // failure become a message.
    let text = version.preview;
    try {
      text = await data.readVersionText(noteId, version.filename);
    } catch (error) {
      if (!text) {
        if (view === this.view) this.show(back, meta, alertOf(error, "This version could not be read."));
        return;
      }
    }
    // Checked again after the wait, since somebody may have gone back or closed the panel while
    // the text was read.
    if (view !== this.view) return;
    // Messages stand at the lower end of the window, and must not lie on the button.
    this.show(
      back,
      meta,
      ...(this.mayRestore() ? this.createRestore(version) : [createCopyButton(text)]),
      buildElement("pre", {
        class: "history-content",
        role: "region",
        tabindex: "0",
        "aria-label": "Text of this version",
        text,
      }),
    );
  }

  /** Some may only read what others share. */
  private mayRestore(): boolean {
    const { data, noteId } = this.scene;
    const note = data.getFile(noteId);
    // A note missing from the data layer has no path to ask the policy about, so restoring is
    // offered for it.
    return !note || offersChange(data.workspacePolicy, notePath(note), "restore");
  }

  private createRestore(version: HistoryVersion): readonly HTMLElement[] {
    const failure = buildElement("div", { class: "history-failure" });
    const restore = createButton({
      label: "Restore this version",
      kind: "primary",
      // The handler names the button that is just being made. That works because it runs on a
      // click, after the constant is set.
      onClick: () => void this.restore(version, restore, failure),
    });
    restore.classList.add("history-restore-btn");
    const hint = buildElement("p", {
      class: "history-hint",
      text: "The present text is kept as a version of its own.",
    });
    return [restore, hint, failure];
  }

  private async restore(version: HistoryVersion, button: HTMLButtonElement, failure: HTMLElement): Promise<void> {
    const { data, noteId } = this.scene;
    // Reads the number without raising it, because restoring belongs to the view already shown.
    const view = this.view;
    const label = button.querySelector("span")!;
    button.disabled = true;
    label.textContent = "Restoring…";
    failure.replaceChildren();
    const showReady = () => {
      button.disabled = false;
      label.textContent = "Restore this version";
    };
    // Each way out below ends this with one call: false where no reopened note takes over,
    // otherwise what the settled note reports.
    const handOverTyping = keepTyping();
    try {
      // What was typed last has to be in the file, or the version that is kept now would lack it.
      const isRestored = await withSavedText(noteId, () => restoreAgreedVersion(data, noteId, version.filename));
      // Nothing was restored and nothing failed, so the button becomes ready again without a
      // message.
      if (!isRestored) {
        handOverTyping(false);
        return showReady();
      }
    } catch (error) {
      handOverTyping(false);
      if (view !== this.view) return;
      failure.replaceChildren(alertOf(error, "This version could not be restored."));
      return showReady();
    }
    if (view !== this.view) return handOverTyping(false);
    this.close();
    // Whoever brought an earlier text back goes on in it.
    markRecentlyCreatedNote(noteId);
    // Asked for before the note is reopened, so that its settling can't be missed.
    const settled = whenNewNoteSettles();
    this.scene.reopen();
    handOverTyping(await settled);
  }
}

/** Does something with a note once everything typed is in its file. */
async function withSavedText<T>(noteId: string, work: () => Promise<T>): Promise<T> {
  // Nobody has typed in a note that can't be opened, and an earlier text is its way out.
  const session = await acquireNoteSession(noteId).catch(() => null);
  // If saving fails, the work is not begun and the error goes to the caller. The session is
  // released either way. Without a session the work runs at once.
  try {
    await session?.flushPersistence();
    return await work();
  } finally {
    await session?.release();
  }
}

/**
 * Offered where restoring isn't allowed. It copies the text already loaded, or the preview if that
 * was all there was.
 */
function createCopyButton(text: string): HTMLElement {
  const { label, onClick } = copyTextAction(() => text);
  return createButton({ label, onClick });
}

function alertOf(error: unknown, otherwise: string): HTMLElement {
  // Only an Error with a message speaks for itself. Anything else that was thrown, such as a plain
  // string, gives the caller's sentence.
  const text = error instanceof Error && error.message ? messageOf(error) : otherwise;
  return buildElement("p", { class: "history-empty", role: "alert", text });
}
