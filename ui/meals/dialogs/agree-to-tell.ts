import { othersIn } from "../../editor/kit/agree-to-carry";
import { showConfirmDialog } from "../../kit/dialogs";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isWithheld } from "../../vault/index/withheld";
import type { ShoppingNeed } from "../../vault/meals/contracts/shopping";
import { getSettings } from "../../vault/settings/settings";

type ListVault = Pick<VaultDataLayer, "getFile" | "tellsPrivateNeeds" | "workspacePolicy">;

/** Asks before a shopping list tells others what private recipes need. `list` is null for a new one. */
export async function agreeToTellNeeds(data: ListVault, list: string | null, need: ShoppingNeed): Promise<boolean> {
  const note = list === null ? null : data.getFile(list);
  if (note && isWithheld(note)) return true;
  const others = await othersIn(data, note?.subdir ?? getSettings().mealPlanning.shoppingFolder);
  if (others === null || !(await data.tellsPrivateNeeds(need))) return true;
  return showConfirmDialog({
    heading: "Put private ingredients on a shared list?",
    message: `Some ingredients are of private recipes or meals. On this list, ${others} can read them.`,
    confirmText: "Put them on the list",
    cancelText: "Cancel",
    careful: true,
  });
}
