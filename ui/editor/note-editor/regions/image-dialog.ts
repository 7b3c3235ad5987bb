/*
 * Lets a person paste, drop or upload an image and turns it into a widget for a region's slot. All
 * three ways end in one choice, which is either a path in the vault or a file from outside. The
 * dialog only settles that choice; making the widget comes after it has closed. A path is linked
 * as it is, while a file is first saved with the help of the slot.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import type { RegionWidget } from "../../../records/editor/regions";
import { draggedVaultFilePath, imageFilesFromTransfer } from "../../kit/paste/transfers";
import { isImageTarget } from "../../kit/preview/asset-links";
import type { RegionSlotContext } from "./contracts";
import { imageWidget, saveRegionImage } from "./new-widgets";

const HINT =
  "Images from your computer are saved to the vault. Images from the app file browser are linked from their current vault path.";

/**
 * The key tells the two apart, so an object must never carry both.
 */
type Choice = { readonly path: string } | { readonly file: File } | null;

/** Asks for an image, of the vault or from outside. Null when the person changed their mind. */
export async function showRegionImageDialog(slot: RegionSlotContext): Promise<RegionWidget | null> {
  const choice = await chooseImage();
  if (!choice) return null;
  return "path" in choice ? imageWidget(choice.path) : saveRegionImage(choice.file, slot);
}

function chooseImage(): Promise<Choice> {
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "region-image-dialog", onCancel: () => resolve(null) });
    shell.card.classList.add("quimbel-region-dialog", "quimbel-region-image-dialog");
    shell.titleEl.textContent = "Add image";
    const finish = (choice: Choice) => {
      shell.close();
      resolve(choice);
    };
    // Shared by paste and drop. When nothing in the transfer is an image, the dialog stays open
    // and the event keeps its usual effect.
    const take = (event: Event, transfer: DataTransfer | null) => {
      const choice = readImage(transfer);
      if (!choice) return;
      event.preventDefault();
      finish(choice);
    };
    // `zone` is declared only below. That works because `mark` first runs on a drag event, when
    // `zone` has its value.
    const mark = (isActive: boolean) => zone.classList.toggle("quimbel-region-image-dropzone--active", isActive);
    const zone: HTMLElement = buildElement(
      "div",
      {
        class: "quimbel-region-image-dropzone",
        tabindex: "0",
        role: "group",
        "aria-label": "Paste or drop an image",
        onDragover: (event) => {
          // Browsers allow a drop only where dragover has been cancelled.
          event.preventDefault();
          if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
          mark(true);
        },
        // This also fires when the pointer moves onto the texts within the zone; the next dragover
        // sets the mark again.
        onDragleave: () => mark(false),
        onDrop: (event) => {
          mark(false);
          take(event, event.dataTransfer);
        },
      },
      buildElement("strong", { text: "Paste or drop an image" }),
      buildElement("span", { text: HINT }),
    );
    // The paste comes to wherever the selection is, which an element without text never has.
    shell.overlay.addEventListener("paste", (event) => take(event, event.clipboardData));
    // Stays hidden: the Upload button opens it by a click from code.
    const chooser = buildElement("input", {
      type: "file",
      accept: "image/*",
      hidden: true,
      onChange: () => {
        const file = chooser.files?.[0];
        finish(file ? { file } : null);
      },
    });
    shell.body.append(zone, chooser);
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Upload", kind: "primary", icon: "upload", onClick: () => chooser.click() }),
    );
    zone.focus();
    getSelection()?.collapse(zone, 0);
  });
}

/**
 * The vault path goes first, so that an image dragged from the app's file browser is linked and
 * not saved a second time. A path that is no image falls through to the files, of which only the
 * first is taken.
 */
function readImage(transfer: DataTransfer | null): Choice {
  if (!transfer) return null;
  const path = draggedVaultFilePath(transfer);
  if (path && isImageTarget(path)) return { path };
  const [file] = imageFilesFromTransfer(transfer);
  return file ? { file } : null;
}
