import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { buildElement } from "../kit/build-element";
import { showConfirmDialog } from "../kit/dialogs";
import { showToast } from "../kit/toast";
import { OWNER_SHARES_PATH } from "../records/sync/constants";
import type { SyncStatus } from "../records/sync/sync-status";
import { isStopping, OwnerShares } from "../sync/share/owner-shares";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import "./dialogs.css";

type OwnedVault = Pick<VaultDataLayer, "reviseDocument" | "onVaultFileChange" | "findMissingFiles" | "bringShownFiles">;

/** Those that were looked through since the start. */
const known = new WeakSet<OwnedVault>();

/**
 * Offers the owner of a vault once what others miss in folders that were shared before pictures came along. To be called with
 * every status of sync.
 */
export function offerMissingFiles({ kind }: SyncStatus, vault: OwnedVault | null): void {
  // Before all is here, nobody can tell what is missing.
  if (kind !== "online" || !vault || known.has(vault)) return;
  known.add(vault);
  lookThrough(vault).catch((error: unknown) => {
    console.warn("[sync] nobody knows what others miss in shared folders", error);
  });
}

async function lookThrough(vault: OwnedVault): Promise<void> {
  const shares = new OwnerShares(vault);
  for (const [id, entry] of Object.entries((await shares.read()).spaces)) {
    if (entry.hasShownFiles || isStopping(entry)) continue;
    const settle = () => shares.updateShare(id, (now) => now && { ...now, hasShownFiles: true });
    let isSettled = true;
    for (const { sourcePath } of Object.values(entry.roots)) {
      const { files, mayBeMore } = await vault.findMissingFiles(sourcePath);
      if (files.length > 0 || mayBeMore) isSettled = false;
      if (files.length === 0) continue;
      const takeBack = offer(vault, sourcePath, files, settle, () => stop());
      // The owner may answer on another computer.
      const stop = vault.onVaultFileChange(OWNER_SHARES_PATH, async () => {
        const now = await shares.find(id);
        if (!now || now.hasShownFiles) takeBack();
      });
    }
    if (isSettled) await settle();
  }
}

/** The answer takes the offer back. */
function offer(
  vault: OwnedVault,
  folder: string,
  found: readonly string[],
  settle: () => Promise<void>,
  onAnswer: () => void,
): () => void {
  const name = fileNameOf(folder);
  const fail = (error: unknown) => showToast({ message: `Not all files could come along: ${messageOf(error)}` });
  const ask = async () => {
    // Another computer may have brought some of them since.
    const { files, mayBeMore } = await vault.findMissingFiles(folder);
    if (files.length === 0) return void showToast({ message: `The people in “${name}” have these files by now.` });
    const isOne = files.length === 1;
    const answer = await showConfirmDialog({
      heading: `Share ${countOf(files.length, "file")} that your notes show?`,
      message: `${isOne ? "It lies" : "They lie"} outside “${name}”, so the people you share it with see nothing there. ${isOne ? "It comes" : "They come"} along into the folder if you agree.`,
      bodyNode: buildElement(
        "ul",
        { class: "sync-named-files" },
        files.map((path) => buildElement("li", { text: path })),
      ),
      confirmText: "Share",
      extraChoices: [{ text: "Leave out", value: "leave out" }],
      // The next start asks again.
      cancelText: "Not now",
      careful: true,
    });
    if (answer === false) return;
    if (answer === true) await vault.bringShownFiles(folder, new Set(files));
    if (answer === "leave out" || !mayBeMore) await settle();
  };
  return showToast({
    message: `Notes in “${name}” show ${countOf(found.length, "file")} that others can’t see.`,
    action: { label: "Show", onClick: () => void ask().catch(fail) },
    duration: 0,
    onDismiss({ reason }) {
      onAnswer();
      // Whoever closes it has answered.
      if (reason === "close") settle().catch(fail);
    },
  });
}
