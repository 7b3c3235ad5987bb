/*
 * Checks what a live plug-in wants to show and the action events and form values that go with it,
 * and throws a `LiveUiError` at the first broken rule. Small check functions are put together into
 * tables of required and optional fields, and `checkFields` runs such a table over a plain object.
 * A view is walked from its root with one shared tally of nodes, weight and IDs, then measured as
 * JSON, copied and frozen. A form submission is held against a form in a view, which must have
 * passed `checkLiveUiView` before.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { cloneJson, deepFreeze, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isOnSettingStep } from "../../records/plugin-api/settings";
import {
  LIVE_UI_SIZES,
  LIVE_UI_STYLES,
  LIVE_UI_TONES,
  LIVE_UI_VERSION,
  type LiveUiActionEvent,
  type LiveUiFormField,
  type LiveUiKind,
  type LiveUiNode,
  type LiveUiNodeOf,
  type LiveUiValues,
  type LiveUiView,
} from "./ui-records";
import { MAX_LIVE_UI_WEIGHT, weighLiveUiNode } from "./ui-weight";

/**
 * A text or list over its own maximum counts as `ui.invalid`. `ui.size-limit` stands for the
 * serialized bytes and the drawing weight.
 */
export type LiveUiErrorCode = "ui.invalid" | "ui.duplicate-id" | "ui.size-limit" | "ui.depth-limit" | "ui.node-limit";

/** A view or an event of a live plug-in keeps to no rule. The message says which, for whoever writes the plug-in. */
export class LiveUiError extends Error {
  override readonly name = "LiveUiError";

  constructor(
    readonly code: LiveUiErrorCode,
    message: string,
  ) {
    super(message);
  }
}

const SHORT_TEXT = 1_024;
/**
 * Also the longest answer to a text field that sets no `maxLength`.
 */
export const LONG_TEXT = 16_384;
/**
 * The weight can be the tighter bound. A polyline of 2,000 points weighs 2,002 with its node and
 * fits, but a chart counts 2 a point, so 2,000 points make 4,001 and go over 4,000.
 */
const MAX_POINTS = 2_000;
/**
 * Bounds the fields of a form as well as the options of a select.
 */
const MAX_OPTIONS = 256;
/**
 * Long rows reach the weight limit first: 500 rows with 48 characters each weigh 500 × (5 + 3) + 1
 * = 4,001.
 */
const MAX_ROWS = 500;
const MAX_ITEMS = 2_000;
/** Drawings beyond that would take the window's memory. */
const MAX_SIDE = 4_096;
/**
 * The values object itself is level 1 and a scalar takes a level too, so `{ a: { b: 1 } }` is 3
 * deep.
 */
const EVENT_DEPTH = 8;
/**
 * The values object counts as one, so a flat event has room for 1,999 members.
 */
const EVENT_NODES = 2_000;
const ID = /^[\w.:-]{1,128}$/;

/** Throws when a value isn't what it should be. `label` names it in the message. */
type Check = (value: unknown, label: string) => void;
type Checks = Readonly<Record<string, Check>>;

/**
 * The return type `never` lets TypeScript narrow a value after `if (!isRight) refuse(...)`, so
 * callers need no `return` or `else`.
 */
function refuse(message: string, code: LiveUiErrorCode = "ui.invalid"): never {
  throw new LiveUiError(code, message);
}

/**
 * Builds a check from a test and the words for what is wanted. The label comes in only when the
 * check runs, so one check serves many fields.
 */
const when =
  (isRight: (value: unknown) => boolean, wanted: string): Check =>
  (value, label) => {
    if (!isRight(value)) refuse(`${label} must be ${wanted}.`);
  };
/**
 * `includes` converts nothing: a heading level of "2" is refused where 2 passes.
 */
const oneOf = (...values: readonly unknown[]): Check =>
  when((value) => values.includes(value), `one of ${values.join(", ")}`);
/**
 * Counts UTF-16 units, not bytes, and lets the empty text through.
 */
const text = (max: number): Check =>
  when((value) => typeof value === "string" && value.length <= max, `a text of at most ${max} characters`);
