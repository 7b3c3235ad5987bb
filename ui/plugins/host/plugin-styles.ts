import { PluginHostError } from "../contracts/errors";

/** Stands, with the plug-in's id, on the element of each of its views. Its style sheets begin there. */
export const PLUGIN_ROOT_ATTRIBUTE = "data-quimbel-plugin-root";

export interface StyleDiagnostic {
  readonly code: string;
  readonly message: string;
  readonly path: string;
}

const ANY_URL = /url\(/gi;
const LITERAL_URL = /url\(\s*(?:"([^"\\]*)"|'([^'\\]*)'|([^"'()\s\\]+))\s*\)/gi;

/** Puts the addresses from which a package's files are served in the place of the paths by which a style sheet names them. */
export async function rewriteStyleUrls(
  path: string,
  css: string,
  assets: ReadonlySet<string>,
  addressOf: (asset: string) => Promise<string>,
): Promise<string> {
  const references = [...css.matchAll(LITERAL_URL)];
  if (references.length !== [...css.matchAll(ANY_URL)].length) {
    throw refusal("url-unsupported", `Stylesheet "${path}" contains an unsupported url() reference.`);
  }
  let rewritten = "";
  let end = 0;
  for (const match of references) {
    const address = await addressOf(resolvePluginCssUrl(path, match[1] ?? match[2] ?? match[3] ?? "", assets));
    rewritten += `${css.slice(end, match.index)}url("${address.replaceAll('"', "%22")}")`;
    end = match.index + match[0].length;
  }
  return rewritten + css.slice(end);
}

/** The asset that a style sheet names: one in its own folder or below. */
export function resolvePluginCssUrl(stylesheet: string, reference: string, assets: ReadonlySet<string>): string {
  if (reference === "" || reference !== reference.trim()) {
    throw refusal("url-unsupported", "Plugin CSS url() references must be literal relative paths.");
  }
  if (/[\\?#]|^\/|^[a-z][a-z0-9+.-]*:/i.test(reference)) {
    const message = "Plugin CSS may reference only declared package assets by canonical relative path.";
    throw refusal("url-unsupported", message);
  }
  if (reference.split("/").some((segment) => segment === "" || segment === "." || segment === "..")) {
    const message = "Plugin CSS url() references cannot contain empty, dot, or traversal path segments.";
    throw refusal("url-traversal", message);
  }
  const asset = stylesheet.slice(0, stylesheet.lastIndexOf("/") + 1) + reference;
  if (assets.has(asset)) return asset;
  throw refusal("url-undeclared", `Plugin CSS references undeclared package asset "${asset}".`);
}

/** Tells authors that a rule reaches beyond their own views. It is no more than a hint. */
export function findUnscopedPluginSelectors(pluginId: string, path: string, css: string): StyleDiagnostic | null {
  const root = `[${PLUGIN_ROOT_ATTRIBUTE}="${pluginId}"]`;
  const roots = [root, `:where(${root})`, `:is(${root})`];
  const lists = css.replace(/\/\*[\s\S]*?\*\//g, "").matchAll(/([^{}]*)\{/g);
  for (const [, list = ""] of lists) {
    const selectors = list.trim().startsWith("@") ? [] : list.split(",").map((selector) => selector.trim());
    if (selectors.every((selector) => selector === "" || roots.some((start) => selector.startsWith(start)))) continue;
    const message = `Stylesheet "${path}" contains selectors outside the documented plugin root.`;
    return Object.freeze({ code: "plugin.css-unscoped-selector", message, path });
  }
  return null;
}

function refusal(problem: string, message: string): PluginHostError {
  return new PluginHostError(`plugin.css-${problem}`, message);
}
