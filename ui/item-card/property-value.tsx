/*
 * Draws a card's property rows as a list of labels and values. `CardProperties` turns each raw
 * value into text with `cardValueText`, then passes it with the row's icon, colors and style to
 * `DecoratedPropertyValue`. The marker in front of a value is a DOM element made outside React, so
 * an effect puts it into an empty host span.
 */
import { type CSSProperties, useEffect, useRef } from "react";
import { formatPropertyDisplayValue } from "../editor/properties/field-values";
import { createListOptionMarker } from "../editor/properties/list-option";
import type { ColorPair, ConditionalStyle } from "../note/properties/definition";
import { notePropertyField } from "../note/properties/schema";
import { type CardPropertyRow, CUSTOM_PROPERTY_PREFIX } from "../records/item-card/card-properties";
import { displayText } from "../search/formulas/values";

export interface DecoratedPropertyValueProps {
  readonly value: unknown;
  /** An icon reference. */
  readonly icon?: string | undefined;
  readonly colors?: ColorPair | undefined;
  readonly style?: ConditionalStyle | undefined;
  readonly className?: string;
}

/** A property's value in the look of its choice, or of the condition that it meets. */
export function DecoratedPropertyValue({ value, icon, colors, style, className = "" }: DecoratedPropertyValueProps) {
  const host = useRef<HTMLSpanElement>(null);
  // Taken apart so that the effect depends on two strings. A new `colors` object with the same
  // content then doesn't build the marker again.
  const { color, bg } = colors ?? {};
  useEffect(() => {
    const marks = { ...(color && { color }), ...(bg && { bg }) };
    const marker = createListOptionMarker({ ...(icon && { icon }), colors: marks, size: 12, reserveSpace: false });
    if (marker) marker.classList.add("quimbel-item-card-option-marker");
    // Without a marker this call has no arguments and empties the host, which removes the marker
    // of an earlier value.
    host.current?.replaceChildren(...(marker ? [marker] : []));
  }, [icon, color, bg]);
  // Only what the style sets becomes a key, so everything else is left to the style sheet. Padding
  // and rounded corners come only with a background.
  const look: CSSProperties = {
    ...(style?.color && { color: style.color }),
    ...(style?.bg && { background: style.bg, borderRadius: 4, padding: "0.08rem 0.3rem" }),
    ...(style?.bold && { fontWeight: 700 }),
    ...(style?.italic && { fontStyle: "italic" }),
  };
  return (
    <strong className={`quimbel-item-card-property-value--decorated ${className}`.trim()} style={look}>
      <span ref={host} className="quimbel-item-card-option-marker-host" aria-hidden="true" />
      <span className="quimbel-item-card-option-label">{displayText(value)}</span>
    </strong>
  );
}

/** The chosen properties of a card, as `cardPropertyRows` gives them. */
export function CardProperties({
  rows,
  showLabels,
  noteType,
}: {
  readonly rows: readonly CardPropertyRow[];
  readonly showLabels: boolean;
  readonly noteType?: string | undefined;
}) {
  if (rows.length === 0) return null;
  return (
    <dl className="quimbel-item-card-properties">
      {rows.map((row) => (
        <div key={row.key} className="quimbel-item-card-property">
          <dt className={showLabels ? undefined : "visually-hidden"}>{row.label}</dt>
          <dd>
            <DecoratedPropertyValue
              value={cardValueText(row, noteType)}
              icon={row.optionIcon}
              colors={row.optionColors}
              style={row.style}
            />
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** A value as the note's own properties show it: dates in the person's format, choices by their names. */
function cardValueText({ key, value }: CardPropertyRow, noteType: string | undefined): string {
  // Custom properties carry a prefix in their row key, but the field is looked up by the bare
  // name.
  const name = key.startsWith(CUSTOM_PROPERTY_PREFIX) ? key.slice(CUSTOM_PROPERTY_PREFIX.length) : key;
  // The lookup gets frontmatter that holds just this one value, not the whole note's.
  const field = notePropertyField(name, { ...(noteType && { noteType }), frontmatter: { [name]: value } });
  // Lists and values without a known field skip the field's format.
  if (!field || Array.isArray(value)) return displayText(value);
  // An empty result from the formatter falls back to the plain text, so a value it can't express
  // still shows.
  return formatPropertyDisplayValue(field, value) || displayText(value);
}