const flag = when((value) => typeof value === "boolean", "true or false");
/**
 * `Number.isFinite` refuses numeric strings, NaN and the infinities, which JSON can't hold as
 * numbers.
 */
const number = when(Number.isFinite, "a finite number");
const size = when((value) => Number.isFinite(value) && Number(value) > 0, "a number above 0");
/**
 * A canvas is bound by its weight as well: 4,096 by 4,096 pixels come to about 33,554, far over
 * 4,000. The sides of an svg add no weight.
 */
const side = when(
  (value) => Number.isSafeInteger(value) && Number(value) > 0 && Number(value) <= MAX_SIDE,
  `a whole number from 1 to ${MAX_SIDE}`,
);
const id = when((value) => typeof value === "string" && ID.test(value), "letters, digits and the signs . _ : -");
const tone = oneOf(...LIVE_UI_TONES);

/** An object with exactly these members, the optional ones or not. */
function checkFields(record: PlainObject, label: string, required: Checks, optional: Checks = {}): void {
  // Unknown names are refused first, even when their value is undefined, because `Object.keys`
  // lists them too.
  for (const name of Object.keys(record)) {
    if (!Object.hasOwn(required, name) && !Object.hasOwn(optional, name)) {
      refuse(`${label} has the unknown field "${name}".`);
    }
  }
  // An inherited member doesn't count as present. A required field that is there but undefined
  // still goes to its check.
  for (const [name, check] of Object.entries(required)) {
    if (!Object.hasOwn(record, name)) refuse(`${label} lacks the field "${name}".`);
    check(record[name], `${label} ${name}`);
  }
  // An optional field set to undefined is taken as left out.
  for (const [name, check] of Object.entries(optional)) {
    if (record[name] !== undefined) check(record[name], `${label} ${name}`);
  }
}

/** A list whose items are records with an id of their own. */
function checkRecords(value: unknown, max: number, what: string, check: (item: PlainObject) => void): void {
  if (!Array.isArray(value) || value.length > max) refuse(`${what} must be a list of at most ${max} items.`);
  for (const item of value) {
    if (!isPlainObject(item)) refuse(`${what} must hold plain objects.`);
    check(item);
  }
}

/**
 * The caller owns the set and so decides how far an ID must be unique: over the whole view, one
 * table or one form.
 */
function checkUnique(ids: Set<string>, value: string, message: string): void {
  if (ids.has(value)) refuse(message, "ui.duplicate-id");
  ids.add(value);
}

/**
 * The value must have been walked before, since `JSON.stringify` throws its own TypeError on a
 * cycle. Bytes differ from the units that `text` counts: "é" is one unit but two bytes in UTF-8.
 */
function serializedBytes(value: unknown): number {
  return utf8Length(JSON.stringify(value));
}

/** Gives an unchangeable copy of a view that keeps to all rules. */
export function checkLiveUiView(value: unknown): LiveUiView {
  if (!isPlainObject(value)) refuse("The live UI view must be a plain object.");
  // Only the presence of both fields is checked here. Their values have their own checks below,
  // with their own messages.
  checkFields(value, "The live UI view", { version: () => undefined, root: () => undefined });
  if (value["version"] !== LIVE_UI_VERSION) refuse("The live UI view version is unsupported.");
  const tree: Tree = { nodes: 0, weight: 0, ids: new Set() };
  checkNode(value["root"], 1, tree);
  // Comes after the walk, which has by then refused cycles and unknown fields.
  if (serializedBytes(value) > PLUGIN_LIMITS.liveUiTreeBytes) {
    refuse("The live UI tree exceeds its serialized byte limit.", "ui.size-limit");
  }
  // The clone is made before the freeze, so that the freeze works on the result and not on the
  // plug-in's own object.
  return deepFreeze(cloneJson(value)) as unknown as LiveUiView;
}

/**
 * One tally for a whole view. `checkNode` hands the same object down and changes it, so the limits
 * hold for all nodes together and not per branch.
 */
interface Tree {
  nodes: number;
  weight: number;
  readonly ids: Set<string>;
}

