/*
 * Pins down how ingredient lines and method texts are read, scaled, converted and written out
 * again. Most cases start with parseIngredientLine and hand its result to formatIngredientLine,
 * convertIngredientLine or scaleFactorForIngredient, so a change in the parser shows up far beyond
 * its own table. Tables hold single readings, a property test joins random pieces to check that
 * writing and reading agree, and a few huge inputs catch patterns whose running time explodes. The
 * cases share no mutable state, so their order doesn't matter.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { guessAisle } from "./aisles";
import { formatIngredientLine, type IngredientLine, parseIngredientLine } from "./ingredient-line";
import { canonicalIngredientName, pluralizeLastWord, singularizeLastWord } from "./ingredient-names";
import { formatAmount, formatQuantity, parseQuantityNumber, parseStandaloneQuantity } from "./quantities";
import { convertIngredientLine, convertMethodText, scaleFactorForIngredient } from "./unit-conversion";

const EIGHT_OUNCES = { quantity: { value: 8 }, unit: "oz", unitClass: "mass" } as const;

// The unit helps to decide what a separator means: "1,000 g" is 1000, but "1,250 kg" is 1.25.
// Where a number stays ambiguous, as in "1 200 ml", the quantity is null and the whole text
// becomes the name. Compound amounts end up in the first unit, so 2 lb 4 oz is 2 + 4/16 = 2.25 lb.
// For packs the quantity is the total, 2 × 400 = 800 g, and the count is kept beside it. A falling
// range such as "4–3" keeps its first number only.
it.each<[string, Partial<IngredientLine>]>([
  ["2 dozen eggs", { quantity: { value: 24 }, unitClass: "count", name: "eggs", canonicalName: "egg" }],
  ["a dozen eggs", { quantity: { value: 12 }, name: "eggs" }],
  ["a couple of eggs", { quantity: { value: 2 }, name: "eggs" }],
  ["half a cup of sugar", { quantity: { value: 0.5 }, unit: "cup", name: "sugar" }],
  ["a few eggs", { quantity: { value: 2, max: 3 }, name: "eggs" }],
  ["4–3 eggs", { quantity: { value: 4 }, name: "eggs" }],
  ["1-1/2 cups milk", { quantity: { value: 1.5 }, unit: "cup", name: "milk" }],
  ["1 and 1/2 cups milk", { quantity: { value: 1.5 }, unit: "cup", name: "milk" }],
  ["ca. 2 bis 3 Äpfel", { quantity: { value: 2, max: 3 }, name: "Äpfel" }],
  ["1 to 2 tbsp. olive oil", { quantity: { value: 1, max: 2 }, unit: "tbsp", name: "olive oil" }],
  ["200g flour", { quantity: { value: 200 }, unit: "g", unitClass: "mass" }],
  ["3/0 cups", { quantity: null, name: "3/0 cups" }],
  ["1,000 g flour", { quantity: { value: 1000 }, unit: "g", name: "flour" }],
  ["2 c. sugar", { quantity: { value: 2 }, unit: "cup", name: "sugar" }],
  ["2 c. à soupe de sucre", { quantity: { value: 2 }, unit: null, name: "c. à soupe de sucre" }],
  ["1.000–1.200 ml Milch", { quantity: { value: 1000, max: 1200 }, unit: "ml", name: "Milch" }],
  ["1.500 kg potatoes", { quantity: { value: 1.5 }, unit: "kg" }],
  ["1,250 kg flour", { quantity: { value: 1.25 }, unit: "kg", name: "flour" }],
  ["1 200 ml milk", { quantity: null, name: "1 200 ml milk" }],
  ["1 200–1 500 ml milk", { quantity: null }],
  ["1 400 g tin tomatoes", { quantity: { value: 1 }, unit: null, name: "400 g tin tomatoes" }],
  ["2 250 g balls of mozzarella", { quantity: { value: 2 }, unit: null }],
  ["1 250 g Packung Butter", { quantity: { value: 1 }, unit: null }],
  ["1,000 almonds", { quantity: null, name: "1,000 almonds" }],
  ["2% milk", { quantity: null, name: "2% milk" }],
  ["a little oil", { quantity: null, name: "a little oil", canonicalName: "little oil" }],
  ["five spice powder", { quantity: null, name: "five spice powder" }],
  [
    "2 x 400 g tins chopped tomatoes, drained (optional)",
    {
      quantity: { value: 800 },
      unit: "g",
      pack: { count: 2, container: "tin" },
      name: "chopped tomatoes",
      prep: "drained",
      optional: true,
      note: "",
    },
  ],
  ["1 kg 200 g beef", { quantity: { value: 1.2 }, unit: "kg", name: "beef" }],
  ["1 lb plus 4 oz beef, diced", { quantity: { value: 1.25 }, unit: "lb", name: "beef", prep: "diced" }],
  ["100 g 70% chocolate", { quantity: { value: 100 }, unit: "g", name: "70% chocolate" }],
  ["300ml/½ pint stock", { quantity: { value: 300 }, unit: "ml", name: "stock" }],
  ["225g/8oz flour", { quantity: { value: 225 }, unit: "g", name: "flour", altQuantity: EIGHT_OUNCES }],
  [
    "1kg/2lb 4oz potatoes",
    {
      quantity: { value: 1 },
      unit: "kg",
      name: "potatoes",
      altQuantity: { quantity: { value: 2.25 }, unit: "lb", unitClass: "mass" },
    },
  ],
  ["2 x eggs", { quantity: { value: 2 }, unitClass: "count", pack: null, name: "eggs" }],
  ["2 tins tomatoes", { quantity: { value: 2 }, unit: "tin", name: "tomatoes" }],
  ["onion – finely chopped", { quantity: null, name: "onion", prep: "finely chopped" }],
  ["1 half-fat yoghurt", { name: "half-fat yoghurt", prep: "" }],
  ["salt, plus extra to serve", { name: "salt", note: "plus extra to serve" }],
  ["pinch of salt", { quantity: { value: 1 }, unit: "pinch", name: "salt" }],
  [
    "1 cup butter (about 225 g) (500 g) (soft)",
    { altQuantity: { quantity: { value: 225 }, unit: "g", unitClass: "mass" }, note: "500 g; soft" },
  ],
  [
    "- [ ] 1 batch [[Dough (8 rolls)|dough]]",
    { quantity: { value: 1 }, unit: "batch", name: "dough", link: { target: "Dough (8 rolls)", alias: "dough" } },
  ],
  ["**200 g** _fine_ flour ^a1", { quantity: { value: 200 }, unit: "g", name: "fine flour" }],
  [
    "- 5*3*2 cm [[_ginger_]] <!--^=abcdefgh-->",
    { raw: "5*3*2 cm [[_ginger_]]", link: { target: "_ginger_", alias: null } },
  ],
  ["200 г муки", { quantity: { value: 200 }, unit: null, canonicalName: "г муки" }],
  ["", { raw: "", name: "", canonicalName: "", quantity: null }],
])("reads %s", (text, expected) => {
  // Only the fields named in a row are compared. A field that has to be absent must therefore be
  // listed as null or empty, or the row says nothing about it.
  expect(parseIngredientLine(text)).toMatchObject(expected);
});

it("reads what isn't text, and texts of any length", () => {
  expect(parseIngredientLine(null)).toMatchObject({ raw: "" });
  expect(parseIngredientLine(7)).toMatchObject({ raw: "7", quantity: null });
  // About a million characters with 100,000 brackets that never close. A pattern that searched to
  // the end of the text from each bracket would take quadratic time here. The leading "1" isn't
  // read as a quantity either.
  expect(parseIngredientLine(`1 ${"(optional ".repeat(100_000)}`).quantity).toBeNull();
});

// The whole token has to be a number: a sign, a second point or a zero denominator gives null
// instead of a partial reading. A comma counts as a decimal point here, without a unit to consult.
it.each([
  ["½", 0.5],
  ["1 ½", 1.5],
  ["1 1/2", 1.5],
  ["1,5", 1.5],
  ["1/0", null],
  ["1.2.3", null],
  ["-1", null],
])("reads the number %s as %s", (token, expected) => {
  expect(parseQuantityNumber(token)).toBe(expected);
});

it("knows an ingredient however it is written", () => {
  // Size and freshness words are dropped, accents are folded and the last word becomes singular,
  // while "red" stays because it tells one ingredient from another. Cyrillic plurals are left as
  // they are.
  const same = [
    ["Large Onions", "onion"],
    ["fresh crème fraîche", "creme fraiche"],
    ["Strawberries", "strawberry"],
    ["red chillies", "red chilli"],
    ["Äpfel", "apfel"],
    ["помидоры", "помидоры"],
  ];
  for (const [name, key] of same) expect(canonicalIngredientName(name)).toBe(key);
  for (const name of ["onion", "cherry", "tomato", "radish", "peach", "box", "bay leaf", "asparagus", "olive"]) {
    // Both sides go through canonicalIngredientName, so this asks only that singular and plural
    // share one key, whatever the key looks like. The words differ in their endings because
    // English plurals do, and "asparagus" already ends in s without being a plural.
    expect(canonicalIngredientName(pluralizeLastWord(name))).toBe(canonicalIngredientName(name));
  }
  // Unlike the canonical name, this keeps capitals and the size word.
  expect(singularizeLastWord("Small Muffins")).toBe("Small Muffin");
  expect(parseStandaloneQuantity("approximately 2 cups")).toMatchObject({ quantity: { value: 2 }, unit: "cup" });
  // A standalone quantity must use up the whole text, so a name left over after the unit makes it
  // null.
  expect(parseStandaloneQuantity("2 cups milk")).toBeNull();
});

it("writes amounts as cooks read them", () => {
  // Values close to a whole number snap to it, as 2.02 and 0.97 do. 11/6 is 1.833 and becomes 1⅚,
  // but 1/24 is too small for a fraction sign and falls back to the decimal 0.04. Negative amounts
  // show as zero, and NaN as nothing.
  const amounts = [0, -1, Number.NaN, 2.02, 0.97, 1.5, 0.75, 1 / 24, 1 / 6, 11 / 6].map(formatAmount);
  expect(amounts).toEqual(["0", "0", "", "2", "1", "1½", "¾", "0.04", "⅙", "1⅚"]);
  // The upper end of a range decides between singular and plural: up to 1 is still "cup", up to 2
  // is "cups".
  expect(formatQuantity({ value: 0.5, max: 1 }, "cup")).toBe("½–1 cup");
  expect(formatQuantity({ value: 1, max: 2 }, "cup")).toBe("1–2 cups");
  expect(formatQuantity({ value: 137 }, "g")).toBe("137 g");
  // 500 / 3 is 166.67 and goes to the nearest 5, whereas the whole number 137 above stays exact.
  expect(formatQuantity({ value: 500 / 3 }, "g")).toBe("165 g");
  expect(formatQuantity({ value: 1.234 }, "kg")).toBe("1.23 kg");
});

it("counts packs and keeps what stands in them", () => {
  const line = parseIngredientLine("2 x 400 g tins tomatoes");
  // The new value is a total and not a number of packs: 1600 / 400 g makes 4 tins, and the size of
  // each tin stays.
  expect(formatIngredientLine(line, { value: 1600 })).toBe("4 × 400 g tin tomatoes");
  expect(formatIngredientLine(line, { value: 400 })).toBe("1 × 400 g tin tomatoes");
  // An amount in brackets scales along when it restates the quantity, so 480 ml × 1/2 is 240 ml.
  // Beside cans, in the next case, it is the size of one can and stays at 400 g.
  expect(formatIngredientLine(parseIngredientLine("2 cups (480 ml) milk"), { value: 1 })).toBe("1 cup milk (240 ml)");
  expect(formatIngredientLine(parseIngredientLine("2 cans (400 g) milk"), { value: 1 })).toBe("1 can milk (400 g)");
  const custard = parseIngredientLine("2 eggs plus 1 yolk");
  // The part after "plus" is multiplied by the same factor, 4 / 2 = 2, but its noun isn't put into
  // the plural.
  expect(formatIngredientLine(custard, { value: 4 })).toBe("4 eggs plus 2 yolk");
  expect(formatIngredientLine(parseIngredientLine("1 cup plus 1 tsp oil"), { value: 2 })).toBe("2 cups plus 2 tsp oil");
  const dough = parseIngredientLine("1 batch [[Dough|pizza dough]], rolled (if you like)");
  // "if you like" marks the line as optional and also stays as a note, so both are written.
  // Without a new value the line's own quantity is used.
  expect(formatIngredientLine(dough)).toBe("1 batch pizza dough, rolled (if you like) (optional)");
  expect(formatIngredientLine(dough, { value: 2 }, { links: true })).toContain(
    "2 batches [[Dough|pizza dough]], rolled",
  );
});

it("keeps links to the web in what is written, and shows their words", () => {
  const line = parseIngredientLine("1 tsp [vanilla](https://a.example/b) extract (pure)");
  expect(line.canonicalName).toBe("vanilla extract");
  // Without the links option only the words of a link appear; with it, the address survives, which
  // text that is stored again needs.
  expect(formatIngredientLine(line, { value: 2 })).toBe("2 tsp vanilla extract (pure)");
  const written = formatIngredientLine(line, { value: 2 }, { links: true });
  expect(written).toBe("2 tsp [vanilla](https://a.example/b) extract (pure)");
});

it("reads back every line that it writes", () => {
  // One choice is taken from each row, in the order in which a line is written. The pieces carry
  // their own spaces and commas because they are joined without a separator, and every row but
  // that of the names can be left out.
  const parts = [
    ["", "2 x ", "1½ × "],
    ["", "2 ", "1-1/2 ", "½–¾ ", "0.5 to 1 ", "250 ", "a dozen ", "a few ", "half an "],
    ["", "g ", "kg ", "heaped tbsp. ", "cups of ", "fl oz ", "tin ", "pinches ", "batch ", "g tins ", "ml bottle of "],
    ["onion", "chopped tomatoes", "[[Dough (8 rolls)|dough]]", "half-fat milk", "мука", "Xérès", "optional extras"],
    ["", ", finely chopped", " – rinsed, dried", ", optional"],
    ["", " (about 400 g)", " (2 cups) (1 l)"],
    ["", " (soft)", " (optional, to serve)", " (optional)", " if you like"],
    ["", ", plus extra to serve", " plus a little more (melted)"],
  ];
  fc.assert(
    fc.property(fc.tuple(...parts.map((choices) => fc.constantFrom(...choices))), (chosen) => {
      const line = parseIngredientLine(chosen.join(""));
      // Links have to be written in full, or the target of "[[Dough (8 rolls)|dough]]" would be
      // lost before the second reading.
      const written = formatIngredientLine(line, undefined, { links: true });
      // The raw text may differ, as "1-1/2" is written back in another form, so it is blanked on
      // both sides. Everything else must match.
      expect({ ...parseIngredientLine(written), raw: "" }).toEqual({ ...line, raw: "" });
    }),
    { numRuns: 3000 },
  );
});

it("converts what is measured and leaves the rest alone", () => {
  const to = (text: string, target: "metric" | "imperial", source: "us" | "uk" = "us") =>
    formatIngredientLine(convertIngredientLine(parseIngredientLine(text), target, source));
  expect(to("1 lb beef (8 oz)", "metric")).toBe("455 g beef (225 g)");
  // An amount already given in the wanted system is taken over, and the other one is dropped.
  expect(to("225g/8oz flour", "metric")).toBe("225 g flour");
  expect(to("225g/8oz flour", "imperial")).toBe("8 oz flour");
  expect(to("1½ lb/680g chicken", "metric")).toBe("680 g chicken");
  expect(to("1 quart (4 cups) stock", "metric")).toBe("945 ml stock");
  // The size of a pack is converted, 8 oz being 226.8 g and rounded to 225, while the count of 2
  // stays.
  expect(to("2 × 8 oz packs cheese", "metric")).toBe("2 × 225 g pack cheese");
  // The source decides which pint is meant: a British one holds 568 ml, an American one about 473
  // ml.
  expect(to("1 pint milk", "metric", "uk")).toBe("570 ml milk");
  expect(to("500 g flour", "imperial")).toBe("1⅛ lb flour");
  expect(to("250 ml milk", "imperial")).toBe("1 cup milk");
  for (const text of ["2 tsp salt", "100 g flour", "3 eggs"]) {
    const line = parseIngredientLine(text);
    // Spoons, counts and amounts already in the wanted system give back the very same object, not
    // an equal copy.
    expect(convertIngredientLine(line, "metric", "us")).toBe(line);
  }
});

// Oven heat is rounded coarsely, 350°F = 176.7°C to 180, but the core temperature 165°F = 73.9°C
// only to 74. A value the text already gives in the wanted system wins over a computed one, hence
// 175°C in "350°F (175°C)". What can't be read for certain stays, such as "gas 10" or a quoted
// "4". The article follows the new number: "an 8-inch" becomes "a 20 cm", and 20.5 cm becomes "an
// 8.1-inch".
it.each([
  ["Bake at 350°F", "metric", "Bake at 180°C"],
  ["Bake at 350-375 degrees F for 20 min", "metric", "Bake at 180-190°C for 20 min"],
  ["350 °f", "metric", "350 °f"],
  ["until the chicken has 165°F", "metric", "until the chicken has 74°C"],
  ["until the chicken has 74°C", "imperial", "until the chicken has 165°F"],
  ["gas mark 4, gas 10", "metric", "180°C, gas 10"],
  ["an 8-inch tin, a 9 x 13-inch pan", "metric", "a 20 cm tin, a 23 x 33 cm pan"],
  ["1/2-inch pieces", "metric", "1 cm pieces"],
  ['add "mix 3" and "4" to a 9" tin', "metric", 'add "mix 3" and "4" to a 23 cm tin'],
  ["at 200C/180C fan/400F/gas 6 for an hour", "metric", "at 200C/180C fan for an hour"],
  ["at 350°F (175°C)", "metric", "at 175°C"],
  ["at 350 degrees F (175 degrees C)", "metric", "at 175 degrees C"],
  ["at 180°C/350°F", "imperial", "at 350°F"],
  ["a 20 cm tin at 180°C", "imperial", "a 7.9-inch tin at 350°F"],
  ["a 20.5 cm tin, 25.4 cm", "imperial", "an 8.1-inch tin, 10-inch"],
  ["Stir for 5 minutes", "imperial", "Stir for 5 minutes"],
] as const)("writes %s for a %s kitchen", (text, target, expected) => {
  expect(convertMethodText(text, target)).toBe(expected);
});

it("isn't held up by an endless row of numbers", () => {
  // 400,000 characters that look like the start of a range again and again, so a pattern that
  // retried from each number to the end would stall.
  const row = "1-".repeat(200_000);
  expect(convertMethodText(row, "metric")).toBe(row);
});

it("scales a recipe by what there is of one ingredient", () => {
  const flour = parseIngredientLine("300 g flour");
  expect(scaleFactorForIngredient(flour, 600)).toEqual({ factor: 2 });
  // An amount without a unit counts in the line's own unit; here 0.6 kg is first turned into 600
  // g, and 600 / 300 gives 2.
  expect(scaleFactorForIngredient(flour, 0.6, "kg")).toEqual({ factor: 2 });
  // Mass and volume can't be converted into each other without a density, so the factor is null
  // and the reason is worded for the reader.
  expect(scaleFactorForIngredient(flour, 2, "cup")).toEqual({
    factor: null,
    reason: '"flour" is measured in g, which cannot be converted from cup.',
  });
  expect(scaleFactorForIngredient(flour, 0)).toMatchObject({ reason: "Enter an amount greater than zero." });
  expect(scaleFactorForIngredient(parseIngredientLine("salt"), 1)).toMatchObject({
    reason: '"salt" has no quantity to scale from.',
  });
});

it("knows the aisle of an ingredient by its last words, however many there are", () => {
  expect(guessAisle(`${"word ".repeat(50_000)}onion`)).toBe(guessAisle("onion"));
  // Without this, the comparison above would also pass if both guesses were null.
  expect(guessAisle("onion")).not.toBeNull();
});
