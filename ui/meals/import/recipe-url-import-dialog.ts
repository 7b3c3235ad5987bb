/*
 * Asks for the address of a recipe page and leads on to the dialog in which the recipe is
 * reviewed. The Import button or Enter starts the download. On success the dialog closes with a
 * function that opens the next one; it is called once this dialog has closed, and its result goes
 * to the caller. If the page has text but no usable recipe, a button for AI extraction takes the
 * same way out. A state variable shared by the handlers keeps a second run or a late result from
 * having an effect.
 */
import { failureMessage } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openWhenLoaded } from "../../kit/keep-typing";
import { mealField, mealInput, openMealDialog } from "../dialogs/meal-dialog";
import { type RecipeImportData, showRecipeImportDialog } from "./recipe-import-dialog";
import { importRecipeFromUrl, RecipeUrlImportError } from "./recipe-page";
import "./recipe-import.css";

export interface RecipeUrlImportOptions {
  readonly url?: string;
  readonly data: RecipeImportData;
}

/** What the person chose to go on with. */
type NextStep = () => Promise<string | null>;

/** Reads a recipe off a page of the web. Gives the new recipe's id, or null when there is none. */
export async function showRecipeUrlImportDialog({ data, url = "" }: RecipeUrlImportOptions): Promise<string | null> {
  const dialog = openMealDialog<NextStep>({
    heading: "Import recipe from the web",
    subtitle:
      "Paste the address of a recipe page. You review the recipe before it is created, and its photo is saved into your vault.",
    width: "520px",
  });
  const address = mealInput({ type: "url", value: url, placeholder: "https://example.com/recipes/lasagne" });
  address.spellcheck = false;
  const status = buildElement("div", { class: "mp-import-status", role: "status", hidden: true });
  const showStatus = (...content: (string | Node)[]) => {
    status.replaceChildren(...content);
    status.hidden = content.length === 0;
  };
  // A run goes from idle to busy, and back to idle when it fails. Closed is final: a download that
  // ends after the dialog was closed finds the state no longer busy, and its draft or error is
  // dropped.
  let state: "idle" | "busy" | "closed" = "idle";
  void dialog.closed.then(() => {
    state = "closed";
  });

  // This uses importButton, which is declared further down. That holds because run is first called
  // from an event, after the dialog is built.
  const run = async () => {
    if (state !== "idle") return;
    state = "busy";
    dialog.setError("");
    importButton.disabled = address.disabled = true;
    showStatus("Downloading the page…");
    try {
      const { draft, source } = await importRecipeFromUrl(address.value, { data });
      if (state === "busy") dialog.close(() => showRecipeImportDialog({ draft, source, data }));
    } catch (error) {
      if (state === "busy") fail(error);
    }
  };
  const fail = (error: unknown) => {
    state = "idle";
    // The field must be enabled again before it can take the focus below.
    importButton.disabled = address.disabled = false;
    showStatus();
    // A page refused as too complex has the same code but no text, and then there is nothing to
    // extract from.
    const canBeRead = error instanceof RecipeUrlImportError && error.code === "no-recipe" && error.pageText !== "";
    if (!canBeRead) {
      dialog.setError(failureMessage("The recipe could not be imported.", error));
      address.focus();
      return;
    }
    dialog.setError(`${error.message} You can have the AI read the page text instead.`);
    const { pageText: text, source } = error;
    const extract = createButton({
      label: "Extract with AI…",
      small: true,
      onClick: () =>
        dialog.close(() =>
          openWhenLoaded(import("./recipe-extract-dialog"), ({ showRecipeExtractDialog }) =>
            showRecipeExtractDialog({
              text,
              ...(source && { source }),
              data,
              subtitle:
                "This page has no structured recipe data. The AI reads the page text into a recipe note you review before it is created.",
            }),
          ),
        ),
    });
    showStatus(extract);
    extract.focus();
  };

  address.addEventListener("keydown", (event) => {
    // While an input method composes text, Enter confirms the composition and must not start the
    // import.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    void run();
  });
  dialog.body.append(mealField("Page address", address), status);
  dialog.button("Cancel", () => dialog.close(null));
  const importButton = dialog.button("Import", () => void run(), { primary: true });
  address.focus();
  address.select();
  const next = await dialog.closed;
  return next ? next() : null;
}
