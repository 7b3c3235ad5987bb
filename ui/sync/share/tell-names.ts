import type { ShareSpaceDetails } from "../../../shared/account/share-records";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import type { OwnerShareKeys } from "./owner-keys";
import { type OwnerShareEntry, offeredName } from "./owner-shares";
import { openRootMetadata } from "./workspace-metadata";

export interface TellNamesPorts {
  readonly client: Pick<AccountApiClient, "shares">;
  readonly session: Pick<AuthSessionStore, "withSession">;
  readonly keys: OwnerShareKeys;
}

/**
 * Has those who join a share, or look at what they have, see its folders under the names that these have by now. False if
 * they do already.
 */
export async function tellNames(
  { client, session, keys }: TellNamesPorts,
  { roots }: Pick<ShareSpaceDetails, "roots">,
  folders: OwnerShareEntry["roots"],
): Promise<boolean> {
  let isNew = false;
  for (const root of roots) {
    const { shareSpaceId, rootScopeId, keyGeneration } = root;
    const folder = folders[rootScopeId];
    const { name: told } = await openRootMetadata(keys.on(shareSpaceId), root);
    const now = folder ? offeredName(folder) : told;
    if (now === told) continue;
    const address = { shareSpaceId, rootScopeId, keyGeneration };
    const encryptedMetadataB64 = await keys.sealRoot(address, now);
    // They have the folder already.
    const renamed = { ...address, encryptedMetadataB64, acknowledgeAllMembersGainAccess: true };
    await session.withSession((token) => client.shares.addShareRoot(token, renamed));
    isNew = true;
  }
  return isNew;
}
