import { nextTurn } from "../../../shared/fs/next-turn";
import { buildElement } from "../../../ui/kit/build-element";
import type { NoteExtraFactory } from "../contracts";
import type { RecipeHeader } from "./recipe-header";

/** What a recipe has above its text: other amounts, cook mode, and the ways to plan and to buy it. */
export const createRecipe: NoteExtraFactory = ({ noteId, data, pane, ctx }) => {
  let header: RecipeHeader | null = null;
  // Keeps the text where it will stand until the header has loaded.
  const place = buildElement("div", { class: "notes-recipe-place" });
  let isOpen = true;
  const isRecipe = () => isOpen && data.getFile(noteId)?.type === "recipe";
  const follow = async () => {
    if (header && isRecipe()) void header.refresh();
    else if (isRecipe()) {
      pane.getTopBlockEl().append(place);
      // The header stands on many files, and to ask for them takes its time as well.
      await nextTurn();
      const { createRecipeHeader } = await import("./recipe-header").finally(() => place.remove());
      if (header || !isRecipe()) return;
      header = createRecipeHeader({
        el: pane.getTopBlockEl(),
        noteId,
        data,
        navigate: (pageId, params) => ctx.navigate(pageId, params),
        paneEl: pane.getPaneEl(),
      });
    } else {
      header?.destroy();
      header = null;
    }
  };
  const endings = [
    data.onFileChange(noteId, () => void follow()),
    data.onVaultChange(({ affectedTypes }) => {
      if (affectedTypes.includes("meal")) header?.refreshHistory();
    }),
  ];
  void follow();
  return {
    actions: [{ label: "Cook", icon: "meals", isAvailable: isRecipe, run: () => header?.cook() }],
    focus: () => header?.focus() ?? false,
    dispose() {
      isOpen = false;
      for (const end of endings) end();
      header?.destroy();
    },
  };
};
