/*
 * Builds the top of the planner: title, state of the imports, navigation and buttons. Everything
 * is read from the planner and its options once, while building, so a change shows only in a
 * header built anew. Which controls appear depends on the callbacks the host gave and on whether
 * calendars are imported. Trouble with the whole connection is told before that of single
 * calendars.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton, createIconButton } from "../../../kit/controls";
import type { CalendarManagerStatus } from "../../replica/contracts";
import { momentText } from "../labels";
import type { CalendarImportStatus, PlannerView } from "./contracts";
import type { PlannerInternals } from "./internals";

const VIEW_TITLES: Readonly<Record<PlannerView, string>> = { summary: "Summary", week: "7 days", month: "Month" };

const UNAVAILABLE_REASONS: Readonly<Record<string, string>> = {
  "signed-out": "Calendar import is unavailable while signed out. Existing imported events remain visible.",
  inactive: "Calendar import is paused because this vault connection is inactive.",
  "shared-workspace": "Calendar import is unavailable in shared workspaces.",
  "workspace-unavailable": "Calendar import is unavailable until this workspace is ready.",
};

/**
 * A reason that is null or not in the table gets the text for a local-only vault.
 */
export function unavailableText(reason: string | null): string {
  return UNAVAILABLE_REASONS[reason ?? ""] ?? "Calendar import is unavailable for this local-only vault.";
}

/**
 * `isRefreshing` is read when the header is built, `refresh` called when its button is pressed.
 */
export interface RefreshState {
  readonly isRefreshing: boolean;
  refresh(): void;
}

/** The planner's title, how its imports are, and what can be done with it. */
export function buildPlannerHeader(
  planner: PlannerInternals,
  refreshing: RefreshState,
  navigation: HTMLElement | null,
): HTMLElement {
  const { options, state, hasImport } = planner;
  const { views, title = "Coming up", collapsible = true } = options;
  const { onRefreshCalendar, onOpenCalendar, onConnectCalendar } = options;
  const controls = buildElement("div", { class: "tasks-events-header-controls" });
  // Refreshing and connecting exclude each other: who has an import is not asked to connect, and
  // without one there is nothing to refresh.
  if (hasImport) {
    const { isRefreshing } = refreshing;
    // Stays visible but disabled during a refresh, which keeps a second press from starting
    // another, and also where the host has no way to refresh.
    const refresh = createIconButton({
      label: isRefreshing ? "Refreshing all calendars…" : "Refresh all calendars",
      icon: "refresh",
      disabled: isRefreshing || !onRefreshCalendar,
      onClick: () => refreshing.refresh(),
      attributes: { "aria-busy": String(isRefreshing), "data-focus-key": "refresh" },
    });
    refresh.classList.add("tasks-events-refresh");
    controls.append(refresh);
  } else if (onConnectCalendar && !planner.hasImported) {
    const connect = createButton({
      label: "Connect a calendar",
      icon: "link",
      kind: "quiet",
      small: true,
      // Wrapped so that the click event isn't passed on to the host's callback.
      onClick: () => onConnectCalendar(),
      attributes: { "data-focus-key": "connect", "data-tooltip": "See the dates of your other calendars here" },
    });
    connect.classList.add("tasks-events-connect");
    controls.append(connect);
  }
  // With a single view there is nothing to switch.
  if (views.length > 1) controls.append(buildViewSwitcher(planner));
  if (onOpenCalendar) {
    const open = createIconButton({ label: "Open calendar", icon: "calendar", onClick: () => onOpenCalendar() });
    open.classList.add("tasks-events-open-calendar");
    controls.append(open);
  }
  if (collapsible) {
    const { collapsed } = state;
    // The label names what a press will do, `aria-expanded` how things are now.
    const toggle = createIconButton({
      label: collapsed ? "Expand events planner" : "Collapse events planner",
      icon: collapsed ? "chevron-down" : "chevron-up",
      onClick: () => planner.change({ collapsed: !collapsed }),
      attributes: { "aria-expanded": String(!collapsed), "data-focus-key": "collapse" },
    });
    toggle.classList.add("tasks-events-collapse");
    controls.append(toggle);
  }
  return buildElement(
    "header",
    { class: "tasks-events-header" },
    buildElement(
      "div",
      { class: "tasks-events-identity" },
      buildElement("h2", { class: "tasks-events-heading", text: title }),
      hasImport && buildElement("div", { class: "tasks-events-metadata" }, buildImportState(planner)),
    ),
    navigation,
    controls,
  );
}

/**
 * `switchView` is taken off the planner and called on its own, so it must not depend on `this`.
 */
