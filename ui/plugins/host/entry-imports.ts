import { type Node, parse } from "acorn";
import { PluginHostError } from "../contracts/errors";

/**
 * Every construct by which a module would load another one, or learn of its own address. Somebody approves the files of
 * a package: what they load would run unseen. Throws when the text is no module.
 */
export function scanNativeEntryImports(source: string): readonly string[] {
  let program: Node;
  try {
    program = parse(source, { ecmaVersion: "latest", sourceType: "module", allowHashBang: true });
  } catch (error) {
    const message = "Native entry is not supported ECMAScript module syntax.";
    const { loc, message: problem } = error as SyntaxError & { readonly loc?: { readonly line: number } };
    // A field of its own, which comes through from a worker.
    const place = `line ${loc?.line}: ${problem}`;
    throw Object.assign(new PluginHostError("native-parse-error", message, { cause: error }), { place });
  }
  const found: string[] = [];
  const pending: unknown[] = [program];
  // A tree has no rings, so that each of its parts is met once.
  for (let part = pending.pop(); part !== undefined; part = pending.pop()) {
    if (typeof part !== "object" || part === null) continue;
    if (loadsModule(part as AnyNode)) found.push((part as AnyNode).type!);
    // The first part is looked at first.
    for (const member of Object.values(part).reverse()) if (member) pending.push(member);
  }
  return found;
}

interface AnyNode {
  readonly type?: string;
  readonly source?: unknown;
  readonly meta?: { readonly name?: string };
}

function loadsModule({ type, source, meta }: AnyNode): boolean {
  switch (type) {
    case "ImportDeclaration":
    case "ImportExpression":
    case "ImportAttribute":
      return true;
    case "ExportNamedDeclaration":
    case "ExportAllDeclaration":
      return Boolean(source);
    case "MetaProperty":
      return meta?.name === "import";
    default:
      return false;
  }
}
