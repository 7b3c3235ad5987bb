/*
 * Asks the user before on-device models are turned on, turned off or deleted. The functions only
 * ask and return the answer; downloading and deleting are left to the caller. Where a dialog has a
 * third button, `showConfirmDialog` may answer with that button's value as well as with true or a
 * falsy value, and the function turns this into a single word.
 */
import { STORAGE_MARGIN_BYTES } from "../../../../shared/ai/local/device-fit";
import type { CatalogueModel } from "../../../../shared/ai/local/ports";
import { buildElement } from "../../../kit/build-element";
import { showConfirmDialog } from "../../../kit/dialogs";
import { formatSize } from "../../../kit/format-size";
import { createFacts } from "./model-cards";

const HEADING = "Use an on-device model";
/** Three buttons stand in one line. */
const WIDTH = 640;

/** What the user wants of the offered model; "choose" is to look at the others first. */
export type DownloadAnswer = "download" | "choose" | "no";

export async function offerDownload(offer: {
  /** Null when no model can run here. */
  readonly model: CatalogueModel | null;
  /**
   * Measured against the size of the model plus the storage margin; exactly that much is enough.
   */
  readonly freeBytes: number;
  readonly licence: string | undefined;
  readonly hasOthers: boolean;
}): Promise<DownloadAnswer> {
  const { model, freeBytes, licence = "See the model page", hasOthers } = offer;
  // Nothing can be chosen here, so the answer of the dialog is ignored and the result is "no"
  // however it is closed.
  if (!model) {
    await showConfirmDialog({
      heading: HEADING,
      message: "This device does not have enough memory to run an on-device model.",
      confirmText: "Close",
    });
    return "no";
  }
  // With a margin of 1 GB, a 4 GB model would need 5 GB free. The alert names this total, not the
  // part that is lacking.
  const neededBytes = model.sizeBytes + STORAGE_MARGIN_BYTES;
  // Too little room does not stop the dialog from opening: it shows the alert and disables
  // "Download", but the user can still go on to another model.
  const hasRoom = freeBytes >= neededBytes;
  const alert = `There is not enough free space. Free at least ${formatSize(neededBytes)} and try again.`;
  const answer = await showConfirmDialog({
    heading: HEADING,
    message: `Quimbel will download ${model.label} to this device (${formatSize(model.sizeBytes)}).`,
    bodyNode: buildElement(
      "div",
      { class: "local-model-offer" },
      createFacts([
        ["Download size", formatSize(model.sizeBytes)],
        ["Free space", formatSize(freeBytes)],
        ["Licence", licence],
      ]),
      !hasRoom && buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", text: alert }),
      buildElement("p", { text: "Your notes are processed on this device and are not sent anywhere." }),
    ),
    confirmText: "Download",
    cancelText: "Cancel",
    confirmDisabled: !hasRoom,
    width: WIDTH,
    extraChoices: hasOthers ? [{ text: "Choose another model", value: "choose" as const }] : [],
  });
  // The comparison with `true` has to be strict and come first, because "choose" is truthy as
  // well. After it, "choose" passes through and a falsy answer becomes "no".
  return answer === true ? "download" : answer || "no";
}

/** Whether to turn models off, and whether to delete what was downloaded, `sizeBytes` in all. */
export async function askToTurnOff(sizeBytes: number): Promise<"keep" | "delete" | "no"> {
  // Confirming is the choice that keeps the file; deleting it takes the extra button, which names
  // the space in question.
  const answer = await showConfirmDialog({
    heading: "Turn off the on-device model?",
    message:
      "The downloaded model stays on this device, so you can turn this back on later without downloading it again.",
    confirmText: "Keep model",
    cancelText: "Cancel",
    width: WIDTH,
    extraChoices: [{ text: `Also delete downloaded model (${formatSize(sizeBytes)})`, value: "delete" as const }],
  });
  // "keep" turns the models off and leaves the file, while "no" means that nothing is to change.
  return answer === true ? "keep" : answer || "no";
}

/**
 * With no extra choices the answer is a plain yes or no and is passed on as it is.
 */
export async function askToDelete({ label }: CatalogueModel, sizeBytes: number): Promise<boolean> {
  return showConfirmDialog({
    heading: `Delete ${label}?`,
    message: `This removes ${formatSize(sizeBytes)} from this device. You can download it again later.`,
    confirmText: "Delete model",
    cancelText: "Cancel",
    danger: true,
  });
}
