/*
 * Builds a modal with fields for the text, size and colour of a title, and answers through a
 * promise. Save and the Enter key read the fields in `save`; cancelling skips them and answers
 * null. Both ways end in the inner `close`, which lets go of the colour picker before it resolves.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton, createField } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import { createNumberInput } from "../../../kit/number-input";
import { MAX_TITLE_FONT_SIZE, MIN_TITLE_FONT_SIZE } from "../../../records/editor/constants";
import type { SlotTitle } from "../../../records/editor/regions";
import { enhanceColorInput } from "../../properties/color-picker";
import { readWholeNumber } from "./layout-dialog";

/** What the picker shows while a title has the theme's colour. */
const NO_COLOR = "#667085";

/** Asks for the words above a slot and how they look. Null when cancelled. */
export function showSlotTitleDialog(title: SlotTitle | null): Promise<SlotTitle | null> {
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "slot-title-dialog",
      onCancel: () => close(null),
      onKey(event) {
        // Enter on a button isn't taken here, so it still presses that button, and the colour
        // input keeps its own use of the key.
        if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement) || event.target === color)
          return false;
        event.preventDefault();
        save();
        return true;
      },
    });
    shell.card.classList.add("quimbel-region-dialog", "quimbel-region-slot-title-dialog");
    shell.titleEl.textContent = "Slot title";
    // A colour input can't be empty, so its value alone doesn't tell a title without a colour from
    // one that has NO_COLOR.
    let hasThemeColor = !title?.color;
    const text = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: "Optional title",
      value: title?.text,
    });
    const size = createNumberInput(
      { value: title?.fontSize, min: MIN_TITLE_FONT_SIZE, max: MAX_TITLE_FONT_SIZE, placeholder: "Theme default" },
      { class: "kit-input" },
    );
    const color = buildElement("input", {
      type: "color",
      value: title?.color ?? NO_COLOR,
      // Whoever picks the very colour of NO_COLOR has still chosen one, and it is stored.
      onInput: () => {
        hasThemeColor = false;
      },
    });
    const useTheme = createButton({
      label: "Use theme color",
      onClick: () => {
        // Setting the value from code fires no input event, so the flag has to be set here, too.
        color.value = NO_COLOR;
        hasThemeColor = true;
      },
    });
    const colorField = createField("Color", color);
    colorField.append(useTheme);
    colorField.classList.add("quimbel-region-color");
    shell.body.append(createField("Title", text), createField("Font size", size), colorField);
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Save", kind: "primary", onClick: save }),
    );
    const detach = enhanceColorInput(color);
    text.focus();
    text.select();

    function save(): void {
      // An emptied text is still an answer, with "" as its text. Null is left to mean cancelled.
      const answer: SlotTitle = {
        text: text.value.trim(),
        fontSize: readWholeNumber(size, MIN_TITLE_FONT_SIZE, MAX_TITLE_FONT_SIZE),
        color: hasThemeColor ? null : color.value,
      };
      shell.close();
      close(answer);
    }

    // Hoisted, so that the frame's handlers above can name it, but `detach` exists only once the
    // dialog is built.
    function close(answer: SlotTitle | null): void {
      detach();
      resolve(answer);
    }
  });
}
