/*
 * Sets one formula with the real typesetter and checks that a colour in a style is rewritten, but
 * the same words in text are not.
 */
import { expect, it } from "vitest";
import { loadMathTypesetter, typesetMath } from "./math-typesetter";

it("makes colours of the author's readable on dark pages, and leaves words about them alone", async () => {
  const result = typesetMath(await loadMathTypesetter(), String.raw`\textcolor{#00f}{a} \text{b;color:red}`, false);
  const html = result.ok ? result.html : "";
  expect(html).toContain("color:light-dark(#00f, oklch(from #00f max(l, 0.65) c h));");
  expect(html).toContain(">b;color:red<");
});
