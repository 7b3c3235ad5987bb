import type { MouseEvent, PointerEvent, ReactNode } from "react";

interface PaletteEntry {
  readonly key: string;
  readonly title: string;
  /** The title by default. */
  readonly ariaLabel?: string;
}

export interface PaletteSeparator {
  readonly kind: "separator";
  readonly key: string;
}

export interface PaletteButton extends PaletteEntry {
  readonly kind?: "button";
  readonly className?: string;
  readonly icon?: ReactNode;
  /** Makes the button a toggle. */
  readonly pressed?: boolean;
  readonly onClick: (event: MouseEvent) => void;
  readonly onPointerEnter?: (event: PointerEvent) => void;
  readonly onPointerLeave?: (event: PointerEvent) => void;
}

export interface PalettePopover extends PaletteEntry {
  readonly kind: "popover";
  readonly className?: string;
  readonly icon?: ReactNode;
  readonly sections: readonly Optional<PaletteSection>[];
}

export interface PaletteColor extends PaletteEntry {
  readonly kind: "color";
  readonly value: string;
  /** A colour that the button shows as a small bar. */
  readonly indicator?: string;
  readonly onChange: (color: string) => void;
  readonly onClear?: () => void;
  /** No colour of its own is set. */
  readonly cleared?: boolean;
  readonly clearLabel?: string;
}

/** One entry of a canvas palette. */
export type PaletteAction = PaletteSeparator | PaletteButton | PalettePopover | PaletteColor;

export interface PaletteHeading {
  readonly kind: "heading";
  readonly key?: string;
  readonly label: string;
}

export interface PaletteColorRow {
  readonly kind: "color";
  readonly key: string;
  readonly label: string;
  readonly ariaLabel?: string;
  readonly value: string | null;
  /** What the swatch shows without a value. */
  readonly fallback?: string;
  /** Where the picker starts without a value. */
  readonly pickerValue?: string;
  readonly onChange: (color: string) => void;
  readonly onClear?: () => void;
  readonly cleared?: boolean;
  readonly clearLabel?: string;
}

export interface PaletteChoice<Value extends string | number = string | number> {
  readonly value: Value;
  readonly label: string;
  readonly title?: string;
  readonly icon?: ReactNode;
  readonly text?: string;
}

export interface PaletteSegments {
  readonly kind: "segmented";
  readonly key: string;
  readonly label: string;
  readonly ariaLabel?: string;
  readonly value: string | number;
  readonly options: readonly PaletteChoice[];
  readonly onChange: (value: string | number) => void;
}

export interface PaletteCommand {
  readonly kind: "action";
  readonly key: string;
  readonly label: string;
  readonly className?: string;
  readonly onClick: (event: MouseEvent) => void;
  /** The popover stays open after the click. */
  readonly keepOpen?: boolean;
}

/** One row of a palette's popover. */
export type PaletteSection = PaletteHeading | PaletteColorRow | PaletteSegments | PaletteCommand;

/** Lists of actions are written with conditions; what is absent is skipped. */
export type Optional<T> = T | false | null | undefined;
