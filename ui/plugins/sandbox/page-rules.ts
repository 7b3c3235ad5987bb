/*
 * Decides what the attributes, styles and scripts of a page may name, and refuses the rest with a
 * PluginHostError whose code tells the broken rule. No function keeps state between calls. A style
 * sheet is first judged as a whole; then each literal url() is resolved to a declared package path
 * and gives way to a token, and the caller gets the new text with the list that leads from tokens
 * to paths. Attributes pass silently or throw, and scripts are sorted by kind or searched for
 * source maps.
 */
import { PluginHostError } from "../contracts/errors";

// What the files of a page may hold. Everything else would ask for something that its cage doesn't have.

export type SandboxScriptKind = "classic" | "module";

/** A style sheet in which tokens stand where the addresses of package files go. */
export interface SandboxStylesheet {
  readonly text: string;
  readonly replacements: readonly { readonly token: string; readonly path: string }[];
}

/**
 * Matches each opening, whatever follows it, to be counted against LITERAL_URL. The g flag is what
 * matchAll demands; it works on a copy, so no position is carried from one call to the next.
 */
const ANY_URL = /url\(/gi;
/**
 * One capture for each way of quoting, of which a match fills one. None takes a backslash, because
 * a CSS escape would make the written text differ from the address it means.
 */
const LITERAL_URL = /url\(\s*(?:"([^"\\]*)"|'([^'\\]*)'|([^"'()\s\\]+))\s*\)/gi;
/**
 * The opening of the comment isn't part of the pattern, so script and CSS comments are both found,
 * with # or the older @.
 */
const SOURCE_MAP = /[#@]\s*sourceMappingURL\s*=/;
/**
 * Control and format characters and the line and paragraph separators, which could make two
 * different paths look alike.
 */
const UNSAFE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u;

const SCRIPT_KINDS: Readonly<Record<string, SandboxScriptKind>> = {
  "": "classic",
  "text/javascript": "classic",
  "application/javascript": "classic",
  module: "module",
};

const REFUSED_ATTRIBUTES: readonly string[] = ["style", "nonce", "integrity", "target", "download", "form"];
/**
 * ATTRIBUTES contains these as well, so that checkEntryAttribute can tell a URL attribute, which
 * it refuses together with its element, from a name that it doesn't know.
 */
const URL_ATTRIBUTES: readonly string[] = [
  ...["action", "archive", "background", "cite", "codebase", "data", "formaction", "href", "longdesc", "manifest"],
  ...["ping", "poster", "profile", "src", "srcdoc", "srcset", "usemap", "xlink:href"],
];
/** What layout, forms, tables, media and drawings are made with. */
const ATTRIBUTES: ReadonlySet<string> = new Set([
  ...URL_ATTRIBUTES,
  ...["id", "class", "title", "lang", "dir", "hidden", "role", "tabindex", "accesskey", "draggable", "translate"],
  ...["alt", "width", "height", "controls", "loop", "muted", "autoplay", "preload", "loading", "open", "datetime"],
  ...["type", "name", "value", "placeholder", "disabled", "checked", "selected", "multiple", "readonly", "required"],
  ...[
    "min",
    "max",
    "step",
    "minlength",
    "maxlength",
    "pattern",
    "rows",
    "cols",
    "size",
    "wrap",
    "label",
    "for",
    "list",
  ],
  ...["autocomplete", "autofocus", "inputmode", "spellcheck", "contenteditable", "colspan", "rowspan", "scope", "span"],
  ...["headers", "start", "reversed", "low", "high", "optimum", "charset", "content", "media", "rel", "async", "defer"],
  ...["xmlns", "viewbox", "preserveaspectratio", "x", "y", "x1", "x2", "y1", "y2", "cx", "cy", "r", "rx", "ry", "d"],
  ...[
    "points",
    "transform",
    "fill",
    "fill-rule",
    "fill-opacity",
    "stroke",
    "stroke-width",
    "stroke-linecap",
    "opacity",
  ],
  ...[
    "stroke-linejoin",
    "stroke-dasharray",
    "stroke-opacity",
    "text-anchor",
    "dominant-baseline",
    "font-size",
    "offset",
  ],
  ...["stop-color", "stop-opacity", "gradientunits", "clip-path", "clip-rule", "mask", "dx", "dy", "vector-effect"],
]);

/** The package file that a file names: one in its own folder or below. */
export function resolveSandboxResource(
  from: string,
  reference: string,
  declared: ReadonlySet<string>,
  prefix: string,
): string {
  // Nothing is decoded or normalized here, as the path is later compared letter by letter.
  // "a%2Fb.png" could mean one file to a browser and another to the lookup, and a text that isn't
  // NFC may look like a declared path without being equal to it.
  const isLiteral =
    reference !== "" &&
    reference === reference.trim() &&
    reference === reference.normalize("NFC") &&
    !/[\\%?#]|^\//.test(reference) &&
    !UNSAFE.test(reference);
  if (!isLiteral) {
    const message = "Sandbox package resources must use literal canonical relative paths.";
    throw new PluginHostError(`${prefix}.url-unsupported`, message);
  }
  // Backslashes and percent signs are gone by now, so splitting at "/" sees every segment as it
  // is. "img//a.png", "./a.png" and "../a.png" all end here, which keeps the joined path inside
  // the folder of `from`.
  if (reference.split("/").some((segment) => segment === "" || segment === "." || segment === "..")) {
    const message = "Sandbox package resources cannot contain empty, dot, or traversal path segments.";
    throw new PluginHostError(`${prefix}.url-traversal`, message);
  }
  // "pages/main.css" and "img/a.png" give "pages/img/a.png". When `from` has no slash, lastIndexOf
  // gives -1, nothing is cut out, and the reference stands alone.
  const path = from.slice(0, from.lastIndexOf("/") + 1) + reference;
  if (declared.has(path)) return path;
  const message = `Sandbox package resource "${path}" is not declared by the approved snapshot.`;
  throw new PluginHostError(`${prefix}.url-undeclared`, message);
}

/** Refuses what the elements of a page may not carry. */
export function checkEntryAttribute({ localName }: Element, attribute: string): void {
  // Drawings keep capitals in names such as viewBox, while the lists are in lower case.
  const name = attribute.toLowerCase();
  if (name.startsWith("on")) {
    const message = "Sandbox page entry documents cannot contain inline event handlers.";
    throw refusal("entry-event-handler", message);
  }
  // Names under data-quimbel- don't count as the page's own, and as the list has none of them,
  // they are refused below.
  const isOwn = name.startsWith("aria-") || (name.startsWith("data-") && !name.startsWith("data-quimbel-"));
  if (REFUSED_ATTRIBUTES.includes(name) || (!isOwn && !ATTRIBUTES.has(name))) {
    throw refusal("entry-attribute-unsupported", `Sandbox page entry attribute "${name}" is not supported.`);
  }
  // From here on the name is a known one. A URL attribute still ends in a refusal on every
  // element, so whoever wants to support one has to handle it before calling.
  if (!URL_ATTRIBUTES.includes(name)) return;
  const message = `Sandbox page entry URL attribute "${name}" is not supported on <${localName}>.`;
  throw refusal("entry-url-unsupported", message);
}

export function rewriteSandboxStylesheet(
  text: string,
  from: string,
  declared: ReadonlySet<string>,
  tokenPrefix: string,
): SandboxStylesheet {
  if (/@import[\s(]/i.test(text) || SOURCE_MAP.test(text)) {
    throw refusal("css-unsupported", "Sandbox styles cannot import stylesheets or reference source maps.");
  }
  // An opening that isn't literal would keep its address in the result unseen. With url(a.png) and
  // url(a b.png) the counts are two and one, so the sheet is refused.
  if ([...text.matchAll(ANY_URL)].length !== [...text.matchAll(LITERAL_URL)].length) {
    throw refusal("css-url-unsupported", "Sandbox stylesheet url() references must be literal and well formed.");
  }
  const replacements: { token: string; path: string }[] = [];
  const rewritten = text.replace(LITERAL_URL, (_, double?: string, single?: string, bare?: string) => {
    // Captures that took no part are undefined, so ?? picks the form that matched. A refused
    // address throws out of the replacement, and no partial result is returned.
    const path = resolveSandboxResource(from, double ?? single ?? bare ?? "", declared, "plugin.sandbox.css");
    // Numbered by the replacements made so far: with the prefix "t", the second address becomes
    // url("t-css-1"). An address that occurs twice gets two tokens.
    const token = `${tokenPrefix}-css-${replacements.length}`;
    // Searched in the original text, where a token that already occurs couldn't be told from one
    // that stands for an address.
    if (text.includes(token)) {
      throw refusal("css-token-collision", "Sandbox stylesheet could not be reconstructed safely.");
    }
    replacements.push({ token, path });
    return `url("${token}")`;
  });
  return Object.freeze({ text: rewritten, replacements: Object.freeze(replacements) });
}

export function sandboxScriptKind(script: Element): SandboxScriptKind {
  const type = (script.getAttribute("type") ?? "").trim().toLowerCase();
  // Without hasOwn, a type such as "constructor" would find a member that every object inherits.
  if (Object.hasOwn(SCRIPT_KINDS, type)) return SCRIPT_KINDS[type]!;
  throw refusal("script-type-unsupported", "Sandbox page scripts must be classic JavaScript or ECMAScript modules.");
}

export function rejectScriptSourceMap(source: string): void {
  if (SOURCE_MAP.test(source)) {
    throw refusal("script-source-map", "Sandbox page scripts cannot resolve source maps.");
  }
}

/**
 * For the codes under plugin.sandbox; resolveSandboxResource builds its own errors because its
 * prefix is an argument.
 */
function refusal(problem: string, message: string): PluginHostError {
  return new PluginHostError(`plugin.sandbox.${problem}`, message);
}
