import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import path from "node:path";

/** The page with which the interface begins, as the window gets it. */
export interface StartPage {
  readonly text: string;
  /** What its content policy must let run, as that names it. */
  readonly scripts: readonly string[];
}

const SCRIPT = /<script src="(\/[^"]+)"><\/script>/g;
const STYLE_SHEET = /<link rel="stylesheet"([^>]* href="(\/[^"]+)")>/g;

/**
 * Reads the page with the script and the style sheets in it for which its first frame would have to wait: while a
 * browser starts, each further file takes it longer than all the rest of the page. `vault` names the open vault.
 */
export async function readStartPage(file: string, vault: string | null): Promise<StartPage> {
  const scripts: string[] = [];
  const besides = (address: string) => readFile(path.join(path.dirname(file), address), "utf8");
  const page = await readFile(file, "utf8");
  const withScripts = await replaceEach(page, SCRIPT, async ([, address = ""]) => {
    const script = await besides(address);
    scripts.push(`'sha256-${createHash("sha256").update(script).digest("base64")}'`);
    return `<script>${script}</script>`;
  });
  // Whoever loads more of the interface looks for the links, to know what is there.
  const text = await replaceEach(
    withScripts,
    STYLE_SHEET,
    async ([, attributes, address = ""]) =>
      `<link rel="stylesheet" media="not all"${attributes}><style>${await besides(address)}</style>`,
  );
  return { text: vault === null ? text : text.replace("<html ", `<html data-vault="${vault}" `), scripts };
}

async function replaceEach(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpMatchArray) => Promise<string>,
): Promise<string> {
  const replaced = await Promise.all([...text.matchAll(pattern)].map(replace));
  return text.replace(pattern, () => replaced.shift() ?? "");
}
