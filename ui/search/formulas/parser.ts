import type { RelationSpec } from "../relations/spec";
import type { FormulaToken } from "./tokenize";

export type FormulaNode =
  | { readonly type: "literal"; readonly value: number | string | boolean }
  | { readonly type: "unary"; readonly op: string; readonly expr: FormulaNode }
  | { readonly type: "binary"; readonly op: string; readonly left: FormulaNode; readonly right: FormulaNode }
  | CallNode;

export interface CallNode {
  readonly type: "call";
  readonly name: string;
  readonly args: readonly FormulaNode[];
  /** What a call of `lookup` or `rollup` asks of other notes. Set when the call is checked. */
  relationSpec?: RelationSpec;
}

/** More levels than people write, and few enough to walk without exhausting the stack. */
const MAX_FORMULA_DEPTH = 400;

const COMPARISONS: ReadonlySet<unknown> = new Set(["==", "!=", "<", "<=", ">", ">="]);

/** Builds the tree of a formula. Every operator level groups from the left. */
export class FormulaParser {
  private position = 0;
  private depth = 0;

  constructor(private readonly tokens: readonly FormulaToken[]) {}

  /** The tree of the whole text, or null when it is blank. */
  parse(): FormulaNode | null {
    if (this.peek().type === "eof") return null;
    const tree = this.parseComparison();
    // A condition with a second half that is never tested would find the wrong notes.
    if (this.peek().type !== "eof") throw unexpected(this.peek());
    return tree;
  }

  peek(): FormulaToken {
    return this.tokens[this.position] ?? END;
  }

  next(): FormulaToken {
    const token = this.peek();
    this.position += 1;
    return token;
  }

  match(type: FormulaToken["type"], value?: string): boolean {
    const token = this.peek();
    if (token.type !== type || (value !== undefined && token.value !== value)) return false;
    this.position += 1;
    return true;
  }

  expect(type: FormulaToken["type"], value?: string): void {
    if (!this.match(type, value)) throw new Error(`Expected ${value ?? type}`);
  }

  parseComparison(): FormulaNode {
    return this.nested(() => this.chain(COMPARISONS, () => this.parseAdditive()));
  }

  parseAdditive(): FormulaNode {
    return this.chain(SUMS, () => this.parseMultiplicative());
  }

  parseMultiplicative(): FormulaNode {
    return this.chain(PRODUCTS, () => this.parseUnary());
  }

  parseUnary(): FormulaNode {
    const token = this.peek();
    if (token.type !== "op" || !SUMS.has(token.value)) return this.parsePrimary();
    this.next();
    return this.nested(() => ({ type: "unary", op: token.value, expr: this.parseUnary() }));
  }

  parsePrimary(): FormulaNode {
    const token = this.next();
    if (token.type === "number" || token.type === "string") return { type: "literal", value: token.value };
    if (token.type === "(") {
      const inner = this.parseComparison();
      this.expect(")");
      return inner;
    }
    if (token.type !== "ident") throw unexpected(token);
    if (token.value === "true" || token.value === "false") return { type: "literal", value: token.value === "true" };
    this.expect("(");
    const args: FormulaNode[] = [];
    if (!this.match(")")) {
      do args.push(this.parseComparison());
      while (this.match(","));
      this.expect(")");
    }
    return { type: "call", name: token.value, args };
  }

  private chain(operators: ReadonlySet<unknown>, operand: () => FormulaNode): FormulaNode {
    let left = operand();
    for (let length = 1; ; length++) {
      const token = this.peek();
      if (token.type !== "op" || !operators.has(token.value)) return left;
      if (length + this.depth > MAX_FORMULA_DEPTH) throw tooDeep();
      this.next();
      left = { type: "binary", op: token.value, left, right: operand() };
    }
  }

  private nested(read: () => FormulaNode): FormulaNode {
    if (this.depth >= MAX_FORMULA_DEPTH) throw tooDeep();
    this.depth += 1;
    const node = read();
    this.depth -= 1;
    return node;
  }
}

const SUMS: ReadonlySet<unknown> = new Set(["+", "-"]);
const PRODUCTS: ReadonlySet<unknown> = new Set(["*", "/"]);
const END: FormulaToken = { type: "eof", value: "" };

function unexpected(token: FormulaToken): Error {
  return new Error(`Unexpected token ${token.type}`);
}

function tooDeep(): Error {
  return new Error("The expression is nested too deeply");
}
