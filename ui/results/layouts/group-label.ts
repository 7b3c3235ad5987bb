import { createListOptionValue } from "../../editor/properties/list-option";
import { createReferenceDisplay } from "../../editor/properties/reference-display";
import { shownText } from "../../kit/build-element";
import { propertyKindOf } from "../../note/properties/kinds";
import { listOptionPresentation } from "../../note/properties/list-options";
import { valueNamed } from "../../note/properties/plain-data";
import { propertyFieldContext } from "../../note/properties/services";
import { EMPTY_GROUP_KEY } from "../constants";
import type { ViewGroup } from "../contract/columns";
import type { LayoutContext } from "../contract/layouts";
import { propertyNameOf } from "../group-values";

export interface GroupLabelOptions {
  readonly groupBy: string | null;
  /** For a group without a label. */
  readonly fallback: string;
  /** The class of an option's badge. Without it, choices of lists are plain text. */
  readonly optionClass?: string;
  readonly context: Pick<LayoutContext, "dataApi" | "onHoverWikilink">;
}

/**
 * Fills the label of a group: with the note that a reference names, the badge of a list's choice, or its text. The
 * answer ends what the label has started.
 */
export function renderGroupLabel(element: HTMLElement, group: ViewGroup, options: GroupLabelOptions): () => void {
  const { groupBy, fallback, optionClass, context } = options;
  const { key, label } = group;
  const hasValue = key !== "" && key !== EMPTY_GROUP_KEY;
  const { definitions, theme } = propertyFieldContext();
  const definition = groupBy && hasValue ? valueNamed(definitions, propertyNameOf(groupBy)) : undefined;
  const { refersTo, hasOptions } = propertyKindOf(definition);
  if (refersTo === "note") {
    const { dataApi: vault, onHoverWikilink } = context;
    const display = createReferenceDisplay({ vault, value: key, ...(onHoverWikilink && { onHoverWikilink }) });
    element.append(display.el);
    return () => display.destroy();
  }
  if (hasOptions && optionClass) {
    const look = listOptionPresentation(definition, key, theme);
    element.append(createListOptionValue(label || key, look ?? {}, { className: optionClass, size: 14 }));
  } else element.textContent = shownText(label || fallback);
  return () => {};
}
