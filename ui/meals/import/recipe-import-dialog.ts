/*
 * Shows a recipe draft for review, then either creates a recipe from it or writes it into an
 * existing note. The current draft is the shared state: changing the units replaces it through the
 * preview, render shows it, and submit hands it to store together with the typed title. The
 * dialog's closed promise carries the result, an id or null. A failed save leaves the dialog open,
 * and what was already stored is remembered for the next try.
 */
import { failureMessage } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import type { PictureVault } from "../../note-actions/image-asset-upload";
import type { SourceSystem } from "../../records/meals/units";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { RecipeDraft, RecipeSource } from "../../vault/meals/contracts/recipe-draft";
import { recipeDraftToNote } from "../../vault/meals/operations/recipe-import/import-recipe";
import { getSettings } from "../../vault/settings/settings";
import { type MealDialogHandle, mealField, mealInput, mealSelect, openMealDialog } from "../dialogs/meal-dialog";
import { buildDraftFacts, buildDraftTable, draftSummary } from "./recipe-draft-view";
import { localizeRecipeImage, saveRecipeImage } from "./recipe-images";
import "./recipe-import.css";

export type RecipeImportData = PictureVault & Pick<VaultDataLayer, "previewRecipeImport" | "importRecipe" | "update">;

export interface RecipeImportDialogOptions {
  readonly draft: RecipeDraft;
  readonly source?: RecipeSource;
  /** A note that becomes the recipe. Without it, one is created. */
  readonly noteId?: string;
  /** The photo that the recipe was read from. */
  readonly photo?: { readonly blob: Blob; readonly filename: string };
  readonly data: RecipeImportData;
  /**
   * Stands in for localizeRecipeImage when given.
   */
  readonly localizeImage?: (draft: RecipeDraft) => Promise<RecipeDraft>;
}

const SOURCE_SYSTEMS: readonly { readonly value: SourceSystem; readonly label: string }[] = [
  { value: "us", label: "US customary" },
  { value: "uk", label: "UK imperial" },
  { value: "metric", label: "Metric" },
];

/** Shows a recipe before it enters the vault. Gives the recipe's id, or null when it was called off. */
export function showRecipeImportDialog(options: RecipeImportDialogOptions): Promise<string | null> {
  return new RecipeImportDialog(options).dialog.closed;
}

class RecipeImportDialog {
  readonly dialog: MealDialogHandle<string>;
  private readonly data: RecipeImportData;
  /**
   * The draft as last read. It doesn't hold the title being typed, which submit adds.
   */
  private draft: RecipeDraft;
  private readonly title: HTMLInputElement;
  private readonly summary = buildElement("span", { class: "mp-import-summary", role: "status" });
  private readonly facts = buildElement("dl", { class: "mp-import-facts" });
  private readonly ingredients = buildElement("div", { class: "mp-import-ingredients" });
  private readonly convert = buildElement("input", { type: "checkbox", "aria-label": "Convert units" });
  private readonly sourceUnits: HTMLSelectElement;
  private readonly keepPhoto = buildElement("input", { type: "checkbox" });
  private readonly save: HTMLButtonElement;
  /**
   * Lets store notice, after waiting for a picture, that the dialog has gone.
   */
  private isClosed = false;
  /** The photo, once it is stored: another try after a failure has no need of a second one. */
  private storedPhoto: RecipeDraft["image"] = null;

  constructor(private readonly options: RecipeImportDialogOptions) {
    const { data, draft, source, noteId, photo } = options;
    const settings = getSettings().mealPlanning;
    this.data = data;
    this.draft = draft;
    this.dialog = openMealDialog({
      heading: noteId === undefined ? "Import recipe" : "Review imported recipe",
      width: "720px",
    });
    this.title = mealInput({ value: draft.title, ariaLabel: "Recipe title" });
    // The settings only supply the starting values; a change here isn't written back to them.
    this.convert.checked = settings.normaliseUnitsOnImport;
    this.sourceUnits = mealSelect(SOURCE_SYSTEMS, settings.importSourceSystem, "Source units");
    // Either control changes how the quantities are read, so both lead to a new preview.
    for (const control of [this.convert, this.sourceUnits]) control.addEventListener("change", () => this.reread());
    this.dialog.body.append(
      buildElement("div", { class: "mp-import-meta" }, [
        buildElement("span", { class: "mp-chip", text: source?.site || "Structured recipe" }),
        this.summary,
      ]),
      mealField("Title", this.title),
      this.facts,
      buildElement("div", { class: "mp-import-units" }, [
        buildElement("label", { class: "kit-check" }, [
          this.convert,
          buildElement("span", { text: `Convert units to ${settings.unitSystem}` }),
        ]),
        buildElement("label", { class: "mp-import-source" }, [
          buildElement("span", { text: "Source units" }),
          this.sourceUnits,
        ]),
      ]),
      this.ingredients,
      buildElement("p", {
        class: "kit-field-hint",
        text: "tsp and tbsp are never converted. Temperatures and pan sizes in the method follow the same choice. The source URL is kept on the note.",
      }),
    );
    // Offered only for a new recipe, because store doesn't handle pictures when it updates a note.
    if (photo && noteId === undefined) {
      const text = buildElement("span", { text: "Keep the photo as the recipe image" });
      this.dialog.body.append(buildElement("label", { class: "kit-check" }, [this.keepPhoto, text]));
    }
    this.dialog.button("Cancel", () => this.dialog.close(null));
    this.save = this.dialog.button(noteId === undefined ? "Create recipe" : "Apply", () => void this.submit(), {
      primary: true,
    });
    void this.dialog.closed.then(() => {
      this.isClosed = true;
    });
    this.render();
    this.title.focus();
    // The title is selected so that typing replaces it.
    this.title.select();
  }

