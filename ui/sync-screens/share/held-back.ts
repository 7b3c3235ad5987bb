import { fileNameOf } from "../../../shared/fs/paths";
import { listNames } from "../../../shared/list-names";
import { SHARE_REFUSALS } from "../../records/sync/share-refusals";
import type { ShareContentPreview } from "../../vault/data-layer/operations/sharing";
import type { UnsentFiles } from "./invite-dialog";

/** Says what sharing writes into notes that other programs made. */
export function describeAdopted(count: number): string {
  if (count === 0) return "";
  return count === 1
    ? "One note of another program gets an id, a title and dates among its properties, so that everybody has the same note."
    : `${count} notes of other programs get an id, a title and dates among their properties, so that everybody has the same notes.`;
}

/** Says which files from elsewhere go to others, too. */
export function describeComingAlong(paths: ShareContentPreview["comingAlong"]): string {
  if (paths.length === 0) return "";
  return `These come along, because notes in the folder show them: ${listNames(paths.map(fileNameOf))}.`;
}

/** Says which files go to others although nobody may think of them. */
export function describeUnshown(paths: ShareContentPreview["unshown"]): string {
  return paths.length === 0 ? "" : `These go, too, although no note shows them: ${listNames(paths.map(fileNameOf))}.`;
}

/** Says what of a folder stays on the owner's devices, and why. */
export function describeHeldBack(heldBack: ShareContentPreview["heldBack"]): string {
  if (heldBack.length === 0) return "";
  const names = heldBack.map(({ path, code }) => `${fileNameOf(path)} (${SHARE_REFUSALS[code].text})`);
  return `These stay with you: ${listNames(names)}.`;
}

/** What of a copy is removed from no device, since nobody else has it. */
export function describeUnsent({ files, folder }: UnsentFiles): string {
  return files.length === 0
    ? ""
    : `If you remove the copy, these files stay in the folder “${folder}” on this device: ${listNames(files)}.`;
}
