import { buildElement } from "../../../shell/kit/build-element";
import { loadedMathTypesetter, loadMathTypesetter, showMathResult, typesetMath } from "./math-typesetter";
import "./math.css";

/** A formula of a preview. Until the typesetter has loaded it shows its source. */
export function createMathElement(source: string, display: boolean, block: boolean): HTMLElement {
  const place = block ? "md-math-block" : "md-math-inline";
  const element = buildElement(block ? "div" : "span", {
    class: `md-math ${place}${display ? " quimbel-math-display" : ""}`,
  });
  const typesetter = loadedMathTypesetter();
  if (typesetter) {
    showMathResult(element, typesetMath(typesetter, source, display));
    return element;
  }
  element.classList.add("md-math-loading");
  element.textContent = source;
  loadMathTypesetter().then(
    (loaded) => {
      if (!element.isConnected) return;
      element.classList.remove("md-math-loading");
      showMathResult(element, typesetMath(loaded, source, display));
    },
    () => element.classList.remove("md-math-loading"),
  );
  return element;
}
