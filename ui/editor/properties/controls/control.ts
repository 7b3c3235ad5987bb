import type { PropertyFieldSpec } from "../../../note/properties/field-spec";
import { showNumber } from "../../../note/properties/number-text";
import { isNested } from "../../../note/properties/value-text";
import type { PropertyControlOptions } from "../contracts";

/** What builds a control: it puts its elements into `container`. */
export interface ControlRequest {
  readonly container: HTMLElement;
  readonly field: PropertyFieldSpec;
  readonly value: unknown;
  readonly onChange: (value: unknown) => void;
  readonly options: PropertyControlOptions;
  /** The control's name for a screen reader. */
  readonly name: string;
}

/** The control of one type of property. */
export interface PropertyControl {
  /** Shows another value without telling anybody. */
  update(value: unknown): void;
  focus(): void;
  destroy(): void;
  /** Hands over what was typed and isn't handed over yet. */
  commit?(): unknown;
  isComposing?(): boolean;
  focusRange?(from: number, to?: number): void;
}

export type CreateControl = (request: ControlRequest) => PropertyControl;

export function textOf(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (!isNested(value)) return String(value);
  if (Array.isArray(value)) return value.map(textOf).join("; ");
  return Object.entries(value)
    .map(([key, member]) => `${key}: ${textOf(member)}`)
    .join(", ");
}

/** What a field for numbers shows of a value. One of another program that is no number stays as it is. */
export function numberFieldText(value: unknown): string {
  return typeof value === "number" && Number.isFinite(value) ? showNumber(value) : textOf(value);
}

/** What a picker gives back: who chooses again what stands there leaves it as it is, also a list that it shows as text. */
export function chosenValue(text: string, shown: unknown): unknown {
  return text === textOf(shown) ? shown : text;
}

/** A text for an input, which would run the words around a line break together. */
export function asOneLine(text: string): string {
  return text.replace(/[\r\n]+/g, " ");
}
