/*
 * Runs the calendar settings: fetches a snapshot from the manager, draws it as cards, and saves
 * what is changed. The cards call back through edit and run. An edit is checked, queued and sent
 * after a short delay; one piece of work runs at a time and locks the controls. While something is
 * being imported, the health is asked for repeatedly until the import is over. Answers may come
 * late or out of order, so the loading steps check after waiting that they still count.
 */
import { CALENDAR_PROVIDERS, type CalendarProvider } from "../../../shared/calendar/constants";
import type {
  CalendarProviderConnection,
  CalendarVaultSettings,
  ProviderCalendar,
} from "../../../shared/calendar/service-records";
import { jsonEqual } from "../../../shared/json/values";
import type { CalendarReplicaManager } from "../../../ui/calendar/replica/calendar-manager";
import type { CalendarManagerStatus } from "../../../ui/calendar/replica/contracts";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { showToast } from "../../../ui/kit/toast";
import { parseNumberText } from "../../../ui/note/properties/number-text";
import type { CalendarSectionParts, CalendarSnapshot, CalendarWork, WorkTexts } from "./contracts";
import { buildIgnoredSeriesCard } from "./ignored-series-card";
import { buildImportCard, type TypedDays } from "./import-card";
import { buildProviderCard } from "./provider-card";
import type { CalendarOAuthCoordinator } from "./sign-in";
import { codeOf, failureText, isImporting, PREREQUISITES, windowProblem } from "./texts";
import "./calendar-section.css";

export interface CalendarSectionOptions {
  /** Null while the open vault doesn't sync. */
  readonly manager: CalendarReplicaManager | null;
  /** Without one nobody can sign in at a provider. */
  readonly coordinator: CalendarOAuthCoordinator | null;
  readonly confirm?: CalendarSectionParts["confirm"];
  openSync(): void;
}

/**
 * A function instead of a finished record, so that it can be applied to settings read later. If
 * another device has chosen a calendar meanwhile, pausing changes paused and leaves that calendar
 * chosen; sending the record as shown would drop it.
 */
type SettingsChange = (settings: CalendarVaultSettings) => CalendarVaultSettings;

/** Changes that follow each other this closely are saved together. */
const SAVE_DELAY_MS = 300;
/** How long one can read that something has worked. */
const DONE_SHOWN_MS = 6000;
/** While an import runs, its state is asked for this often. */
const HEALTH_REFRESH_MS = 3000;

const INTRODUCTION =
  "Brings events of your Google and Microsoft calendars into this vault, to be read. Your account server fetches them.";

/** Settings → Calendar. All of it is drawn anew from what is known after each change; the focus stays where it is. */
export function mountCalendarSection(container: HTMLElement, options: CalendarSectionOptions): { destroy(): void } {
  const section = new CalendarSection(options);
  container.append(section.element);
  return section;
}

class CalendarSection {
  readonly element = buildElement("div", {
    class: "calendar-section",
    "data-testid": "calendar-section",
  });
  private readonly introduction = buildElement("div");
  /** What became of a press, in view wherever in the section that was. */
  private readonly outcome = buildElement("div", { class: "calendar-outcome" });
  private readonly alert = buildElement("div");
  private readonly content = buildElement("div", { class: "settings-sections" });
  private readonly live = buildElement("p", {
    class: "settings-status",
    role: "status",
    "aria-live": "polite",
    "data-testid": "calendar-live-status",
    tabindex: "-1",
  });
  /** Where the keys go on. While something runs, nothing can be pressed, and they wait at the message. */
  private waitsFor: string | undefined;
  private status: CalendarManagerStatus | null;
  /**
   * Null before the first load has succeeded, and again after a load finds no manager to ask. A
   * failed load leaves the last one in place.
   */
  private snapshot: CalendarSnapshot | null = null;
  /** What the person has changed since the last save. */
  private pending: readonly SettingsChange[] = [];
  /**
   * Text of the day fields by settings field, kept outside the elements because a draw builds new
   * inputs.
   */
  private readonly typed: TypedDays = new Map();
  private work: CalendarWork | null = null;
  private failure: string | null = null;
  private showsAllSeries = false;
  private isLoading = false;
  /**
   * Number of the latest request for a snapshot, shared by load and reload. An answer counts only
   * if its number is still the latest: if request 1 comes back after request 2 has begun, it is
   * dropped.
   */
  private loads = 0;
  private isDestroyed = false;
  private saveTimer: ReturnType<typeof setTimeout> | undefined;
  private healthTimer: ReturnType<typeof setTimeout> | undefined;
  private quietTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly stopListening: () => void;

