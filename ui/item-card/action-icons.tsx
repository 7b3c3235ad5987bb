/*
 * Supplies a palette icon and a colour input for cards. The input stays a plain `input` of type
 * color; an effect hands its element to `enhanceColorInput` and uses what that returns as its
 * cleanup. Callbacks and the cleared state reach the picker through a ref that is rewritten on
 * each render.
 */
import { type ComponentPropsWithoutRef, type RefObject, useEffect, useRef } from "react";
import { enhanceColorInput } from "../editor/properties/color-picker";
import { LineIcon } from "./kit-icon";

/** A painter's palette. */
export function CardPaletteIcon() {
  return (
    <LineIcon>
      <path d="M12 22a10 10 0 1 1 10-10 5.5 5.5 0 0 1-5.5 5.5h-1.8a1.7 1.7 0 0 0-1.3 2.8 1.7 1.7 0 0 1-1.4 1.7Z" />
      <circle cx="13.5" cy="6.5" r="0.5" fill="currentColor" />
      <circle cx="17.5" cy="10.5" r="0.5" fill="currentColor" />
      <circle cx="6.5" cy="12.5" r="0.5" fill="currentColor" />
      <circle cx="8.5" cy="7.5" r="0.5" fill="currentColor" />
    </LineIcon>
  );
}

export interface CardColorInputProps extends Omit<ComponentPropsWithoutRef<"input">, "type"> {
  /** Where the picker stands; at the input itself without one. */
  readonly anchorRef?: RefObject<Element | null>;
  /** Offers to go without a colour. */
  readonly onClear?: (() => void) | undefined;
  readonly clearLabel?: string;
  /** Whether there is no colour now. */
  readonly isCleared?: boolean;
}

/** A colour input that opens the application's own picker. */
export function CardColorInput({ anchorRef, onClear, clearLabel, isCleared, ...attributes }: CardColorInputProps) {
  const input = useRef<HTMLInputElement>(null);
  // A parent may pass a new `onClear` at each render. Reading it through this ref keeps it out of
  // the effect's dependencies, so the input isn't enhanced anew each time.
  const newest = useRef({ onClear, isCleared });
  newest.current = { onClear, isCleared };
  // Just the presence of the two props counts for the effect, since it decides which options are
  // passed at all.
  const canClear = onClear !== undefined;
  const knowsCleared = isCleared !== undefined;

  useEffect(() => {
    const element = input.current;
    if (!element) return;
    return enhanceColorInput(element, {
      getAnchor: () => anchorRef?.current ?? element,
      ...(canClear && { onClear: () => newest.current.onClear?.() }),
      ...(knowsCleared && { isCleared: () => newest.current.isCleared === true }),
      ...(clearLabel !== undefined && { clearLabel }),
    });
  }, [anchorRef, canClear, knowsCleared, clearLabel]);

  // `ref` and `type` follow the spread, so the caller's attributes can't replace them.
  return (
    <input
      {...attributes}
      ref={input}
      type="color"
      data-color-unset={canClear && isCleared === true ? "" : undefined}
    />
  );
}
