/*
 * Checks that recipe text can be read, rewritten in place and written anew, and that the three
 * agree. Most cases feed a small Markdown body to the parser and compare ingredients, steps and
 * timers; the scaling cases also hold the rewritten text against what the parser shows for the
 * same lines. A property test sends generated recipes through the writer and back. Times,
 * durations and mentions of ingredients are tested on short strings, without a recipe around them.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { formatIngredientLine, type IngredientLine, parseIngredientLine } from "./ingredient-line";
import {
  findStepIngredientMentions,
  parseRecipeBody,
  recipeIngredientNames,
  rewriteRecipeBody,
  writeRecipeBody,
} from "./recipe-body";
import { parseStepDurations, readMinutes } from "./step-durations";

/**
 * The "## Method" inside the fence must not begin a section, or the salt above it would be
 * followed by an empty method and the real steps would be missed.
 */
const BODY = `A soup.

## Ingredients

- 2 onions
  - from the garden
- [ ] 400 g tomatoes

### For the top

- pinch of salt

\`\`\`
## Method
\`\`\`

## Method

1. Chop the onions
   finely.
2. Simmer for 10–15 minutes.

   ![[soup.png]]

**To serve**
Add salt.

## Notes

Keeps for a week.
`;

it("reads a recipe", () => {
  const recipe = parseRecipeBody(BODY);
  expect(recipe).toMatchObject({
    description: "A soup.",
    notes: "Keeps for a week.",
    hasIngredients: true,
    hasMethod: true,
    steps: [
      { text: "Chop the onions finely.", group: null },
      { text: "Simmer for 10–15 minutes.", timers: [{ seconds: 600, maxSeconds: 900, label: "10–15 minutes" }] },
      { text: "Add salt.", group: "To serve" },
    ],
  });
  // Name and note are joined without a blank: "onionsfrom the garden" proves that the nested item
  // became a note on the onions and no ingredient of its own.
  const read = recipe.components.map(({ heading, lines }) => [heading, ...lines.map(({ name, note }) => name + note)]);
  expect(read).toEqual([
    [null, "onionsfrom the garden", "tomatoes"],
    ["For the top", "salt"],
  ]);
  expect(recipeIngredientNames(BODY)).toEqual(["onion", "tomato", "salt"]);
  expect(parseRecipeBody("Just text")).toMatchObject({ description: "Just text", components: [], steps: [] });
});

