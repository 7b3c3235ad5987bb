import { isAccountError } from "../account/account-error";
import { AccountSharingKey } from "../share/account-sharing-key";
import { createShare, type FolderToShare } from "../share/create-share";
import { DeviceSharingKeys } from "../share/device-sharing-keys";
import { OwnerShareKeys } from "../share/owner-keys";
import { OwnerPeople } from "../share/owner-people";
import { OwnerShares } from "../share/owner-shares";
import type { SyncRunnerOptions } from "./sync-runner";
import { decryptVaultSecret, encryptVaultSecret } from "./vault-secrets";

type OwnedVault = Pick<SyncRunnerOptions, "vaultId" | "data" | "secrets" | "client" | "session" | "state">;

/** With what the owner of a synced vault shares its folders. All that they remember is in the vault, or on the server. */
export function ownerToolsOf({ vaultId, data, secrets, client, session, state }: OwnedVault) {
  const shares = new OwnerShares(data);
  const keys = new OwnerShareKeys({
    documents: data,
    secrets,
    vault: {
      encryptVaultSecret: (...sealing) => encryptVaultSecret(secrets, vaultId, ...sealing),
      decryptVaultSecret: (...sealed) => decryptVaultSecret(secrets, vaultId, ...sealed),
    },
  });
  const key = new AccountSharingKey({ client, session, deviceKeys: new DeviceSharingKeys(state) });
  const people = new OwnerPeople({ client, session, key, keys, shares });
  return {
    shares,
    keys,
    key,
    people,
    /** Takes a share off the server, and forgets it. Everybody keeps the files that they have. */
    async end(shareSpaceId: string): Promise<void> {
      await session
        .withSession((token) => client.shares.deleteShareSpace(token, shareSpaceId))
        .catch((error: unknown) => {
          if (!isAccountError(error, "AccountNotFoundError")) throw error;
        });
      await shares.updateShare(shareSpaceId, () => null);
      await keys.forget(shareSpaceId);
    },
    /** Makes a share of a folder, and gives its id. Whoever syncs the vault sends its files. */
    share: (folder: Omit<FolderToShare, "originVaultId">) =>
      createShare({ client, session, keys, people, shares }, { ...folder, originVaultId: vaultId }),
  };
}

export type OwnerTools = ReturnType<typeof ownerToolsOf>;
