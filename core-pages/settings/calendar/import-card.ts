/*
 * Builds the card for the import as a whole: its state, the pause switch, the three day fields and
 * the buttons for refreshing, rebuilding and reloading. Settings go out through `edit`, which
 * takes a change to whatever the settings are by then, while the buttons start work through `run`.
 * The day fields are the exception to drawing from the snapshot alone: unapplied text lives in the
 * caller's `typed` map, so that a redraw in the middle of typing loses nothing.
 */
import { CALENDAR_EVENT_RETENTION_DAYS } from "../../../shared/calendar/constants";
import type { CalendarVaultHealth } from "../../../shared/calendar/service-records";
import { momentText } from "../../../ui/calendar/views/labels";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { createNumberInput, numberIn } from "../../../ui/kit/number-input";
import { createSettingsRow, createSettingsSection, createSettingsSwitch } from "../../../ui/kit/settings/controls";
import type { CalendarSectionParts } from "./contracts";
import { healthPill, pill, WINDOW_FIELDS, type WindowField, windowProblem } from "./texts";

const FIELD_TEXTS: Readonly<
  Record<WindowField, { readonly label: string; readonly name: string; readonly testId: string }>
> = {
  daysBack: { label: "Days back", name: "Calendar days back", testId: "calendar-days-back" },
  daysAhead: { label: "Days ahead", name: "Calendar days ahead", testId: "calendar-days-ahead" },
  retentionDays: {
    label: "Keep ended events (days)",
    name: "Calendar event retention days",
    testId: "calendar-event-retention-days",
  },
};

/** What somebody typed into the days and hasn't applied yet. It outlives every redraw. */
export type TypedDays = Map<WindowField, string>;

/** Which days are imported, and what can be done with the import as a whole. */
export function buildImportCard(section: CalendarSectionParts, typed: TypedDays): HTMLElement {
  const { snapshot, isLocked, edit } = section;
  const { settings, health } = snapshot;
  const pause = createSettingsSwitch(settings.paused, (paused) => {
    // The switch goes back to the saved value at once. It shows the new one when the section is
    // drawn from changed settings, so a change that isn't taken over leaves no false state behind.
    pause.checked = settings.paused;
    // Builds on `current`, not on the `settings` of this drawing, so that other changes waiting to
    // be saved are kept.
    edit((current) => ({ ...current, paused }));
  });
  pause.disabled = isLocked;
  pause.dataset.testid = "calendar-pause";
  pause.ariaLabel = "Pause calendar import";
  return createSettingsSection(
    "Calendar import",
    buildElement(
      "div",
      { class: "settings-row" },
      buildElement("span", { "data-testid": "calendar-sync-summary", text: summaryOf(health) }),
      buildElement(
        "span",
        { class: "calendar-pills", "data-testid": "calendar-overall-health" },
        healthPill(health),
        health.subscriptionState === "degraded" && pill("Changes arrive late", "warning"),
      ),
    ),
    createSettingsRow("Pause import", "No new events come in. Those that are here stay.", pause),
    buildDays(section, typed),
    buildActions(section),
  );
}

/**
 * Names the last attempt only where it tells something new: if it equals the last success, that
 * attempt is the success. With a success at 9:00 and an attempt at 10:00, both are named.
 */
function summaryOf({ lastSuccessAt, lastAttemptAt }: CalendarVaultHealth): string {
  if (!lastSuccessAt && !lastAttemptAt) return "Not synced yet.";
  const attempt =
    lastAttemptAt && lastAttemptAt !== lastSuccessAt ? ` · last attempt ${momentText(lastAttemptAt)}` : "";
  return `Last synced ${momentText(lastSuccessAt)}${attempt}.`;
}

/**
 * Typing only fills `typed`; nothing reaches the settings before “Apply settings” is pressed, and
 * then all three numbers go together or none does.
 */