function buildViewSwitcher({ options, state, switchView }: PlannerInternals): HTMLElement {
  const tabs = options.views.map((view) =>
    buildElement("button", {
      type: "button",
      role: "tab",
      text: VIEW_TITLES[view],
      "data-planner-view": view,
      "data-focus-key": `view:${view}`,
      "aria-selected": String(view === state.view),
      // Passes no day, unlike the link in the list of a day, which asks for the week of that day.
      onClick: () => switchView(view),
    }),
  );
  return buildElement(
    "div",
    { class: "kit-segmented tasks-events-view-switcher", role: "tablist", "aria-label": "Events view" },
    tabs,
  );
}

/**
 * Gives the summary and at most one warning. Each calendar has a chip of its own if there are
 * statuses; otherwise one line speaks for all, such as "No events yet · Import unavailable".
 */
function buildImportState(planner: PlannerInternals): (HTMLElement | false)[] {
  const { statuses, latestUpdate, options } = planner;
  const status = options.getCalendarStatus?.() ?? null;
  // Only a plain false counts; a status that is missing doesn't make the import unavailable.
  const isUnavailable = status?.available === false;
  const failing = statuses.filter(({ state }) => state === "error");
  const summary =
    statuses.length > 0
      ? buildElement(
          "div",
          {
            class: "tasks-events-calendar-statuses",
            role: "group",
            "aria-label": "Calendar import last successful updates",
          },
          statuses.map(buildStatusChip),
        )
      : buildElement("span", {
          class: "tasks-events-last-updated",
          text: `${latestUpdate ? `Updated ${momentText(latestUpdate)}` : "No events yet"}${isUnavailable ? " · Import unavailable" : ""}`,
        });
  // While nothing comes in at all, naming single calendars would only repeat the same trouble, so
  // this warning replaces theirs.
  const trouble = status && connectionTrouble(status);
  if (trouble) return [summary, buildWarning(trouble)];
  // The button for settings comes only with this warning, as it is about calendars that can be put
  // right there.
  return [summary, failing.length > 0 && buildWarning(failureText(failing), options.onOpenCalendarSettings)];
}

function buildStatusChip(status: CalendarImportStatus): HTMLElement {
  const { provider, calendarId, label, color, state, lastSuccessAt } = status;
  // A calendar without a label goes by its provider, so the chip is never nameless.
  const name = label || `${provider} calendar`;
  const time = momentText(lastSuccessAt);
  const description = `${name}: last successful import ${time}`;
  const dot = buildElement("span", { class: "tasks-events-calendar-status-dot", "aria-hidden": "true" });
  // The colour reaches the stylesheet as a custom property, with a muted one for calendars that
  // have none.
  dot.style.setProperty("--tasks-calendar-status-color", color ?? "var(--color-text-muted)");
  const chip = buildElement(
    "span",
    {
      class: `tasks-events-calendar-status${state === "error" ? " is-error" : ""}`,
      "data-tooltip": description,
      "aria-label": description,
    },
    dot,
    buildElement("span", { text: name }),
    buildElement("time", { text: time }),
  );
  // The NUL between the parts keeps pairs apart that a common character would blur: joined by "-",
  // "a-b" with "c" and "a" with "b-c" would be the same key.
  chip.dataset["calendarKey"] = `${provider}\0${calendarId}`;
  return chip;
}

/** Why nothing at all comes in; what is there stays. */
function connectionTrouble({ phase, error, nextRetryAt }: CalendarManagerStatus): string | null {
  if (phase === "offline") return "No connection. Calendars are updated once there is one.";
  // An error phase that brings no error has nothing to tell and gives no warning.
  if (phase !== "error" || !error) return null;
  // Waiting doesn't help here, so this is asked before any next try is mentioned.
  if (!error.retryable) return "Sign in again under Settings → Sync to update calendars.";
  return `Calendars can’t be updated just now. ${nextRetryAt ? `Next try: ${momentText(nextRetryAt)}.` : "Trying again."}`;
}

/**
 * Two failing calendars read as “Work”, “Family” can’t be updated.
 */
function failureText(failing: readonly CalendarImportStatus[]): string {
  const names = failing.map(({ label }) => `“${label}”`).join(", ");
  // Matches part of the code, so variants of it count too. One calendar that needs a new sign-in
  // decides the sentence for all that are named.
  const needsAccess = failing.some(({ error }) => error?.code.includes("reauthor"));
  return `${names} can’t be updated. ${needsAccess ? "You have to sign in there again." : "Trying again by itself."}`;
}

/**
 * Without a callback there is no button, only the text. The "status" role has screen readers
 * announce it without taking the focus.
 */
function buildWarning(text: string, openSettings?: () => void): HTMLElement {
  const button =
    openSettings &&
    createButton({ label: "Open Calendar settings", kind: "quiet", small: true, onClick: () => openSettings() });
  button?.classList.add("tasks-events-import-settings");
  return buildElement("p", { class: "tasks-events-import-warning", role: "status" }, text, button);
}
