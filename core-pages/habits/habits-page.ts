/*
 * Draws the habits of a vault as cards and turns presses, typed weeks and drags into writes. The
 * records come in through receive, which sorts them and calls render; render makes models of them,
 * filters, groups and orders these, and hands the requests for cards to CardLists. What is shown
 * follows from the fields of the page, so handlers change a field or write to the vault and then
 * render again. Check-ins are laid over the records while they are being written, and older weeks
 * are read when somebody asks for them. While a card is dragged, or once the page is destroyed,
 * render does nothing.
 */
import Sortable from "sortablejs";
import { countOf } from "../../shared/count-of";
import { failureMessage, messageOf } from "../../shared/error-message";
import { compareNames } from "../../shared/name-order";
import type { BulkItem } from "../../ui/editor/pane/bulk-property-row";
import { OTHERS_STAY } from "../../ui/editor/pane/note-property-write";
import type { createPropertySelectionBar } from "../../ui/editor/pane/property-selection-bar";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { showConfirmDialog } from "../../ui/kit/dialogs";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { numberIn } from "../../ui/kit/number-input";
import { showToast } from "../../ui/kit/toast";
import { propertyValueColors } from "../../ui/note/properties/field-specs";
import { currentPropertyDefinitions, propertyFieldContext } from "../../ui/note/properties/services";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import { HABIT_GRID_WEEKS } from "../../ui/records/routines/constants";
import { addDaysToDateKey, type DateKey, weekFrom } from "../../ui/records/routines/date-keys";
import { habitTimeZone, habitToday } from "../../ui/records/routines/habit-today";
import type { HabitOccurrence } from "../../ui/records/routines/types";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import {
  type HabitCompletionDialogResult,
  showHabitCompletionDialog,
} from "../../ui/routines/dialogs/completion-dialog";
import { editHabit } from "../../ui/routines/dialogs/edit-habit";
import { mergeHabitRecentRecords, missingHabitHistoryRanges } from "../../ui/routines/habits/history";
import { HabitRefreshController } from "../../ui/routines/habits/refresh-controller";
import { HabitViewModel, habitLifecycle } from "../../ui/routines/habits/view-model";
import { watchNotes } from "../../ui/routines/watch-notes";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { newKeysOf } from "../../ui/vault/index/file-changes";
import type { NoteMeta } from "../../ui/vault/index/records";
import { readDeviceKey, writeDeviceKey } from "../../ui/vault/startup/device-keys";
import {
  addPropertyToHabits,
  failedHabits,
  HABITS_SOURCE,
  habitBulkProperties,
  moveHabitToGroup,
  runHabitWrites,
  writeHabitValues,
} from "./bulk-edits";
import { CardLists, type CardRequest } from "./card-list";
import { buildOptimisticHabitOccurrence, HabitCheckIns } from "./check-ins";
import { longDate } from "./day-cells";
import { createHabitCard, type HabitHistory } from "./habit-card";
import {
  applyHabitManualOrder,
  filterHabitModels,
  groupHabitModels,
  type HabitFilter,
  type HabitGroup,
  type HabitViewConfig,
  listHabitGroupOptions,
  listHabitSortFields,
  manualOrderAfterDrag,
  normalizeHabitViewConfig,
  sortHabitModels,
  UNTAGGED,
} from "./habit-list";
import { openHabitSortMenu } from "./list-menus";
import { HabitsToolbar } from "./toolbar";
import { ZoneOffer } from "./zone-offer";

interface LoadedHistory extends HabitHistory {
  /** The habit's record with the check-ins of all loaded weeks. */
  readonly row: NoteMeta;
  /**
   * How far back row reaches, which may be more than the weeks on show. After loading 30 weeks and
   * going down to 10, asking for 20 reads nothing.
   */
  readonly loadedWeeks: number;
  /**
   * The request that wrote this entry last. An answer that belongs to an older number is dropped.
   */
  readonly requestId: number;
}

/**
 * One object for the habits without loaded weeks, so that its place in a card's signature is the
 * same from one render to the next.
 */
const USUAL_HISTORY: HabitHistory = { weeks: HABIT_GRID_WEEKS.usual, requested: null, error: "" };

/** All habits of the vault: what is due today, and how it went. */
export class HabitsPage {
  private readonly root = buildElement("div", { class: "kit-page habits-page" });
  private readonly toolbar: HabitsToolbar;
  /** Loaded with the first selection: it brings the editors of all kinds of values. */
  private selectionBar: ReturnType<typeof createPropertySelectionBar> | null = null;
  private readonly lists = new CardLists();
  private readonly empty = buildElement("div", { hidden: true });
  private readonly error = buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", hidden: true });
  private readonly zoneOffer: ZoneOffer;
  private readonly checkIns = new HabitCheckIns();
  private readonly refresher: HabitRefreshController;
  /**
   * What destroy has to undo: subscriptions, and the timer of the hover.
   */
  private readonly endings: (() => void)[] = [];
  private readonly configKey: string;

