import vm from "node:vm";
import { type Node, parse } from "acorn";
import { build, type Plugin } from "esbuild";
import { Window } from "happy-dom";
import { RegExpSteps } from "./regexp-steps";

/** Nothing that is bounded takes so many. */
const MOST_STEPS = 300_000_000;

export class TooManySteps extends Error {
  override readonly name = "TooManySteps";
}

/** What the code in the engine reaches of it. */
interface Counter {
  steps: number;
}

/**
 * Runs code of the application so that its work can be compared: it counts the passes through functions and loops, the
 * steps of regular expressions, and the signs and entries that the language's own functions go over. None of this
 * depends on the machine.
 */
export class CountingEngine {
  private readonly counter: Counter = { steps: 0 };
  private readonly expressions = new Map<string, RegExpSteps>();

  private constructor(readonly exports: Readonly<Record<string, (text: string) => unknown>>) {}

  /** `entry` is the text of a module; what it exports can be run. */
  static async open(entry: string): Promise<CountingEngine> {
    const { outputFiles } = await build({
      stdin: { contents: entry, resolveDir: process.cwd(), loader: "ts" },
      bundle: true,
      write: false,
      format: "iife",
      globalName: "texts",
      target: "es2022",
      define: { "import.meta.url": '"http://localhost/"', "import.meta.env": "{}" },
      loader: { ".css": "empty" },
      plugins: [withoutDrawing],
      logLevel: "error",
    });
    const exports = {};
    const engine = new CountingEngine(exports);
    const window = new Window({ url: "http://localhost/" });
    const context = vm.createContext(globalsOf(window));
    engine.installIn(context);
    const code = withCounts(outputFiles[0]!.text);
    new vm.Script(code, { filename: "texts.js" }).runInContext(context);
    Object.assign(exports, vm.runInContext("({...texts})", context));
    return engine;
  }

  /** How many steps a call takes. What it throws is no concern of ours, nor what it goes on to do later. */
  count(run: () => unknown): number {
    this.counter.steps = 0;
    try {
      const answer = run() as Iterator<unknown> | null | undefined;
      // Long works are given as their steps.
      if (typeof answer?.next === "function") while (!answer.next().done);
    } catch (error) {
      if (error instanceof TooManySteps) return Number.POSITIVE_INFINITY;
    }
    return this.counter.steps;
  }

  private installIn(context: vm.Context): void {
    const { counter } = this;
    const charge = (steps: number) => {
      counter.steps += steps;
      if (counter.steps > MOST_STEPS) throw new TooManySteps();
    };
    const search = (expression: RegExp, text: string) => {
      const key = `${expression.source}/${expression.flags}`;
      let steps = this.expressions.get(key);
      if (!steps) {
        steps = new RegExpSteps(expression);
        this.expressions.set(key, steps);
      }
      const from = expression.global || expression.sticky ? expression.lastIndex : 0;
      charge(steps.search(text, from, expression.sticky, MOST_STEPS).steps);
    };
    Object.assign(context, { $count: () => charge(1), $charge: charge, $search: search });
    vm.runInContext(BUILT_INS, context);
  }
}

/** Signs and entries that are only copied or compared take far less than a step each. */
const BUILT_INS = `{
  const { charge, search } = { charge: $charge, search: $search };
  const exec = RegExp.prototype.exec;
  RegExp.prototype.exec = function (text) {
    search(this, String(text));
    return exec.call(this, text);
  };
  const wrap = (owner, names, costOf) => {
    for (const name of names) {
      const original = owner[name];
      Object.defineProperty(owner, name, { configurable: true, writable: true, value: function (...given) {
        const answer = original.apply(this, given);
        charge(costOf(this, answer, given) / 16);
        return answer;
      } });
    }
  };
  const all = (owner) => owner.length;
  wrap(String.prototype, ["indexOf"], (text, found, [, from = 0]) => (found < 0 ? text.length : found) - from);
  wrap(String.prototype, ["includes", "lastIndexOf", "split", "replaceAll", "toLowerCase", "toUpperCase", "normalize",
    "localeCompare", "toLocaleLowerCase"], all);
  wrap(String.prototype, ["trim", "trimStart", "trimEnd"], (text, answer) => text.length - answer.length);
  wrap(String.prototype, ["repeat", "padStart", "padEnd"], (_, answer) => answer.length);
  wrap(Array.prototype, ["indexOf", "lastIndexOf", "includes", "concat", "splice", "shift", "unshift", "join",
    "reverse", "fill", "sort", "with", "toSorted", "toSpliced", "toReversed"], all);
  wrap(Array.prototype, ["slice"], (_, answer) => answer.length);
  wrap(Array, ["from"], (_, answer) => answer.length);
  const values = Array.prototype.values;
  Array.prototype[Symbol.iterator] = function () {
    charge(this.length / 16);
    return values.call(this);
  };
}`;

/** Large libraries that only draw. Without them the engine opens in a tenth of the time. */
const DRAWING =
  /^(?:@excalidraw|@xyflow|@sqlite\.org|d3-flextree|dompurify|emojibase-data|hash-wasm|katex|lucide|mermaid|pdfjs-dist|react|sortablejs|@zip\.js)(?:$|[-/])/;

const withoutDrawing: Plugin = {
  name: "without-drawing",
  setup({ onResolve, onLoad }) {
    onResolve({ filter: DRAWING }, ({ path }) => ({ path, namespace: "nothing" }));
    const answers = "get: () => nothing, getPrototypeOf: () => nothing, apply: () => nothing, construct: () => nothing";
    const contents = `const nothing = new Proxy(function () {}, { ${answers} }); module.exports = nothing;`;
    onLoad({ filter: /./, namespace: "nothing" }, () => ({ contents }));
  },
};

/** What a window has beside the language itself, whose functions are the engine's own. */
function globalsOf(window: Window): Record<string, unknown> {
  const language = new Set(vm.runInNewContext("Object.getOwnPropertyNames(globalThis)") as string[]);
  const context: Record<string, unknown> = {};
  for (const owner of [globalThis, window] as unknown as Record<string, unknown>[]) {
    for (const name of Object.getOwnPropertyNames(owner)) {
      if (!language.has(name) && !/^(?:process|global|require)$/.test(name)) context[name] = owner[name];
    }
  }
  return Object.assign(context, { window: context, self: context, document: window.document });
}

/** The same code, which counts whenever it enters a function or a round of a loop. */
function withCounts(code: string): string {
  const inserted: [at: number, text: string][] = [];
  const visit = (node: Node | null) => {
    for (const value of Object.values(node ?? {})) {
      for (const child of Array.isArray(value) ? value : [value]) if (typeof child?.type === "string") visit(child);
    }
    const { body } = node as unknown as { body?: Node };
    if (!/Function|^(?:For|While|DoWhile)/.test(node?.type ?? "") || !body) return;
    if (body.type === "BlockStatement") inserted.push([body.start + 1, "$count();"]);
    else if (node!.type === "ArrowFunctionExpression") inserted.push([body.start, "($count(),"], [body.end, ")"]);
    else inserted.push([body.start, "{$count();"], [body.end, "}"]);
  };
  visit(parse(code, { ecmaVersion: "latest" }));
  inserted.sort(([a], [b]) => a - b);
  const parts: string[] = [];
  let from = 0;
  for (const [at, text] of inserted) {
    parts.push(code.slice(from, at), text);
    from = at;
  }
  return parts.join("") + code.slice(from);
}
