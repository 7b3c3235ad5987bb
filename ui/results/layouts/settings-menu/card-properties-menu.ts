/*
 * Builds the settings popover from the groups of settings the caller hands over, opens it and
 * moves the focus into it. A choice runs from its control straight to the caller's onChange, so
 * closing the menu has nothing left to apply.
 */
import { buildElement } from "../../../kit/build-element";
import { focusableElements } from "../../../kit/focus";
import type { PopoverHandle } from "../../../kit/popover";
import type { ViewMenuOptions } from "../../contract/view";
import { createBoardWidths } from "./board-widths";
import type { CardSettingsMenuOptions } from "./contracts";
import { createArrangement, createCardImage, createListLayout } from "./layout-sections";
import "./card-properties-menu.css";

/** Opens the settings of cards and lists beside their button. Each change is told at once. */
export function openCardPropertiesMenu(
  open: (options: ViewMenuOptions, ...content: HTMLElement[]) => PopoverHandle,
  { heading = "Layout", trigger, cardArrangement, cardImage, listLayout, boardLayout }: CardSettingsMenuOptions,
): PopoverHandle {
  // A group that wasn't given leaves undefined here, which the filter below drops. The order of
  // this list is the order on screen.
  const sections = [
    cardArrangement && createArrangement(cardArrangement),
    listLayout && createListLayout(listLayout),
    boardLayout && createBoardWidths(boardLayout),
    cardImage && createCardImage(cardImage),
  ];
  const menu = open(
    { anchor: trigger, label: heading, class: "quimbel-search-card-settings", align: "end" },
    buildElement("h3", { text: heading }),
    ...sections.filter((section) => section instanceof HTMLElement),
  );
  // The controls can be looked up only once the popover has an element. With "feed" chosen, the
  // focus lands on Feed and not on Grid.
  const controls = focusableElements(menu.element);
  (controls.find((control) => control.matches(":checked")) ?? controls[0])?.focus();
  return menu;
}
