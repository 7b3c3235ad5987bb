/*
 * Merges the ingredients of many recipes into shopping items and sorts these into aisles. Lines
 * are first grouped by name and kind of measure; each group then becomes one item, whose text
 * comes from adding the amounts, choosing a unit and choosing a spelling. The unit is settled
 * before the name, since only things without a unit may need a plural. Staples are dropped or
 * ticked on the way, depending on the mode.
 */
import { withPlainLinks } from "../../../../note/text/plain-links";
import { EXTRA_SECTION, guessAisle, OTHER_AISLE } from "../../../../records/meals/aisles";
import { canonicalIngredientName, pluralizeLastWord } from "../../../../records/meals/ingredient-names";
import type { MealPlanningSettings } from "../../../../records/meals/planning-settings";
import { formatQuantity } from "../../../../records/meals/quantities";
import { measureKind, shoppingKeyOf } from "../../../../records/meals/shopping-list-body";
import { convertQuantity } from "../../../../records/meals/unit-conversion";
import { bestUnit, unitById, unitSize } from "../../../../records/meals/units";
import type { ShoppingItem, ShoppingSection, StaplesMode } from "../../contracts/shopping";
import type { IngredientResolver } from "./ingredient-notes";
import type { NeededIngredient } from "./recipe-lines";

/** Ingredients of one kind, which become one line. */
type Group = readonly [NeededIngredient, ...NeededIngredient[]];

type UnitSettings = Pick<MealPlanningSettings, "unitSystem" | "importSourceSystem">;

/** Puts equal ingredients together, and all of them into the aisles of the settings. */
export function groupByAisle(
  needed: readonly NeededIngredient[],
  settings: MealPlanningSettings,
  notes: IngredientResolver,
  staplesMode: StaplesMode,
): ShoppingSection[] {
  // The names in the settings must be made canonical, or they would not match those of the lines.
  const staples = new Set(settings.staples.map(canonicalIngredientName));
  // Filled in the order of the settings, which becomes the order of the sections, because a Map
  // keeps its insertion order. An aisle that is missing here joins at the end with its first item.
  const aisles = new Map<string, ShoppingItem[]>(settings.aisles.map((aisle) => [aisle, []]));
  for (const group of groupsOf(needed)) {
    const { canonicalName } = group[0].line;
    const isStaple = staples.has(canonicalName) || notes.isStaple(canonicalName);
    if (isStaple && staplesMode === "omit") continue;
    // What a note says goes before the guess from the name.
    const aisle = aisleOf(notes.aisleFor(canonicalName) ?? guessAisle(canonicalName), settings.aisles);
    const text = textOf(group, settings);
    // One line that is not optional makes the whole item needed. Sources that are null or empty
    // drop out, and a recipe that needs the ingredient twice is named once.
    const item: ShoppingItem = {
      key: shoppingKeyOf(text),
      text,
      aisle,
      checked: isStaple && staplesMode === "preChecked",
      optional: group.every(({ line }) => line.optional),
      sources: [...new Set(group.flatMap(({ source }) => source || []))],
      link: linkOf(group),
    };
    aisles.set(aisle, [...(aisles.get(aisle) ?? []), item]);
  }
  return [...aisles].flatMap(([heading, items]) => (items.length > 0 ? [{ heading, items }] : []));
}

function groupsOf(needed: readonly NeededIngredient[]): Group[] {
  const groups = new Map<string, Group>();
  for (const item of needed) {
    const { line, quantity } = item;
    if (line.raw === "") continue;
    const name = line.canonicalName || line.raw;
    // With an amount, lines meet when name and kind of measure agree, so cups and millilitres of
    // milk become one group. Without one there is nothing to add, so the whole text must agree
    // except for case: "salt" and "salt, to taste" stay apart.
    const key = quantity ? `${measureKind(line.unit)} ${name}` : `${name}\n${line.raw.toLowerCase()}`;
    const group = groups.get(key);
    groups.set(key, group ? [...group, item] : [item]);
  }
  return [...groups.values()];
}

/** As the settings write it. Under "Extra" stands only what people add themselves. */
function aisleOf(wanted: string | null, aisles: readonly string[]): string {
  // A null wish matches no aisle and so ends in the aisle for everything else.
  const known = aisles.find((aisle) => aisle.toLowerCase() === wanted?.toLowerCase());
  return known === undefined || known === EXTRA_SECTION ? OTHER_AISLE : known;
}

