/*
 * Shows one Saved View under a title that can be edited, and sends edits of its name or
 * configuration to the vault through a `SavedViewWriter`. The id comes from the navigation
 * parameters, and the record is read once a vault is open; showing a record gives it a new writer
 * and a freshly mounted search view. Changes reported by the data layer are read again and, where
 * possible, applied to the mounted view in place. Since reads and writes end later, their results
 * are checked against the page's present id, writer and destroyed flag before they touch what is
 * shown.
 */
import { failureMessage, messageOf } from "../../shared/error-message";
import { cloneJson, jsonEqual } from "../../shared/json/values";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";
import type { SavedViewRecord } from "../../ui/records/search/saved-views";
import { type SearchConfig, serializeSearchConfig } from "../../ui/records/search/search-config";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { SearchViewHandle } from "../../ui/results/contract/options";
import { mountSearchView } from "../../ui/results/mount";
import { importRoutineActions, pageViewOptions } from "../../ui/shell/page-host";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { ShownPresentation } from "./presentation";
import { SavedViewWriter, type SaveOutcome } from "./saved-view-writer";
import "./saved-views.css";

const DEFAULT_TITLE = "Saved View";
/** Under which this device keeps the groups that somebody has folded in a Saved View. */
const GROUPS_KEY = "quimbel:saved-view-groups:";