  private rows: readonly NoteMeta[] = [];
  /**
   * Holds the habits that the filter hides as well. The next render takes unchanged models from
   * here, and the handlers look up the habit of a pressed card here.
   */
  private models = new Map<string, HabitViewModel>();
  /**
   * What passes the filter, including habits in collapsed groups. Selecting, expanding and bulk
   * edits go by this list, not by the cards on the page.
   */
  private visible: readonly HabitViewModel[] = [];
  private filter: HabitFilter = { tab: "active", query: "", cadence: "all", status: "all", paused: "all" };
  private config: HabitViewConfig;
  private readonly expanded = new Set<string>();
  private readonly history = new Map<string, LoadedHistory>();
  /**
   * The outcome of laying the check-ins over a record, kept so that modelOf gets the identical
   * object while neither the record nor the check-ins have changed.
   */
  private readonly shownRows = new Map<
    string,
    { readonly base: NoteMeta; readonly version: number; readonly row: NoteMeta }
  >();
  /**
   * Counts up for the whole page, so no two requests share a number, whichever habit they are for.
   */
  private requests = 0;
  /**
   * A change puts a new set in its place, the old one is not altered.
   */
  private selected: ReadonlySet<string> = new Set();
  private isSelecting = false;
  /**
   * Set by whileBusy while notes are being written. Dragging and the toolbar's editing are off for
   * that time.
   */
  private isBusy = false;
  private isDestroyed = false;
  private drags: Sortable[] = [];
  /** Drawn anew, the page would take the card from under the pointer. */
  private isDragging = false;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
  ) {
    if (ctx.initialParams?.["tab"] === "archived") this.filter = { ...this.filter, tab: "archived" };
    this.configKey = `quimbel-habits-view:${data.getLocalSettingsScopeKey()}`;
    // Nothing stored and text that can't be parsed both arrive here as null, which
    // normalizeHabitViewConfig has to turn into a usable view.
    this.config = normalizeHabitViewConfig(readJson(readDeviceKey(localStorage, this.configKey)));
    this.toolbar = new HabitsToolbar({
      setFilter: (change) => {
        this.filter = { ...this.filter, ...change };
        // The tab is passed on under the name that the constructor looks for in initialParams.
        // Search and filters are not handed over.
        if (change.tab) ctx.keepNav?.({ tab: change.tab });
        this.render();
      },
      // The empty key means no grouping. Another grouping begins with its groups open, as the
      // collapsed keys belonged to the one before.
      setGroup: (key) => this.configure({ ...this.config, group: key === "" ? null : { key, collapsed: [] } }),
      sort: (anchor) =>
        openHabitSortMenu(anchor, {
          fields: listHabitSortFields([...this.models.values()], currentPropertyDefinitions()),
          // Asked for anew, since configure replaces the config with each choice and a sort taken
          // once would soon be the old one.
          get: () => this.config.sort,
          set: (sort) => this.configure({ ...this.config, sort }),
        }),
      addHabit: offersNewNotes(data) ? () => this.addHabit() : null,
      addProperty: () => void this.addProperty(),
      toggleSelecting: () => this.select(this.selected, !this.isSelecting),
      toggleAll: () => this.toggleAll(),
    });
    // With no failures tell gets an empty text, which also takes away the message of an earlier
    // attempt.
    this.zoneOffer = new ZoneOffer(data, async (ids, write) => {
      const failures = await this.whileBusy(() => runHabitWrites(ids, write));
      this.tell(failures.length > 0 ? failedHabits(failures.length, "changed") : "");
    });
    this.root.append(this.toolbar.element, this.zoneOffer.element, this.error, this.lists.element, this.empty);
    // Cards are replaced as habits change, so the listeners sit on the element around them and
    // find the habit through data-habit.
    this.lists.element.addEventListener("click", (event) => this.press(event));
    this.lists.element.addEventListener("change", (event) => this.changeWeeks(event));
    this.hoverNotes();
    container.replaceChildren(buildElement("div", { class: "habits-scroll" }, this.root));
    this.refresher = new HabitRefreshController({
      onChange: () => this.render(),
      refresh: () => data.refreshHabitProjections(),
    });
    this.endings.push(joinTabStops(this.lists.element, "button"));
    // The watcher comes after the parts above because receive uses the refresher and render uses
    // the toolbar and the lists. Should it report at once, they have to be there.
    this.endings.push(
      watchNotes(data, "habit", (habits) => this.receive(habits)),
      // A habit in a file of another program gets its id with the first check-in.
      data.onVaultChange((event) => this.followKeys(newKeysOf(event))),
    );
  }

  focus(): void {
    // A selector with two parts gives whichever match stands first in the page: an enabled cell of
    // today or the main button of a card. Without cards the focus goes to the primary button.
    const first = this.lists.element.querySelector<HTMLElement>(".habit-day[data-today]:enabled, .habit-main");
    (first ?? this.root.querySelector<HTMLElement>(".kit-button--primary"))?.focus({ preventScroll: true });
  }

  destroy(): void {
    // Set before the rest is taken down: work that still waits for the vault may call render
    // later, and the flag stops it there.
    this.isDestroyed = true;
    for (const end of this.endings) end();
    for (const drag of this.drags) drag.destroy();
    this.lists.stop();
    this.refresher.destroy();
    this.selectionBar?.destroy();
  }

  /**
   * Carries over what the page remembers under the old key, so a card stays open and selected when
   * its habit gets an id. The old key may linger in history and selected: receive drops the one,
   * render the other.
   */
  private followKeys(keys: ReadonlyMap<string, string>): void {
    for (const [from, id] of keys) {
      if (this.expanded.delete(from)) this.expanded.add(id);
      const history = this.history.get(from);
      if (history) this.history.set(id, history);
      if (this.selected.has(from)) this.selected = new Set([...this.selected, id]);
    }
  }

  private receive(habits: readonly NoteMeta[]): void {
    // Before the render below, so that the check-ins laid over the records already take the new
    // ones into account.
    this.checkIns.reconcile(habits);
    // Sorts a copy, as the list belongs to the caller. The id decides between equal titles, which
    // keeps their order independent of the order of the report.
    this.rows = [...habits].sort(
      (a, b) => compare(habitLifecycle(a), habitLifecycle(b)) || compareNames(a.title, b.title) || compare(a.id, b.id),
    );
    const known = new Map(habits.map((habit) => [habit.id, habit]));
    for (const id of this.expanded) if (!known.has(id)) this.expanded.delete(id);
    // Deleting the present entry or setting a key that exists doesn't disturb a running walk over
    // a Map. Loaded weeks outlive a change of the note: the new record is joined with the older
    // days.
    for (const [id, history] of this.history) {
      const habit = known.get(id);
      if (habit) this.history.set(id, { ...history, row: withOlderDays(habit, history.row) });
      else this.history.delete(id);
    }
    this.refresher.update(habits);
    this.render();
  }

  /** A habit's model is kept as long as nothing about it changes: the person may be typing a search. */
  private modelOf(row: NoteMeta, now: number): HabitViewModel {
    const history = this.history.get(row.id);
    const weeks = history?.weeks ?? USUAL_HISTORY.weeks;
    const shown = this.shownRow(row, history);
    const known = this.models.get(row.id);
    // Compared by identity, which works because shownRow returns the same object for unchanged
    // input. The day is that of the habit's own time zone, so a habit gets a new model when
    // midnight passes there, even if its note stayed the same.
    const isSame = known?.row === shown && known.weeks === weeks && known.today === habitToday(habitTimeZone(row), now);
    return isSame ? known : new HabitViewModel(shown, { now, weeks });
  }

  private shownRow(row: NoteMeta, history: LoadedHistory | undefined): NoteMeta {
    // Once more weeks were loaded, their record is the base, as the one from the index would lack
    // the older days.
    const base = history?.row ?? row;
    const version = this.checkIns.versionOf(row.id);
    const known = this.shownRows.get(row.id);
    if (known?.base === base && known.version === version) return known.row;
    const shown = this.checkIns.apply(base);
    this.shownRows.set(row.id, { base, version, row: shown });
    return shown;
  }

  private render(): void {
    // What comes in during a drag isn't lost: receive has stored the rows by then, and the render
    // after the drop shows them.
    if (this.isDestroyed || this.isDragging) return;
    const now = Date.now();
    this.zoneOffer.update(this.rows, now);
    const models = this.rows.map((row) => this.modelOf(row, now));
    this.models = new Map(models.map((model) => [model.id, model]));
    this.visible = filterHabitModels(models, this.filter);
    const shown = new Set(this.visible.map(({ id }) => id));
    // A habit that the filter hides leaves the selection, so a bulk edit can't reach cards that
    // nobody sees. With "a" and "b" selected and a search that leaves "b", just "b" stays
    // selected.
    if ([...this.selected].some((id) => !shown.has(id))) {
      this.selected = new Set([...this.selected].filter((id) => shown.has(id)));
    }

    const definitions = currentPropertyDefinitions();
    const groupOptions = listHabitGroupOptions(models, definitions);
    // The stored grouping is given up when its property is no longer offered. Before the first
    // habits arrive the options say nothing about that, and without the check of the length the
    // choice could be lost at each start.
    if (models.length > 0 && this.config.group && !groupOptions.some(({ key }) => key === this.config.group?.key)) {
      // Through store, since configure would call render from within render.
      this.store({ ...this.config, group: null });
    }
    const { sort, group, manualOrder } = this.config;
    this.toolbar.update({
      today: habitToday(),
      goals: goalsOf(models),
      filter: this.filter,
      groupOptions,
      group: group?.key ?? "",
      sortLevels: sort.length,
      isSelecting: this.isSelecting,
      canEdit: !this.isBusy && this.visible.length > 0,
      hasHabits: models.length > 0,
      areAllExpanded: this.visible.length > 0 && this.visible.every(({ id }) => this.expanded.has(id)),
    });
    this.selectionBar?.update({
      selected: this.selected.size,
      total: this.visible.length,
      busy: this.isBusy,
      visible: this.isSelecting || this.selected.size > 0,
    });

    // Groups that the filter has emptied get no header. Within a group the sort levels decide, and
    // without them the order somebody dragged, stored under the group's key or "" where there is
    // none.
    const groups = groupHabitModels(this.visible, group?.key ?? null, definitions)
      .filter(({ models: members }) => members.length > 0)
      .map((member) => ({
        ...member,
        models:
          sort.length > 0
            ? sortHabitModels(member.models, sort, definitions)
            : applyHabitManualOrder(member.models, manualOrder[member.key ?? ""]),
      }));
    // Under a sort, a new place within a list would have no effect, so dragging is left on just
    // where it can change the group. One sort level without grouping gives false, the same level
    // with grouping gives true.
    const canDrag = !this.isBusy && !this.isSelecting && (sort.length === 0 || group !== null);
    void this.lists.draw(
      groups.map((member) => {
        // A collapsed group keeps its header with the number of its habits but asks for no cards.
        // The list without a key has no header and can't be collapsed.
        const isCollapsed = member.key !== null && group?.collapsed.includes(member.key) === true;
        const label = member.key === null ? (this.filter.tab === "active" ? "Active" : "Archived") : member.label;
        return {
          key: member.key ?? "",
          label: `${label} habits`,
          header: member.key === null ? null : this.groupHeader(member, isCollapsed),
          cards: isCollapsed ? [] : member.models.map((model) => this.cardOf(model, canDrag)),
        };
      }),
    );
    // After draw, because it looks for the lists that draw puts on the page.
    this.makeDraggable(canDrag);
    this.showEmptyState(models.length);
  }

  private cardOf(model: HabitViewModel, canDrag: boolean): CardRequest {
    const { id } = model;
    const { isSelecting } = this;
    const isExpanded = this.expanded.has(id);
    const isSelected = this.selected.has(id);
    const history = this.history.get(id) ?? USUAL_HISTORY;
    // Names what the card is drawn from, so that an unchanged card can be told from a changed one.
    // Something new that createHabitCard depends on needs a place here too. The history counts for
    // open cards alone, so loading weeks leaves a closed card's signature as it is.
    const signature = [
      model,
      isExpanded,
      isSelecting,
      isSelected,
      canDrag,
      isExpanded && history,
      this.checkIns.writingDays(id),
    ];
    const isWriting = (date?: DateKey) => this.checkIns.isWriting(id, date);
    // Wrapped in a function, so a card costs nothing until CardLists asks for it.
    const build = () => createHabitCard(model, { isExpanded, isSelecting, isSelected, canDrag, history, isWriting });
    return { id, signature, build };
  }

  private groupHeader({ key, label, models }: HabitGroup, isCollapsed: boolean): HTMLElement {
    const toggle = () => {
      const { group } = this.config;
      if (!group || key === null) return;
      // With "a" collapsed, pressing "b" stores a and b, and pressing "a" after that leaves b.
      // isCollapsed is from the time of drawing, which is right because configure draws the header
      // anew.
      const collapsed = isCollapsed ? group.collapsed.filter((other) => other !== key) : [...group.collapsed, key];
      this.configure({ ...this.config, group: { ...group, collapsed } });
    };
    // Colors are looked up by the bare name of the property: "custom:areas" becomes "areas", while
    // "subdir" has no prefix and stays.
    const field = this.config.group?.key.replace(/^custom:/, "") ?? "";
    const colors = propertyValueColors(field, key, propertyFieldContext());
    const header = buildElement(
      "button",
      {
        type: "button",
        class: "habit-group-header",
        "data-group": key,
        "aria-expanded": String(!isCollapsed),
        "aria-label": `${isCollapsed ? "Expand" : "Collapse"} ${label || key}`,
        onClick: toggle,
      },
      buildElement("span", {
        class: "kit-glyph habit-group-arrow",
        "aria-hidden": "true",
        text: isCollapsed ? "▶" : "▼",
      }),
      buildElement("span", { text: label || key }),
      buildElement("span", { class: "kit-chip", text: models.length }),
    );
    header.classList.toggle("habit-group-header--colored", colors !== null);
    if (colors?.bg) header.style.setProperty("--group-bg", colors.bg);
    if (colors?.color) header.style.setProperty("--group-fg", colors.color);
    return header;
  }

  /**
   * count is the number of habits before filtering, which tells a vault without habits from a
   * search without matches.
   */
  private showEmptyState(count: number): void {
    this.empty.hidden = this.visible.length > 0;
    if (!this.empty.hidden) {
      const isNew = count === 0;
      const mayMake = offersNewNotes(this.data);
      // Looks at the rows, not at what is visible. If the archive has habits and the search hides
      // them, the text speaks of the search instead of an empty archive.
      const isArchive = this.filter.tab === "archived" && !this.rows.some((row) => habitLifecycle(row) === "archived");
      this.empty.replaceChildren(
        createEmptyState({
          icon: "habits",
          title: isNew ? "No habits yet" : isArchive ? "Nothing archived" : "No matching habits",
          text: isNew
            ? mayMake
              ? "Begin with one small thing that you want to do every day."
              : "Those that somebody makes in this folder are shown here."
            : isArchive
              ? "Habits that you let go of rest here, with all their days."
              : "Change the search or the filters to see more.",
          ...(isNew &&
            mayMake && {
              actions: createButton({ label: "New habit", kind: "primary", onClick: () => this.addHabit() }),
            }),
        }),
      );
    }
  }

  private tell(problem: string): void {
    this.error.textContent = problem;
    this.error.hidden = problem === "";
  }

  /**
   * Saves without drawing, for callers that are drawing already or have more to do first.
   * configure is the one that also shows the change.
   */
  private store(config: HabitViewConfig): void {
    this.config = config;
    writeDeviceKey(localStorage, this.configKey, JSON.stringify(config));
  }

  private configure(config: HabitViewConfig): void {
    this.store(config);
    this.render();
  }

  private addHabit(): void {
    const options = { defaultType: "habit", openProperties: true, typeShownHere: "habit" };
    // Without a dialog from the page's context the shell's action is used, and if that isn't set
    // either, nothing happens.
    if (this.ctx.openNewFileDialog) this.ctx.openNewFileDialog(options);
    else shellActions.newNoteFromShell?.(options);
  }

  private toggleAll(): void {
    // Closes the cards if all visible ones are open, else opens the rest: with two of three open,
    // the third opens. Habits hidden by the filter keep their state.
    const areAll = this.visible.every(({ id }) => this.expanded.has(id));
    for (const { id } of this.visible) {
      if (areAll) this.expanded.delete(id);
      else this.expanded.add(id);
    }
    this.render();
  }

  private press(event: MouseEvent): void {
    const control = (event.target as Element).closest<HTMLElement>("button");
    // A press beside a button, or on one outside a card, looks up the empty key, finds no model
    // and ends here.
    const model = this.models.get(control?.closest<HTMLElement>("[data-habit]")?.dataset["habit"] ?? "");
    if (!control || !model) return;
    const { id } = model;
    const { date, action } = control.dataset;
    if (date) void this.checkIn(model, date);
    else if (action === "toggle") {
      // delete tells whether the id was there, so one line switches both ways.
      if (!this.expanded.delete(id)) this.expanded.add(id);
      this.render();
    } else if (action === "select") {
      // A copy, because select may be handed the same set that the page holds and the old one must
      // stay as it was.
      const selected = new Set(this.selected);
      if (!selected.delete(id)) selected.add(id);
      this.select(selected, true);
    } else if (action === "edit") void this.editDetails(model);
    else if (action === "open") {
      if (this.ctx.openInNewTab) this.ctx.openInNewTab("notes", { noteId: id });
      else this.ctx.navigate("notes", { noteId: id });
    }
  }

  /** A note shows while the pointer rests on the button that opens it. */
  private hoverNotes(): void {
    // Taken off ctx like this, the functions lose their object, which is why they are run with
    // call. A context without openHoverFloat gets no listeners.
    const { openHoverFloat, scheduleTopHoverDismiss } = this.ctx;
    if (!openHoverFloat) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const openButton = ({ target }: Event) => (target as Element).closest<HTMLElement>('[data-action="open"]');
    this.lists.element.addEventListener("pointerover", (event) => {
      // Touch and pen send pointerover too, but they press rather than rest, so they don't start
      // the timer.
      const button = event.pointerType === "mouse" ? openButton(event) : null;
      const model = this.models.get(button?.closest<HTMLElement>("[data-habit]")?.dataset["habit"] ?? "");
      // Comes before the check, so moving on to something else also ends a wait and at most one
      // timer runs.
      clearTimeout(timer);
      if (!button || !model) return;
      // The place of the button is measured after the half second, when the page may have
      // scrolled.
      timer = setTimeout(
        () => openHoverFloat.call(this.ctx, model.title, button.getBoundingClientRect(), { noteId: model.id }),
        500,
      );
    });
    this.lists.element.addEventListener("pointerout", (event) => {
      if (!openButton(event)) return;
      clearTimeout(timer);
      scheduleTopHoverDismiss?.call(this.ctx);
    });
    this.endings.push(() => clearTimeout(timer));
  }

  private async checkIn(model: HabitViewModel, date: DateKey): Promise<void> {
    const { id, title, row, target } = model;
    // A second press on a day that is still being written is ignored. Other days of the habit stay
    // open to presses.
    if (this.checkIns.isWriting(id, date)) return;
    try {
      // As the note tells it: a start may still show an older state, and what isn't in the dialog is lost with "Save".
      const told = this.data.listHabitOccurrences(id, { from: date, to: date });
      // The range is a single day, so the first record is the one. An empty answer becomes null,
      // which opens the dialog for a day without a check-in.
      await openWhenLoaded(told, ([occurrence = null]) =>
        showHabitCompletionDialog({
          habit: row,
          date,
          occurrence,
          target,
          title: `Edit ${title}`,
          mayMoveTo: (day) => this.mayReplaceCheckIn(id, day),
          save: (result) => this.writeCheckIn(model, occurrence, result),
        }),
      );
    } catch (error) {
      showToast({ message: `“${title}” could not be checked in. ${messageOf(error)}` });
    }
  }

  private async writeCheckIn(
    model: HabitViewModel,
    occurrence: HabitOccurrence | null,
    result: HabitCompletionDialogResult,
  ): Promise<void> {
    const { id } = model;
    // The old day starts as empty and the new one is set after it. Moving from 2026-05-01 to
    // 2026-05-03 gives null for the first and the check-in for the third. If the date stays, the
    // later set replaces the null and one entry remains.
    const changes = new Map<DateKey, HabitOccurrence | null>([[result.previousDate, null]]);
    let write: () => Promise<unknown>;
    if (result.action === "clear") {
      write = () => this.data.clearHabitOccurrence(id, result.previousDate, { source: HABITS_SOURCE });
    } else {
      const { status, note, value, targetOverride, previousDate } = result;
      const now = new Date().toISOString();
      changes.set(result.date, buildOptimisticHabitOccurrence(model, occurrence, result, now));
      // previousDate goes along, so a move is one call instead of a clear and an edit. Left out is
      // just an undefined value: an amount of 0 is written.
      write = () =>
        this.data.editHabitOccurrence(id, {
          date: result.date,
          previousDate,
          status,
          note,
          source: HABITS_SOURCE,
          ...(value !== undefined && { value }),
          ...(targetOverride && { targetOverride }),
        });
    }
    // Gets both the expected days, which apply lays over the record, and the write itself. The
    // callback draws the page when those days change.
    await this.checkIns.write(id, changes, write, () => this.render());
  }

  /**
   * Asks the vault rather than the model, as checkIn does, since the record on the page may be
   * behind. A free day is granted without a question.
   */
  private async mayReplaceCheckIn(id: string, date: DateKey): Promise<boolean> {
    const present = await this.data.listHabitOccurrences(id, { from: date, to: date });
    return (
      present.length === 0 ||
      showConfirmDialog({
        heading: `Replace the check-in of ${longDate(date)}?`,
        message: "That day has one already.",
        confirmText: "Replace",
        cancelText: "Cancel",
        danger: true,
      })
    );
  }

  private async editDetails(model: HabitViewModel): Promise<void> {
    // Clears the message of an earlier attempt, which would otherwise stand beside a successful
    // edit.
    this.tell("");
    try {
      await editHabit(this.data, model, HABITS_SOURCE);
    } catch (error) {
      this.tell(failureMessage("Could not update habit", error));
    }
  }

  private changeWeeks({ target }: Event): void {
    const input = target as HTMLInputElement;
    const id = input.closest<HTMLElement>("[data-habit]")?.dataset["habit"];
    // An empty or unreadable field arrives as null and is turned down in loadHistory with a
    // message.
    if (id && input.dataset["action"] === "weeks") void this.loadHistory(id, numberIn(input));
  }

  /** Shows more weeks of a habit than the index keeps. */
  private async loadHistory(id: string, weeks: number | null): Promise<void> {
    const row = this.data.getFile(id);
    if (!row) return;
    const requestId = ++this.requests;
    // The state from before this request. If the read fails, the card goes on showing these weeks
    // with the error beside them.
    const before = this.history.get(id) ?? { ...USUAL_HISTORY, row, loadedWeeks: USUAL_HISTORY.weeks, requestId };
    // Starts from before and empties requested and error unless the change names them, so a
    // finished or failed request takes away its own sign of waiting.
    const show = (change: Partial<LoadedHistory>) => {
      this.history.set(id, { ...before, requested: null, error: "", ...change, requestId });
      this.render();
    };
    const { min, max } = HABIT_GRID_WEEKS;
    if (weeks === null || !Number.isInteger(weeks) || weeks < min || weeks > max) {
      show({ error: `Enter a whole number from 1 to ${max}.` });
      return;
    }
    // These weeks were read already, so going back or forth within them needs no call to the
    // vault.
    if (weeks <= before.loadedWeeks) {
      show({ weeks });
      return;
    }
    show({ requested: weeks });
    // Checked after the reads: a later request for the same habit, the habit's removal or the end
    // of the page makes this answer obsolete.
    const isCurrent = () => !this.isDestroyed && this.history.get(id)?.requestId === requestId;
    try {
      const today = habitToday(habitTimeZone(row));
      // The present week counts as one. With today 2026-05-06, a Wednesday, and 3 weeks, the week
      // begins on Monday 2026-05-04, and 14 days before that gives 2026-04-20.
      const range = { from: addDaysToDateKey(weekFrom(today, "MO").from, -7 * (weeks - 1)), to: today };
      let merged = before.row;
      // Reads the gaps one after the other, as each merge builds on the record of the one before.
      // Nothing is shown until the last is in, so a failure halfway leaves the old weeks.
      for (const missing of missingHabitHistoryRanges(merged, range)) {
        const records = await this.data.listHabitOccurrences(id, missing);
        merged = mergeHabitRecentRecords(merged, records, missing);
      }
      if (isCurrent()) show({ row: merged, weeks, loadedWeeks: weeks });
    } catch (error) {
      if (isCurrent()) show({ error: failureMessage("Could not load older history", error) });
    }
  }

  private select(selected: ReadonlySet<string>, isSelecting: boolean): void {
    // Leaving the selection mode also empties the selection, whatever set was passed.
    this.selected = isSelecting ? selected : new Set();
    this.isSelecting = isSelecting;
    this.render();
    // Drawn first and loaded afterwards, so the boxes on the cards don't wait for the bar.
    if (isSelecting && !this.selectionBar) void this.showSelectionBar();
  }

  private async showSelectionBar(): Promise<void> {
    const { createPropertySelectionBar } = await import("../../ui/editor/pane/property-selection-bar");
    // Asked again after the import: the page may have ended, or a second call made during the wait
    // may have put up the bar.
    if (this.isDestroyed || this.selectionBar) return;
    this.selectionBar = createPropertySelectionBar({
      noun: "habit",
      onSelectAll: () => this.select(new Set(this.visible.map(({ id }) => id)), true),
      onBulkEdit: () => this.editSelected(),
      onClear: () => this.select(new Set(), false),
    });
    this.toolbar.element.after(this.selectionBar.el);
    // The new bar knows no numbers yet. This render gives it the count and lets it show.
    this.render();
  }

  /**
   * Draws once with the flag set and once after. It is a flag and not a count, so two pieces of
   * work must not overlap: editSelected and addProperty look at it first, and cards can't be
   * dragged meanwhile.
   */
  private async whileBusy<T>(work: () => Promise<T>): Promise<T> {
    this.isBusy = true;
    this.render();
    try {
      return await work();
    } finally {
      // In finally, so a failed write doesn't leave the page locked. The error still reaches the
      // caller.
      this.isBusy = false;
      this.render();
    }
  }

  private async editSelected(): Promise<void> {
    // Fixed when the dialog opens. What is selected or filtered later doesn't change which habits
    // the edit is for.
    const chosen = this.visible.filter(({ id }) => this.selected.has(id));
    if (chosen.length === 0 || this.isBusy) return;
    const { showBulkPropertyDialog } = await import("../../ui/editor/pane/property-selection-bar");
    await showBulkPropertyDialog({
      vault: this.data,
      rows: chosen.map(({ row }) => row as unknown as BulkItem),
      properties: habitBulkProperties(chosen, currentPropertyDefinitions()),
      heading: "Bulk edit habit properties",
      onApply: async (values, added) => {
        const ids = chosen.map(({ id }) => id);
        const { failed, undo } = await this.whileBusy(() => writeHabitValues(this.data, ids, values, added));
        // Those that failed stay selected for another try. If one of three fails, it alone remains
        // selected and the dialog gets the error; if none does, the selection ends.
        this.select(new Set(failed), failed.length > 0);
        if (failed.length > 0) throw new Error(failedHabits(failed.length, "updated"));
        const takeBack = async () => {
          let isAnyKept = false;
          // The callback tells that a value somebody changed since then was left alone, the
          // returned ids that a habit could not be changed back. Both can happen in one undo, so
          // each has its own message.
          const stuck = await undo(() => {
            isAnyKept = true;
          });
          if (isAnyKept) showToast({ message: OTHERS_STAY });
          if (stuck.length > 0) showToast({ message: failedHabits(stuck.length, "changed back") });
        };
        showToast({
          message: `Updated ${countOf(ids.length, "habit")}`,
          action: { label: "Undo", onClick: () => void takeBack() },
        });
      },
    });
  }

  private async addProperty(): Promise<void> {
    if (this.isBusy) return;
    // Does nothing until the callback below replaces it, so a call that ends before the callback
    // runs can go through finally without having made the page busy.
    let finish = () => {};
    try {
      const problem = await addPropertyToHabits(this.data, this.visible, () => {
        // The work is a promise that waits for finish, so the page is busy from here to the
        // finally. whileBusy starts it at once, which means that finish is the real one before the
        // callback returns.
        void this.whileBusy(() => new Promise<void>((resolve) => (finish = resolve)));
      });
      if (problem !== null) this.tell(problem);
    } catch (error) {
      this.tell(messageOf(error));
    } finally {
      finish();
    }
  }

  private makeDraggable(canDrag: boolean): void {
    // The lists may have been replaced or dragging turned off since the last render, so the old
    // instances go before new ones are made.
    for (const drag of this.drags) drag.destroy();
    this.drags = !canDrag
      ? []
      : [...this.lists.element.querySelectorAll<HTMLElement>(".habit-list")].map((list) =>
          Sortable.create(list, {
            animation: 150,
            handle: ".habit-handle",
            draggable: ".habit-card",
            ...(this.config.group && { group: "habit-card-groups" }),
            onStart: () => {
              this.isDragging = true;
            },
            onEnd: ({ from, to, item }) => {
              // Before dropped, whose last step is a render that the flag would otherwise stop.
              this.isDragging = false;
              void this.dropped(from, to, item.dataset["habit"]!);
            },
          }),
        );
  }

  private async dropped(from: HTMLElement, to: HTMLElement, habitId: string): Promise<void> {
    // Sortable has moved the element by now, so the children already stand in the new order.
    const orderOf = (list: HTMLElement) => [...list.children].map((card) => (card as HTMLElement).dataset["habit"]!);
    const { sort, manualOrder, group } = this.config;
    const key = to.dataset["group"]!;
    // With sort levels the stored order isn't used, so a drop leaves it untouched and can at most
    // change the group.
    if (sort.length === 0) {
      // From the models of all habits, not the visible ones. Those that a filter or the other tab
      // hides are then part of the order before the drag and can keep their places in it.
      const groups = groupHabitModels([...this.models.values()], group?.key ?? null, currentPropertyDefinitions());
      // For a drop within one list both entries have the same key and the same content, and
      // fromEntries makes one of them.
      const lists = [from, to].map((list) => {
        const listKey = list.dataset["group"]!;
        const members = groups.find((member) => (member.key ?? "") === listKey)?.models ?? [];
        const before = applyHabitManualOrder(members, manualOrder[listKey]).map(({ id }) => id);
        return [listKey, manualOrderAfterDrag(before, orderOf(list))];
      });
      // Stored before the move, because moveToGroup draws the page while it writes and that should
      // already use the new order.
      this.store({ ...this.config, manualOrder: { ...manualOrder, ...Object.fromEntries(lists) } });
    }
    // Awaited, so the last render comes after the write has succeeded or failed.
    if (from !== to && group) await this.moveToGroup(habitId, group.key, from.dataset["group"]!, key);
    // A card that may not stay there goes back.
    this.render();
  }

  private async moveToGroup(id: string, field: string, from: string, to: string): Promise<void> {
    // Ends before anything is written. The card is back in its old group with the render at the
    // end of dropped.
    if (to === UNTAGGED) {
      this.tell("Habits cannot be moved to the Untagged group by drag.");
      return;
    }
    this.tell("");
    const write = () => moveHabitToGroup(this.data, id, field, { from, to }, currentPropertyDefinitions());
    const failures = await this.whileBusy(() => runHabitWrites([id], write));
    if (failures.length > 0) this.tell(failedHabits(failures.length, "moved"));
  }
}