function linkOf(group: Group): string | null {
  return group.find(({ line }) => line.link)?.line.link?.target ?? null;
}

/** "300 g flour": the amounts of a group in one, in the units of the settings. */
export function textOf(group: Group, settings: UnitSettings): string {
  const [{ line, quantity }] = group;
  // Lines of a group without amounts differ only in case, so the first can speak for all.
  if (!quantity) return line.raw;
  const total = totalOf(group, settings);
  const amount = formatQuantity({ value: total.value }, total.unit);
  const text = `${amount} ${withPlainLinks(nameOf(group, total))}${group.every((item) => item.line.optional) ? " (optional)" : ""}`;
  const link = linkOf(group);
  // A linked recipe that is still counted in batches keeps its link: "1 batch Gone — see
  // [[Gone]]".
  return link !== null && total.unit === "batch" ? `${text} — see [[${link}]]` : text;
}

interface Total {
  readonly value: number;
  readonly unit: string | null;
}

/** Of a range, as much as may be needed. */
function totalOf(group: Group, { unitSystem, importSourceSystem }: UnitSettings): Total {
  // More than one unit means that the amounts must be brought to a common base before they are
  // added.
  const units = new Set(group.map(({ line }) => line.unit));
  const [first = null] = units;
  const unit = unitById(first);
  const values = group.map(({ quantity, line }) => {
    const own = unitById(line.unit);
    // The upper end of a range counts: "2-3 eggs" and "1 egg" make 4. With a single unit the
    // numbers are added as they stand, which spares them a trip to the base unit and back.
    return (quantity?.max ?? quantity?.value ?? 0) * (own && units.size > 1 ? unitSize(own, importSourceSystem) : 1);
  });
  const sum = values.reduce((a, b) => a + b, 0);
  // Things, and units that are neither mass nor volume, are only added up.
  if (!unit || (unit.cls !== "mass" && unit.cls !== "volume")) return { value: sum, unit: first };

  // With several units the sum is in base units, so a metric unit is chosen and the sum divided by
  // its size. With one unit the sum is already in that unit.
  const metric = units.size > 1 ? bestUnit(unit.cls, sum, "metric") : null;
  const shown = metric ?? unit;
  const value = metric ? sum / metric.toBase : sum;
  if (shown.system === "any") return { value, unit: shown.id };
  const converted = convertQuantity({ value }, shown, unitSystem, importSourceSystem);
  if (converted) return { value: converted.quantity.value, unit: converted.unit };
  // When convertQuantity gives nothing, the amount goes through the base unit into the best unit
  // of the wanted system, rounded to two decimals. If that is the unit it already has, the value
  // stays unrounded.
  const size = unitSize(shown, importSourceSystem);
  const best = bestUnit(shown.cls, value * size, unitSystem);
  if (!best || best.id === shown.id) return { value, unit: shown.id };
  return { value: Math.round(((value * size) / best.toBase) * 100) / 100, unit: best.id };
}

/** The spelling that most lines have. */
function nameOf(group: Group, { value, unit }: Total): string {
  // Only things that are counted without a unit, such as onions, take a plural from their total.
  const isMany = unit === null && value > 1;
  // Whoever wrote of several things used the right plural, in whichever language.
  const plural = isMany ? group.filter(({ line }) => (line.quantity?.max ?? line.quantity?.value ?? 0) > 1) : [];
  const counts = new Map<string, number>();
  for (const { line } of plural.length > 0 ? plural : group) counts.set(line.name, (counts.get(line.name) ?? 0) + 1);
  // The strict comparison lets the spelling that came first win a tie.
  const [name = ""] = [...counts].reduce((best, next) => (next[1] > best[1] ? next : best));
  // A name for which an aisle can be guessed is taken for English. So "1 onion" twice becomes "2
  // onions", while a name with no such guess is left as written. Lines that already speak of
  // several, such as "2 Eier", make this step needless.
  const isEnglish = guessAisle(group[0].line.canonicalName) !== null;
  return isMany && plural.length === 0 && isEnglish ? pluralizeLastWord(name) : name;
}