it.each([
  [
    "a list that is indented as a whole",
    "  - 2 eggs\n  - 100 g flour\n    - sifted",
    ["4 eggs", "200 g flour (sifted)"],
  ],
  [
    "ingredients below another",
    "- 1 chicken\n  - 2 lemons\n  - salt\n- 1 leek",
    ["2 chicken", "4 lemons", "salt", "2 leek"],
  ],
  ["ingredients below their use", "- For the sauce:\n\t- oil\n\t- salt", ["For the sauce:", "oil", "salt"]],
  [
    "remarks",
    "- salt\n  - the coarse one\n- 2 onions\n  - 1 for the top",
    ["salt (the coarse one)", "4 onions (1 for the top)"],
  ],
  ["a list below a heading", "- 2 eggs\n### Top\n  - pepper", ["4 eggs", "pepper"]],
])("finds %s, and scales all of them in the text", (_, list, expected) => {
  const body = `## Ingredients\n\n${list}\n`;
  // Null for a line without an amount: the rewrite then leaves that line alone, and the list below
  // falls back to its raw text.
  const twice = (line: IngredientLine) =>
    line.quantity && formatIngredientLine(line, { value: line.quantity.value * 2 });
  const shown = parseRecipeBody(body).components.flatMap(({ lines }) => lines.map((line) => twice(line) ?? line.raw));
  expect(shown).toEqual(expected);
  const texts = rewriteRecipeBody(body, { ingredient: twice }).match(/(?<=- ).*/g);
  // Remarks are cut from the expected texts because the parser adds them in brackets, while in the
  // body they stay items of their own. Those extra items are why the match is only
  // arrayContaining.
  expect(texts).toEqual(expect.arrayContaining(expected.map((text) => text.replace(/ \(.*/, ""))));
  expect(recipeIngredientNames(body)).toHaveLength(expected.length);
});

it.each([
  ["## Zutaten (für 4):", "## Zubereitung"],
  ["# INGRÉDIENTS", "## Étapes"],
])("finds ingredients and steps under %s and %s", (ingredients, method) => {
  const recipe = parseRecipeBody(`${ingredients}\n\n- 2 Eier\n\n${method}\n\n1. 20 Minuten kochen.\n`);
  expect(recipe.components[0]?.lines).toHaveLength(1);
  expect(recipe.steps).toMatchObject([{ timers: [{ seconds: 1200, label: "20 Minuten" }] }]);
});

it("has a pot neither among the ingredients nor among the steps, however sections begin", () => {
  // "# Soup" comes before any top-level section and so stays in the description; "# Equipment"
  // comes after one and ends the ingredients.
  const body = "# Soup\nWarm\n# Ingredients\n- 2 onions\n# Equipment\n- 1 pot\n# Method\n1. Cook.\n# Notes\n- Good\n";
  const recipe = parseRecipeBody(body);
  expect(recipe.description).toContain("Warm");
  expect(recipe.components.flatMap(({ lines }) => lines)).toHaveLength(1);
  expect(recipe.steps).toHaveLength(1);
});

it("changes ingredients and steps where they stand", () => {
  const seen: number[] = [];
  // The second ingredients section must be rewritten too, although parseRecipeBody reads just the
  // first, and the CRLF line ends must survive.
  const body = `${BODY}\n## Ingredients\n* 1 egg`.replaceAll("\n", "\r\n");
  const scaled = rewriteRecipeBody(body, {
    ingredient: (line, index) => {
      seen.push(index);
      return line.quantity && formatIngredientLine(line, { value: line.quantity.value * 2 });
    },
    method: (line) => line.replace("15", "20"),
  });
  const expected = body
    .replace("2 onions", "4 onions")
    .replace("400 g", "800 g")
    .replace("pinch of salt", "2 pinches salt")
    .replace("* 1 egg", "* 2 egg")
    .replace("–15", "–20");
  expect(scaled).toBe(expected);
  // The count runs on across both sections, so the egg is 3; the remark "from the garden" is
  // passed over and takes no number.
  expect(seen).toEqual([0, 1, 2, 3]);
  expect(rewriteRecipeBody(body, { ingredient: () => null })).toBe(body);
});

it("writes a recipe that reads back", () => {
  // The line break and the trailing blank would split a list item or heading if the writer didn't
  // fold them.
  const text = fc.constantFrom("", "Chop", "Stir\nwell ", "Wait 5 min", "Für später");
  const component = fc.record({ heading: fc.constantFrom(null, "Sauce", "Top "), lines: fc.array(text) });
  const step = fc.record({ text, group: fc.constantFrom(null, "A", "B") });
  fc.assert(
    fc.property(text, fc.array(component), fc.array(step), text, (description, components, steps, notes) => {
      const body = writeRecipeBody({ description, components, steps, notes });
      expect(body).not.toMatch(/\n\n\n|[ \t]$|\n\n$/m);
      const tidy = (value: string) => value.replace(/\s+/g, " ").trim();
      const recipe = parseRecipeBody(body);
      expect(recipe.steps.map((read) => read.text)).toEqual(steps.map((written) => tidy(written.text)).filter(Boolean));
      expect(recipe.components.flatMap(({ lines }) => lines.map(({ raw }) => raw))).toEqual(
        components.flatMap(({ lines }) => lines.map(tidy).filter(Boolean)),
      );
      // Description and notes may keep their inner line breaks, so both sides are folded before
      // they are compared.
      expect([recipe.description, recipe.notes].map(tidy)).toEqual([description, notes].map(tidy));
    }),
  );
  // A group's heading is written once while the group stays the same, and the numbers run on, so B
  // begins with 3.
  const steps = ["A", "A", "B"].map((group, index) => ({ text: `Step ${index}`, group }));
  expect(writeRecipeBody({ components: [], steps })).toBe(
    "## Ingredients\n\n## Method\n\n### A\n\n1. Step 0\n2. Step 1\n\n### B\n\n3. Step 2\n",
  );
});

it.each([
  ["1/2 hour, then 1½ hrs", [1800, 5400]],
  ["10 bis 15 Minuten, then 1 and 1/2 hours", [600, 5400]],
  ["30-second bursts for 0 minutes", [30]],
  ["for 1.5 to 2 h at 180", [5400]],
  ["1 hour 30 minutes, or 1 hr and 5 min", [5400, 3900]],
  ["for 1 hour. 30 minutes later", [3600, 1800]],
  ["1h 30m, 1h30 or 90m", [5400, 5400, 5400]],
  ["beat 2 M eggs for 1h", [3600]],
  ["12 minced hams", []],
])("finds the times in %s", (text, expected) => {
  // Only the start of a range is compared: "10 bis 15 Minuten" gives 10 × 60 = 600. An hour with
  // minutes behind it is one time, 3600 + 1800 = 5400, unless a full stop parts them.
  expect(parseStepDurations(text).map(({ seconds }) => seconds)).toEqual(expected);
});

it.each([
  ["PT1H30M", 90],
  ["PT45S", 1],
  ["P0Y0M0DT0H35M0.000S", 35],
  ["1 hour 15 mins", 75],
  ["1h 30m", 90],
  ["1h30m", 90],
  ["1h30", 90],
  ["90m", 90],
  ["about an hour", undefined],
  [12.6, 13],
])("reads how long a recipe takes: %s", (text, minutes) => {
  // Results are whole minutes: 45 seconds become 1, and 12.6 becomes 13.
  expect(readMinutes(text)).toBe(minutes);
});

it("tells which ingredients a step speaks of", () => {
  const lines = ["2 tomatoes", "1 red onion", "salt", "crème fraîche", "100 г муки"].map(parseIngredientLine);
  // "onions" finds "red onion" through the last word of its name, which counts when it has more
  // than three letters.
  expect(findStepIngredientMentions("Fry the Tomatoes and onions.", lines)).toEqual([0, 1]);
  expect(findStepIngredientMentions("A tomatoey, salted thing with crème fraîche", lines)).toEqual([3]);
});

it("tells the sections of headings apart in a moment, however many blanks they hold", () => {
  // A pattern that tries every blank anew would need time growing with the square of their number.
  // The "x" behind them also keeps the heading from being a method.
  const body = `## Ingredients (for 4) :\n\n- salt\n\n## Method${" ".repeat(20_000)}x\n\nBoil.\n`;
  expect(parseRecipeBody(body)).toMatchObject({ hasIngredients: true, hasMethod: false });
});
