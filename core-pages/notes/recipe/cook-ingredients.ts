import { formatQuantity } from "../../../ui/records/meals/quantities";
import { findStepIngredientMentions } from "../../../ui/records/meals/recipe-body";
import type { RecipeView, RecipeViewLine } from "../../../ui/vault/meals/contracts/recipe-view";

export interface StepIngredients {
  readonly now: readonly RecipeViewLine[];
  /** What the next step needs and this one doesn't. */
  readonly next: readonly RecipeViewLine[];
  /** Said in place of `now` when there is none. */
  readonly none: string;
}

export function stepIngredients({ components, steps }: RecipeView, step: number): StepIngredients {
  const lines = components.flatMap((component) => component.lines);
  const parsed = lines.map(({ line }) => line);
  const mentionedIn = (index: number) => findStepIngredientMentions(steps[index]?.text ?? "", parsed);
  const now = mentionedIn(step);
  return {
    now: now.map((index) => lines[index]!),
    next: mentionedIn(step + 1)
      .filter((index) => !now.includes(index))
      .map((index) => lines[index]!),
    none: lines.length === 0 ? "No ingredients section." : "No ingredients mentioned in this step.",
  };
}

/** The amount that an ingredient's text begins with, and what follows. */
export function splitIngredientAmount({ text, line, quantity }: RecipeViewLine): {
  readonly amount: string;
  readonly rest: string;
} {
  const amount = formatQuantity(quantity, line.unit);
  if (amount === "" || !text.startsWith(amount)) return { amount: "", rest: text };
  return { amount, rest: text.slice(amount.length).trim() };
}
