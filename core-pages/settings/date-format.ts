/*
 * Builds the setting for how dates are written: a list of formats with today's date as the
 * example, and a pattern field with a movable reference that appear for "Custom". Choices are
 * written to the settings at once, and one function then brings the visibility of the field and of
 * the reference in line with the list. The reference shows what each token gives for the current
 * moment. Whether it opens under its button or is dragged, its position passes through the same
 * limits, which keep it inside the window.
 */
import { clamp } from "../../shared/clamp";
import { calendarDayNumber, dayKeyOf } from "../../shared/day-keys";
import { buildElement } from "../../ui/kit/build-element";
import { createSettingsSelect, createSettingsTextInput } from "../../ui/kit/settings/controls";
import { keepSettingField } from "../../ui/note-session/half-typed-field";
import { DATE_FORMATS, formatDatePattern, formatViewDate } from "../../ui/records/search/date-display";
import { readSetting, writeSetting } from "./values";

const LABELS: Readonly<Record<(typeof DATE_FORMATS)[number], string>> = {
  relative: "Relative",
  short: "Short",
  long: "Long",
  iso: "ISO",
  custom: "Custom",
};

const TOKENS = ["YYYY", "YY", "MMMM", "MMM", "MM", "M", "DD", "D", "dddd", "ddd", "dd"] as const;
const MARGIN = 8;

/** Chooses how dates are written, with a pattern of the person's own for "Custom". */
export function createDateFormatControl(formatKey: string, customKey: string, defaultPattern: string): HTMLElement {
  const now = new Date();
  const settings = { dateFormat: "short", dateCustomFormat: defaultPattern };
  const options = DATE_FORMATS.map((value) => {
    // "Custom" gets no example, as its pattern can change while the list stays as it was built.
    const example = value === "custom" ? "" : ` (${formatViewDate(dayKeyOf(calendarDayNumber(now)), settings, value)})`;
    return { value, label: LABELS[value] + example };
  });
  const select = createSettingsSelect(options, readSetting(`general.${formatKey}`), (value) => {
    writeSetting(`general.${formatKey}`, value);
    show();
  });
  // An empty saved pattern counts as none, so the field starts with the default instead of blank.
  const pattern = createSettingsTextInput(
    readSetting(`general.${customKey}`) || defaultPattern,
    defaultPattern,
    (value) => writeSetting(`general.${customKey}`, value),
    "settings-custom-format-input",
  );
  pattern.setAttribute("aria-label", "Custom date format");
  const help = createDateFormatHelp();
  // Sets the first state by hand, since the list's callback runs on a change and not when it is
  // built. It has to come after the help is made, which it hides.
  show();
  const element = buildElement("div", { class: "settings-date-format" }, select, pattern, help.element);
  keepSettingField(pattern, { at: `setting/general.${customKey}` });
  return element;

  function show(): void {
    const isCustom = select.value === "custom";
    pattern.hidden = !isCustom;
    help.element.hidden = !isCustom;
    // Hiding the wrapper alone would leave the popup marked as open, and it would be back as soon
    // as "Custom" was chosen again.
    if (!isCustom) help.close();
  }
}

/** What a pattern may hold, in a small window that can be moved aside while one writes. */
function createDateFormatHelp(): { readonly element: HTMLElement; close(): void } {
  const now = new Date();
  const header = buildElement(
    "div",
    { class: "settings-help-header", onPointerdown: drag },
    buildElement("strong", { text: "Format reference" }),
    buildElement("button", {
      type: "button",
      class: "kit-icon-button kit-glyph",
      title: "Close",
      "aria-label": "Close date format reference",
      text: "×",
      onClick: () => {
        close();
        // The pressed button disappears with the popup, so focus goes back to the one that opened
        // it. Otherwise keyboard users would lose their place.
        button.focus();
      },
    }),
  );
  const rows = TOKENS.map((token) =>
    buildElement(
      "tr",
      null,
      buildElement("th", { scope: "row" }, buildElement("code", { text: token })),
      buildElement("td", { text: formatDatePattern(now, token) }),
    ),
  );
  const popup = buildElement(
    "div",
    {
      class: "kit-raised settings-help-popup",
      role: "dialog",
      "aria-label": "Date format reference",
      hidden: true,
      onKeydown: closeOnEscape,
    },
    header,
    buildElement("table", { class: "settings-help-table" }, buildElement("tbody", null, rows)),
    buildElement("p", { class: "settings-hint", text: "Everything else stays as you write it." }),
  );
  const button = buildElement("button", {
    type: "button",
    class: "settings-help-btn kit-icon-button",
    title: "Format reference",
    "aria-label": "Show date format reference",
    text: "?",
    onKeydown: closeOnEscape,
    onClick: (event) => {
      event.stopPropagation();
      popup.hidden = !popup.hidden;
      // Positioned after it is shown, because a hidden element measures 0 and the guessed size
      // would be used instead of the real one.
      if (!popup.hidden) positionHelpPopup(popup, button);
    },
  });
  return { element: buildElement("span", { class: "settings-help-wrapper" }, button, popup), close };

  function close(): void {
    popup.hidden = true;
  }

  function closeOnEscape(event: KeyboardEvent): void {
    // With the popup closed, Escape is left to whatever surrounds the setting. With it open, the
    // key is used up here, so that one press doesn't close something further out as well.
    if (event.key !== "Escape" || popup.hidden) return;
    event.stopPropagation();
    close();
    button.focus();
  }

  function drag(event: PointerEvent): void {
    // Leaves other mouse buttons alone, and presses on "×", which would otherwise begin a drag.
    if (event.button !== 0 || (event.target as Element).closest("button")) return;
    event.preventDefault();
    const { left, top } = popup.getBoundingClientRect();
    // Where in the popup it was grabbed, kept so that it doesn't jump to the pointer. Grabbed at x
    // 130 with its left edge at 100, dx is 30; a move to 200 puts the edge at 170.
    const [dx, dy] = [event.clientX - left, event.clientY - top];
    // Moves keep arriving at the header even when the pointer gets ahead of it or leaves the
    // window.
    header.setPointerCapture(event.pointerId);
    const move = (moved: PointerEvent) => place(popup, moved.clientX - dx, moved.clientY - dy);
    header.addEventListener("pointermove", move);
    // Losing the capture covers a release as well as a cancelled pointer, so the move listener is
    // removed either way and doesn't pile up with the next drag.
    header.addEventListener("lostpointercapture", () => header.removeEventListener("pointermove", move), {
      once: true,
    });
  }
}

function positionHelpPopup(popup: HTMLElement, button: HTMLElement): void {
  const { right, bottom } = button.getBoundingClientRect();
  // Lines up the right edges and leaves a gap below. A button ending at x 900 and y 100 with a
  // popup 320 wide gives left 580 and top 108.
  place(popup, right - (popup.offsetWidth || 320), bottom + MARGIN);
}

/** Within the window, and where that is too small, at its edge. */
function place(popup: HTMLElement, left: number, top: number): void {
  // In a window 1024 wide, a popup of 320 may start at 696 at most. In one of 300 the sum is -28,
  // so the margin of 8 takes its place and the upper limit never falls below the lower one.
  const most = (room: number, size: number) => Math.max(MARGIN, room - size - MARGIN);
  const x = clamp(left, MARGIN, most(window.innerWidth || 1024, popup.offsetWidth || 320));
  const y = clamp(top, MARGIN, most(window.innerHeight || 768, popup.offsetHeight || 420));
  popup.style.left = `${x}px`;
  popup.style.top = `${y}px`;
}
