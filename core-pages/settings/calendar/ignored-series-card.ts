/*
 * Builds the card that lists the ignored recurring series, each with a button to restore it. All
 * that it draws comes from the section's snapshot, and it keeps no state: even whether the list is
 * unfolded is held by the section. A press goes back to the section, through `toggleAllSeries` or
 * through `confirm` and then `run`.
 */
import type { CalendarIgnoredRule } from "../../../shared/account/calendar-calls";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { createSettingsSection } from "../../../ui/kit/settings/controls";
import { normalizeHexColor } from "../../../ui/note/properties/color";
import type { CalendarSectionParts } from "./contracts";
import { usualColor } from "./provider-card";
import { PROVIDER_NAMES } from "./texts";

const SHOWN_AT_FIRST = 5;

/** The recurring series that the person doesn't want to see, and the way back. */
export function buildIgnoredSeriesCard(section: CalendarSectionParts): HTMLElement {
  const { rules } = section.snapshot.ignoredSeries;
  // With 7 rules, 5 are shown and the button says “Show all 7”; with exactly 5, all are shown and
  // there is no button.
  const shown = section.showsAllSeries ? rules : rules.slice(0, SHOWN_AT_FIRST);
  const card = createSettingsSection(
    rules.length === 0 ? "Ignored series" : `Ignored series (${rules.length})`,
    buildElement("p", {
      class: "settings-hint",
      text: "Restoring a series imports its upcoming events again. Your provider calendar is never changed.",
    }),
    rules.length === 0 &&
      buildElement("p", {
        "data-testid": "calendar-ignored-series-empty",
        text: "No series are being ignored. Choose “Ignore recurring series” from an event’s menu to hide a whole series.",
      }),
    rules.length > 0 &&
      buildElement(
        "ul",
        { class: "settings-list settings-more" },
        shown.map((rule) => buildRule(section, rule)),
      ),
    rules.length > SHOWN_AT_FIRST &&
      createButton({
        label: section.showsAllSeries ? "Show fewer" : `Show all ${rules.length}`,
        kind: "quiet",
        small: true,
        onClick: () => section.toggleAllSeries(),
        attributes: {
          "data-testid": "calendar-ignored-series-toggle",
          "aria-expanded": String(section.showsAllSeries),
        },
      }),
  );
  card.dataset.testid = "calendar-ignored-series";
  return card;
}

function buildRule(section: CalendarSectionParts, rule: CalendarIgnoredRule): HTMLElement {
  const { snapshot, manager, work, isLocked, run, confirm } = section;
  const { ruleId, provider, calendarId, title } = rule;
  // A provider whose calendars couldn't be listed has no entry here. Then `position` is -1 and
  // `calendar` is undefined, and the row names the calendar by its id.
  const calendars = snapshot.calendars.get(provider) ?? [];
  const position = calendars.findIndex((known) => known.calendarId === calendarId);
  const calendar = calendars[position];
  const selected = snapshot.settings.selectedCalendars.find(
    (known) => known.provider === provider && known.calendarId === calendarId,
  );
  // The colour saved with the selection comes first. Otherwise it is the one that the provider
  // card shows for the same position in the same list, so that both cards agree. Without a listed
  // calendar there is no position to go by, and the dot is marked as unknown.
  const color = selected?.color ?? (calendar && usualColor(calendar, position));
  const dot = buildElement("span", {
    class: color ? "calendar-series-dot" : "calendar-series-dot calendar-series-dot--unknown",
    "aria-hidden": "true",
  });
  // A colour that can't be normalized leaves the dot transparent.
  dot.style.setProperty("--calendar-color", normalizeHexColor(color ?? "") ?? "transparent");
  const restore = async () => {
    const isWanted = await confirm({
      heading: "Restore recurring series?",
      message: `${title ? `“${title}”` : "This recurring series"} will be imported into Quimbel again.`,
      confirmText: "Restore series",
    });
    if (!isWanted) return;
    const texts = { begun: "Restoring recurring series…", done: "Recurring series restored." };
    // The work carries the rule's id, so that only this row says “Restoring…”, while `isLocked`
    // disables the buttons of all rows.
    await run({ kind: "restore-series", ruleId }, texts, () => manager.unignoreEventSeries(ruleId));
  };
  return buildElement(
    "li",
    { class: "settings-list-item", "data-testid": `calendar-ignored-series-${ruleId}` },
    dot,
    buildElement(
      "span",
      { class: "settings-list-name calendar-list-name" },
      buildElement("span", { text: title || "Recurring series" }),
      buildElement("span", {
        class: "settings-hint",
        text: `${PROVIDER_NAMES[provider]} · ${calendar?.label ?? calendarId}`,
      }),
    ),
    createButton({
      label: work?.kind === "restore-series" && work.ruleId === ruleId ? "Restoring…" : "Restore",
      small: true,
      disabled: isLocked,
      onClick: () => void restore(),
      attributes: {
        "data-testid": `calendar-restore-series-${ruleId}`,
        "aria-label": `Restore ${title || "recurring series"}`,
      },
    }),
  );
}
