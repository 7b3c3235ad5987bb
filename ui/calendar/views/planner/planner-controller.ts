/*
 * Feeds one planner with the vault's notes, the settings, the clock and the state of calendar
 * imports. Changed notes, a new day and a new manager status go through schedule, which gathers
 * them into one catchUp and then rests. Colours and import states come through loadDecorations and
 * are handed over as soon as they arrive. A planner has to be attached before start, because feed
 * remembers its lists even if nobody received them. After destroy the aborted signal turns away
 * late answers, and the controller can't be started again.
 */
import { clamp } from "../../../../shared/clamp";
import { restAfter } from "../../../../shared/slices";
import { openExternalLink } from "../../../editor/kit/external-links";
import { whenShown } from "../../../kit/when-shown";
import type { PageContext } from "../../../records/workspace/page-context";
import { getSearchDateContext, subscribeSearchWeekStart } from "../../../search/dates/context";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../../../vault/index/records";
import { isTemplate } from "../../../vault/index/templates";
import type { CalendarManagerStatus } from "../../replica/contracts";
import { IMPORT_HEALTH_MS, LOOK_AGAIN_MS } from "../constants";
import { loadItemDetails } from "../item-details";
import { type CalendarManagerPort, currentCalendarManager, onCalendarManagerChange } from "./calendar-manager-port";
import type { CalendarPlanner, CalendarPlannerOptions } from "./contracts";
import { isDatedNote } from "./dated-notes";
import { ignoreCalendarSeries } from "./ignore-series";
import { loadCalendarDecorations } from "./import-decorations";

export interface CalendarPlannerController {
  readonly plannerOptions: Omit<CalendarPlannerOptions, "views">;
  attach(planner: CalendarPlanner): void;
  /** Begins to feed the planner. */
  start(): void;
  /** Ends that. The planner is the page's. */
  destroy(): void;
}

/** Keeps a planner up to date with the vault, the clock, the settings and the imports. */
export function createCalendarPlannerController({
  ctx,
  data,
}: {
  readonly ctx: Pick<PageContext, "navigate">;
  readonly data: VaultDataLayer;
}): CalendarPlannerController {
  return new Controller(ctx, data);
}

const NOTHING: readonly NoteMeta[] = [];

class Controller implements CalendarPlannerController {
  readonly plannerOptions: CalendarPlannerController["plannerOptions"];
  private planner: CalendarPlanner | null = null;
  private readonly life = new AbortController();
  private readonly endings: (() => void)[] = [];
  private isStarted = false;
  private frame = 0;
  private stopWaiting = () => {};
  /** Runs for a while after each time that the planner was told. What changes meanwhile waits for its end. */
  private rest: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set by each request and cleared by catchUp. If it is set when the rest ends, something has
   * changed in between and another frame is asked for.
   */
  private isBehind = false;
  private events = NOTHING;
  private tasks = NOTHING;
  private midnight: ReturnType<typeof setTimeout> | undefined;
  private health: ReturnType<typeof setTimeout> | undefined;
  private manager: CalendarManagerPort | null = null;
  private stopManager = () => {};
  private loads = 0;
  /**
   * The decorations last handed over, as JSON, so that equal ones can be told by comparing
   * strings.
   */
  private shownDecorations = "";

  constructor(
    ctx: Pick<PageContext, "navigate">,
    private readonly data: VaultDataLayer,
  ) {
    this.plannerOptions = {
      weekStart: getSearchDateContext().weekStart,
      onOpenNote: (noteId) => ctx.navigate("notes", { noteId }),
      onOpenUrl: (url) => void openExternalLink(url),
      onIgnoreEvent: (row) => void ignoreCalendarSeries(row),
      onOpenCalendarSettings: () => ctx.navigate("settings", { section: "calendar" }),
      // The manager's refresh is awaited first, so that the decorations asked for next can reflect
      // it. If it fails, they aren't loaded and the failure goes to whoever called.
      onRefreshCalendar: async () => {
        await this.manager?.refresh();
        await this.loadDecorations();
      },
      loadEventDetails: (row) => loadItemDetails(this.data, row, true),
      getCalendarStatus: () => {
        // A manager without calendars counts as no status at all.
        const status = this.manager?.status();
        return status?.hasCalendars ? status : null;
      },
    };
  }

  attach(planner: CalendarPlanner): void {
    this.planner = planner;
  }

  start(): void {
    const { signal } = this.life;
    // A second start would subscribe to everything twice, and one after destroy would never be
    // undone.
    if (this.isStarted || signal.aborted) return;
    this.isStarted = true;
    this.endings.push(
      this.data.onVaultChange(({ indexChanged, fullReset }) => {
        if (indexChanged || fullReset) this.schedule();
      }),
      subscribeSearchWeekStart(() => this.planner?.replaceWeekStart(getSearchDateContext().weekStart)),
      onCalendarManagerChange(() => this.bindManager()),
    );
    document.addEventListener("visibilitychange", () => this.becameVisible(), { signal });
    this.waitForMidnight();
    this.bindManager();
    // At once: the first look at the page has everything.
    this.feed();
    // Drawn whatever feed has found: in an empty vault both lists equal the initial ones and
    // nothing is handed over, yet the page needs its first drawing.
    this.planner?.refresh();
  }

  destroy(): void {
    this.life.abort();
    cancelAnimationFrame(this.frame);
    clearTimeout(this.rest);
    this.stopWaiting();
    clearTimeout(this.midnight);
    clearTimeout(this.health);
    this.stopManager();
    // Taking the endings out of the list keeps a second destroy from running them again.
    for (const end of this.endings.splice(0)) end();
    this.planner = null;
  }

