import { asPlainObject, type PlainObject } from "../../../shared/json/values";
import { harmlessAddress, isUncheckedPicture } from "../../../shared/pictures/harmless-picture";
import type { DrawingScene } from "../../records/drawing/scene";

/** The embedded images of a drawing that could hold up the window, in a form in which they don't. */
export async function checkedPictures({ files }: Pick<DrawingScene, "files">): Promise<PlainObject> {
  const checked: PlainObject = {};
  for (const [id, file] of Object.entries(files)) {
    const { dataURL } = asPlainObject(file);
    if (typeof dataURL !== "string" || !isUncheckedPicture(dataURL)) continue;
    const address = await harmlessAddress(dataURL);
    if (address) checked[id] = { ...asPlainObject(file), dataURL: address };
  }
  return checked;
}
