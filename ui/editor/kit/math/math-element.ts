/*
 * Builds the element of a formula, which is set at once if the typesetter is there and otherwise
 * shows its source until the load ends. Its numbers are counted from the source before either, in
 * an object that the formulas of one text have to share, so they must be created in their order in
 * the text.
 */
import { buildElement } from "../../../kit/build-element";
import { continueNumbers, countEquationNumbers } from "./equation-numbers";
import { mathMacros } from "./math-macros-store";
import {
  loadedMathTypesetter,
  loadMathTypesetter,
  type MathMacros,
  type MathTypesetter,
  showMathResult,
  typesetMath,
} from "./math-typesetter";
import "./math.css";

/** The numbers of a text's formulas so far. */
export interface EquationCount {
  count: number;
}

/** A formula of a preview. Until the typesetter has loaded it shows its source. */
export function createMathElement(
  source: string,
  display: boolean,
  block: boolean,
  equations: EquationCount = { count: 0 },
): HTMLElement {
  const place = block ? "md-math-block" : "md-math-inline";
  const element = buildElement(block ? "div" : "span", {
    class: `md-math ${place}${display ? " quimbel-math-display" : ""}`,
  });
  const numbers = display ? countEquationNumbers(source) : 0;
  // Has to come before the own numbers are added: with three equations above, it counts on from 3.
  if (numbers > 0) continueNumbers(element, equations.count);
  equations.count += numbers;
  const show = (typesetter: MathTypesetter, macros: MathMacros) => {
    element.classList.remove("md-math-loading");
    showMathResult(element, typesetMath(typesetter, source, display, macros));
  };
  const loaded = loadedMathTypesetter();
  const known = mathMacros.getSnapshot();
  if (loaded) show(loaded, known.macros);
  else {
    element.classList.add("md-math-loading");
    element.textContent = source;
  }
  // The vault's macros are followed only while an editor is open.
  Promise.all([loadMathTypesetter(), mathMacros.settle().catch(() => known)]).then(
    ([typesetter, { macros, generation }]) => {
      // A formula already set is set again only if the macros have changed meanwhile. Should they
      // fail to settle, those known before serve.
      if (!loaded || generation !== known.generation) show(typesetter, macros);
    },
    () => element.classList.remove("md-math-loading"),
  );
  return element;
}