/** A habit's new record with what was read of its older days. */
function withOlderDays(habit: NoteMeta, before: NoteMeta): NoteMeta {
  const { habitRecent: older } = before;
  const { habitRecent: recent } = habit;
  if (!older || !recent) return habit;
  // Within the days that the new record covers, it alone counts, so a check-in that was cleared
  // there doesn't come back from the old one. If the new record begins on 2026-02-01, the old days
  // of January are kept and those of March dropped.
  const records = older.records.filter(({ date }) => date < recent.from || date > recent.to);
  return mergeHabitRecentRecords(habit, records, older);
}

/**
 * Plain string order without regard to language, which is enough for ids and lifecycles; titles go
 * through compareNames.
 */
function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/**
 * render passes the models of all habits, so the goals of today don't change with the search, the
 * filters or the tab.
 */
function goalsOf(models: readonly HabitViewModel[]): { readonly completed: number; readonly total: number } {
  let [completed, total] = [0, 0];
  for (const { todayContribution } of models) {
    completed += todayContribution.completed;
    total += todayContribution.total;
  }
  return { completed, total };
}

/**
 * A missing entry is parsed as "null" and broken text is caught, so both end as null and a damaged
 * setting can't keep the page from opening.
 */
function readJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? "null");
  } catch {
    return null;
  }
}