  constructor(private readonly options: CalendarSectionOptions) {
    const { manager } = options;
    this.outcome.append(this.alert, this.live);
    this.element.append(this.introduction, this.outcome, this.content);
    // Set before load is called, because the manager getter goes by the status.
    this.status = manager?.status() ?? null;
    this.stopListening = manager?.onStatusChange((status) => this.follow(status)) ?? (() => {});
    void this.load();
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Set before anything is sent, since send tells a failure by a toast when this is true and
    // throws it otherwise. It also stops draw and late loads.
    this.isDestroyed = true;
    this.stopListening();
    clearTimeout(this.saveTimer);
    clearTimeout(this.healthTimer);
    clearTimeout(this.quietTimer);
    this.options.coordinator?.destroy();
    // Whoever leaves right after a press wants it all the same.
    if (this.pending.length > 0) void this.send(this.pending);
    this.element.remove();
  }

  private follow(status: CalendarManagerStatus): void {
    const before = this.status;
    this.status = status;
    // Becoming available calls for a load, which draws by itself; otherwise a redraw is worth it
    // only when something visible differs.
    if (status.available && !before?.available) void this.load();
    else if (isOtherToSee(before, status)) this.draw();
  }

  private get manager(): CalendarReplicaManager | null {
    return this.status?.available ? this.options.manager : null;
  }

  // Loading

  private async load(): Promise<void> {
    // A load that succeeds ends in watchHealth, which sets the timer again, so the old one must
    // not fire in between.
    clearTimeout(this.healthTimer);
    const { manager } = this;
    if (!manager || this.isDestroyed) {
      this.snapshot = null;
      this.draw();
      return;
    }
    const load = ++this.loads;
    this.isLoading = true;
    this.draw();
    // Starts from the present snapshot, so that a failed load leaves the cards up and adds the
    // failure as an alert, instead of emptying the section.
    let snapshot = this.snapshot;
    let failure: string | null = null;
    try {
      snapshot = await loadSnapshot(manager);
    } catch (error) {
      failure = failureText(error);
    }
    if (this.isDestroyed || load !== this.loads) return;
    this.snapshot = snapshot;
    this.isLoading = false;
    this.failure = failure;
    this.draw();
    this.watchHealth();
  }

  private watchHealth(): void {
    clearTimeout(this.healthTimer);
    const { manager, snapshot } = this;
    // Each round sets the next timer, so the chain ends here when Calendar is offline or nothing
    // is being imported. A later load or reload begins it anew.
    if (!manager || !snapshot || this.status?.phase === "offline") return;
    if (!hasImports(snapshot)) return;
    this.healthTimer = setTimeout(async () => {
      // A failed request gives null: this round is skipped and the next timer is set all the same.
      const fresh = await Promise.all([manager.getHealth(), manager.getCalendarHealth()]).catch(() => null);
      // Another snapshot means that a load has finished meanwhile; it must not be overwritten by
      // one put together from the older snapshot.
      if (this.isDestroyed || this.snapshot !== snapshot) return;
      if (fresh) {
        const next = { ...snapshot, health: fresh[0], calendarHealth: fresh[1].calendars };
        // The connections know when something was last brought in, too.
        if (!hasImports(next)) await this.reload();
        // A reload that worked has put a new snapshot in place, and the round is over. After one
        // that failed, the fresh health is still taken over below.
        if (this.isDestroyed || this.snapshot !== snapshot) return;
        this.snapshot = next;
        // The same again would take a button away under the pointer.
        if (!jsonEqual([next.health, next.calendarHealth], [snapshot.health, snapshot.calendarHealth])) this.draw();
      }
      this.watchHealth();
    }, HEALTH_REFRESH_MS);
  }

  // Changing

