import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { buildElement } from "../kit/build-element";
import { showConfirmDialog } from "../kit/dialogs";
import { showToast } from "../kit/toast";
import type { SyncStatus } from "../records/sync/sync-status";
import { isStopping, OwnerShares } from "../sync/share/owner-shares";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import "./dialogs.css";

type OwnedVault = Pick<VaultDataLayer, "reviseDocument" | "findMissingFiles" | "bringShownFiles">;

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
    let isMissing = false;
    for (const { sourcePath } of Object.values(entry.roots)) {
      const files = await vault.findMissingFiles(sourcePath);
      if (files.length === 0) continue;
      isMissing = true;
      offer(sourcePath, files, settle, () => vault.bringShownFiles(sourcePath, new Set(files)));
    }
    if (!isMissing) await settle();
  }
}

function offer(
  folder: string,
  files: readonly string[],
  settle: () => Promise<void>,
  bring: () => Promise<void>,
): void {
  const name = fileNameOf(folder);
  const count = countOf(files.length, "file");
  const fail = (error: unknown) => showToast({ message: `Not all files could come along: ${messageOf(error)}` });
  const ask = async () => {
    const isSure = await showConfirmDialog({
      heading: `Share ${count} that your notes show?`,
      message: `${files.length === 1 ? "It lies" : "They lie"} outside “${name}”, so the people you share it with see nothing there. ${files.length === 1 ? "It comes" : "They come"} along into the folder if you agree.`,
      bodyNode: buildElement(
        "ul",
        { class: "sync-named-files" },
        files.map((path) => buildElement("li", { text: path })),
      ),
      confirmText: "Share",
      cancelText: "Leave out",
      careful: true,
    });
    if (isSure) await bring();
    await settle();
  };
  showToast({
    message: `Notes in “${name}” show ${count} that others can’t see.`,
    action: { label: "Show", onClick: () => void ask().catch(fail) },
    duration: 0,
    // Whoever closes it has answered.
    onDismiss: ({ reason }) => void (reason === "close" && settle().catch(fail)),
  });
}
