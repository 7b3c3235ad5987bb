/*
 * Asks whether a folder and an existing vault shall become one, after telling how many files each
 * side has. The answer is "together", "new-vault", or "not-now" for a dialog that was left without
 * a choice.
 */
import { countOf } from "../../shared/count-of";
import { showConfirmDialog } from "../kit/dialogs";
import type { AskHowToJoin, SidesToJoin } from "../records/sync/joining";

/** Stands between two lives and one folder. */
export const askHowToJoin: AskHowToJoin = async (sides) => {
  const answer = await showConfirmDialog<"new-vault">({
    heading: `Put this folder and “${sides.vaultName}” together?`,
    message: describeSides(sides),
    confirmText: "Put together",
    cancelText: "Not now",
    extraChoices: [{ text: "New vault for this folder", value: "new-vault" }],
    careful: true,
  });
  return answer === true ? "together" : answer || "not-now";
};

/**
 * A null count for the vault means that it is not known, so the first sentence then speaks of this
 * folder alone. With sameNames at 0, both the sentence on equal names and the one on differing
 * files are left out.
 */
export function describeSides({ here, there, sameNames }: SidesToJoin): string {
  const same =
    sameNames === 1
      ? " One of them has the same name on both sides."
      : ` ${sameNames.toLocaleString()} of them have the same names on both sides.`;
  return [
    there === null
      ? `This folder has ${countOf(here, "file")} of its own.`
      : `This folder has ${countOf(here, "file")}, and the vault ${countOf(there, "file")}.${sameNames > 0 ? same : ""}`,
    "Together, all your devices get all of them.",
    ...(sameNames > 0 ? ["Of two different files with one name, both stay."] : []),
    "What lies here in folders that the vault shares goes to nobody else.",
  ].join(" ");
}
