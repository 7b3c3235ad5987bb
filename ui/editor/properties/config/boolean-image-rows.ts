/*
 * Builds two rows, one for true and one for false, in which a picture can be chosen, replaced or
 * deleted. Both rows write paths straight into the caller's `images` object and share one line for
 * problems. An upload saves the file in the vault first, then stores the path it gets back and
 * refreshes the preview. `onBusy` hears 1 when an upload starts and -1 when it ends, so the caller
 * can count those under way.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";

export interface BooleanImages {
  trueImage?: string;
  falseImage?: string;
}

const ACCEPTED = "image/png,image/jpeg,image/gif,image/webp,image/bmp,image/avif";

/**
 * The pictures that stand for the values of a checkbox property. One that is deleted goes into `deleted`: its file has
 * to stay until the property is stored without it.
 */
export function createBooleanImageRows(
  vault: VaultDataLayer,
  images: BooleanImages,
  deleted: Set<string>,
  onBusy: (change: 1 | -1) => void,
) {
  const problem = buildElement("p", { class: "property-config-problem", role: "alert", hidden: true });
  return buildElement(
    "div",
    { class: "property-config-section" },
    createRow("True", "trueImage"),
    createRow("False", "falseImage"),
    problem,
  );

  function createRow(label: string, key: keyof BooleanImages): HTMLElement {
    const name = label.toLowerCase();
    const preview = buildElement("img", {
      class: "property-config-image",
      alt: `${label} value preview`,
      width: 40,
      height: 40,
      hidden: true,
    });
    const file = buildElement("input", {
      type: "file",
      accept: ACCEPTED,
      hidden: true,
      "aria-label": `Upload image for ${label} value`,
      onChange: () => void upload(),
    });
    const choose = createButton({
      label: "Choose Image",
      small: true,
      attributes: { "aria-label": `Choose image for ${name} value` },
      onClick: () => file.click(),
    });
    const remove = createButton({
      label: "Delete Image",
      kind: "danger",
      small: true,
      attributes: { "aria-label": `Delete image for ${name} value` },
      onClick: () => {
        if (images[key]) deleted.add(images[key]);
        images[key] = "";
        void show();
        // The delete button is hidden by now and cannot keep the focus.
        choose.focus();
      },
    });
    void show();
    return buildElement(
      "div",
      { class: "property-config-line" },
      buildElement("span", { class: "property-config-image-label", text: label }),
      preview,
      choose,
      remove,
      file,
    );

    async function show(): Promise<void> {
      const path = images[key];
      // This part runs before the first await, so buttons and labels are right at once and the
      // picture follows later.
      preview.hidden = remove.hidden = !path;
      choose.textContent = path ? "Change Image" : "Choose Image";
      preview.removeAttribute("src");
      if (!path) return;
      const url = await vault.getBooleanPropertyImageUrl(path).catch(() => null);
      // The path may have changed, or the row may have gone, during the wait; a late answer must
      // not put up an old picture.
      if (url && images[key] === path && preview.isConnected) preview.src = url;
    }

    async function upload(): Promise<void> {
      const chosen = file.files?.[0];
      if (!chosen) return;
      onBusy(1);
      choose.disabled = remove.disabled = true;
      problem.hidden = true;
      try {
        images[key] = await vault.saveBooleanPropertyImage(chosen);
        void show();
      } catch (error) {
        // An Error with an empty message gives the fixed text as well.
        problem.textContent = (error instanceof Error && error.message) || "Could not upload the image.";
        problem.hidden = false;
      } finally {
        onBusy(-1);
        choose.disabled = remove.disabled = false;
        // Without this, choosing the same file again would fire no change event, and a failed
        // upload could not be retried with it.
        file.value = "";
      }
    }
  }
}
