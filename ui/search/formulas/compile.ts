import { messageOf } from "../../../shared/error-message";
import { type RelationSpec, ROLLUP_CALCULATIONS, type RollupCalculation } from "../relations/spec";
import type { CompiledFormula, FormulaMode, FormulaOptions, FormulaResult, FormulaRow } from "./formula";
import { type Evaluation, FORMULA_FUNCTIONS } from "./functions";
import { type CallNode, type FormulaNode, FormulaParser } from "./parser";
import { scanFormulaProperties, tokenizeFormula } from "./tokenize";
import { compareValues, isPlainText, shownText, toNumber, tryCompare } from "./values";

/** Makes a formula ready to run. A text that is none gives a record that says why. */
export function compileFormula(text: unknown, options: { readonly mode?: FormulaMode } = {}): CompiledFormula {
  const written = text === undefined || text === null ? "" : String(text);
  const mode = options.mode === "property" ? "property" : "predicate";
  try {
    const tree = new FormulaParser(tokenizeFormula(written)).parse();
    if (!tree) throw new Error("Empty expression");
    const found: Findings = { mode, dependencies: new Set(), relations: [], readsToday: false };
    const run = build(tree, found);
    return {
      ok: true,
      mode,
      relations: found.relations,
      dependencies: [...found.dependencies],
      dependsOnCurrentDay: found.readsToday,
      dependsOnToday: found.readsToday,
      error: null,
      evaluate: (row = EMPTY_ROW, options = {}) => evaluate(run, row, options),
      holds: buildCondition(tree, run, found),
    };
  } catch (error) {
    return {
      ok: false,
      mode,
      relations: [],
      dependencies: scanFormulaProperties(written),
      dependsOnCurrentDay: false,
      dependsOnToday: false,
      error: messageOf(error),
      evaluate: null,
    };
  }
}

/** The properties that a formula reads, each once and as written. */
export function formulaDependencies(text: unknown): readonly string[] {
  return compileFormula(text, { mode: "property" }).dependencies;
}

export function failedFormula(error: string): FormulaResult {
  return { ok: false, value: null, display: "#ERR", error };
}

const EMPTY_ROW: FormulaRow = { getProp: () => null };
/** Errors that the outermost of nested calculated properties reports. */
const OUTERMOST_ERROR = /^(?:Circular calculated|Calculated properties nest)/;

function evaluate(run: Evaluation, row: FormulaRow, options: FormulaOptions): FormulaResult {
  try {
    const value = run(row, options);
    // What isn't a number after all is no value.
    const settled = value === undefined || (typeof value === "number" && !Number.isFinite(value)) ? null : value;
    return { ok: true, value: settled, display: shownText(settled), error: null };
  } catch (error) {
    if (options.rethrow && OUTERMOST_ERROR.test(messageOf(error))) throw error;
    return failedFormula(messageOf(error));
  }
}

type Condition = (row: FormulaRow, options: FormulaOptions) => boolean;

/** Nearly every condition is one comparison, and fails on all notes without the property. That needs no exception. */
function buildCondition(tree: FormulaNode, run: Evaluation, found: Findings): Condition {
  if (tree.type !== "binary" || ARITHMETIC[tree.op])
    return (row, options) => evaluate(run, row, options).value === true;
  const { op } = tree;
  const left = build(tree.left, found);
  const right = build(tree.right, found);
  const wanted = tree.right.type === "literal" ? tree.right.value : null;
  const property = propertyOf(tree.left);
  if (op === "==" && property !== null && isPlainText(wanted)) return (row) => row.getProp(property) === wanted;
  return (row, options) => {
    try {
      return tryCompare(op, left(row, options), right(row, options), options.strictComparisons === true) === true;
    } catch {
      return false;
    }
  };
}

/** The property that a node reads and nothing else. */
function propertyOf(node: FormulaNode): string | null {
  if (node.type !== "call" || node.name !== "prop") return null;
  const [key] = node.args;
  return key?.type === "literal" && typeof key.value === "string" ? key.value : null;
}