  private edit(change: SettingsChange): void {
    if (!this.snapshot || !this.manager) return;
    // Checked together with what is already waiting, because the changes are saved together: two
    // that are fine alone may give a window that isn't. A refused change is not queued.
    const pending = [...this.pending, change];
    const problem = windowProblem(withChanges(this.snapshot.settings, pending));
    if (problem) {
      this.refuse(problem.sentence);
      return;
    }
    this.pending = pending;
    this.failure = null;
    this.say("Calendar setting pending…");
    this.saveSoon();
  }

  private refuse(sentence: string): void {
    this.fail(sentence);
    this.draw();
  }

  private saveSoon(): void {
    // Each change starts the delay again: with one at 0 ms and one at 200 ms, a single save begins
    // at 500 ms.
    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(() => void this.save(), SAVE_DELAY_MS);
  }

  private async save(): Promise<void> {
    const { pending, manager } = this;
    if (pending.length === 0 || !manager) return;
    // Settings are saved once what runs is over.
    if (this.work) {
      this.saveSoon();
      return;
    }
    this.pending = [];
    const texts = { begun: "Saving Calendar settings…", done: "Calendar settings saved." };
    await this.run({ kind: "save" }, texts, async () => {
      await this.send(pending);
      this.forgetApplied(pending);
    });
  }

  /** Days that were typed and not applied yet wait on while a calendar is chosen. */
  private forgetApplied(changes: readonly SettingsChange[]): void {
    // The snapshot is still the one from before the save, so the changes are applied to it here to
    // know what was saved. With 365 typed for the days ahead and a saved value of 90, the text
    // stays; once 365 has been saved, it is dropped.
    const saved = this.snapshot && withChanges(this.snapshot.settings, changes);
    for (const [field, text] of this.typed) if (parseNumberText(text) === saved?.[field]) this.typed.delete(field);
  }

  private async send(changes: readonly SettingsChange[]): Promise<void> {
    const { manager } = this.options;
    try {
      // Another device may have chosen other calendars since these were shown.
      if (manager) await manager.updateSettings(withChanges(await manager.getSettings(), changes));
    } catch (error) {
      if (!this.isDestroyed) throw error;
      showToast({ message: `The calendar settings were not saved. ${failureText(error)}` });
    }
  }

  private async run(work: CalendarWork, { begun, done }: WorkTexts, action: () => Promise<unknown>): Promise<void> {
    // Work that is asked for while other work runs is dropped, not queued; save therefore checks
    // for work before it empties its queue.
    if (this.work || this.isDestroyed) return;
    this.work = work;
    this.failure = null;
    this.say(begun);
    this.draw();
    try {
      await action();
      this.say(done);
      this.quietTimer = setTimeout(() => this.say(""), DONE_SHOWN_MS);
    } catch (error) {
      this.fail(failureText(error));
    }
    // Cleared before the redraw, so that the controls are enabled again and draw can give the
    // focus back to the one that was pressed.
    this.work = null;
    if (this.failure === null) await this.reload();
    else this.draw();
    // The server takes on what the provider then refuses, which its card says.
    const isRefused = this.snapshot?.connections.some(({ state }) => state === "reauthorization-required");
    if (work.kind.startsWith("refresh") && isRefused) this.say("");
  }

  /** What is shown stays until there is something newer. */
  private async reload(): Promise<void> {
    const { manager } = this;
    // Unlike load, this shows no loading state and lets a failure pass in silence. Drawing before
    // the request already unlocks the controls when work has ended.
    const load = ++this.loads;
    this.draw();
    const snapshot = manager && (await loadSnapshot(manager).catch(() => null));
    if (!snapshot || this.isDestroyed || load !== this.loads) return;
    this.snapshot = snapshot;
    this.draw();
    this.watchHealth();
  }

  private say(message: string): void {
    // Otherwise the timer of an earlier success could wipe out a newer message, such as that of a
    // save begun five seconds later.
    clearTimeout(this.quietTimer);
    this.live.textContent = message;
  }

  /** An alert of its own says it. */
  private fail(sentence: string): void {
    this.failure = sentence;
    this.say("");
  }

  // Drawing

