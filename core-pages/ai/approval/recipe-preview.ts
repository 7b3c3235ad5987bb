import type { ToolApprovalRequest } from "../../../ui/ai/assistant/contracts";
import { buildElement } from "../../../ui/shell/kit/build-element";
import { type RecipeImportReview, webAddressesOf } from "../tools/meals/import-recipe";
import { previewBody, previewCode, previewNote, previewRow, previewSection, type ToolPreview } from "./preview-parts";

export function recipeImportPreview({ plan }: ToolApprovalRequest): ToolPreview {
  const review = plan as RecipeImportReview;
  const { title, servings, yieldUnit, prepTime, cookTime, totalTime, cuisine, course, ...draft } = review.draft;
  const details = [
    servings !== null && `${servings} ${yieldUnit || "servings"}`,
    prepTime !== null && `prep ${prepTime} min`,
    cookTime !== null && `cook ${cookTime} min`,
    prepTime === null && cookTime === null && totalTime !== null && `${totalTime} min`,
    cuisine,
    course.join(", "),
  ].filter(Boolean);
  const items = (texts: readonly string[]) => texts.map((text) => buildElement("li", { text }));
  return {
    heading: `Import recipe: ${title || "(untitled)"}`,
    message:
      "The assistant extracted this recipe from the text you gave it. Check the quantities and steps before approving.",
    bodyNode: previewBody(
      details.length > 0 && previewRow("Details", details.join(" · ")),
      previewSection("Web addresses"),
      previewCode(webAddressesOf(review).join("\n")),
      previewNote("Pictures are loaded from there."),
      previewSection("Ingredients"),
      draft.components.map(({ heading, lines }) => [
        heading && previewSection(heading),
        buildElement("ul", null, items(lines.map(({ text }) => text))),
      ]),
      previewSection("Method"),
      buildElement("ol", null, items(draft.steps.map(({ text }) => text))),
      draft.warnings.map(previewNote),
    ),
  };
}
