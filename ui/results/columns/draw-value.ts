import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";
import { renderBooleanImageToggle } from "../../editor/properties/boolean-images";
import type { HoverWikilink } from "../../editor/properties/contracts";
import { createListOptionValue } from "../../editor/properties/list-option";
import { createReferenceDisplay } from "../../editor/properties/reference-display";
import { installValueInteractions } from "../../editor/properties/value-interactions";
import { buildElement, shownText } from "../../kit/build-element";
import type { PropertyDefinition } from "../../note/properties/definition";
import { isOutsideValue } from "../../note/properties/field-class";
import { propertyValueColors } from "../../note/properties/field-specs";
import { listOptionPresentation } from "../../note/properties/list-options";
import { valueNamed } from "../../note/properties/plain-data";
import { propertyFieldContext } from "../../note/properties/services";
import { hasTasks } from "../../note/text/task-boxes";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import { isChecked } from "../../note/yes-no";
import { displayText } from "../../search/formulas/values";
import type { SearchColumnDef, ViewRow } from "../contract/columns";
import type { SearchViewData } from "../contract/options";
import { renderPropertyMedia } from "../media/property-media";

export interface ContentContext {
  readonly data: SearchViewData;
  /** Something around the element answers presses on links and tags. A listener for each of many cells takes time. */
  readonly isInteractive?: boolean;
  readonly onHoverWikilink?: HoverWikilink | undefined;
  /** Draws a text that has tasks in it. */
  readonly drawTasks: (element: HTMLElement, row: ViewRow, column: SearchColumnDef, text: string) => void;
}

/** Ends what a drawing has started, such as loading a picture. Null where nothing goes on. */
export type Cleanup = (() => void) | null;

/** A value that is about to be drawn into an empty element. */
export interface DrawnValue {
  readonly element: HTMLElement;
  readonly value: unknown;
  /** The value as a text. */
  readonly shown: string;
  /** The name of the property that the value is of. */
  readonly key: string;
  readonly definition: PropertyDefinition;
  readonly row: ViewRow;
  readonly column: SearchColumnDef;
  readonly context: ContentContext;
}

export function drawWords({ element, shown }: Pick<DrawnValue, "element" | "shown">): null {
  element.textContent = shownText(shown);
  if (shown.length > 24) element.title = shown;
  return null;
}

/** A text that somebody wrote: a picture or a film where it is the address of one, else a line of Markdown. */
export function drawWritten(drawn: DrawnValue, imagePath = false): Cleanup {
  const { element, value, shown, key, row, context } = drawn;
  if (shown === "") return null;
  const media =
    !isOutsideValue(key, row.custom) && renderPropertyMedia(element, value, { dataApi: context.data, imagePath });
  return media || drawMarkdown(drawn);
}

/** The pictures of a property, of which other programs write several in a list. */
export function drawPictures(drawn: DrawnValue): Cleanup {
  if (!Array.isArray(drawn.value)) return drawWritten(drawn, true);
  const cleanups = drawn.value.map((value) => {
    const element = buildElement("span", { class: "quimbel-search-picture" });
    drawn.element.append(element, " ");
    return drawWritten({ ...drawn, element, value, shown: displayText(value) }, true);
  });
  return () => {
    for (const end of cleanups) end?.();
  };
}

/** One line of Markdown of the row's note. Texts without any sign of it are most, and cost nothing. */
function drawMarkdown({ element, shown, row, column, context }: DrawnValue): Cleanup {
  if (!/[[\]*_`~=#@<>:\\!$]/.test(shown)) return drawWords({ element, shown });
  const content = buildElement("span", { class: "quimbel-search-cell-text" });
  if (hasTasks(shown)) context.drawTasks(content, row, column, shown);
  else {
    const options = { dataModule: context.data, sourceNoteId: row.id, hideBlockAnchors: true };
    renderInlineMarkdown(content, shown.replace(/\s+/g, " "), options);
  }
  element.append(content);
  for (const link of content.querySelectorAll<HTMLElement>(".md-wikilink")) {
    link.dataset["wikilinkSourceNoteId"] = row.id;
  }
  return answerPresses(content, context);
}

export function answerPresses(
  element: HTMLElement,
  { data: vault, isInteractive, onHoverWikilink }: ContentContext,
): Cleanup {
  return isInteractive
    ? null
    : installValueInteractions(element, { vault, ...(onHoverWikilink && { onHoverWikilink }) });
}

export function drawReference({ element, value, row, context }: DrawnValue): Cleanup {
  if (!value) return null;
  const { isInteractive, onHoverWikilink } = context;
  const display = { vault: context.data, value, sourceNoteId: row.id, ...(onHoverWikilink && { onHoverWikilink }) };
  const { el, destroy } = createReferenceDisplay(display);
  element.append(el);
  if (!isInteractive) return destroy;
  destroy();
  return null;
}

export function drawCheckbox({ element, value, definition, column, context }: DrawnValue): null {
  const checked = isChecked(value);
  const toggle = { label: column.label, dataApi: context.data as never };
  if (!renderBooleanImageToggle(element, checked, definition, toggle)) {
    element.append(
      buildElement("span", {
        class: "quimbel-search-cell-check",
        role: "img",
        "aria-label": checked ? "Yes" : "No",
        "data-checked": String(checked),
      }),
    );
  }
  return null;
}

export function drawChoices({ element, value, key }: DrawnValue): null {
  for (const choice of Array.isArray(value) ? value : [value]) {
    const option = displayText(choice);
    if (option !== "") element.append(createChoice(key, option), " ");
  }
  return null;
}

/** One of a property's choices, in its colours. */
export function createChoice(key: string, value: string, className = "quimbel-search-option-badge"): HTMLElement {
  const fields = propertyFieldContext();
  const definition = valueNamed(fields.definitions, key);
  const icon = listOptionPresentation(definition, value, fields.theme)?.icon;
  const label = BUILTIN_PROPERTY_FIELDS[key]?.optionLabels?.[value] ?? value;
  const colors = propertyValueColors(key, value, fields) ?? {};
  const badge = createListOptionValue(label, { colors, ...(icon && { icon }) }, { className, size: 14 });
  badge.dataset["value"] = value;
  return badge;
}