  private draw(): void {
    if (this.isDestroyed) return;
    // Read before the elements are replaced, as a replaced element loses the focus. At the status
    // line, the control that is waited for counts; with the focus outside the section the result
    // is false, and it is left alone.
    const active = document.activeElement as HTMLElement | null;
    const focused = active === this.live ? this.waitsFor : this.element.contains(active) && active?.dataset.testid;
    this.introduction.replaceChildren(
      buildElement("h2", { class: "settings-section-title", text: "Calendar" }),
      buildElement("p", { class: "settings-hint", text: INTRODUCTION }),
      ...[this.manager && this.buildState()].filter((state) => !!state),
    );
    // Only the alert is replaced. The status line beside it stays the same element, so it can hold
    // the focus through a redraw.
    this.alert.replaceChildren(...this.buildAlert());
    this.content.replaceChildren(...this.buildContent());
    if (focused) this.focus(focused);
  }

  /**
   * A disabled control can't take the focus. Its test id is then remembered and the status line
   * gets the focus, until a later draw finds the control enabled. If there is no such control, the
   * waiting ends and nothing is focused.
   */
  private focus(testId: string): void {
    const control = this.element.querySelector<HTMLElement>(`[data-testid="${CSS.escape(testId)}"]`);
    this.waitsFor = control?.matches(":disabled") ? testId : undefined;
    if (this.waitsFor) this.live.focus({ preventScroll: true });
    else control?.focus();
  }

  private buildState(): HTMLElement | false {
    // The status can't be null here, because draw calls this only when the getter has found a
    // manager.
    const { phase, error, leftAlone } = this.status!;
    const state = (testId: string, text: string, isWarning = false) =>
      buildElement("p", {
        class: isWarning ? "calendar-warning" : "settings-hint",
        "data-testid": testId,
        role: isWarning ? "alert" : undefined,
        text,
      });
    if (phase === "offline") {
      return state(
        "calendar-offline",
        "Calendar is offline. Controls are paused; imported files remain available.",
        true,
      );
    }
    if (phase === "starting") return state("calendar-connecting", "Connecting Calendar…");
    if (phase === "bootstrapping" || phase === "syncing") {
      return state("calendar-connecting", "Updating imported events…");
    }
    if (error && phase === "error") {
      const text = failureText(error);
      // What the last press came to may say the same.
      return text !== this.failure && state("calendar-transient-error", text, true);
    }
    const names = leftAlone.map((name) => `“${name}”`).join(", ");
    return (
      leftAlone.length > 0 &&
      state("calendar-left-alone", `No longer updated, because somebody changed what marks them as imported: ${names}.`)
    );
  }

  private buildAlert(): HTMLElement[] {
    const { manager, snapshot, failure } = this;
    // Without a snapshot the failure stands in the card of buildLoadFailure, so it isn't said
    // twice.
    if (!manager || !snapshot || failure === null) return [];
    const testId = "calendar-action-error";
    return [buildElement("p", { class: "calendar-warning", role: "alert", "data-testid": testId, text: failure })];
  }

  private buildContent(): HTMLElement[] {
    const { manager, snapshot } = this;
    // What is missing is dealt with first: no manager, then no snapshot yet, then a failed load.
    // The cards below can rely on having both.
    if (!manager) return [this.buildPrerequisite()];
    if (!snapshot) {
      if (this.isLoading) {
        return [
          buildElement("p", { role: "status", "data-testid": "calendar-loading", text: "Loading Calendar settings…" }),
        ];
      }
      return [this.buildLoadFailure()];
    }
    const parts: CalendarSectionParts = {
      manager,
      snapshot,
      coordinator: this.options.coordinator,
      work: this.work,
      isLocked: this.work !== null || this.status?.phase === "offline",
      showsAllSeries: this.showsAllSeries,
      toggleAllSeries: () => {
        this.showsAllSeries = !this.showsAllSeries;
        this.draw();
      },
      edit: (change) => this.edit(change),
      refuse: (sentence) => this.refuse(sentence),
      run: (...args) => this.run(...args),
      focus: (testId) => this.focus(testId),
      confirm: this.options.confirm ?? ((question) => showConfirmDialog(question)),
    };
    const importCard = buildImportCard(parts, this.typed);
    const providers = CALENDAR_PROVIDERS.map((provider) => buildProviderCard(parts, provider));
    // A connection in error or waiting for a new sign-in counts as connected here, so the import
    // card stays on top.
    const isConnected = snapshot.connections.some(({ state }) => state !== "not-connected");
    return [
      // As long as nothing is connected, there is nothing to import.
      ...(isConnected ? [importCard, ...providers] : [...providers, importCard]),
      buildIgnoredSeriesCard(parts),
    ];
  }