function buildDays({ snapshot, isLocked, edit, refuse }: CalendarSectionParts, typed: TypedDays): HTMLElement {
  const { settings } = snapshot;
  const inputs = new Map<WindowField, HTMLInputElement>();
  const fields = WINDOW_FIELDS.map(({ key, min, max }) => {
    const { label, name, testId } = FIELD_TEXTS[key];
    const input = createNumberInput(
      { min, max },
      {
        class: "kit-input settings-input--narrow",
        disabled: isLocked,
        "aria-label": name,
        "data-testid": testId,
        onInput: () => {
          // A custom message keeps a field invalid until it is set to the empty string, so the
          // complaint of an earlier try has to go with the first change.
          input.setCustomValidity("");
          typed.set(key, input.value);
        },
      },
    );
    // Typed text wins over the saved number, and that over the default. Since `??` passes over
    // only null and undefined, a field that was emptied stays empty, and a saved 0 stays 0.
    input.value = typed.get(key) ?? String(settings[key] ?? CALENDAR_EVENT_RETENTION_DAYS);
    inputs.set(key, input);
    return buildElement("label", { class: "calendar-days-field" }, buildElement("span", { text: label }), input);
  });
  const apply = () => {
    // A field that holds no number counts as NaN, so `windowProblem` gets a number for every key
    // and decides alone whether `edit` is reached.
    const daysIn = (key: WindowField) => numberIn(inputs.get(key)!) ?? Number.NaN;
    const days = {
      daysBack: daysIn("daysBack"),
      daysAhead: daysIn("daysAhead"),
      retentionDays: daysIn("retentionDays"),
    };
    const problem = windowProblem(days);
    if (!problem) {
      edit((current) => ({ ...current, ...days }));
      return;
    }
    // The field is looked up in the document after `refuse`, not taken from `inputs`: should the
    // refusal draw the section anew, the inputs made here are no longer on the page, and a message
    // on them would be seen by nobody.
    refuse(problem.sentence);
    const field = document.querySelector<HTMLInputElement>(`[data-testid="${FIELD_TEXTS[problem.key].testId}"]`);
    field?.setCustomValidity(problem.sentence);
    field?.reportValidity();
  };
  const button = createButton({
    label: "Apply settings",
    disabled: isLocked,
    onClick: apply,
    attributes: { "data-testid": "calendar-save-window" },
  });
  return buildElement(
    "div",
    { class: "calendar-days" },
    buildElement("div", { class: "calendar-days-fields" }, fields, button),
    buildElement("p", {
      class: "settings-hint",
      text: "So many days after they have ended, imported events go to Trash, unless you wrote in them.",
    }),
  );
}

function buildActions({ manager, work, isLocked, run, confirm }: CalendarSectionParts): HTMLElement {
  // `kind` ties a button to its work: it picks the busy label while that work runs, and it ends
  // the test id. `isLocked` disables all three, whichever of them is running.
  const button = (
    kind: "full-reload" | "rebuild-cache" | "refresh",
    [label, busyLabel]: readonly [string, string],
    onClick: () => void,
  ) =>
    createButton({
      label: work?.kind === kind ? busyLabel : label,
      kind: kind === "full-reload" ? "danger" : "secondary",
      disabled: isLocked,
      onClick,
      attributes: { "data-testid": `calendar-${kind}` },
    });
  // Starts without a question, unlike the two below, which change what is stored on the device or
  // among the files.
  const refresh = () => {
    const texts = { begun: "Requesting Calendar refresh…", done: "Calendar refresh accepted." };
    void run({ kind: "refresh" }, texts, () => manager.refresh());
  };
  const rebuild = async () => {
    const isWanted = await confirm({
      heading: "Rebuild this device’s Calendar cache?",
      message:
        "This device forgets what it knows of your calendars, and asks the account server again. Your files and settings stay.",
      confirmText: "Rebuild cache",
    });
    // A refusal ends here, before `run`, so that neither a text nor a busy label appears for work
    // that was not wanted.
    if (!isWanted) return;
    const texts = {
      begun: "Rebuilding this device’s Calendar cache…",
      done: "This device’s Calendar cache was rebuilt.",
    };
    await run({ kind: "rebuild-cache" }, texts, () => manager.rebuildLocalCache());
  };
  const reload = async () => {
    const isWanted = await confirm({
      heading: "Run a full Calendar reload?",
      message:
        "Events that your calendars no longer have, or that you no longer import, go to Trash. They can be restored from there, with what you wrote in them.",
      confirmText: "Run full reload",
      danger: true,
    });
    if (!isWanted) return;
    const texts = { begun: "Requesting authoritative Calendar reload…", done: "Full Calendar reload accepted." };
    await run({ kind: "full-reload" }, texts, () => manager.fullReload());
  };
  return buildElement(
    "div",
    { class: "settings-buttons" },
    button("refresh", ["Refresh all", "Refreshing all…"], refresh),
    button("rebuild-cache", ["Rebuild local cache", "Rebuilding cache…"], () => void rebuild()),
    button("full-reload", ["Compare from the start", "Reloading…"], () => void reload()),
  );
}
