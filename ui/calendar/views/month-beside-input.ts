import { buildElement } from "../../kit/build-element";
import { isDateKey } from "../../records/routines/date-keys";
import { localDateTimeText } from "../../records/search/date-display";
import { getSettings } from "../../vault/settings/settings";
import { openDatePicker } from "./window-navigation";

/**
 * Shows a month beside a date's input, which keeps the keyboard: the browser's own calendar would swallow the digits that
 * change the date. `onPick` hears of a day once it stands in the input.
 */
export function showMonthBesideInput(input: HTMLInputElement, onPick: () => void): void {
  // It may have been left while this was loading, or pressed twice.
  if (document.activeElement !== input || input.getAttribute("aria-expanded") === "true") return;
  const now = localDateTimeText(new Date());
  const today = now.slice(0, 10);
  const listening = new AbortController();
  const { signal } = listening;
  const pick = (date: string) => {
    picker.close();
    const time = input.type === "date" ? "" : input.value.slice(10) || now.slice(10);
    input.value = date && date + time;
    for (const type of ["input", "change"]) input.dispatchEvent(new Event(type, { bubbles: true }));
    onPick();
  };
  const choice = (text: string, date: string) =>
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small",
      text,
      onClick: () => pick(date),
    });
  const shown = () => input.value.slice(0, 10);
  const picker = openDatePicker({
    anchor: input,
    anchorDate: shown() || today,
    todayDate: today,
    weekStart: getSettings().general.weekStart,
    footer: buildElement(
      "div",
      { class: "calendar-window-popover-footer" },
      choice("Clear", ""),
      choice("Today", today),
    ),
    keepsFocus: true,
    onKey({ key, altKey }) {
      // What ends the date ends its month, too, and so do the keys that open the browser's own calendar.
      if (key === "Enter" || key === " " || key === "F4" || (altKey && key === "ArrowDown")) picker.close();
      return false;
    },
    onClose: () => listening.abort(),
    onSelectDate: pick,
  });
  input.addEventListener("blur", () => picker.close(), { signal });
  input.addEventListener(
    "input",
    () => {
      // The year 2026 begins as the year 2.
      if (isDateKey(shown()) && !shown().startsWith("0")) picker.select(shown());
    },
    { signal },
  );
}
