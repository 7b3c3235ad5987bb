import type { DateField } from "../../editor/kit/services";
import { buildElement } from "../../kit/build-element";
import { trapTab } from "../../kit/focus";
import { localDateTimeText } from "../../records/search/date-display";
import { getSettings } from "../../vault/settings/settings";
import { openDatePicker } from "./window-navigation";

const MONTH_ID = "month-beside-input";

/**
 * Shows a month beside a date's field. Whoever pressed the field goes on typing there; whoever came by a key chooses a day
 * with the arrows, and is back in the field then.
 */
export function showMonthBesideInput(field: DateField, { byKeyboard }: { readonly byKeyboard: boolean }): void {
  const { element } = field;
  // It may have been left while this was loading, or pressed twice.
  if (document.activeElement !== element || element.getAttribute("aria-expanded") === "true") return;
  const today = localDateTimeText(new Date()).slice(0, 10);
  const listening = new AbortController();
  const { signal } = listening;
  const pick = (date: string) => {
    picker.close();
    field.pick(date);
  };
  const choice = (text: string, date: string) =>
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small",
      text,
      onClick: () => pick(date),
    });
  const understood = buildElement("p", { class: "calendar-window-popover-understood", text: field.understood });
  const picker = openDatePicker({
    anchor: element,
    anchorDate: field.day || today,
    todayDate: today,
    weekStart: getSettings().general.weekStart,
    footer: buildElement(
      "div",
      {},
      understood,
      buildElement("div", { class: "calendar-window-popover-footer" }, choice("Clear", ""), choice("Today", today)),
    ),
    keepsFocus: !byKeyboard,
    onKey(event) {
      if (byKeyboard) trapTab(event, picker.element);
      // What ends the date ends its month, too.
      else if (event.key === "Enter" || event.key === "Tab") picker.close();
      return false;
    },
    onClose() {
      listening.abort();
      element.removeAttribute("aria-controls");
    },
    onSelectDate: pick,
  });
  picker.element.id = MONTH_ID;
  element.setAttribute("aria-controls", MONTH_ID);
  if (!byKeyboard) element.addEventListener("blur", () => picker.close(), { signal });
  element.addEventListener(
    "input",
    () => {
      understood.textContent = field.understood;
      picker.select(field.day);
    },
    { signal },
  );
}