/**
 * Checks one node and then its children. Count and depth come first, so that an oversized tree
 * stops before more work is spent on it. A stack that holds itself is refused at the latest when
 * its ID turns up again.
 */
function checkNode(node: unknown, depth: number, tree: Tree): void {
  tree.nodes += 1;
  if (tree.nodes > PLUGIN_LIMITS.liveUiTreeNodes) refuse("The live UI tree has too many nodes.", "ui.node-limit");
  if (depth > PLUGIN_LIMITS.liveUiTreeDepth) refuse("The live UI tree is too deep.", "ui.depth-limit");
  if (!isPlainObject(node)) refuse("A live UI node must be a plain object.");
  const { type } = node;
  // `Object.hasOwn` keeps names such as "constructor", which plain objects inherit, from passing
  // as a kind.
  if (typeof type !== "string" || !Object.hasOwn(KINDS, type)) {
    refuse(`Unknown live UI node type "${String(type)}". There are ${Object.keys(KINDS).join(", ")}.`);
  }
  const { required, optional, children } = KINDS[type as LiveUiKind];
  // The ID isn't checked yet, hence `String`: a node without one is called "undefined" in the
  // message.
  const label = `The ${type} node "${String(node["id"])}":`;
  checkFields(node, label, { id, type: () => undefined, ...required }, { style: checkLiveUiStyle, ...optional });
  checkUnique(tree.ids, String(node["id"]), `The live UI node ID "${String(node["id"])}" is there twice.`);
  // Must follow `checkFields`, as the weighing reads lengths and lists without checking them. Two
  // bare canvases of 1,000 by 1,000 in a stack weigh 1 + 2,001 + 2,001 = 4,003 and are refused.
  tree.weight += weighLiveUiNode(node as unknown as LiveUiNode);
  if (tree.weight > MAX_LIVE_UI_WEIGHT) {
    refuse(
      "The live UI view is too large to be drawn at once. Show less text, or fewer rows and shapes.",
      "ui.size-limit",
    );
  }
  if (!children) return;
  // The cast holds because the rule for `children` has already required a list. What the list
  // holds is checked by this recursion.
  for (const child of node["children"] as readonly unknown[]) checkNode(child, depth + 1, tree);
}

/**
 * The rules for one kind of node, vector item or form field. `children` tells `checkNode` to walk
 * the node's list, and the other two don't read it.
 */
interface KindRules {
  readonly required: Checks;
  readonly optional?: Checks;
  readonly children?: true;
}

const drawing: KindRules = {
  required: {
    ...{ width: side, height: side, label: text(SHORT_TEXT) },
    items: (value) => checkRecords(value, MAX_ITEMS, "Vector items", checkLiveUiVectorItem),
  },
};

const KINDS: Readonly<Record<LiveUiKind, KindRules>> = {
  stack: {
    required: { children: when(Array.isArray, "a list of nodes") },
    optional: { gap: oneOf(...LIVE_UI_SIZES) },
    children: true,
  },
  heading: { required: { text: text(SHORT_TEXT) }, optional: { level: oneOf(1, 2, 3, 4, 5, 6) } },
  text: { required: { text: text(LONG_TEXT) } },
  markdown: { required: { markdown: text(PLUGIN_LIMITS.noteBodyBytes), sourceNoteId: text(SHORT_TEXT) } },
  "property-table": {
    required: {
      rows(value) {
        // A new set for each table, so two tables may use the same row ID.
        const ids = new Set<string>();
        checkRecords(value, MAX_ROWS, "Property rows", (row) => {
          const required = { id, label: text(SHORT_TEXT), value: text(LONG_TEXT) };
          checkFields(row, "A property row", required, { tone });
          checkUnique(ids, String(row["id"]), "Property row IDs must be unique.");
        });
      },
    },
    optional: { caption: text(SHORT_TEXT) },
  },
  search: {
    required: { query: text(LONG_TEXT) },
    optional: {
      columns(value, label) {
        if (!Array.isArray(value) || value.length > 32) refuse(`${label} must be a list of at most 32 properties.`);
        for (const column of value) text(SHORT_TEXT)(column, label);
      },
      presentation: oneOf("table", "list"),
      pageSize: when(
        (value) =>
          Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= PLUGIN_LIMITS.searchPageMaxItems,
        `a whole number from 1 to ${PLUGIN_LIMITS.searchPageMaxItems}`,
      ),
      ...{ includeBare: flag, includeAssets: flag },
    },
  },
  button: { required: { label: text(SHORT_TEXT), action: id }, optional: { disabled: flag } },
  form: {
    required: {
      action: id,
      fields(value) {
        // The set belongs to this form and `checkLiveUiFormField` fills it, so two forms may share
        // a field ID.
        const ids = new Set<string>();
        if (!Array.isArray(value) || value.length > MAX_OPTIONS) refuse("Form fields exceed their limit.");
        for (const field of value) checkLiveUiFormField(field, ids);
      },
    },
    optional: { submitLabel: text(SHORT_TEXT), disabled: flag, loading: flag },
  },
  chart: {
    required: {
      chart: oneOf("line", "bar", "scatter"),
      label: text(SHORT_TEXT),
      series: (value) =>
        checkRecords(value, 32, "Chart series", (series) => {
          // A series must have a tone, while a property row may go without.
          checkFields(series, "A chart series", { tone, points: checkPoints });
        }),
    },
  },
  svg: drawing,
  canvas: drawing,
};

