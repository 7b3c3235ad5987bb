/*
 * Makes a folder into a share: it refuses a folder that overlaps one already shared, creates the
 * first key, wraps it for the owner, seals the name, registers both with the server and then
 * records the share locally. The order matters, since the local record is written only once the
 * server has taken the space and its root.
 */
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import { wrapShareKeyForRecipient } from "./key-envelopes";
import type { OwnerShareKeys } from "./owner-keys";
import type { OwnerPeople } from "./owner-people";
import { type OwnerShares, sharesAround } from "./owner-shares";
import { OwnerSharingError } from "./owner-sharing-error";

export interface ShareCreationPorts {
  readonly client: Pick<AccountApiClient, "shares">;
  readonly session: Pick<AuthSessionStore, "withSession">;
  readonly keys: OwnerShareKeys;
  readonly people: Pick<OwnerPeople, "ownPublicKey">;
  readonly shares: OwnerShares;
}

export interface FolderToShare {
  readonly originVaultId: string;
  readonly sourcePath: string;
  readonly name: string;
}

/** Makes a share of a folder, and gives its id. Its files go there once somebody opens an endpoint for it. */
export async function createShare(
  { client, session, keys, people, shares }: ShareCreationPorts,
  { originVaultId, sourcePath, name }: FolderToShare,
): Promise<string> {
  // Two shares that carry the same files would answer each other for ever.
  if (sharesAround(await shares.read(), sourcePath).length > 0) throw new OwnerSharingError("already-shared");
  // The ids are chosen here because the wrapped key and the sealed name both need them before the
  // server hears of the share.
  const [shareSpaceId, rootScopeId] = [crypto.randomUUID(), crypto.randomUUID()];
  const keyGeneration = 1;
  const recipient = await people.ownPublicKey();
  await keys.create(shareSpaceId);
  const ownerWrapping = await keys.on(shareSpaceId).withKey(keyGeneration, (shareKey) =>
    wrapShareKeyForRecipient({
      shareSpaceId,
      recipientUserId: recipient.userId,
      keyGeneration,
      shareKey,
      recipient,
    }),
  );
  const encryptedMetadataB64 = await keys.sealRoot({ shareSpaceId, rootScopeId, keyGeneration }, name);
  const root = { rootScopeId, encryptedMetadataB64, keyGeneration, acknowledgeAllMembersGainAccess: false };
  try {
    // The space goes first, as the root names the space it belongs to.
    await session.withSession((token) =>
      client.shares.createShareSpace(token, { shareSpaceId, originVaultId, ownerWrapping }),
    );
    await session.withSession((token) => client.shares.addShareRoot(token, { shareSpaceId, ...root }));
  } catch (error) {
    // Nobody was invited yet, and no file went there.
    await session.withSession((token) => client.shares.deleteShareSpace(token, shareSpaceId)).catch(() => {});
    // Reached even if the deletion above failed, since that failure is swallowed. The caller gets
    // the error that stopped the creation.
    await keys.forget(shareSpaceId);
    throw error;
  }
  const route = "moving-in" as const;
  // Starts with one root and no people; the owner is not listed among them.
  await shares.updateShare(shareSpaceId, () => ({
    name,
    hasShownFiles: true,
    roots: { [rootScopeId]: { sourcePath, name, route } },
    people: {},
  }));
  return shareSpaceId;
}
