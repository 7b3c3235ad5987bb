/*
 * Checks a plug-in's style sheet against lists of what is allowed, and returns either the text
 * with its counts or the issues found. `checkLiveCss` first deals with type, line ends, size,
 * escapes and syntax, and stops at the first failure. `StyleCheck` then walks the parsed tree and
 * goes on after an issue, so one pass can report several; the totals are compared with their
 * limits at the end. A property, function, token or element that isn't on its list is refused, so
 * allowing a new one means adding it there.
 */
import { type AtRule, type Container, type Declaration, parse, type Root, type Rule } from "postcss";
import { utf8Length } from "../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isCanonicalPluginId } from "../../records/plugin-api/text-rules";

export interface LiveCssIssue {
  readonly code: string;
  /** What the finding is about: a selector, an at-rule or a property. */
  readonly path: string;
  readonly message: string;
  readonly line?: number;
  readonly column?: number;
}

export interface LiveStyleSheet {
  readonly css: string;
  /** What every selector begins with: the views of the plug-in itself. */
  readonly rootSelector: string;
  readonly rules: number;
  readonly selectors: number;
  readonly declarations: number;
  readonly depth: number;
}

export type LiveCssResult =
  | { readonly ok: true; readonly value: LiveStyleSheet }
  | { readonly ok: false; readonly issues: readonly LiveCssIssue[] };

/**
 * The trim matters: the lists start with a line break, which would otherwise put an empty string
 * in the set.
 */
const wordsOf = (text: string) => new Set(text.trim().split(/\s+/));

/** What may be set: how things look within the view. Nothing that leaves its place or covers the application. */
const PROPERTIES = wordsOf(`
  align-content align-items align-self aspect-ratio background background-color border border-block border-block-end
  border-block-start border-bottom border-color border-inline border-inline-end border-inline-start border-left
  border-radius border-right border-style border-top border-width box-shadow box-sizing color column-gap display fill
  fill-opacity flex flex-basis flex-direction flex-flow flex-grow flex-shrink flex-wrap font-family font-size font-style
  font-variant-numeric font-weight gap grid-auto-columns grid-auto-flow grid-auto-rows grid-column grid-row
  grid-template-columns grid-template-rows height justify-content justify-items justify-self letter-spacing line-height
  list-style-type margin margin-block margin-block-end margin-block-start margin-bottom margin-inline margin-inline-end
  margin-inline-start margin-left margin-right margin-top max-height max-width min-height min-width opacity order outline
  outline-color outline-offset outline-style outline-width overflow overflow-wrap overflow-x overflow-y padding
  padding-block padding-block-end padding-block-start padding-bottom padding-inline padding-inline-end
  padding-inline-start padding-left padding-right padding-top place-content place-items place-self row-gap stroke
  stroke-dasharray stroke-linecap stroke-linejoin stroke-opacity stroke-width text-align text-decoration
  text-decoration-color text-decoration-line text-decoration-style text-indent text-overflow text-transform
  vertical-align white-space width word-break
`);
/**
 * Holds even for a name that is also in `PROPERTIES`. The leading hyphen takes in vendor prefixes
 * and custom properties, so a sheet can't give a token such as `--color-text` a new value.
 */
const REFUSED_PROPERTY =
  /^-|behavior|binding|^content$|^cursor$|^position$|^z-index$|^transform|^animation|^transition/;
const VALUE_FUNCTIONS = wordsOf(`
  calc clamp color-mix fit-content hsl hsla max min minmax oklch oklab repeat rgb rgba var
`);
/**
 * Written in lower case, as `checkLiveCssValue` lowers a name before it looks here.
 */
const TOKENS = wordsOf(`
  --color-accent --color-accent-hover --color-bg --color-border --color-border-strong --color-danger --color-danger-soft
  --color-hover --color-link --color-mark --color-on-accent --color-raised --color-selected --color-success
  --color-success-soft --color-sunken --color-surface --color-text --color-text-muted --color-warning
  --color-warning-soft --font-display --font-mono --font-ui --leading-reading --leading-tight --leading-ui --line
  --radius-lg --radius-md --radius-sm --space-1 --space-10 --space-12 --space-16 --space-2 --space-3 --space-4 --space-5
  --space-6 --space-8 --space-half --text-2xl --text-3xl --text-lg --text-md --text-reading --text-sm --text-xl --text-xs
  --weight-bold --weight-medium --weight-regular --weight-title --live-ui-accent --live-ui-danger --live-ui-info
  --live-ui-muted --live-ui-neutral --live-ui-success --live-ui-warning
`);
const ELEMENTS = wordsOf(`
  a button canvas caption circle col div form input label line option path polyline rect select span svg table tbody td
  text textarea th thead tr
`);
/**
 * `class` is left out, so classes can be named only with a dot, where their prefix is checked.
 */
