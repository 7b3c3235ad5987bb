/*
 * Checks the reading of macro text on its own, then the store that keeps the result. The store is
 * fed by a fake vault whose reads stay open until the test answers them, so that the order in
 * which readings end can be chosen freely.
 */
import { expect, it, vi } from "vitest";
import { parseMathMacros } from "./math-macros";
import { createMathMacrosStore } from "./math-macros-store";

it("reads the macros of a TeX file and reports those it can't", () => {
  const { macros, errors } = parseMathMacros(String.raw`
% \newcommand{\no}{1}
\newcommand{\RR}{old}
\newcommand{\RR}{\mathbb{R}}
\newcommand\pair[2]{(#1, #2) \% {of}}
\def\half#1{\frac{#1}{2}}
\newcommand{\bad}[x]{1}
\newcommand{\opt}[1][a]{#1}
\newcommand{word}{1}
\newcommand{\open}{`);
  // The second `\RR` replaces the first, and the errors below come in the order of the text.
  expect(macros).toEqual({
    "\\RR": "\\mathbb{R}",
    "\\pair": "(#1, #2) \\% {of}",
    "\\half": "\\frac{#1}{2}",
  });
  expect(errors.map(({ message }) => message.replace(/\d+/, "N"))).toEqual([
    "Malformed \\newcommand at offset N",
    "Malformed \\newcommand at offset N",
    'Invalid macro name "word" for \\newcommand at offset N',
    "Malformed \\newcommand at offset N",
  ]);
});

it("publishes only what changed, and never an older reading over a newer one", async () => {
  const answers: ((text: string) => void)[] = [];
  let change = () => {};
  const data = {
    readText: () => new Promise<string>((resolve) => answers.push(resolve)),
    onVaultFileChange: (_: string, listener: () => void) => {
      change = listener;
      return () => {};
    },
  };
  const store = createMathMacrosStore({ data });
  const listener = vi.fn();
  const stop = store.subscribe(listener);
  change();
  // Subscribing has already started the first read, so `answers[0]` is the older one and
  // `answers[1]` the one that counts.
  answers[1]!("\\def\\a{new}");
  await store.settle();
  answers[0]!("\\def\\a{old}");
  // Gives the older load its turn to finish before the snapshot is checked.
  await Promise.resolve();
  expect(store.getSnapshot()).toEqual({ macros: { "\\a": "new" }, generation: 1 });
  change();
  answers[2]!("\\def\\a{new} % saved again");
  await store.settle();
  expect(listener).toHaveBeenCalledTimes(1);
  stop();
  store.dispose();
  expect(() => store.subscribe(listener)).toThrow("The math-macros store has been disposed");
});
