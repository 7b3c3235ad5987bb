/*
 * Joins a colour picker, a hex field and a reset button into one control. Whichever of them is
 * used, the new value goes through `take`, the one place that writes and that sets the state of
 * the reset button. The picker can't be empty, so an empty hex field is what marks the usual
 * colour.
 */
import { enhanceColorInput } from "../../editor/properties/color-picker";
import { buildElement } from "../../kit/build-element";
import type { Writer } from "../../kit/settings/controls";
import "../../kit/settings/settings.css";

const HEX = /^#[0-9a-f]{3,8}$/i;

/** A colour, with its hex text and a way back to the usual one. "" stands for the usual one. */
export function createColorInput(
  value: string | null | undefined,
  usual: string,
  write: Writer,
  { showHex = true, label }: { readonly showHex?: boolean; readonly label?: string } = {},
): HTMLElement {
  const color = buildElement("input", {
    type: "color",
    class: "settings-color-input",
    "aria-label": label,
    onInput: () => {
      hex.value = color.value;
      take(color.value);
    },
  });
  const hex = buildElement("input", {
    type: "text",
    class: "settings-color-hex kit-input",
    placeholder: usual,
    spellcheck: "false",
    autocomplete: "off",
    "aria-label": label && `${label}, as hex`,
    // Text that is neither empty nor a hex colour stays in the field, and nothing is written.
    onChange: () => {
      const text = hex.value.trim();
      if (text === "") reset();
      else if (HEX.test(text)) {
        // The picker gets the long form, but the text is written as typed: "#1af" shows as
        // "#11aaff" and is stored as "#1af".
        color.value = sixDigits(text);
        take(text);
      }
    },
  });
  const clear = buildElement("button", {
    type: "button",
    class: "settings-color-clear kit-icon-button kit-glyph",
    title: "Reset to default",
    "aria-label": label ? `Reset ${label} to default` : "Reset to default",
    text: "×",
    onClick: reset,
  });
  hex.value = value ?? "";
  // An empty string falls back to the usual colour too, hence `||` here.
  color.value = sixDigits(value || usual);
  clear.disabled = !value;
  enhanceColorInput(color, { clearLabel: "Default", onClear: reset, isCleared: () => hex.value === "" });
  return buildElement("div", { class: "settings-color-group" }, color, showHex && hex, clear);

  function take(next: string): void {
    clear.disabled = next === "";
    write(next);
  }

  // Shows the usual colour in the picker but writes "", so the setting holds no colour of its own.
  function reset(): void {
    hex.value = "";
    color.value = sixDigits(usual);
    take("");
  }
}

/** A colour input knows no other form. */
function sixDigits(hex: string): string {
  // Three digits are doubled, so "#1af" becomes "#11aaff". Of four, the last is dropped; of eight,
  // the last two, so "#11aaff80" becomes "#11aaff".
  const digits = hex.replace("#", "");
  return `#${digits.length < 6 ? [...digits.slice(0, 3)].map((digit) => digit + digit).join("") : digits.slice(0, 6)}`;
}
