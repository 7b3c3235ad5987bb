/*
 * Describes the plain data of a live view: the tree of nodes a plug-in shows, the events of its
 * buttons and forms, and the event that asks for a view to be mounted. The lists of tones, sizes
 * and styles are frozen values from which the matching types are derived, so the checks at run
 * time and the compiler share one source. `LiveUiKinds` is the table behind the node types.
 * Ranges, lengths and unique IDs don't show in these types; ui-check.ts enforces them.
 */
import type { JsonValue } from "../../records/plugin-api/shapes";

/** What a live plug-in shows, as plain data. The application draws it. */
export const LIVE_UI_VERSION = 1;

/**
 * A tone added here widens `LiveUiTone` and is admitted by the checks in ui-check.ts at once.
 */
export const LIVE_UI_TONES = Object.freeze([
  ...(["neutral", "muted", "accent", "info", "success", "warning", "danger"] as const),
]);
export type LiveUiTone = (typeof LIVE_UI_TONES)[number];

/** Distances, from none to large. */
export const LIVE_UI_SIZES = Object.freeze(["none", "xs", "sm", "md", "lg", "xl"] as const);
export type LiveUiSize = (typeof LIVE_UI_SIZES)[number];

/** How a node may look. Each name of a value becomes a class. */
export const LIVE_UI_STYLES = Object.freeze({
  padding: LIVE_UI_SIZES,
  width: Object.freeze(["auto", "full", "half", "third"] as const),
  align: Object.freeze(["start", "center", "end", "stretch"] as const),
  background: Object.freeze(["none", "surface", "raised", "accent"] as const),
  border: Object.freeze(["none", "subtle", "strong"] as const),
  radius: Object.freeze(["none", "sm", "md", "lg"] as const),
  text: Object.freeze(["body", "small", "muted", "strong", "large"] as const),
});
type Styles = typeof LIVE_UI_STYLES;

/**
 * Turns each token list into an optional field, so `width` becomes "auto", "full", "half" or
 * "third".
 */
export type LiveUiStyle = { readonly [Field in keyof Styles]?: Styles[Field][number] } & { readonly grow?: boolean };

export interface LiveUiPoint {
  readonly x: number;
  readonly y: number;
}

interface Toned {
  readonly tone: LiveUiTone;
}

/**
 * A shape added here is refused until `VECTORS` in ui-check.ts has an entry, and the compiler
 * doesn't point that out. It weighs 1 unless `weighItem` gives it more.
 */
export type LiveUiVectorItem = Toned &
  (
    | {
        readonly type: "line";
        readonly x1: number;
        readonly y1: number;
        readonly x2: number;
        readonly y2: number;
        readonly width?: number;
      }
    | (LiveUiPoint & {
        readonly type: "rect";
        readonly width: number;
        readonly height: number;
        readonly fill?: boolean;
      })
    | (LiveUiPoint & { readonly type: "circle"; readonly radius: number; readonly fill?: boolean })
    | { readonly type: "polyline"; readonly points: readonly LiveUiPoint[]; readonly width?: number }
    | (LiveUiPoint & { readonly type: "text"; readonly text: string })
  );

interface Field {
  /**
   * Becomes the name of the answer in a submission, so it must be unique within the form.
   */
  readonly id: string;
  readonly label: string;
  readonly disabled?: boolean;
}

export interface LiveUiOption {
  readonly value: string;
  readonly label: string;
  /**
   * A submission that picks a disabled option is refused.
   */
  readonly disabled?: boolean;
}

export type LiveUiFormField = Field &
  (
    | {
        readonly type: "text" | "textarea";
        readonly value?: string;
        readonly required?: boolean;
        readonly placeholder?: string;
        readonly maxLength?: number;
      }
    | {
        readonly type: "number";
        readonly value?: number;
        readonly min?: number;
        readonly max?: number;
        readonly step?: number;
        readonly required?: boolean;
      }
    | { readonly type: "checkbox"; readonly value?: boolean }
    | {
        readonly type: "select";
        readonly options: readonly LiveUiOption[];
        /**
         * When given, it must equal the value of one of the options.
         */
        readonly value?: string;
        readonly required?: boolean;
      }
  );

