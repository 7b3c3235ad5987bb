/*
 * Guesses in which aisle an ingredient is found, from its canonical name alone. The lists of names
 * are turned into one lookup map when the module loads. A guess first looks for a word at the
 * front that says how the food was preserved, then tries the endings of the name from long to
 * short, and at last its single words from back to front. The first hit decides, so the order of
 * these steps is what settles names that could belong to several aisles.
 */
import { FIXED_AISLES } from "./planning-settings";

/** Where what fits no aisle stands, and what was written by hand. */
export const [OTHER_AISLE, EXTRA_SECTION] = FIXED_AISLES as readonly [string, string];

/** Ingredients by their canonical names, under the names of the aisles that a new vault has. */
const AISLES: Readonly<Record<string, string>> = {
  Produce:
    "apple, apricot, artichoke, arugula, asparagus, aubergine, avocado, banana, basil, bean sprout, beet, beetroot, " +
    "berry, blackberry, blueberry, bok choy, broccoli, brussels sprout, butternut squash, cabbage, carrot, " +
    "cauliflower, celeriac, celery, chard, cherry, chilli, chili, chive, cilantro, clementine, coriander, " +
    "corn on the cob, courgette, cranberry, cucumber, date, dill, eggplant, endive, fennel, fig, garlic, ginger, " +
    "grape, grapefruit, green bean, herb, jalapeno, kale, kiwi, leek, lemon, lemongrass, lettuce, lime, mandarin, " +
    "mango, melon, mint, mushroom, nectarine, onion, orange, parsley, parsnip, peach, pear, pepper, pineapple, plum, " +
    "pomegranate, potato, pumpkin, radish, raspberry, rhubarb, rocket, rosemary, sage, salad, scallion, shallot, " +
    "spinach, spring onion, squash, strawberry, swede, sweet potato, sweetcorn, tarragon, thyme, tofu, tomato, " +
    "turnip, watercress, watermelon, yam, zucchini",
  Bakery:
    "bagel, baguette, bread, brioche, bun, ciabatta, croissant, muffin, naan, pita, pitta, roll, sourdough, tortilla, wrap",
  Dairy:
    "brie, butter, buttermilk, cheddar, cheese, cream, creme fraiche, egg, egg white, egg yolk, feta, ghee, gouda, " +
    "halloumi, margarine, mascarpone, milk, mozzarella, parmesan, quark, ricotta, skyr, yoghurt, yogurt, yolk",
  "Meat and fish":
    "anchovy, bacon, beef, chicken, chorizo, cod, crab, duck, fish, gammon, ham, lamb, mackerel, meat, meatball, mince, " +
    "mussel, pancetta, pork, prawn, prosciutto, salami, salmon, sardine, sausage, scallop, shrimp, squid, steak, trout, " +
    "tuna, turkey, veal",
  Frozen: "ice, ice cream, ice cube, sorbet",
  Drinks:
    "beer, brandy, champagne, cider, coffee, cola, gin, juice, lemonade, prosecco, rum, soda, sparkling water, tea, " +
    "tonic, vodka, water, whisky, whiskey, wine",
  Household:
    "aluminium foil, baking paper, bin bag, candle, cling film, dishwasher tablet, foil, kitchen roll, napkin, " +
    "parchment paper, soap, sponge, toilet paper, toothpick, washing powder",
  Pantry:
    "agave, almond, almond milk, amaretto, baking powder, baking soda, barley, bay leaf, bean, bicarbonate of soda, " +
    "biscuit, black pepper, bouillon, breadcrumb, broth, bulgur, caper, cardamom, cashew, cayenne, cereal, chia seed, " +
    "chickpea, chili flake, chilli flake, chili powder, chilli powder, chocolate, chocolate chip, cinnamon, clove, " +
    "cocoa, cocoa powder, coconut, coconut milk, coconut cream, cookie, corn, cornflour, cornstarch, couscous, cracker, " +
    "cumin, curry powder, extract, flour, garam masala, garlic powder, gelatine, gherkin, gnocchi, harissa, hazelnut, " +
    "honey, hummus, jam, ketchup, lasagne sheet, lentil, maple syrup, marmalade, mayonnaise, miso, mustard, noodle, nut, " +
    "nutmeg, oat, oat milk, oatmeal, oil, olive, onion powder, oregano, paprika, pasta, paste, peanut, peanut butter, " +
    "pecan, peppercorn, pesto, pickle, pine nut, pistachio, polenta, poppy seed, powder, quinoa, raisin, rice, saffron, " +
    "salt, sauce, seed, sesame, sesame seed, soy sauce, soya milk, spaghetti, spice, stock, stock cube, sugar, sultana, " +
    "syrup, tahini, tomato paste, tomato puree, passata, turmeric, vanilla, vinegar, walnut, yeast",
};

/**
 * Turns the lists round, from name to aisle. Names are cut at a comma and one space, so a list
 * that runs over several strings needs that separator at each break, or two names merge into one.
 * They must be written in canonical form, such as "creme fraiche" without accents, or no lookup
 * meets them. A name listed twice would keep the later aisle.
 */
const AISLE_OF = new Map(
  Object.entries(AISLES).flatMap(([aisle, names]) => names.split(", ").map((name) => [name, aisle] as const)),
);
/**
 * Four at present, from "corn on the cob". Longer endings can't match, so they needn't be built; a
 * longer name in the lists raises the limit by itself.
 */
const MOST_WORDS = Math.max(...Array.from(AISLE_OF.keys(), (name) => name.split(" ").length));

/** What is dried, frozen or tinned stands elsewhere than what it was made of. */
const PRESERVED: readonly (readonly [RegExp, string])[] = [
  [/^frozen /, "Frozen"],
  [/^(?:dried|canned|tinned) /, "Pantry"],
];

/** The aisle where shops have an ingredient, by its canonical name; null for one that isn't known. */
export function guessAisle(canonicalName: string): string | null {
  // This must come before the lookup: "canned tomato" goes to Pantry here, while its last word
  // would lead to Produce. The patterns expect lower case and a further word after the first.
  const preserved = PRESERVED.find(([pattern]) => pattern.test(canonicalName));
  if (preserved) return preserved[1];
  // Canonical names have single spaces between words. An empty name gives one empty word, which is
  // in no list, and so ends in null.
  const words = canonicalName.split(" ");
  // "peanut butter" is no butter, but "salted butter" is. "Chicken breast" is known by its first word.
  const ends = words.slice(-MOST_WORDS).map((_, index, last) => last.slice(index).join(" "));
  // For "salted butter" the whole name is unknown and "butter" gives Dairy; "peanut butter" is
  // found whole and gives Pantry. "chicken breast" fails with both endings, then "breast" fails
  // again and "chicken" gives Meat and fish. Away from the end only single words are tried, not
  // phrases.
  for (const name of [...ends, ...words.toReversed()]) {
    const aisle = AISLE_OF.get(name);
    if (aisle !== undefined) return aisle;
  }
  // The caller decides what to do with an unknown ingredient; `OTHER_AISLE` isn't filled in here.
  return null;
}
