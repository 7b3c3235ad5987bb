/*
 * Checks that contexts and verb tables are read from a card's body, and that writing a table
 * leaves its other sections in place.
 */
import { expect, it } from "vitest";
import { parseConjugation, parseFlashcardContexts, withConjugation } from "./card-sections";

it("reads where a word was met, quoted or not", () => {
  const body =
    "## contexts\n\nUn **árbol** alto. [[Story#^a1|Un árbol]]\n\n> El árbol\n> cayó.\n\n## Reviews\n\n- 2026\n";
  expect(parseFlashcardContexts(body)).toEqual([
    { text: "Un **árbol** alto.", link: "Story#^a1|Un árbol" },
    { text: "El árbol\ncayó." },
  ]);
  expect(parseFlashcardContexts("## Reviews\n\n- 2026\n")).toEqual([]);
});

it("writes a verb's forms into a card and reads the same back", () => {
  // The bars test escaping inside table cells. "yo" and "Yo" share one row under the first
  // spelling, so the past form comes back under "yo" and the comparison below leaves it out.
  const table = {
    infinitive: "ser | estar",
    tenses: [
      {
        tense: "Present",
        forms: [
          { person: "yo", form: "soy" },
          { person: "tú", form: "eres|estás" },
        ],
      },
      { tense: "Past", forms: [{ person: "Yo", form: "fui" }] },
    ],
  };
  const once = withConjugation("Mine.\n\n## Reviews\n\n- 2026\n", table);
  expect(parseConjugation(once)).toMatchObject({
    infinitive: "ser | estar",
    tenses: [table.tenses[0], { tense: "Past" }],
  });
  // The second write must replace the first table, not add another.
  const twice = withConjugation(`${once}\n## Contexts\n\nKept.\n`, { ...table, infinitive: "ser" });
  expect(twice.match(/## Conjugation/g)).toHaveLength(1);
  expect(twice).toContain("- 2026");
  expect(twice).toContain("## Contexts\n\nKept.\n");
});