export interface LiveUiRow {
  readonly id: string;
  readonly label: string;
  readonly value: string;
  readonly tone?: LiveUiTone;
}

export interface LiveUiSeries extends Toned {
  readonly points: readonly LiveUiPoint[];
}

/** What each kind of node holds beside its id, kind and style. */
export interface LiveUiKinds {
  /**
   * The one kind with children, and so the only one that `findLiveUiNode` descends into.
   */
  readonly stack: { readonly children: readonly LiveUiNode[]; readonly gap?: LiveUiSize };
  /**
   * The type allows more than the check, which takes whole numbers from 1 to 6.
   */
  readonly heading: { readonly text: string; readonly level?: number };
  /**
   * A text of the full 16,384 characters weighs 16,384 / 16 + 1 = 1,025, so three fit into a stack
   * and four don't.
   */
  readonly text: { readonly text: string };
  /** Drawn as if it stood in the source note. */
  readonly markdown: { readonly markdown: string; readonly sourceNoteId: string };
  readonly "property-table": { readonly caption?: string; readonly rows: readonly LiveUiRow[] };
  /**
   * Weighs 401 with its node, whatever its page size. Nine in a stack make 3,610 and fit, ten make
   * 4,011 and don't.
   */
  readonly search: {
    readonly query: string;
    readonly columns?: readonly string[];
    readonly presentation?: "table" | "list";
    readonly pageSize?: number;
    readonly includeBare?: boolean;
    readonly includeAssets?: boolean;
  };
  readonly button: { readonly label: string; readonly action: string; readonly disabled?: boolean };
  readonly form: {
    readonly fields: readonly LiveUiFormField[];
    readonly action: string;
    readonly submitLabel?: string;
    readonly disabled?: boolean;
    readonly loading?: boolean;
  };
  readonly chart: {
    readonly chart: "line" | "bar" | "scatter";
    readonly label: string;
    readonly series: readonly LiveUiSeries[];
  };
  readonly svg: {
    readonly width: number;
    readonly height: number;
    readonly label: string;
    readonly items: readonly LiveUiVectorItem[];
  };
  /**
   * The same data as an svg, but its area adds to the weight: one for every 500 pixels.
   */
  readonly canvas: LiveUiKinds["svg"];
}
/**
 * The tables called `KINDS` in ui-check.ts and ui-weight.ts are keyed by this type, so a new kind
 * doesn't compile until both have an entry.
 */
export type LiveUiKind = keyof LiveUiKinds;

export type LiveUiNodeOf<Kind extends LiveUiKind> = LiveUiKinds[Kind] & {
  readonly id: string;
  readonly type: Kind;
  readonly style?: LiveUiStyle;
};
/**
 * Maps each kind to its node type and then takes the union. A test such as `node.type === "stack"`
 * therefore narrows to the members of that kind.
 */
export type LiveUiNode = { [Kind in LiveUiKind]: LiveUiNodeOf<Kind> }[LiveUiKind];

export interface LiveUiView {
  readonly version: typeof LIVE_UI_VERSION;
  readonly root: LiveUiNode;
}

export type LiveUiValues = Readonly<Record<string, JsonValue>>;

/** Somebody pressed a button or sent a form. */
export interface LiveUiActionEvent {
  readonly version: typeof LIVE_UI_VERSION;
  readonly kind: "action" | "form-submit";
  readonly instanceId: string;
  readonly sourceNodeId: string;
  readonly action: string;
  readonly values: LiveUiValues;
}

/** A view, a block or a file that wants to be shown. */
export interface LiveMountEvent {
  readonly version: typeof LIVE_UI_VERSION;
  readonly instanceId: string;
  readonly viewId: string;
  /** As plain data, with bytes as a list of numbers. */
  readonly initialState: unknown;
}
