import { readFileSync } from "node:fs";
import { sourceFiles } from "../../scripts/source-files.mjs";

/** A function of the application that can be given any text, and needs nothing else. */
export interface TextFunction {
  readonly file: string;
  readonly name: string;
}

/** All that the modules of the given folders export. */
export function findTextFunctions(folders: readonly string[]): TextFunction[] {
  return sourceFiles(folders)
    .filter((file) => !/\.test\.|\btest-|\/testing/.test(file))
    .flatMap((file) => {
      const source = readFileSync(file, "utf8");
      const found = source.matchAll(/^export (?:async )?function\*? (\w+)(?:<[^(]*>)?\(/gm);
      return [...found]
        .filter(({ index, 0: opening }) => takesText(source, index + opening.length))
        .map(([, name = ""]) => ({ file, name }));
    });
}

/** Whether the first parameter is a text, and all others may be left out. */
function takesText(source: string, start: number): boolean {
  const parameters = [""];
  let depth = 0;
  for (let at = start; depth >= 0; at += 1) {
    const sign = source[at]!;
    if ("([{<".includes(sign)) depth += 1;
    else if (")]}".includes(sign) || (sign === ">" && source[at - 1] !== "=")) depth -= 1;
    if (sign === "," && depth === 0) parameters.push("");
    else if (depth >= 0) parameters[parameters.length - 1] += sign;
  }
  const [first = "", ...others] = parameters.map((parameter) => parameter.trim()).filter(Boolean);
  return /^\w+: (?:string|unknown|string \| null)$/.test(first) && others.every((each) => /^\w+\?:|=/.test(each));
}
