/*
 * Opens a popover beside its trigger and fills it with a section for each group of settings that
 * the options carry. The sections are built first, then the popover, then focus moves to a control
 * inside it. Nothing is stored here: every control passes its new value to a callback of the
 * owner. The field choice is the one section with something to clean up, which happens when the
 * popover closes.
 */
import { buildElement } from "../../../shell/kit/build-element";
import { focusableElements } from "../../../shell/kit/focus";
import { openPopover } from "../../../shell/kit/popover";
import { createBoardWidths } from "./board-widths";
import type { CardSettingsMenuOptions } from "./contracts";
import { createFieldChoice } from "./field-choice";
import { createArrangement, createCardImage, createListLayout } from "./layout-sections";
import { fieldset, numberField, radioOptions, switchRow } from "./parts";
import "./card-properties-menu.css";

/** Opens the settings of cards and lists beside their button. Each change is told at once. The answer closes it. */
export function openCardPropertiesMenu(options: CardSettingsMenuOptions): () => void {
  const { heading = "Layout", trigger, cardArrangement, cardImage, listLayout, boardLayout } = options;
  const { properties, onSelectionChange, onEditProperty } = options;
  const fields =
    properties && onSelectionChange
      ? createFieldChoice({
          properties,
          selectedKeys: options.selectedKeys ?? [],
          onSelectionChange,
          ...(onEditProperty && {
            // `menu` is declared further down. That works because this runs only on a click, when
            // the popover is already open. The menu closes before the owner hears which property
            // to edit.
            onEditProperty: (field) => {
              menu.close();
              onEditProperty(field);
            },
          }),
        })
      : null;
  // The order here is the order on screen. A section without its settings leaves undefined, false
  // or null in the list, and the `instanceof` filter below drops it.
  const sections = [
    cardArrangement && createArrangement(cardArrangement),
    listLayout && createListLayout(listLayout),
    boardLayout &&
      createBoardWidths({
        value: boardLayout,
        onChange: (widths) => options.onBoardLayoutChange?.(widths),
        ...(options.onBoardLayoutReset && { onReset: options.onBoardLayoutReset }),
      }),
    cardImage && createCardImage(cardImage),
    options.showSummaryOptions !== false && createSummary(options),
    fields?.element,
  ];
  const menu = openPopover(
    {
      anchor: trigger,
      label: heading,
      class: "quimbel-search-card-settings",
      align: "end",
      // The field list may hold a drag helper bound to its elements, which has to end with the
      // menu.
      onClose: () => fields?.dispose(),
    },
    buildElement("h3", { text: heading }),
    ...sections.filter((section) => section instanceof HTMLElement),
  );
  const controls = focusableElements(menu.element);
  // Starts at the first control that is checked, else at the first that can take focus. A menu
  // without controls leaves the focus alone.
  (controls.find((control) => control.matches(":checked")) ?? controls[0])?.focus();
  return () => menu.close();
}

/** What a card shows besides its properties. */
function createSummary(options: CardSettingsMenuOptions): HTMLElement | null {
  const {
    onDisplayModeChange,
    onShowFieldLabelsChange,
    onPreviewParagraphsChange,
    previewParagraphsMax = 12,
  } = options;
  // Each part hangs on its callback, not on its value: `displayMode` without `onDisplayModeChange`
  // shows nothing. Missing values fall back to "card", labels on, and 0 paragraphs.
  const parts = [
    onDisplayModeChange &&
      fieldset(
        "quimbel-search-card-mode",
        "Show",
        radioOptions({
          namePrefix: "quimbel-card-display",
          dataName: "card-display",
          choices: [
            { value: "card", label: "Properties" },
            { value: "preview", label: "Text" },
          ],
          value: options.displayMode ?? "card",
          onChoose: onDisplayModeChange,
        }),
      ),
    onShowFieldLabelsChange &&
      switchRow({
        label: "Show labels",
        dataName: "card-field-labels",
        isOn: options.showFieldLabels !== false,
        onChange: onShowFieldLabelsChange,
      }),
    onPreviewParagraphsChange &&
      buildElement(
        "div",
        { class: "quimbel-search-card-preview-row" },
        buildElement("span", { class: "quimbel-search-card-preview-label", text: "Paragraphs of text" }),
        numberField({
          label: "Paragraphs of text",
          dataName: "card-preview-paragraphs",
          value: options.previewParagraphs ?? 0,
          max: previewParagraphsMax,
          onChange: onPreviewParagraphsChange,
        }).element,
      ),
  ].filter((part) => part instanceof HTMLElement);
  // Null instead of an empty box, so that the caller's filter leaves the section out.
  return parts.length > 0 ? buildElement("div", { class: "quimbel-search-card-summary" }, parts) : null;
}
