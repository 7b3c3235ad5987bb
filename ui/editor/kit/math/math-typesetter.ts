import type katex from "katex";
import { messageOf } from "../../../../shared/error-message";

export type MathMacros = Readonly<Record<string, string>>;

export type MathResult =
  | { readonly ok: true; readonly html: string }
  | { readonly ok: false; readonly source: string; readonly message: string };

export type MathTypesetter = Pick<typeof katex, "renderToString">;

/** In ems and in steps: a formula may neither cover the page nor go on for ever. */
const MAX_SIZE = 20;
const MAX_EXPANSIONS = 1000;

/** Colours that an author chose for a light page. On a dark one they are as light as it takes to read them. */
const OWN_COLOUR = /( style="(?:[^"]*;)?color:)([#\w]+)/g;

let loading: Promise<MathTypesetter> | null = null;
let loaded: MathTypesetter | null = null;

/** The one typesetter of the window, with its chemistry and its style sheet. It loads with the first formula. */
export function loadMathTypesetter(): Promise<MathTypesetter> {
  loading ??= Promise.all([import("katex"), import("katex/dist/katex.min.css")]).then(async ([module]) => {
    await import("katex/contrib/mhchem");
    loaded = module.default;
    return loaded;
  });
  return loading;
}

/** The typesetter if it has loaded, so that a formula can be set at once. */
export function loadedMathTypesetter(): MathTypesetter | null {
  return loaded;
}

export function typesetMath(
  typesetter: MathTypesetter,
  source: string,
  display: boolean,
  macros: MathMacros = {},
): MathResult {
  try {
    const html = typesetter.renderToString(source, {
      displayMode: display,
      output: "htmlAndMathml",
      throwOnError: true,
      strict: "ignore",
      trust: false,
      maxSize: MAX_SIZE,
      maxExpand: MAX_EXPANSIONS,
      // What a formula defines is written into this map, and must not reach the next formula.
      macros: { ...macros },
    });
    const isColoured = html.includes("color:");
    const readable = "$1light-dark($2, oklch(from $2 max(l, 0.65) c h))";
    return { ok: true, html: isColoured ? html.replace(OWN_COLOUR, readable) : html };
  } catch (error) {
    return { ok: false, source, message: messageOf(error) };
  }
}

/** Shows a result in an element: the formula, or its source with the reason as tooltip. */
export function showMathResult(element: HTMLElement, result: MathResult): void {
  element.classList.toggle("quimbel-math-error", !result.ok);
  if (result.ok) {
    // The typesetter escapes what comes from the note.
    element.innerHTML = result.html;
    element.removeAttribute("title");
  } else {
    element.textContent = result.source;
    element.title = result.message;
  }
}
