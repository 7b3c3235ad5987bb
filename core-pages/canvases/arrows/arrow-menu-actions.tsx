/*
 * Describes the palette of a selected arrow as data: buttons, popovers, colour fields and
 * separators, which a palette component can draw. The entries are built from the arrow's present
 * props, and their handlers send small patches through onChange or call one of the other ports.
 * Nothing is stored here, so pressed states, chosen values and the label entries are right only
 * for the props they were built from. The list has to be built anew after a change.
 */
import { DEFAULT_ARROW_PROPS } from "../../../ui/records/canvas/arrows";
import {
  ARROW_LABEL_FONT_SIZES,
  ARROW_PATH_STYLES,
  ARROW_STROKE_STYLES,
  ARROW_STROKE_WIDTHS,
} from "../../../ui/records/canvas/constants";
import type { ArrowProps, CanvasProps } from "../../../ui/records/canvas/types";
import type { Optional, PaletteAction, PaletteColorRow, PaletteSection } from "../contracts/palette";
import { ArrowIcon, DeleteIcon, HeadIcon, LabelIcon, LineSample } from "./arrow-icons";

export interface ArrowMenuPorts {
  /** Takes only what changes. */
  readonly onChange: (patch: CanvasProps) => void;
  /**
   * Opens the editor only; the new text doesn't come back through this menu.
   */
  readonly onEditLabel: () => void;
  readonly onRemove: () => void;
}

const LINE_NAMES = { solid: "Solid", dashed: "Dashed", dotted: "Dotted" } as const;
const PATH_NAMES = { straight: "Straight", curved: "Curved" } as const;
/**
 * A size added to ARROW_LABEL_FONT_SIZES needs a pair here, since the label sections unpack the
 * pair they look up.
 */
const SIZE_NAMES: Readonly<Record<(typeof ARROW_LABEL_FONT_SIZES)[number], readonly [name: string, text: string]>> = {
  12: ["Small", "S"],
  16: ["Medium", "M"],
  20: ["Large", "L"],
  28: ["Extra large", "XL"],
  40: ["Huge", "XXL"],
};

/** What the palette of a selected arrow offers. */
export function arrowMenuActions(props: ArrowProps, ports: ArrowMenuPorts): readonly PaletteAction[] {
  const { onChange } = ports;
  // Builds the toggle for one end. The title stays the same in both states; pressed tells whether
  // the head is there.
  const headToggle = (key: string, title: string, member: "startArrowhead" | "endArrowhead"): PaletteAction => ({
    key,
    title,
    icon: <HeadIcon end={member === "startArrowhead" ? "start" : "end"} />,
    pressed: props[member] === "arrow",
    // The next state follows from the props at build time: "arrow" becomes "none", and whatever
    // else becomes "arrow".
    onClick: () => onChange({ [member]: props[member] === "arrow" ? "none" : "arrow" }),
  });
  return [
    {
      kind: "popover",
      key: "style",
      title: "Arrow style",
      icon: <LineSample strokeStyle={props.strokeStyle} strokeWidth={props.strokeWidth} />,
      sections: arrowStyleSections(props, onChange),
    },
    {
      kind: "color",
      key: "colour",
      title: "Arrow colour",
      value: props.strokeColor,
      indicator: props.strokeColor,
      onChange: (strokeColor) => onChange({ strokeColor }),
      // Clearing writes null instead of the default colour itself. Whether the field counts as
      // cleared is judged by comparing the present colour with the default one.
      onClear: () => onChange({ strokeColor: null }),
      cleared: props.strokeColor === DEFAULT_ARROW_PROPS.strokeColor,
      clearLabel: "Default colour",
    },
    { kind: "separator", key: "separator-heads" },
    headToggle("start-arrowhead", "Arrowhead at start", "startArrowhead"),
    headToggle("end-arrowhead", "Arrowhead at end", "endArrowhead"),
    { kind: "separator", key: "separator-label" },
    {
      kind: "popover",
      key: "label",
      title: "Label",
      icon: <LabelIcon />,
      sections: arrowLabelSections(props, ports),
    },
    { kind: "separator", key: "separator-delete" },
    {
      key: "delete",
      title: "Delete arrow",
      className: "canvas-node-palette-btn--danger canvas-arrow-delete",
      icon: <DeleteIcon />,
      onClick: ports.onRemove,
    },
  ];
}

/**
 * Three rows of choices, each writing a single member, so that changing the thickness leaves line
 * and path alone. A sample varies only in what its row decides: thicknesses are drawn solid, and
 * line styles at a width of 2 whatever the arrow's own width is.
 */