  /**
   * Read from the controls at each use, so the preview and the import work with the same current
   * choice.
   */
  private get units() {
    return { normaliseUnits: this.convert.checked, sourceSystem: this.sourceUnits.value as SourceSystem };
  }

  /**
   * Starts from the current draft and not from the one in the options, so a picture stored by an
   * earlier try isn't lost. The typed title stays, since render doesn't touch it. If the preview
   * throws, the old draft remains on view.
   */
  private reread(): void {
    try {
      this.draft = this.data.previewRecipeImport({ kind: "draft", draft: this.draft }, this.units);
      this.dialog.setError("");
      this.render();
    } catch (error) {
      this.dialog.setError(failureMessage("The recipe could not be re-read.", error));
    }
  }

  /**
   * Replaces the old elements rather than adding to them, so it can run after every change. The
   * list of facts is hidden when it is empty.
   */
  private render(): void {
    this.summary.textContent = draftSummary(this.draft);
    this.facts.replaceChildren(...buildDraftFacts(this.draft));
    this.facts.hidden = this.facts.childElementCount === 0;
    this.ingredients.replaceChildren(
      buildDraftTable(this.draft),
      ...this.draft.warnings.map((text) => buildElement("p", { class: "mp-warning", text })),
    );
  }

  private async submit(): Promise<void> {
    const title = this.title.value.trim();
    // The title is trimmed first, so one of spaces alone is refused before anything is stored.
    if (title === "") {
      this.dialog.setError("A title is required.");
      this.title.focus();
      return;
    }
    // Keeps a second click from importing the recipe twice. Only a failure enables the button
    // again.
    this.save.disabled = true;
    this.dialog.setError("");
    try {
      // The typed title replaces the draft's own. If the dialog was cancelled during the wait,
      // store gives null.
      this.dialog.close(await this.store({ ...this.draft, title }));
    } catch (error) {
      this.dialog.setError(failureMessage("The recipe could not be saved.", error));
      this.save.disabled = false;
    }
  }

  private async store(reviewed: RecipeDraft): Promise<string | null> {
    const {
      source,
      noteId,
      photo,
      localizeImage = (image) => localizeRecipeImage(image, { data: this.data }),
    } = this.options;
    // An existing note gets the draft's fields and body and keeps its id. This returns before the
    // picture steps, so nothing is fetched or uploaded here.
    if (noteId !== undefined) {
      const { fields, body } = recipeDraftToNote(reviewed, source);
      await this.data.update(noteId, fields, body, "recipe-import-review", "web-clipper");
      return noteId;
    }
    const isKept = photo && this.keepPhoto.checked;
    // Uploaded on the first try only. The file's extension is cut off because saveRecipeImage adds
    // its own: "soup.png" is passed on as "soup".
    if (isKept)
      this.storedPhoto ??= await saveRecipeImage(this.data, photo.blob, photo.filename.replace(/\.[^.]*$/, ""));
    // A kept photo takes the place of the page's picture. Otherwise the draft's own image goes in,
    // and a web address may come back as the name of a stored file.
    const draft = await localizeImage({ ...reviewed, image: isKept ? this.storedPhoto : reviewed.image });
    // Remembered so that another try doesn't fetch and store the picture again. With a kept photo
    // the draft retains its own image, so unticking the box before a new try brings that one back.
    if (!isKept) this.draft = { ...this.draft, image: draft.image };
    // The picture may take its time, and who cancels meanwhile wants no recipe.
    if (this.isClosed) return null;
    // A rejection here goes to submit, which shows the message and allows another try.
    return this.data.importRecipe({ kind: "draft", draft, source }, { ...this.units, origin: "recipe-import" });
  }
}
