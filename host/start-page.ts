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

export interface StartPageOptions {
  /** Names the open vault. */
  readonly vault: string | null;
  /** What the page left for its first frame when it ended last, as JSON. */
  readonly firstWords: string | null;
}

/**
 * Reads the page with the script and the style sheets in it for which its first frame would have to wait: while a
 * browser starts, each further file takes it longer than all the rest of the page.
 */
export async function readStartPage(file: string, { vault, firstWords }: StartPageOptions): Promise<StartPage> {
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
  const named = vault === null ? text : text.replace("<html ", `<html data-vault="${vault}" `);
  return { text: firstWords === null ? named : named.replace("<script", () => dataBlock(firstWords)), scripts };
}

/** Nothing in it can end it, or run. The first script follows. */
function dataBlock(json: string): string {
  return `<script type="application/json" id="kept-words">${json.replaceAll("<", "\\u003c")}</script><script`;
}

async function replaceEach(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpMatchArray) => Promise<string>,
): Promise<string> {
  const replaced = await Promise.all([...text.matchAll(pattern)].map(replace));
  return text.replace(pattern, () => replaced.shift() ?? "");
}
