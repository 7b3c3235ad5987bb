/*
 * Reads plug-in code as text and as a syntax tree, without running it, and turns it into a script
 * for the interpreter. Size and syntax are checked first, then the module's exports, then
 * `walkLiveSource` passes the nodes to `checkNode`; the first thing refused throws a
 * `LivePluginEvaluatorError`. Only code that gets through reaches `wrap`, which replaces the
 * default export with an assignment to a global, from which the function under `ACTIVATE` takes
 * it.
 */
import { type Node, parse } from "acorn";
import { utf8Length } from "../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { type LiveErrorCode, LivePluginEvaluatorError } from "./evaluator-error";

export interface CheckedLiveSource {
  readonly source: string;
  /** A script that leaves its activation in the interpreter's global object, under `ACTIVATE`. */
  readonly wrappedSource: string;
}

const MODULE = "__QUIMBEL_MODULE__";
export const ACTIVATE = "__QUIMBEL_ACTIVATE__";

/** What would make or reach code that nobody has read, or outlive its plug-in. */
const REFUSED_GLOBALS = new Set([
  ...["eval", "Function", "WebAssembly", "SharedArrayBuffer", "Atomics", "WeakRef", "FinalizationRegistry"],
]);
const OWNERSHIP = new Set([
  ...["defineProperties", "defineProperty", "getOwnPropertyDescriptor", "getOwnPropertyDescriptors"],
  ...["getPrototypeOf", "setPrototypeOf"],
]);
/**
 * Refused only where a member is accessed, since a class may declare a method named `constructor`.
 */
const PROTOTYPE_DOORS = new Set(["constructor", "__proto__"]);

type AnyNode = Node & Readonly<Record<string, unknown>>;

/** Reads a live plug-in's code without running it, and refuses what no such plug-in may hold. */
export function checkLivePluginSource(source: unknown): CheckedLiveSource {
  if (typeof source !== "string") {
    throw refusal("live.invalid-source", "Live plugin JavaScript source must be a string.");
  }
  // Comes before parsing, so an oversized text costs no parser work.
  if (utf8Length(source) > PLUGIN_LIMITS.liveJavaScriptBytes) {
    throw refusal("live.invalid-source", "Live plugin JavaScript exceeds its byte limit.");
  }
  const { body } = parseModule(source);
  const defaults = body.filter(({ type }) => type === "ExportDefaultDeclaration");
  // `export { run as default }` is a named export to the parser, so it leaves this count at 0 and
  // is refused here.
  if (defaults.length !== 1) {
    throw refusal("live.unsupported-module", "Live plugin source must contain exactly one default export.");
  }
  if (body.some(({ type }) => type === "ExportNamedDeclaration" || type === "ExportAllDeclaration")) {
    throw refusal("live.unsupported-module", "Named exports and re-exports are not supported in live plugin source.");
  }
  for (const statement of body) walkLiveSource(statement);
  const [exported] = defaults as [AnyNode];
  const declaration = exported["declaration"] as AnyNode;
  if (declaration.type === "ClassDeclaration") {
    throw refusal("live.unsupported-module", "A live plugin default export must be an activation function or object.");
  }
  return Object.freeze({ source, wrappedSource: wrap(source, exported, declaration) });
}

function parseModule(source: string): { readonly body: readonly AnyNode[] } {
  try {
    // Parentheses around the exported value belong to it.
    return parse(source, {
      ecmaVersion: "latest",
      sourceType: "module",
      allowAwaitOutsideFunction: false,
      preserveParens: true,
    }) as unknown as { readonly body: readonly AnyNode[] };
  } catch (error) {
    const { loc } = error as { readonly loc?: { readonly line: number } };
    const failure = refusal("live.invalid-source", "Live plugin JavaScript contains invalid or unsupported syntax.");
    // A field of its own, which comes through from a worker.
    throw loc ? Object.assign(failure, { place: `line ${loc.line}` }) : failure;
  }
}

/** Looks at every part of the code, each before what it holds. */
function walkLiveSource(root: AnyNode): void {
  // A list in place of recursion, so deep nesting doesn't use up the call stack here. `functions`
  // is how many functions surround a node, not counting the node itself: in `async () => { await
  // x; }` the arrow has 0 and the await has 1, so that await is allowed.
  const waiting: { readonly node: AnyNode; readonly functions: number }[] = [{ node: root, functions: 0 }];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, functions } = next;
    checkNode(node, functions);
    const inside = functions + Number(isFunction(node));
    // The first part is looked at first.
    for (const child of childrenOf(node).reverse()) waiting.push({ node: child, functions: inside });
  }
}

