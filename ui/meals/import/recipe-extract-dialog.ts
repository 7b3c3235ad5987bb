/*
 * Runs the dialog in which a person pastes text or picks a photo for a model to read.
 * ExtractDialog checks for a usable model, shrinks the photo, sends the request and closes with
 * the extraction, or with null on Cancel. showRecipeExtractDialog waits for that and then opens
 * the import dialog, whose result becomes its own. One abort controller ties the request to the
 * dialog: closing the dialog stops it.
 */
import { failureMessage, messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { HalfTyped } from "../../note-session/half-typed";
import { keepField } from "../../note-session/half-typed-field";
import type { RecipeSource } from "../../vault/meals/contracts/recipe-draft";
import { segmentedButtons } from "../dialogs/meal-controls";
import { type MealDialogHandle, mealField, openMealDialog } from "../dialogs/meal-dialog";
import { chooseRecipeExtractModel, type ExtractedRecipe, extractRecipe, requireModel } from "./extract-recipe";
import { type DownscaledImage, downscaleImageFile } from "./recipe-images";
import { type RecipeImportData, showRecipeImportDialog } from "./recipe-import-dialog";
import "./recipe-import.css";

export type RecipeExtractMode = "text" | "photo";

export interface RecipeExtractOptions {
  readonly mode?: RecipeExtractMode;
  /** To begin with. */
  readonly text?: string;
  /** The page that the text is from. */
  readonly source?: RecipeSource;
  readonly subtitle?: string;
  readonly data: RecipeImportData;
}

/**
 * The photo travels with the recipe so that the import dialog can offer to keep it; it is null for
 * text.
 */
interface Extraction extends ExtractedRecipe {
  readonly photo: DownscaledImage | null;
}

/** Has a model read a recipe from pasted text or a photo. Gives the new recipe's id, or null when there is none. */
export async function showRecipeExtractDialog(options: RecipeExtractOptions): Promise<string | null> {
  const { data } = options;
  const { dialog, half } = new ExtractDialog(options);
  try {
    // Null after Cancel. The finally block still runs then and drops the kept text.
    const extraction = await dialog.closed;
    if (!extraction) return null;
    const { draft, photo } = extraction;
    // Cuts off the fraction and the zone, then replaces the colons, which some file systems
    // refuse: "T12:30:45" becomes "T12-30-45". The time is UTC.
    const time = new Date().toISOString().slice(0, 19).replace(/[:.]/g, "-");
    // The await is needed: without it, the finally block would run while the recipe is still under
    // review, and the typed text would be forgotten too early. A source given by the caller wins
    // over the general "Pasted text" or "Photo".
    return await showRecipeImportDialog({
      draft,
      source: options.source ?? extraction.source,
      data,
      ...(photo && { photo: { blob: photo.file, filename: `recipe-${time}.jpg` } }),
    });
  } finally {
    half.forget();
    half.dispose();
  }
}

class ExtractDialog {
  readonly dialog: MealDialogHandle<Extraction>;
  /** The text, until its recipe is made or given up. */
  readonly half: HalfTyped;
  private readonly text: HTMLTextAreaElement;
  private readonly textField: HTMLElement;
  private readonly photoArea = buildElement("div", { class: "mp-import-photo" });
  private readonly file = buildElement("input", { type: "file", accept: "image/*", hidden: true });
  private readonly status = buildElement("p", { class: "mp-import-status", role: "status", hidden: true });
  private readonly submit: HTMLButtonElement;
  /**
   * Serves the whole life of the dialog. Once aborted it can't be used again, which is fine as it
   * is aborted only on closing.
   */
  private readonly request = new AbortController();
  private photo: DownscaledImage | null = null;
  private mode: RecipeExtractMode;

  constructor(private readonly options: RecipeExtractOptions) {
    this.mode = options.mode ?? "text";
    this.dialog = openMealDialog({
      heading: "Extract recipe with AI",
      subtitle:
        options.subtitle ??
        "Your AI provider reads the text or the photo into a recipe, which you review before it is created.",
      width: "560px",
    });
    this.text = buildElement("textarea", { id: "mp-extract-text", class: "kit-input mp-input mp-textarea", rows: 10 });
    this.text.value = options.text ?? "";
    this.textField = mealField("Recipe text", this.text);
    // The file input stays hidden, and this button opens its picker.
    const choose = createButton({ label: "Choose photo…", icon: "image", onClick: () => this.file.click() });
    this.photoArea.append(choose, this.file);
    this.file.addEventListener("change", () => void this.takePhoto());
    const modes = [
      { value: "text", label: "Text" },
      { value: "photo", label: "Photo" },
    ] as const;
    const switcher = segmentedButtons<RecipeExtractMode>(modes, this.mode, (mode) => this.show(mode));
    this.dialog.body.append(switcher, this.textField, this.photoArea, this.status);
    // The page's address is part of the place, so texts from two pages are kept apart. Texts
    // without a source share one place.
    this.half = keepField(this.text, { at: `recipe-text/${options.source?.url ?? ""}` });
    this.dialog.button("Cancel", () => this.dialog.close(null));
    this.submit = this.dialog.button("Extract", () => void this.run(), { primary: true });
    // Runs however the dialog closes. After a success the request is over already, so aborting it
    // changes nothing.
    void this.dialog.closed.then(() => this.request.abort());
    // Comes after both fields exist, as it hides one of them and reports a missing key or model at
    // once.
    this.show(this.mode);
    (this.mode === "text" ? this.text : choose).focus();
  }

  /**
   * Only hides and shows: the text and the photo of the other mode stay, and are there again after
   * switching back.
   */
  private show(mode: RecipeExtractMode): void {
    this.mode = mode;
    this.textField.hidden = mode !== "text";
    this.photoArea.hidden = mode !== "photo";
    // Clears the message of the other mode, since a model may be able to read text but not photos.
    // The check below is made for its error alone; extractRecipe chooses the model anew when it
    // runs.
    this.dialog.setError("");
    try {
      // Nobody looks for a text or a photo that no model can read.
      requireModel(chooseRecipeExtractModel({ needsVision: mode === "photo" }));
    } catch (error) {
      this.dialog.setError(messageOf(error));
    }
  }

  private async takePhoto(): Promise<void> {
    const [file] = this.file.files ?? [];
    // Without a chosen file, an earlier photo stays as it was.
    if (!file) return;
    this.dialog.setError("");
    try {
      // Assigned only once the shrinking has worked, so a file that can't be read leaves the
      // earlier photo and its preview in place.
      this.photo = await downscaleImageFile(file);
      const { mediaType, data } = this.photo;
      // Removes the preview of the photo before, so that only one is shown.
      this.photoArea.querySelector("img")?.remove();
      this.photoArea.append(buildElement("img", { src: `data:${mediaType};base64,${data}`, alt: "The chosen photo" }));
    } catch (error) {
      this.dialog.setError(messageOf(error));
    }
  }

  private async run(): Promise<void> {
    // Taken once at the start: a photo chosen while the model is reading doesn't end up with the
    // recipe of another one. In text mode, a photo picked earlier is neither sent nor handed on.
    const photo = this.mode === "photo" ? this.photo : null;
    const { url, site } = this.options.source ?? {};
    this.busy(true);
    this.dialog.setError("");
    try {
      // Only the input of the current mode is passed. If that is empty, extractRecipe throws, and
      // its message is shown below.
      const result = await extractRecipe(
        {
          text: this.mode === "text" ? this.text.value : "",
          image: photo,
          hint: [site, url].filter(Boolean).join(", "),
        },
        { preview: (...args) => this.options.data.previewRecipeImport(...args), signal: this.request.signal },
      );
      // When the dialog was closed in the meantime, its result is settled and this one is dropped.
      if (!this.request.signal.aborted) this.dialog.close({ ...result, photo });
    } catch (error) {
      // An abort means that the dialog is gone, so there is nobody to tell.
      if (this.request.signal.aborted) return;
      this.dialog.setError(failureMessage("The recipe could not be extracted.", error));
      // Needed only after a failure, to allow another try; a success closes the dialog.
      this.busy(false);
    }
  }

  /**
   * The text is made read-only rather than disabled, so it can still be read and selected. Cancel
   * isn't touched and remains the way to stop the request.
   */
  private busy(isBusy: boolean): void {
    this.submit.disabled = isBusy;
    this.text.readOnly = isBusy;
    this.status.textContent = isBusy ? "Reading the recipe…" : "";
    this.status.hidden = !isBusy;
  }
}
