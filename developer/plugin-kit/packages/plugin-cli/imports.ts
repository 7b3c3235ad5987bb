import { readFile } from "node:fs/promises";
import path from "node:path";
import { listFiles } from "./files";

const SOURCE = /\.[cm]?[jt]sx?$/;
const IMPORT = /^[ \t]*(?:import|export)\b(?:[^"'`;]*?\bfrom)?\s*["']([^"']+)["']/gm;
const ALLOWED =
  /^(?:@quimbel\/plugin-(?:api|sdk)(?:\/.*)?|@quimbel\/plugin-react|react|react\/jsx-runtime|react-dom(?:\/.*)?)$/;

/** A native plug-in runs with the application's own rights, so that it says in its sources what it stands on. */
export async function checkImports(folder: string): Promise<void> {
  for (const name of await listFiles(path.join(folder, "src"))) {
    if (!SOURCE.test(name)) continue;
    const text = await readFile(path.join(folder, "src", name), "utf8");
    for (const [, specifier = ""] of text.matchAll(IMPORT)) {
      const isOwn = specifier.startsWith("./") && !specifier.split("/").includes("..");
      if (!isOwn && !ALLOWED.test(specifier)) throw new Error(`src/${name} imports forbidden module "${specifier}".`);
    }
  }
}