function childrenOf(node: AnyNode): AnyNode[] {
  // Takes whatever field holds a node or an array of nodes, so the kinds of syntax needn't be
  // listed one by one. The `?.` is for null, as in the holes of `[, a]`.
  return Object.values(node)
    .flat()
    .filter((value): value is AnyNode => typeof (value as AnyNode | null)?.type === "string");
}

function isFunction({ type }: AnyNode): boolean {
  return type === "FunctionDeclaration" || type === "FunctionExpression" || type === "ArrowFunctionExpression";
}

function checkNode(node: AnyNode, functions: number): void {
  switch (node.type) {
    case "ImportDeclaration":
    case "ImportExpression":
      throw refusal("live.forbidden-syntax", "Live plugin source cannot import modules.");
    case "MetaProperty":
      throw refusal("live.forbidden-syntax", "Live plugin source cannot access module loader metadata.");
    case "AwaitExpression":
      if (functions > 0) return;
      throw refusal("live.unsupported-module", "Top-level await is not supported in live plugin source.");
    case "ForOfStatement":
      if (functions > 0 || node["await"] !== true) return;
      throw refusal("live.unsupported-module", "Top-level await is not supported in live plugin source.");
    // Property names and object keys are identifiers too, so `x.eval` is refused as well as
    // `eval`.
    case "Identifier": {
      const name = String(node["name"]);
      if (REFUSED_GLOBALS.has(name)) throw refusal("live.forbidden-syntax", `Live plugin source cannot use ${name}.`);
      if (OWNERSHIP.has(name)) throw ownershipRefusal();
      return;
    }
    case "MemberExpression": {
      const name = staticNameOf(node);
      if (name === null) return;
      if (PROTOTYPE_DOORS.has(name)) {
        throw refusal("live.forbidden-syntax", "Live plugin source cannot access prototype constructors.");
      }
      const owner = nameOf(node["object"] as AnyNode);
      // Needed for `Object["defineProperty"]`, where the name is a string and the identifier rule
      // doesn't see it.
      if (OWNERSHIP.has(name) && (owner === "Object" || owner === "Reflect")) throw ownershipRefusal();
      return;
    }
    case "NewExpression": {
      const name = nameOf(node["callee"] as AnyNode);
      if (name !== null && REFUSED_GLOBALS.has(name)) {
        throw refusal("live.forbidden-syntax", `Live plugin source cannot construct ${name}.`);
      }
    }
  }
}

function nameOf(node: AnyNode): string | null {
  return node.type === "Identifier" ? String(node["name"]) : null;
}

/**
 * The member's name if it can be read from the code: `a.b` and `a["b"]` both give `b`, while
 * `a[b]` gives null.
 */
function staticNameOf({ computed, property }: AnyNode): string | null {
  const name = property as AnyNode;
  if (!computed) return nameOf(name);
  return name.type === "Literal" && typeof name["value"] === "string" ? name["value"] : null;
}

function ownershipRefusal(): LivePluginEvaluatorError {
  return refusal("live.forbidden-syntax", "Live plugin source cannot modify or inspect prototype ownership.");
}

/** A named function stays a declaration: the rest of the module may call it. */
function wrap(source: string, exported: AnyNode, declaration: AnyNode): string {
  // `export default function run(api) {}` becomes `function run(api) {}
  // globalThis.__QUIMBEL_MODULE__ = run;`. A function without a name, or another kind of value,
  // goes to the right of the assignment instead.
  const before = source.slice(0, exported.start);
  // Runs to the end of the export statement. Were parentheses not kept as nodes, the slice for
  // `export default (a, b)` would start at `a` and leave the closing one without its partner.
  const value = source.slice(declaration.start, exported.end);
  const after = source.slice(exported.end);
  const name = declaration.type === "FunctionDeclaration" && declaration["id"] && nameOf(declaration["id"] as AnyNode);
  const module = `globalThis.${MODULE}`;
  // The directive has to be the first statement: modules are strict by themselves and scripts
  // aren't. The activation function deletes the global as it takes the exported value, so it works
  // just once; a second call finds no function and throws. An exported object is `this` for its
  // own `activate`.
  return [
    '"use strict";',
    before + (name ? `${value} ${module} = ${name};` : `${module} = ${value};`) + after,
    `globalThis.${ACTIVATE} = async (api) => {`,
    `  const value = ${module};`,
    `  delete ${module};`,
    '  const activate = typeof value === "function" ? value : value?.activate;',
    '  if (typeof activate !== "function") {',
    '    throw new TypeError("The live plugin default export has no activate function.");',
    "  }",
    "  return await activate.call(value, api);",
    "};",
  ].join("\n");
}

function refusal(code: LiveErrorCode, message: string): LivePluginEvaluatorError {
  return new LivePluginEvaluatorError(code, message);
}
