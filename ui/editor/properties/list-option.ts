import { buildElement } from "../../kit/build-element";
import { iconFromMarkup } from "../../kit/icons";
import type { ColorPair } from "../../note/properties/definition";
import { parseIconReference } from "../../note/types/icon-reference";
import { renderIconRef } from "../../note/types/icons";
import { ensureIconsLoaded, isIconSetLoaded } from "./icon-data";
import "./list-option.css";

export interface ListOptionMarkerOptions {
  readonly icon?: string;
  readonly colors?: ColorPair;
  readonly size?: number;
  /** Keeps the place of an option without any mark, so that labels line up. */
  readonly reserveSpace?: boolean;
  readonly className?: string;
}

/** The icon of an option, or else a square in its colour; null when there is nothing to show. */
export function createListOptionMarker(options: ListOptionMarkerOptions = {}): HTMLElement | null {
  const { size = 14, reserveSpace = true, className = "list-option-marker", colors = {} } = options;
  const icon = parseIconReference(options.icon);
  const color = colors.bg || colors.color || "";
  if (!icon && !color && !reserveSpace) return null;
  const marker = buildElement("span", { class: className, "aria-hidden": "true" });
  marker.classList.add("list-option-marker");
  marker.style.setProperty("--marker-size", `${size}px`);
  if (icon) {
    const drawing = buildElement("span", { class: `${className}__icon` });
    const draw = () => {
      drawing.replaceChildren(iconFromMarkup(renderIconRef(icon.ref, size, color)));
    };
    drawing.style.color = color;
    draw();
    marker.append(drawing);
    if (icon.kind === "lucide" && !isIconSetLoaded()) ensureIconsLoaded([icon.ref]).then(draw, () => {});
  } else if (color) {
    const square = buildElement("span", { class: `${className}__square list-option-square` });
    square.style.background = color;
    marker.append(square);
  }
  return marker;
}

/** An option as a chip in its colours. */
export function createListOptionValue(
  text: string,
  option: { readonly icon?: string; readonly colors?: ColorPair } = {},
  { className = "list-option-value", size = 14 }: { readonly className?: string; readonly size?: number } = {},
): HTMLElement {
  const { icon, colors = {} } = option;
  // On a background of its own colour a mark would be invisible: an icon takes the text's there.
  const markColors = colors.bg ? { ...(icon && colors.color && { color: colors.color }) } : colors;
  const value = buildElement(
    "span",
    { class: className },
    createListOptionMarker({ ...(icon && { icon }), colors: markColors, size, reserveSpace: false }),
    buildElement("span", { class: "list-option-text", text }),
  );
  value.classList.add("list-option-chip");
  value.classList.toggle("list-option-value--has-background", Boolean(colors.bg));
  value.style.color = colors.color ?? "";
  value.style.background = colors.bg ?? "";
  return value;
}