  private buildPrerequisite(): HTMLElement {
    // Without a manager there is no status either, and the reason falls back to local-only, which
    // offers the way to the sync settings.
    const reason = this.status?.unavailableReason ?? "local-only";
    const needsAccount = reason === "signed-out" || reason === "local-only";
    return buildElement(
      "div",
      { class: "settings-info-card", role: "status", "data-testid": `calendar-prerequisite-${reason}` },
      buildElement("strong", { text: needsAccount ? "Sign in to use Calendar" : "Calendar unavailable here" }),
      buildElement("span", { text: PREREQUISITES[reason] }),
      needsAccount &&
        buildElement("div", {}, createButton({ label: "Open sync settings", onClick: () => this.options.openSync() })),
    );
  }

  private buildLoadFailure(): HTMLElement {
    return buildElement(
      "div",
      { class: "settings-info-card", role: "alert", "data-testid": "calendar-load-error" },
      buildElement("span", { text: this.failure ?? "Calendar settings could not be loaded." }),
      buildElement(
        "div",
        {},
        createButton({
          label: "Retry",
          disabled: this.status?.phase === "offline",
          // Calls load and not reload, because reload would show no sign of loading and keep quiet
          // about another failure.
          onClick: () => void this.load(),
          attributes: { "data-testid": "calendar-load-retry" },
        }),
      ),
    );
  }
}

function withChanges(settings: CalendarVaultSettings, changes: readonly SettingsChange[]): CalendarVaultSettings {
  // Applied in the order they were made, so the later one wins: pausing and then resuming leaves
  // paused false.
  return changes.reduce((changed, change) => change(changed), settings);
}

function hasImports({ health, calendarHealth }: CalendarSnapshot): boolean {
  return [health, ...calendarHealth].some(isImporting);
}

/** Places in the feed go up all the time, and nobody sees them. */
function isOtherToSee(before: CalendarManagerStatus | null, after: CalendarManagerStatus): boolean {
  // Compared by content, since a new status may carry an equal list in a new array.
  const seen = ["phase", "available", "unavailableReason", "error", "leftAlone"] as const;
  return seen.some((key) => !jsonEqual(before?.[key], after[key]));
}

async function loadSnapshot(manager: CalendarReplicaManager): Promise<CalendarSnapshot> {
  // If one of these requests fails, the whole snapshot does. The lists of calendars come
  // afterwards, because they need the connections.
  const [capabilities, connections, settings, health, { calendars: calendarHealth }, ignoredSeries] = await Promise.all(
    [
      manager.getCapabilities(),
      manager.getConnections(),
      manager.getSettings(),
      manager.getHealth(),
      manager.getCalendarHealth(),
      manager.ignoredSeries(),
    ],
  );
  const calendars = new Map<CalendarProvider, readonly ProviderCalendar[]>();
  const found = await Promise.all(
    connections.map(async (connection): Promise<CalendarProviderConnection> => {
      // Providers that aren't connected are not asked for calendars and get no entry in the map.
      if (connection.state !== "connected") return connection;
      try {
        calendars.set(connection.provider, (await manager.getCalendars(connection.provider)).calendars);
        return connection;
      } catch (failure) {
        return withDiscoveryFailure(connection, failure);
      }
    }),
  );
  return { capabilities, connections: found, settings, health, calendarHealth, ignoredSeries, calendars };
}

/** A provider whose calendars can't be listed keeps nobody from the others. */
function withDiscoveryFailure(connection: CalendarProviderConnection, failure: unknown): CalendarProviderConnection {
  // The code invalid_grant asks for a new sign-in and isn't retryable. A failure without a code
  // becomes provider-unavailable, which leaves the state at connected and may be retried.
  const code = codeOf(failure) || "provider-unavailable";
  const needsSignIn = /reauthor|invalid[-_]grant/.test(code);
  return {
    ...connection,
    state: needsSignIn ? "reauthorization-required" : connection.state,
    error: { code, message: "Calendar discovery failed.", retryable: !needsSignIn },
  };
}
