import { inSlices } from "../../../shared/slices";
import { foldText } from "../../search/fold-text";

/**
 * Folds the names of a long list that is looked through with each letter: each name once, and before the first letter as
 * far as there is time.
 */
export function foldAhead(items: readonly { readonly title: string }[]): (text: string) => string {
  const known = new Map<string, string>();
  const fold = (text: string) => {
    const folded = known.get(text) ?? foldText(text);
    known.set(text, folded);
    return folded;
  };
  void inSlices(
    (function* () {
      for (const { title } of items) yield fold(title);
    })(),
  );
  return fold;
}