/**
 * Serves chart series and polylines alike. An empty list passes.
 */
function checkPoints(value: unknown): void {
  if (!Array.isArray(value) || value.length > MAX_POINTS) refuse("Polyline points exceed their limit.");
  for (const point of value) {
    if (!isPlainObject(point)) refuse("Polyline point is invalid.");
    checkFields(point, "A point", { x: number, y: number });
  }
}

export function checkLiveUiStyle(value: unknown): void {
  if (!isPlainObject(value)) refuse("Live UI style must be a plain object.");
  // Built from `LIVE_UI_STYLES`, so a field or token added there is admitted here without a
  // change. `grow` is a boolean without tokens and is added by hand.
  const fields = Object.entries(LIVE_UI_STYLES).map(([field, tokens]): [string, Check] => [
    field,
    (token) => {
      if (!(tokens as readonly unknown[]).includes(token)) refuse(`Unknown live UI ${field} style token.`);
    },
  ]);
  checkFields(value, "Live UI style", {}, { ...Object.fromEntries(fields), grow: flag });
}

const place = { x: number, y: number };

const VECTORS: Readonly<Record<string, KindRules>> = {
  line: { required: { x1: number, y1: number, x2: number, y2: number }, optional: { width: size } },
  rect: { required: { ...place, width: size, height: size }, optional: { fill: flag } },
  circle: { required: { ...place, radius: size }, optional: { fill: flag } },
  polyline: { required: { points: checkPoints }, optional: { width: size } },
  text: { required: { ...place, text: (value) => text(SHORT_TEXT)(value, "Vector text") } },
};

export function checkLiveUiVectorItem(value: unknown): void {
  if (!isPlainObject(value) || typeof value["type"] !== "string") {
    refuse("Vector items must be discriminated plain objects.");
  }
  const rules = Object.hasOwn(VECTORS, value["type"]) ? VECTORS[value["type"]] : undefined;
  if (!rules) refuse("Unknown or resource-bearing vector item type.");
  // Stands in for `tone` to give vector items a message of their own.
  const inTone: Check = (found) => {
    if (!LIVE_UI_TONES.includes(found as never)) refuse("Vector tone is invalid.");
  };
  // `rules.optional` may be undefined, and then the default `{}` of `checkFields` takes its place.
  checkFields(value, "A vector item", { type: () => undefined, tone: inTone, ...rules.required }, rules.optional);
}

/**
 * Fixes the label of a check and ignores the one `checkFields` would pass.
 */
const labelled =
  (check: Check, label: string): Check =>
  (value) =>
    check(value, label);
const shortText = (label: string) => labelled(text(SHORT_TEXT), label);
const formValue = (check: Check) => labelled(check, "Form value");
const wholeLength = (value: unknown) => {
  if (!Number.isSafeInteger(value) || Number(value) < 1 || Number(value) > LONG_TEXT) {
    refuse("Form field maxLength is invalid.");
  }
};