/** A page shows one Saved View, and writes what people change about it at once. */
export class SavedViewPage {
  private readonly root = buildElement("div", { class: "saved-view-page" });
  private readonly title = buildElement("input", {
    type: "text",
    class: "saved-view-title",
    placeholder: DEFAULT_TITLE,
    "aria-label": "Saved View name",
    spellcheck: "false",
    // Typing changes only the page's title; the name is written when the field loses focus.
    onInput: () => this.ctx.setTitle(this.title.value.trim() || DEFAULT_TITLE),
    onKeydown: (event) => this.titleKeyPressed(event),
    onBlur: () => void this.saveName(),
  });
  private readonly problem = buildElement("div", {
    class: "saved-view-problem kit-notice kit-notice--danger",
    role: "alert",
    hidden: true,
  });
  /**
   * An empty string stands for no Saved View at all, and `load` then shows a message without
   * reading.
   */
  private id: string;
  /** The page of its table to begin with, where somebody comes back to it. */
  private resultPage: number;
  private data: VaultDataLayer | null = null;
  /**
   * Null while no record is shown as loaded. Saves then do nothing, and the next reported change
   * leads to a full load.
   */
  private writer: SavedViewWriter | null = null;
  private shown: ShownPresentation;
  private view: SearchViewHandle | null = null;
  /** The view that opens first from the next configuration on. */
  private chosenDefault: string | null = null;
  private isDestroyed = false;
  private readonly endings: (() => void)[];

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
  ) {
    this.id = idOf(ctx.initialParams);
    this.resultPage = resultPageOf(ctx.initialParams);
    this.shown = new ShownPresentation(localStorage, this.id || "missing");
    container.append(this.root);
    this.endings = [
      ctx.onNavigate((params) => this.switchTo(idOf(params), resultPageOf(params))),
      whenVaultOpens((data) => {
        this.data = data;
        void this.load();
        return data.onSavedViewsChange(() => void this.changed());
      }),
    ];
  }

  focus(): void {
    // `querySelector` takes the first match in document order, not in the order of this list.
    const target = this.root.querySelector<HTMLElement>(
      '.saved-view-results [tabindex="0"]:not(input, button), .saved-view-results button, .kit-empty button',
    );
    target?.focus({ preventScroll: true });
  }

  destroy(): void {
    // This must come before the flag is set, because `saveName` returns at once on a destroyed
    // page. An unchanged name writes nothing, so it does no harm if the focus is elsewhere in the
    // page.
    if (this.root.contains(document.activeElement)) void this.saveName();
    this.isDestroyed = true;
    this.closeView();
    for (const end of this.endings) end();
    this.root.remove();
  }

  private get record(): SavedViewRecord | null {
    return this.writer?.held ?? null;
  }

  /**
   * The order matters: `blur()` runs `saveName` synchronously, which takes hold of the old writer
   * and the typed text before the writer is cleared and the title gets the next name.
   */
  private switchTo(id: string, resultPage: number): void {
    if (id === this.id || id === "") return;
    // A name that is still being typed is this Saved View's, and not the next one's.
    this.title.blur();
    this.closeView();
    this.id = id;
    this.resultPage = resultPage;
    this.writer = null;
    this.shown = new ShownPresentation(localStorage, id);
    void this.load();
  }

  // Reading

  private async load(): Promise<void> {
    const { id, data } = this;
    if (id === "") return this.showState("Saved View unavailable", "No Saved View was selected.");
    if (!data) return;
    try {
      const record = await data.getSavedView(id);
      // Somebody may have moved on during the read. An answer for the earlier id must not replace
      // the page of the present one.
      if (this.isDestroyed || id !== this.id) return;
      if (record) this.show(record);
      else this.showLost("Saved View not found", "It may have been deleted or is unavailable in this workspace.");
    } catch (error) {
      if (this.isDestroyed || id !== this.id) return;
      const text = messageOf(error);
      this.showLost("Could not open Saved View", text, () => void this.load());
    }
  }

  /** The document of all Saved Views has changed, by this page or by somebody else. */
  private async changed(): Promise<void> {
    const { id, data, writer } = this;
    // While a save is under way, the report may be of that very save, and the writer takes over
    // its result itself.
    if (!data || writer?.isBusy) return;
    const record = await data.getSavedView(id).catch(() => null);
    // The same questions again after the read: a save may have begun meanwhile, and `record` could
    // then be older than what that save leaves in `held`.
    if (this.isDestroyed || id !== this.id || writer !== this.writer || writer?.isBusy) return;
    if (!writer || !record) {
      await this.load();
      return;
    }
    const before = writer.held;
    // The page's own finished save usually ends here, as `held` already has the revision it
    // produced.
    if (record.revision === before.revision) return;
    // The next save is based on this revision. Without it, that save would be refused as stale
    // although the page has the newer record.
    writer.held = record;
    // A name that is being typed stays in the field; it is compared with the new `held.name` once
    // the field is left.
    if (document.activeElement !== this.title) this.showName(record.name);
    if (!jsonEqual(record.config, before.config)) this.view?.update(...this.configFor(record));
  }

  // Showing

  private show(record: SavedViewRecord): void {
    if (!this.data) return;
    this.closeView();
    // A new writer also cuts off saves of the former one: when they end, `hasLeft` sees that the
    // writers differ and leaves this display alone.
    this.writer = new SavedViewWriter(this.data, record);
    const results = buildElement("div", { class: "saved-view-results" });
    this.problem.hidden = true;
    const header = buildElement("header", { class: "saved-view-header" }, this.title);
    this.root.replaceChildren(header, this.problem, results);
    this.showName(record.name);
    // An error from building the configuration or mounting the view becomes a message with a Retry
    // button, which shows the same record again.
    try {
      const [config, text] = this.configFor(record);
      this.view = mountSearchView(results, config, (changed) => void this.saveConfig(changed), text, {
        ...pageViewOptions(this.ctx),
        source: "saved-view",
        allowDataExport: true,
        includePrivate: true,
        persistActiveView: false,
        viewStateStorageKey: GROUPS_KEY + record.id,
        searchNodeKey: "saved-view",
        importRoutineSourceKind: "saved-view",
        importRoutineProvenanceLabel: `Saved View: ${record.name}`,
        ...importRoutineActions(this.ctx, this.data),
        // Going to another view is remembered on this device only and is no write to the Saved
        // View.
        onActiveViewChange: (viewId) => this.shown.remember(viewId),
        // Only noted here. The choice is written by the next `saveConfig`, together with the
        // configuration.
        onDefaultViewChange: (viewId) => {
          this.chosenDefault = viewId;
        },
        firstPage: this.resultPage,
        // Kept in the field too, so that showing the record again starts on the same page of
        // results.
        onPageChange: (resultPage) => {
          this.resultPage = resultPage;
          this.ctx.keepNav?.({ savedViewId: record.id, resultPage });
        },
      });
    } catch (error) {
      const text = messageOf(error);
      this.showState("Saved View query failed", text, () => this.show(record));
    }
  }

  /** Shown as this device had it last. Which view a Saved View opens with never changes from here. */
  private configFor(record: SavedViewRecord): [SearchConfig, string] {
    // The clone keeps the record's own `activeView` intact. If it is "board" and this device last
    // showed "table", the view gets "table" while the record still says "board".
    const config = { ...cloneJson(record.config), activeView: this.shown.of(record) };
    return [config, serializeSearchConfig(config)];
  }

  private showName(name: string): void {
    this.title.value = name;
    this.ctx.setTitle(name);
  }

  /** Once the file of all Saved Views can be read again, this one is back, even if it hasn't changed. */
  private showLost(...state: Parameters<SavedViewPage["showState"]>): void {
    this.writer = null;
    this.showState(...state);
  }

  private showState(heading: string, text: string, retry?: () => void): void {
    const actions = retry ? [createButton({ label: "Retry", onClick: retry })] : [];
    this.showChoice(heading, text, actions);
  }

  private showChoice(heading: string, text: string, actions: readonly HTMLElement[]): void {
    this.closeView();
    const state = createEmptyState({ icon: "filter", title: heading, text, ...(actions.length > 0 && { actions }) });
    state.setAttribute("role", "status");
    this.root.replaceChildren(state);
  }

  private closeView(): void {
    this.view?.destroy();
    this.view = null;
  }

  // Writing

  private titleKeyPressed(event: KeyboardEvent): void {
    // During text composition, Enter may only accept a suggested word and must not end the
    // editing.
    if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    // The old name goes back before the blur, so that `saveName` finds nothing changed and writes
    // nothing. Enter skips this, and the same blur saves the typed name.
    if (event.key === "Escape" && this.record) this.showName(this.record.name);
    this.title.blur();
    this.focus();
  }

  private async saveName(): Promise<void> {
    // Held in a local variable, as the field may have another writer or null by the time the save
    // ends.
    const { writer } = this;
    if (!writer || this.isDestroyed) return;
    const before = writer.held.name;
    const name = this.title.value.trim();
    // An empty name is never written. With “Trips” held, both "" and " Trips " put “Trips” back
    // into the field.
    if (name === "" || name === before) {
      this.showName(before);
      return;
    }
    const outcome = await writer.save({ name });
    if (this.hasLeft(writer, outcome)) return;
    if (outcome.status === "saved") {
      this.problem.hidden = true;
      // Whoever is in the field again may be typing the next name, which must not be overwritten.
      if (document.activeElement !== this.title) this.showName(outcome.record.name);
      return;
    }
    if (outcome.status === "stale") {
      this.showName(before);
      const text = "A newer definition was loaded. Review it before renaming again.";
      this.showState("Saved View changed", text, () => this.show(outcome.current));
    } else this.showFailure(outcome, "Could not rename Saved View", () => this.saveName());
  }

  /**
   * The default of `opensFirst` is read as the call begins, before the field is cleared below, so
   * a choice goes along with one write. A retry has to pass it on itself.
   */
  private async saveConfig(changed: SearchConfig, opensFirst = this.chosenDefault): Promise<void> {
    const { writer } = this;
    this.chosenDefault = null;
    if (!writer) return;
    // The view reports the tab that is open here as active. The held value takes its place, so
    // that a look at "table" on this device doesn't change a stored "board".
    const config = { ...cloneJson(changed), activeView: writer.held.config.activeView };
    const outcome = await writer.save({ config, ...(opensFirst !== null && { defaultPresentationId: opensFirst }) });
    if (this.hasLeft(writer, outcome)) return;
    if (outcome.status === "saved") this.problem.hidden = true;
    else if (outcome.status === "stale") this.showConflict(config, opensFirst, outcome.current);
    else this.showFailure(outcome, "Could not update Saved View", () => this.saveConfig(config, opensFirst));
  }

  /** Whether a change ended too late for this page. Whoever has gone elsewhere hears all the same that it wasn't saved. */
  private hasLeft(writer: SavedViewWriter, { status }: SaveOutcome): boolean {
    const { id, name } = writer.held;
    const isElsewhere = this.isDestroyed || this.id !== id;
    // A deleted Saved View gives no toast.
    if (isElsewhere && (status === "failed" || status === "stale")) {
      showToast({ message: `What you changed of the Saved View “${name}” was not saved.` });
    }
    // True also if the same Saved View has been shown anew with another writer; the outcome then
    // passes without a toast.
    return isElsewhere || writer !== this.writer;
  }

  private showConflict(draft: SearchConfig, opensFirst: string | null, current: SavedViewRecord): void {
    this.showChoice(
      "Saved View changed",
      "It was changed elsewhere meanwhile. Reload the newer version, or retry your changes.",
      [
        createButton({ label: "Reload newer version", kind: "primary", onClick: () => this.show(current) }),
        createButton({
          label: "Retry my changes",
          // The newer record is shown first, because that makes a writer based on its revision;
          // the old writer would be refused again. The draft then goes into the new view and is
          // saved. The view to open is picked from the draft's views, as `current` may lack one
          // that was just added.
          onClick: () => {
            this.show(current);
            const shown = { ...draft, activeView: this.shown.of({ ...current, config: draft }) };
            this.view?.update(shown, serializeSearchConfig(shown));
            void this.saveConfig(draft, opensFirst);
          },
        }),
      ],
    );
  }

  /** Stands above the table, which stays as somebody has just made it. */
  private showFailure(
    outcome: Exclude<SaveOutcome, { readonly status: "saved" | "stale" }>,
    what: string,
    retry: () => Promise<void>,
  ): void {
    if (outcome.status === "gone") {
      this.showState("Saved View not found", "It was deleted while the layout or query was being edited.");
      return;
    }
    // Replacing the children leaves one message and one button, however often the save fails.
    this.problem.replaceChildren(
      buildElement("span", { text: failureMessage(what, outcome.error) }),
      createButton({ label: "Retry", onClick: () => void retry() }),
    );
    this.problem.hidden = false;
  }
}

/**
 * A missing id or one of another type becomes "", which `switchTo` ignores and `load` answers with
 * a message.
 */
function idOf(params: PageParams | undefined): string {
  const id = params?.["savedViewId"];
  return typeof id === "string" ? id : "";
}

function resultPageOf(params: PageParams | undefined): number {
  const page = params?.["resultPage"];
  return typeof page === "number" ? page : 0;
}