interface Findings {
  readonly mode: FormulaMode;
  readonly dependencies: Set<string>;
  readonly relations: RelationSpec[];
  readsToday: boolean;
}

/** Checks a node and all below it, from the left, and turns them into one function. */
function build(node: FormulaNode, found: Findings): Evaluation {
  switch (node.type) {
    case "literal": {
      const { value } = node;
      return () => value;
    }
    case "unary": {
      const operand = build(node.expr, found);
      return node.op === "-"
        ? (row, options) => -toNumber(operand(row, options))
        : (row, options) => toNumber(operand(row, options));
    }
    case "binary":
      return buildOperator(node.op, build(node.left, found), build(node.right, found));
    case "call":
      return buildCall(node, found);
    default:
      throw new Error("Invalid expression");
  }
}

const ARITHMETIC: Readonly<Record<string, (left: number, right: number) => number>> = {
  "+": (left, right) => left + right,
  "-": (left, right) => left - right,
  "*": (left, right) => left * right,
  "/": (left, right) => {
    if (right === 0) throw new Error("Division by zero");
    return left / right;
  },
};

function buildOperator(op: string, left: Evaluation, right: Evaluation): Evaluation {
  const calculate = ARITHMETIC[op];
  if (calculate) {
    return (row, options) => {
      const a = left(row, options);
      return calculate(toNumber(a), toNumber(right(row, options)));
    };
  }
  return (row, options) => {
    const a = left(row, options);
    return compareValues(op, a, right(row, options), options.strictComparisons === true);
  };
}

function buildCall(node: CallNode, found: Findings): Evaluation {
  const { name, args } = node;
  const called = FORMULA_FUNCTIONS.get(name);
  if (!called) throw new Error(`Unknown function ${name}()`);
  const [least, most] = called.arity;
  if (args.length < least || args.length > most) throw new Error(`Invalid argument count for ${name}()`);
  if (name === "prop") {
    const [key] = args;
    if (key?.type !== "literal" || typeof key.value !== "string") throw new Error("prop() requires a string literal");
    const property = key.value;
    found.dependencies.add(property);
    return (row) => row.getProp(property) ?? null;
  }
  if (name === "lookup" || name === "rollup") {
    if (found.mode === "predicate") throw new Error(`${name}() is not available in search filters`);
    const texts = args.map(textOf);
    const relation = name === "lookup" ? lookupSpec(texts) : rollupSpec(texts);
    node.relationSpec = relation;
    found.relations.push(relation);
    return (row) => row.related?.(relation) ?? null;
  }
  if (called.readsToday) found.readsToday = true;
  return called.build(args.map((argument) => build(argument, found)));
}

/** The names in a relation are texts. Anything else reads as none, which the checks refuse. */
function textOf(node: FormulaNode): string {
  return node.type === "literal" && typeof node.value === "string" ? node.value : "";
}

function lookupSpec(path: readonly string[]): RelationSpec {
  if (path.includes("")) throw new Error("lookup() arguments cannot be empty");
  return { kind: "lookup", path };
}

function rollupSpec([property = "", field = "", calc = "", filter = ""]: readonly string[]): RelationSpec {
  if (property === "") throw new Error("rollup() needs a reference property");
  if (!isRollupCalculation(calc)) throw new Error(`rollup() does not know the calculation "${calc}"`);
  if (calc !== "count" && field === "") throw new Error(`rollup() needs a field for ${calc}`);
  return {
    kind: "rollup",
    via: { property },
    ...(filter === "" ? {} : { filter }),
    calc,
    ...(calc === "count" ? {} : { field }),
  };
}

export function isRollupCalculation(calc: unknown): calc is RollupCalculation {
  return (ROLLUP_CALCULATIONS as readonly unknown[]).includes(calc);
}