const ATTRIBUTES = wordsOf(`
  aria-busy aria-level data-gap data-live-ui-field-id data-live-ui-node-id data-live-ui-row-id data-tone role scope type
`);
const PSEUDO_CLASSES = wordsOf(`
  active checked disabled empty enabled first-child first-of-type focus focus-visible focus-within hover invalid
  last-child last-of-type only-child required valid
`);
/** Pseudo-elements and namespaces, and functions that reach beyond what follows the root. */
const REFUSED_SELECTORS = [/[\\|@{}]/, /:(?:has|host|host-context|root|slotted|global)\b/i];
/**
 * Matched anywhere in a value, so a quoted string that holds `//` is refused too.
 */
const RESOURCE = /url\s*\(|image(?:-set)?\s*\(|src\s*\(|element\s*\(|paint\s*\(|attr\s*\(|https?:|data:|blob:|\/\//i;
/**
 * At most a medium, one feature and one more width or height. `screen and (min-width: 600px) and
 * (max-width: 900px)` passes; `print`, a list with commas or a third feature doesn't.
 */
const MEDIA_QUERY =
  /^(?:(?:screen|all)(?:\s+and\s+)?)?(?:\(\s*(?:min|max)-(?:width|height)\s*:\s*\d{1,5}(?:\.\d+)?(?:px|rem|em)\s*\)|\(\s*prefers-(?:color-scheme|reduced-motion|contrast)\s*:\s*[a-z-]+\s*\))?(?:\s+and\s+\(\s*(?:min|max)-(?:width|height)\s*:\s*\d{1,5}(?:\.\d+)?(?:px|rem|em)\s*\))?$/i;
const MAX_QUERY = 200;

/** Decides whether a style sheet stays within the views of its plug-in and loads nothing. It never throws. */
export function checkLiveCss(css: unknown, { pluginId }: { readonly pluginId: unknown }): LiveCssResult {
  const refuse = (code: string, message: string): LiveCssResult =>
    Object.freeze({ ok: false, issues: Object.freeze([{ code, path: "/", message }]) });
  if (typeof css !== "string" || !isCanonicalPluginId(pluginId)) {
    return refuse("css.invalid-source", "Live CSS requires a string and canonical plugin ID.");
  }
  // The size is measured after this, and the changed text is what gets parsed and returned.
  const text = css.replace(/\r\n?/g, "\n");
  if (utf8Length(text) > PLUGIN_LIMITS.liveCssBytes) {
    return refuse("css.size-limit", "Live CSS exceeds the 256 KiB UTF-8 limit.");
  }
  // An escape can spell a name that the patterns below compare as plain text: `\75rl(` is `url(`
  // to a browser.
  if (text.includes("\\")) {
    return refuse("css.escape-unsupported", "CSS escapes are not supported in live styles.");
  }
  let root: Root;
  try {
    root = parse(text);
  } catch {
    return refuse("css.syntax", "Live CSS contains invalid syntax.");
  }
  // The renderer puts the same attribute, with the plug-in's id, on the root element of its view.
  // The two have to stay alike, or no rule would match. The id goes between quotes here, so it
  // must have been found canonical first.
  return new StyleCheck(text, `[data-quimbel-live-root="${pluginId}"]`).run(root);
}

class StyleCheck {
  private readonly issues: LiveCssIssue[] = [];
  private readonly counts = { rules: 0, selectors: 0, declarations: 0, depth: 0 };

  constructor(
    private readonly css: string,
    private readonly rootSelector: string,
  ) {}

  run(root: Root): LiveCssResult {
    // Three walks, so issues come grouped by kind and not in the order of the text. The limits
    // come last, as they need the totals.
    root.walkAtRules((rule) => this.checkAtRule(rule));
    root.walkRules((rule) => this.checkRule(rule));
    root.walkDecls((declaration) => this.checkDeclaration(declaration));
    this.checkCounts();
    const { css, rootSelector, counts, issues } = this;
    if (issues.length > 0) return Object.freeze({ ok: false, issues: Object.freeze(issues) });
    return Object.freeze({ ok: true, value: Object.freeze({ css, rootSelector, ...counts }) });
  }

  private report(code: string, path: string, message: string, node?: AtRule | Rule | Declaration): void {
    // Line and column are given both or not at all. Issues about totals have no node and so no
    // place.
    const { line, column } = node?.source?.start ?? {};
    const isPlaced = Number.isInteger(line) && Number.isInteger(column);
    this.issues.push(
      Object.freeze({ code, path, message, ...(isPlaced && { line: line as number, column: column as number }) }),
    );
  }

  private checkAtRule(rule: AtRule): void {
    this.counts.depth = Math.max(this.counts.depth, depthOf(rule));
    const isMedia = rule.name.toLowerCase() === "media";
    // Length is tested first, so the pattern doesn't run on a long text.
    if (isMedia && rule.params.length <= MAX_QUERY && MEDIA_QUERY.test(rule.params.trim())) return;
    const message = "Live CSS supports only documented bounded @media queries.";
    this.report("css.at-rule-unsupported", `/@${rule.name}`, message, rule);
  }

  private checkRule(rule: Rule): void {
    const { counts, rootSelector } = this;
    counts.rules += 1;
    counts.depth = Math.max(counts.depth, depthOf(rule));
    const unsupported = (message: string) => this.report("css.selector-unsupported", "/selector", message, rule);
    if (rule.parent?.type === "rule") unsupported("Nested live CSS rules are not supported.");
    const parts = splitSelectorList(rule.selector);
    counts.selectors += parts.length;
    for (const part of parts) {
      // A comparison of plain text: the same attribute in other quotes or with spaces is refused.
      // So is the empty part that a trailing comma leaves.
      if (!part.startsWith(rootSelector)) {
        const message = `Every live selector must start with ${rootSelector}.`;
        this.report("css.selector-scope", "/selector", message, rule);
      } else if (!isScopedLiveSelector(part, rootSelector)) {
        unsupported("Live CSS selectors may target only the documented live renderer surface.");
      }
    }
  }

  private checkDeclaration(declaration: Declaration): void {
    this.counts.declarations += 1;
    if (declaration.parent?.type !== "rule") {
      const message = "Every live CSS declaration must belong to a scoped rule.";
      this.report("css.selector-scope", "/selector", message, declaration);
      return;
    }
    const property = declaration.prop.toLowerCase();
    const path = `/property/${property}`;
    // `!important` is refused here too, with the same message as an unknown property.
    if (declaration.important || REFUSED_PROPERTY.test(property) || !PROPERTIES.has(property)) {
      const message = `Live CSS property "${property}" is not documented.`;
      this.report("css.property-unsupported", path, message, declaration);
      return;
    }
    const finding = checkLiveCssValue(declaration.value);
    if (finding) this.report(finding[0], path, finding[1], declaration);
  }

  private checkCounts(): void {
    const { rules, selectors, declarations, depth } = this.counts;
    const { liveCssRules, liveCssSelectors, liveCssDeclarations, liveCssNestingDepth } = PLUGIN_LIMITS;
    const limit = (isOver: boolean, code: string, message: string) => {
      if (isOver) this.report(code, "/", message);
    };
    // Only going above a limit counts: a sheet with exactly `liveCssRules` rules passes.
    limit(rules > liveCssRules, "css.rule-limit", "Live CSS has too many rules.");
    limit(selectors > liveCssSelectors, "css.selector-limit", "Live CSS has too many selectors.");
    limit(declarations > liveCssDeclarations, "css.declaration-limit", "Live CSS has too many declarations.");
    limit(depth > liveCssNestingDepth, "css.depth-limit", "Live CSS nesting is too deep.");
  }
}

/** 1 at the top. */
function depthOf(node: AtRule | Rule): number {
  let depth = 0;
  for (let at: Container | undefined = node; at && at.type !== "root"; at = at.parent as Container | undefined) {
    depth += 1;
  }
  return depth;
}

/** The selectors between commas, but for commas in brackets, parentheses and quotes. */
function splitSelectorList(text: string): readonly string[] {
  const parts: string[] = [];
  let quote = "";
  let depth = 0;
  let start = 0;
  // In `a:not(b, c), d` the first comma is met at depth 1 and the second at 0, which gives
  // `a:not(b, c)` and `d`. Inside quotes no sign but the closing quote counts.
  for (let index = 0; index < text.length; index += 1) {
    const sign = text[index]!;
    if (quote !== "") {
      if (sign === quote) quote = "";
    } else if (sign === '"' || sign === "'") quote = sign;
    else if (sign === "[" || sign === "(") depth += 1;
    else if (sign === "]" || sign === ")") depth -= 1;
    else if (sign === "," && depth === 0) {
      parts.push(text.slice(start, index).trim());
      start = index + 1;
    }
  }
  return [...parts, text.slice(start).trim()];
}

/**
 * These three are shared and have the `g` flag: use them with `matchAll` and `replace`, as here.
 * `test` would carry its position from one selector to the next.
 */
const CLASS = /\.([a-z][a-z0-9-]*)/gi;
const ATTRIBUTE = /\[\s*([a-z][a-z0-9-]*)[^\]]*\]/gi;
const PSEUDO_CLASS = /:([a-z][a-z0-9-]*)(\()?/gi;

function isScopedLiveSelector(selector: string, rootSelector: string): boolean {
  if (selector === "" || selector.length > PLUGIN_LIMITS.liveCssSelectorCharacters) return false;
  const rest = selector.slice(rootSelector.length);
  // What stands beside the root is the application's.
  const isBeside = /^[^\s>+~]*\s*[+~]/.test(rest.replace(ATTRIBUTE, "").replace(/\([^()]*\)/g, ""));
  // The sibling test above takes attributes out first, since `[role~=x]` holds a `~` that is no
  // combinator. A `+` further down, as in ` td + td`, stays within the root and passes. An element
  // name joined straight to the root selector is refused by the first pattern here.
  if (!/^(?:$|[\s>.:[])/.test(rest) || isBeside) return false;
  if (REFUSED_SELECTORS.some((pattern) => pattern.test(rest))) return false;
  if (/(?<!-)\*/.test(rest) || rest.includes("::")) return false;
  const names = (pattern: RegExp) => [...rest.matchAll(pattern)];
  const isOwnClass = ([, name = ""]: RegExpExecArray) =>
    name === "quimbel-plugin-component" || name.startsWith("quimbel-live-ui");
  if (!names(CLASS).every(isOwnClass)) return false;
  if (!names(ATTRIBUTE).every(([, name = ""]) => ATTRIBUTES.has(name.toLowerCase()))) return false;
  // A pseudo-class with parentheses passes here whatever its name; what stands between them goes
  // through the same checks as the rest.
  const isKnown = ([, name = "", call]: RegExpExecArray) =>
    call !== undefined || PSEUDO_CLASSES.has(name.toLowerCase());
  if (!names(PSEUDO_CLASS).every(isKnown)) return false;
  // What is left once classes, attributes and pseudo-classes are out must be element names. `
  // .quimbel-live-ui-form > td:first-child` comes down to `td`, which is known; ` section` is
  // refused.
  const words = rest
    .replace(CLASS, " ")
    .replace(ATTRIBUTE, " ")
    .replace(/:[a-z][a-z0-9-]*/gi, " ")
    .replace(/[>+~(),]/g, " ");
  return [...words.matchAll(/[a-z][a-z0-9-]*/gi)].every(([word]) => ELEMENTS.has(word.toLowerCase()));
}

/** The first thing that is wrong with a value: its code and a sentence. */
function checkLiveCssValue(value: string): readonly [code: string, message: string] | null {
  const isTooLong = value.length > PLUGIN_LIMITS.liveCssValueCharacters;
  if (isTooLong || /[;{}@]|expression\s*\(/i.test(value)) {
    return ["css.value-unsupported", "Live CSS contains an unsupported declaration value."];
  }
  if (RESOURCE.test(value)) return ["css.resource-unsupported", "Live CSS cannot load or reference resources."];
  // `calc(2 * var(--space-2))` gives `calc` and `var`. Parentheses with no name before them aren't
  // taken for functions.
  const functions = [...value.matchAll(/([a-z][a-z0-9-]*)\s*\(/gi)];
  if (!functions.every(([, name = ""]) => VALUE_FUNCTIONS.has(name.toLowerCase()))) {
    return ["css.value-unsupported", "Live CSS uses an undocumented value function."];
  }
  // `var(--space-2, var(--x))` gives both names, so a fallback is checked too. Without a `var` the
  // list is empty and the value passes.
  const tokens = [...value.matchAll(/var\(\s*([^\s,)]*)/gi)];
  if (tokens.every(([, name = ""]) => TOKENS.has(name.toLowerCase()))) return null;
  return ["css.token-unsupported", "Live CSS uses an undocumented theme token."];
}