const FIELD_MEMBERS: Readonly<Record<LiveUiFormField["type"], KindRules>> = {
  text: {
    required: {},
    optional: {
      value: formValue(text(LONG_TEXT)),
      ...{ required: flag, placeholder: shortText("Placeholder"), maxLength: wholeLength },
    },
  },
  // An object literal can't refer to its own members while it is being built, so a getter reads
  // `text` later. `this` is the table, because the lookup goes through `FIELD_MEMBERS[type]`.
  get textarea() {
    return this.text;
  },
  number: {
    required: {},
    optional: { ...{ value: formValue(number), min: number, max: number }, step: size, required: flag },
  },
  checkbox: { required: {}, optional: { value: formValue(flag) } },
  select: { required: { options: checkOptions }, optional: { value: shortText("Select value"), required: flag } },
};

function checkOptions(value: unknown): void {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_OPTIONS) {
    refuse("Select options exceed their limit.");
  }
  // Kept apart from `checkUnique`, so a repeated option value is reported as `ui.invalid` and not
  // as `ui.duplicate-id`.
  const seen = new Set<unknown>();
  for (const option of value) {
    if (!isPlainObject(option)) refuse("Select option is invalid.");
    const required = { value: shortText("Select option value"), label: shortText("Select option label") };
    checkFields(option, "A select option", required, { disabled: flag });
    if (seen.has(option["value"])) refuse("Select option values must be unique.");
    seen.add(option["value"]);
  }
}

/** `ids` holds the fields of the form that were there before. */
export function checkLiveUiFormField(value: unknown, ids: Set<string>): void {
  if (!isPlainObject(value) || typeof value["type"] !== "string") {
    refuse("Form fields must be discriminated plain objects.");
  }
  // The ID is checked before it enters `ids`, so the set holds well-formed IDs only.
  id(value["id"], "Form field ID");
  checkUnique(ids, String(value["id"]), "Form field IDs must be unique.");
  const type = value["type"] as LiveUiFormField["type"];
  const rules = Object.hasOwn(FIELD_MEMBERS, type) ? FIELD_MEMBERS[type] : undefined;
  if (!rules) refuse("Unknown form field type; secret fields are not supported.");
  const required = { id, type: () => undefined, label: shortText("Form field label"), ...rules.required };
  checkFields(value, "A form field", required, { disabled: flag, ...rules.optional });
  const field = value as unknown as LiveUiFormField;
  // A missing bound is infinite. `min` 5 alone passes, 5 to 5 passes, and 5 to 3 is refused.
  if (field.type === "number" && (field.min ?? -Infinity) > (field.max ?? Infinity)) {
    refuse("Form number range is invalid.");
  }
  const isChosen = field.type === "select" && field.value !== undefined;
  if (isChosen && !field.options.some((option) => option.value === field.value)) {
    refuse("Select value is not declared.");
  }
}

/**
 * Searches with a list of its own instead of recursion and takes the last child first. The order
 * doesn't matter for a checked view, whose node IDs are unique. Gives null when no node has the
 * ID.
 */
export function findLiveUiNode(root: LiveUiNode, nodeId: string): LiveUiNode | null {
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (node.id === nodeId) return node;
    if (node.type === "stack") waiting.push(...node.children);
  }
  return null;
}

/** What somebody entered into a form, by the form as it was shown. */
export function checkLiveUiFormSubmission(view: LiveUiView, formId: string, values: unknown): LiveUiValues {
  const form = findLiveUiNode(view.root, formId);
  if (form?.type !== "form" || !isPlainObject(values)) refuse("Form submission is invalid.");
  const { fields } = form as LiveUiNodeOf<"form">;
  if (Object.keys(values).some((name) => !fields.some((field) => field.id === name))) {
    refuse("Form submission contains an undeclared field.");
  }
  const entries = fields.map((field) => {
    // A field ID may be a name like "constructor", so only an own member counts as an answer. A
    // missing one becomes undefined, which `checkFieldValue` refuses: an empty optional number
    // must come as null, an empty optional text as "".
    const value = Object.hasOwn(values, field.id) ? values[field.id] : undefined;
    checkFieldValue(field, value);
    return [field.id, value] as const;
  });
  // Without a prototype, the result has no inherited names, and a field called `__proto__` becomes
  // an ordinary member instead of setting the prototype.
  const submission = Object.assign(Object.create(null), Object.fromEntries(entries)) as LiveUiValues;
  if (serializedBytes(submission) > PLUGIN_LIMITS.liveUiActionEventBytes) {
    refuse("Form submission exceeds its serialized byte limit.", "ui.size-limit");
  }
  // Needs no clone: the object is new and its values are strings, numbers, booleans or null.
  return deepFreeze(submission);
}

