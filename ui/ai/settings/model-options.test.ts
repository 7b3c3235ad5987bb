/*
 * Checks that the option groups offer usable models beside the assistant's own, and that a choice
 * survives the way into an option's value and back.
 */
import { expect, it } from "vitest";
import { buildModelOptionGroups, decodeModelChoice, encodeModelChoice, SAME_AS_ASSISTANT } from "./model-options";

it("offers the models that can be used, and keeps a choice in sight that can't", () => {
  // Writes each group as one line. Only Gemini has a key here, so other providers that need one
  // drop out.
  const labels = (choice: Parameters<typeof encodeModelChoice>[0]) =>
    buildModelOptionGroups({ choice, readApiKey: (name) => (name === "gemini" ? "k" : null) }).map(
      ({ label, options }) => `${label}: ${options.map((option) => option.label).join(", ")}`,
    );
  expect(labels(null)).toEqual([": Same as Assistant", expect.stringMatching(/^Gemini: Gemini 3 Pro, /)]);
  // A choice that is already on offer adds no third group.
  expect(labels({ provider: "gemini", model: "gemini-2.5-pro" })).toHaveLength(2);
  expect(labels({ provider: "openai", model: "gpt-5" }).at(-1)).toBe("Unavailable: gpt-5 (unavailable)");
});

it("reads each choice back from the value of its option", () => {
  // The quote and the slash would upset a value that was simply joined together.
  const choice = { provider: "local", model: 'a"b/c' };
  expect(decodeModelChoice(encodeModelChoice(choice))).toEqual(choice);
  expect([encodeModelChoice(null), decodeModelChoice(SAME_AS_ASSISTANT)]).toEqual([SAME_AS_ASSISTANT, null]);
});