export function arrowStyleSections(props: ArrowProps, onChange: ArrowMenuPorts["onChange"]): readonly PaletteSection[] {
  return [
    {
      kind: "segmented",
      key: "thickness",
      label: "Thickness",
      ariaLabel: "Arrow thickness",
      value: props.strokeWidth,
      options: ARROW_STROKE_WIDTHS.map((width) => ({
        value: width,
        label: `${width} px thickness`,
        icon: <LineSample strokeStyle="solid" strokeWidth={width} />,
      })),
      onChange: (strokeWidth) => onChange({ strokeWidth }),
    },
    {
      kind: "segmented",
      key: "stroke-style",
      label: "Line",
      ariaLabel: "Arrow line style",
      value: props.strokeStyle,
      options: ARROW_STROKE_STYLES.map((style) => ({
        value: style,
        label: `${LINE_NAMES[style]} line`,
        icon: <LineSample strokeStyle={style} strokeWidth={2} />,
      })),
      onChange: (strokeStyle) => onChange({ strokeStyle }),
    },
    {
      kind: "segmented",
      key: "path-style",
      label: "Path",
      ariaLabel: "Arrow path",
      value: props.pathStyle,
      options: ARROW_PATH_STYLES.map((style) => ({
        value: style,
        label: `${PATH_NAMES[style]} arrow path`,
        icon: <ArrowIcon pathStyle={style} />,
      })),
      onChange: (pathStyle) => onChange({ pathStyle }),
    },
  ];
}

/**
 * The sections of the label popover, which depend on whether there is a label.
 */
export function arrowLabelSections(
  props: ArrowProps,
  { onChange, onEditLabel }: ArrowMenuPorts,
): readonly Optional<PaletteSection>[] {
  const edit: PaletteSection = {
    kind: "action",
    key: "edit-label",
    label: props.label ? "Edit label" : "Add label",
    onClick: onEditLabel,
  };
  // Size and colours would have nothing to act on without words, so an empty label leaves just
  // "Add label". Removing a label writes an empty string and so leads back here.
  if (!props.label) return [edit];
  return [
    edit,
    {
      kind: "segmented",
      key: "label-size",
      label: "Size",
      ariaLabel: "Label size",
      value: props.labelFontSize,
      options: ARROW_LABEL_FONT_SIZES.map((size) => {
        // The name goes into the description, the short text onto the button: 16 gives "Medium
        // label" and "M".
        const [name, text] = SIZE_NAMES[size];
        return { value: size, label: `${name} label`, text };
      }),
      onChange: (labelFontSize) => onChange({ labelFontSize }),
    },
    colorRow(props, onChange, "labelTextColor", {
      key: "label-text-colour",
      label: "Text",
      ariaLabel: "Label text colour",
      themed: ["--color-text", "#1a1a2e"],
    }),
    colorRow(props, onChange, "labelBackgroundColor", {
      key: "label-background-colour",
      label: "Background",
      ariaLabel: "Label background colour",
      themed: ["--color-bg", "#ffffff"],
    }),
    { kind: "action", key: "remove-label", label: "Remove label", onClick: () => onChange({ label: "" }) },
  ];
}

/**
 * One colour field of the label. An unset colour follows the theme: the field gets null as its
 * value and the CSS variable as its fallback.
 */
function colorRow(
  props: ArrowProps,
  onChange: ArrowMenuPorts["onChange"],
  member: "labelTextColor" | "labelBackgroundColor",
  row: {
    readonly key: string;
    readonly label: string;
    readonly ariaLabel: string;
    /**
     * The theme's variable and a fixed colour for when that variable has no value.
     */
    readonly themed: readonly [variable: string, color: string];
  },
): PaletteColorRow {
  // The remaining members, key and labels, go into the row unchanged; themed is only used to work
  // out the colours.
  const { themed, ...names } = row;
  // The picker gets a computed value instead of a var() expression. For the text colour that is
  // what --color-text holds on the root element, or "#1a1a2e" if it is empty. It is read while the
  // row is built, so this needs a document, and a later change of theme shows only in a new build.
  const [variable, color] = themed;
  return {
    kind: "color",
    ...names,
    value: props[member] || null,
    fallback: `var(${variable})`,
    pickerValue: getComputedStyle(document.documentElement).getPropertyValue(variable).trim() || color,
    onChange: (value) => onChange({ [member]: value }),
    // Null gives the colour back to the theme; writing the theme's present colour would fix it for
    // good.
    onClear: () => onChange({ [member]: null }),
    cleared: !props[member],
    clearLabel: "Default colour",
  };
}