  /** However much changes, the planner is told once for each frame that anybody sees, and then left alone for a while. */
  private schedule(mustDraw = false): void {
    if (mustDraw) this.mustDraw = true;
    this.isBehind = true;
    // A pending frame will pick up this change as well, and during a rest isBehind makes the timer
    // ask again. So there is never more than one frame under way.
    if (this.frame !== 0 || this.rest !== undefined || this.life.signal.aborted) return;
    this.frame = requestAnimationFrame(() => {
      this.frame = 0;
      // Replaces the wait that an earlier frame began for a hidden planner. If waits added up,
      // showing the planner would run catchUp once for each.
      this.stopWaiting();
      if (this.planner) this.stopWaiting = whenShown(this.planner.element, () => this.catchUp());
    });
  }

  private catchUp(): void {
    const start = performance.now();
    const hasChanged = this.feed();
    // A new day or manager status changes no note, so feed finds nothing; mustDraw forces the
    // drawing then.
    if (hasChanged || this.mustDraw) this.planner?.refresh();
    this.mustDraw = false;
    this.isBehind = false;
    // The pause is worked out from the time that this pass took, feeding and drawing together.
    this.rest = setTimeout(
      () => {
        this.rest = undefined;
        if (this.isBehind) this.schedule();
      },
      restAfter(performance.now() - start),
    );
  }

  private mustDraw = false;

  /** Hands over what has changed. A note that is the same has the same record. */
  private feed(): boolean {
    // Both lists are collected afresh from the whole vault. A task goes only to the tasks, even if
    // it is dated, and templates go to neither.
    const events: NoteMeta[] = [];
    const tasks: NoteMeta[] = [];
    for (const note of this.data.listFiles()) {
      if (isTemplate(note)) continue;
      if (note.type === "task") tasks.push(note);
      else if (isDatedNote(note)) events.push(note);
    }
    // Entries are compared by identity and position, so a change to other notes hands nothing
    // over. A changed order does count as a change.
    const [hasEvents, hasTasks] = [!isSameList(events, this.events), !isSameList(tasks, this.tasks)];
    if (hasEvents) this.planner?.replaceEvents(events);
    if (hasTasks) this.planner?.replaceTasks(tasks);
    this.events = events;
    this.tasks = tasks;
    return hasEvents || hasTasks;
  }

  private waitForMidnight(): void {
    clearTimeout(this.midnight);
    const now = new Date();
    // The date rolls over the ends of months and years: on 31 December, day 32 becomes 1 January.
    // Building it from parts gives local midnight even on days that don't have 24 hours.
    const next = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
    const { timeZone } = getSearchDateContext();
    this.midnight = setTimeout(
      () => {
        // The wait is capped, so the timer may fire long before midnight. It then draws only if
        // the time zone has changed, and waits again for what is left.
        const hasTravelled = getSearchDateContext().timeZone !== timeZone;
        if (hasTravelled || Date.now() >= next.getTime()) this.schedule(true);
        this.waitForMidnight();
      },
      clamp(next.getTime() - now.getTime(), 1, LOOK_AGAIN_MS),
    );
  }

  private becameVisible(): void {
    if (document.visibilityState !== "visible") return;
    // The machine may have slept through midnight.
    this.schedule(true);
    this.waitForMidnight();
    void this.loadDecorations();
    this.watchHealth();
  }

  // Events of outside calendars

  private bindManager(): void {
    const manager = currentCalendarManager();
    // Binding the same manager again would only repeat its subscription and its requests.
    if (manager === this.manager) return;
    this.stopManager();
    this.manager = manager;
    // Kept to compare the next status with, so that a report that only moves progress on draws
    // nothing.
    let last = manager?.status();
    this.stopManager =
      manager?.onStatusChange((status) => {
        const isOther = (key: keyof CalendarManagerStatus) => status[key] !== last?.[key];
        // Other calendars need other colours and states, so these are loaded again; a changed
        // phase or error needs only a drawing.
        const hasOtherCalendars = isOther("available") || isOther("hasCalendars");
        // How far it is in the feed, nobody sees.
        if (hasOtherCalendars || isOther("phase") || isOther("error")) this.schedule(true);
        if (hasOtherCalendars) void this.loadDecorations();
        last = status;
      }) ?? (() => {});
    this.schedule(true);
    void this.loadDecorations();
    this.watchHealth();
  }

  private watchHealth(): void {
    clearTimeout(this.health);
    // The chain of timers ends while the page is hidden. becameVisible begins it again, after a
    // load of its own.
    if (!this.manager || document.visibilityState !== "visible" || this.life.signal.aborted) return;
    this.health = setTimeout(() => {
      void this.loadDecorations();
      this.watchHealth();
    }, IMPORT_HEALTH_MS);
  }

  private async loadDecorations(): Promise<void> {
    const { manager } = this;
    // Counted before the check for a manager, so that a call without one also outdates loads that
    // are still running.
    const load = ++this.loads;
    if (!manager) return;
    // Colours and states stay as they are when they can't be had.
    const decorations = await loadCalendarDecorations(manager, () => this.events).catch(() => null);
    // Only the latest load counts, and only from the manager still bound. Otherwise a slow early
    // answer could overwrite a newer one.
    if (!decorations || load !== this.loads || manager !== this.manager || this.life.signal.aborted) return;
    // The map is spread into pairs because JSON would write a Map as an empty object, and a
    // changed colour would go unnoticed.
    const shown = JSON.stringify([[...decorations.colors], decorations.statuses]);
    // They are asked for every minute, and drawing the same again would close what somebody looks at.
    if (shown === this.shownDecorations) return;
    this.shownDecorations = shown;
    this.planner?.replaceCalendarColors(decorations.colors);
    this.planner?.replaceCalendarImportStatuses(decorations.statuses);
    this.planner?.refresh();
  }
}

function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((entry, index) => entry === b[index]);
}
