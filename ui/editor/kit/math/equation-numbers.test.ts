/*
 * Holds the count taken from the source against the numbers in the typesetter's own output.
 */
import { expect, it } from "vitest";
import { countEquationNumbers } from "./equation-numbers";
import { loadMathTypesetter, typesetMath } from "./math-typesetter";

// In the last case the `\\` behind the percent sign is a comment and `\%` ends no row: `\\`, `\cr`
// and `\end` make three.
it.each([
  "a + b",
  String.raw`\begin{equation}a\\b\end{equation}`,
  String.raw`\begin{align}a&=b\\c&=\begin{cases}1\\2\end{cases}\\[1em]d\end{align}`,
  String.raw`\begin{align}a\notag\\b\tag{x}\\c\end{align}`,
  String.raw`\begin{align*}a\\b\end{align*}`,
  String.raw`\begin{gather}a\\ % \\
    \text{100\%} \cr c\end{gather}`,
])("counts the numbers that the typesetter sets: %s", async (source) => {
  const result = typesetMath(await loadMathTypesetter(), source, true);
  const set = result.ok ? result.html.match(/"eqn-num"/g) : null;
  expect(countEquationNumbers(source)).toBe(set?.length ?? 0);
});