function checkFieldValue(field: LiveUiFormField, value: unknown): void {
  if (field.type === "checkbox") {
    if (typeof value !== "boolean") refuse("Checkbox value is invalid.");
    return;
  }
  if (field.type === "number") {
    if (value === null && !field.required) return;
    const isInRange = Number(value) >= (field.min ?? -Infinity) && Number(value) <= (field.max ?? Infinity);
    // The type test is what refuses "5", since `Number(value)` above would take it for a number in
    // range.
    const isFit = typeof value === "number" && Number.isFinite(value) && isInRange && isOnSettingStep(value, field);
    if (!isFit) refuse("Number field value is invalid.");
    return;
  }
  if (typeof value !== "string") refuse("Text field value is invalid.");
  if (field.required && value === "") refuse("A required form field is empty.");
  if (field.type === "select") {
    // Holds for an optional select too: "" passes only if an enabled option has that value.
    const isOffered = field.options.some((option) => option.value === value && !option.disabled);
    if (!isOffered) refuse("Select field value is not admitted.");
  } else if (value.length > (field.maxLength ?? LONG_TEXT)) refuse("Text field value exceeds its limit.");
}

export function checkLiveUiActionEvent(value: unknown): LiveUiActionEvent {
  if (!isPlainObject(value)) refuse("Live UI action event must be a plain object.");
  const anything = () => undefined;
  checkFields(value, "The live UI action event", {
    ...{ version: anything, kind: anything, values: anything },
    instanceId: labelled(id, "View instance ID"),
    sourceNodeId: labelled(id, "Source node ID"),
    action: id,
  });
  const { version, kind, values } = value;
  if (version !== LIVE_UI_VERSION || (kind !== "action" && kind !== "form-submit")) {
    refuse("Live UI action event discriminator is invalid.");
  }
  if (!isPlainObject(values)) refuse("Live UI action values are invalid.");
  // Must run before the event is serialized: a cycle ends at the depth or node limit here, where
  // `JSON.stringify` would throw an error without a code.
  checkEventValues(values);
  if (serializedBytes(value) > PLUGIN_LIMITS.liveUiActionEventBytes) {
    refuse("Live UI action event exceeds its serialized byte limit.", "ui.size-limit");
  }
  return deepFreeze(cloneJson(value)) as unknown as LiveUiActionEvent;
}

/**
 * Walks the values with a list instead of recursion, so deep nesting can't exhaust the call stack
 * before the depth limit is reached.
 */
function checkEventValues(values: PlainObject): void {
  const waiting: { readonly value: unknown; readonly depth: number }[] = [{ value: values, depth: 1 }];
  let nodes = 0;
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { value, depth } = next;
    nodes += 1;
    if (nodes > EVENT_NODES) refuse("Live UI action event exceeds its node limit.", "ui.node-limit");
    if (depth > EVENT_DEPTH) refuse("Live UI action event exceeds its depth limit.", "ui.depth-limit");
    if (Array.isArray(value) || isPlainObject(value)) {
      for (const member of Object.values(value)) waiting.push({ value: member, depth: depth + 1 });
    } else if (!isScalar(value)) refuse("Live UI action event contains a non-JSON value.");
  }
}

/**
 * Undefined, functions, bigints and NaN all fail here. `JSON.stringify` would drop, alter or throw
 * on them.
 */
function isScalar(value: unknown): boolean {
  return value === null || typeof value === "string" || typeof value === "boolean" || Number.isFinite(value);
}
