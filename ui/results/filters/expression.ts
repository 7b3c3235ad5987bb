import type { SearchView } from "../contract/view";
import { validateSearchExpression } from "../query-text";

/** Asks for the search expression of the shown view. An empty answer takes it away. */
export async function openExpressionDialog(view: SearchView): Promise<void> {
  const { filterQuery } = view.active;
  const hasExpression = filterQuery.trim() !== "";
  const answer = await askExpression(view, filterQuery, hasExpression);
  if (answer === null || view.isDestroyed) return;
  view.editActiveView((active) =>
    active.filterQuery === answer.trim() ? active : { ...active, filterQuery: answer.trim() },
  );
}

/** The same question for a text that stands elsewhere, as in a preset. */
export function askExpression(view: SearchView, current: string, isEdit: boolean): Promise<string | null> {
  const nodeQuery = view.config.query.trim() || "(empty)";
  return view.dialogs.query({
    heading: isEdit ? "Edit search expression" : "Add search expression",
    message: `This expression is combined with the search node query using AND. Node query: ${nodeQuery}`,
    defaultValue: current,
    placeholder: "status:todo OR tag:waiting",
    confirmText: isEdit ? "Update" : "Add",
    cancelText: "Cancel",
    validate: (text) => validateSearchExpression(text).error,
  });
}
