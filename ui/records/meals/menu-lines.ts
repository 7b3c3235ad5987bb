import { readServings } from "./meal-summary";
import { normalizeMealSlot } from "./slots";

/** One meal of a menu, by the day of the menu. What isn't of its kind is null. */
export interface MealPlanLine {
  /** 1 for the first day. */
  readonly day: number;
  readonly slot: string;
  readonly kind: "recipe" | "leftovers" | "note";
  readonly recipeTitle: string | null;
  readonly servings: number | null;
  /** The day and the slot of the meal that is eaten again. */
  readonly leftoversDay: number | null;
  readonly leftoversSlot: string | null;
  readonly text: string | null;
}

export const MAX_MENU_DAYS = 56;

const MENU_LINE = /^(?:[-*+]|\d+[.)])\s+day\s*(\d+)\s*[·•]\s*([^:]+):(.*)$/i;
const LEFTOVERS = /^leftovers of day\s*(\d+)(?:\s*[·•]\s*(.+))?$/i;
const RECIPE = /^\[\[(.+?)(?:\|[^|]*?)?\]\](?:\s*[×x]\s*(\d+(?:[.,]\d+)?))?$/i;

/** "- Day 1 · dinner: [[Lasagne]] ×4"; null for any other line. */
export function parseMenuLine(line: string): MealPlanLine | null {
  const [, dayText, slotText, written = ""] = MENU_LINE.exec(line) ?? [];
  const day = Number(dayText);
  const slot = normalizeMealSlot(slotText);
  if (!Number.isSafeInteger(day) || day < 1 || slot === "") return null;
  const rest = written.trim();
  const none = { recipeTitle: null, servings: null, leftoversDay: null, leftoversSlot: null, text: null };
  const leftovers = LEFTOVERS.exec(rest);
  if (leftovers) {
    const leftoversSlot = normalizeMealSlot(leftovers[2]) || null;
    return { ...none, day, slot, kind: "leftovers", leftoversDay: Number(leftovers[1]), leftoversSlot };
  }
  const recipe = RECIPE.exec(rest);
  if (recipe) {
    const servings = readServings(recipe[2] ?? null) ?? null;
    return { ...none, day, slot, kind: "recipe", recipeTitle: recipe[1]!.trim(), servings };
  }
  return { ...none, day, slot, kind: "note", text: rest };
}

export interface ParsedMenu {
  /** By day; the meals of a day in the order of the menu. */
  readonly lines: readonly MealPlanLine[];
  readonly days: number;
  /** For the person who applies the menu. */
  readonly warnings: readonly string[];
}

export function parseMenuBody(body: string): ParsedMenu {
  const lines: MealPlanLine[] = [];
  const warnings: string[] = [];
  body.split(/\r\n?|\n/).forEach((source, index) => {
    const text = source.trim();
    if (text === "" || /^#{1,6}\s/.test(text) || /^(?:```|~~~)/.test(text)) return;
    const line = parseMenuLine(text);
    if (line && line.day <= MAX_MENU_DAYS) lines.push(line);
    else if (line) warnings.push(`Line ${index + 1} was skipped: menus cover at most ${MAX_MENU_DAYS} days.`);
    else if (/^(?:[-*+]|\d+[.)])\s/.test(text)) {
      warnings.push(`Line ${index + 1} was skipped: expected "Day n · slot: …".`);
    }
  });
  lines.sort((a, b) => a.day - b.day);
  return { lines, days: lines.at(-1)?.day ?? 0, warnings };
}

export function formatMenuLine(line: MealPlanLine): string {
  return `- Day ${line.day} · ${line.slot}: ${mealText(line)}`;
}

function mealText({ kind, recipeTitle, servings, leftoversDay, leftoversSlot, text }: MealPlanLine): string {
  if (kind === "recipe") return `[[${recipeTitle}]]${servings === null ? "" : ` ×${servings}`}`;
  if (kind === "leftovers") return `leftovers of Day ${leftoversDay ?? 1}${leftoversSlot ? ` · ${leftoversSlot}` : ""}`;
  return (text ?? "").replace(/\s+/g, " ").trim();
}
