import { indentationOf, shiftIndentation } from "../../editor/kit/commands/list-depth";
import { closesFence, type Fence, openFence } from "../../note/text/fences";

/** Moves lines to the right by so many columns, or to the left. What code has behind its own indentation stays as it is. */
export function shiftLines(lines: readonly string[], by: number): string[] {
  let code: { readonly fence: Fence; readonly indentation: string } | null = null;
  return lines.map((line) => {
    const own = indentationOf(line);
    const words = line.slice(own.length);
    const indentation = code && line.startsWith(code.indentation) ? code.indentation : own;
    if (!code) {
      const fence = openFence(words);
      code = fence && { fence, indentation: own };
    } else if (closesFence(words, code.fence)) code = null;
    if (by === 0 || words.trim() === "") return line;
    return indentationOf(shiftIndentation(`${indentation}x`, by)) + line.slice(indentation.length);
  });
}
