/*
 * Takes a recipient from an offer to a working shared folder, and on to newer keys. A prepare call
 * checks the account, opens its sharing key, obtains a membership, stores the share key on the
 * device and answers with a setupRef; establishPreparedWorkspace turns that and a folder into a
 * binding. In between, a map in memory holds the prepared state, while a pending record in the
 * state store lets an interrupted set-up go on. Later steps ask the server again, since membership
 * and key generation can change meanwhile. A bound folder gets its next key through the same key
 * handling.
 */
import type { Page } from "../../../shared/account/share-calls";
import type {
  ShareInvite,
  ShareKeyEnvelope,
  ShareSpace,
  ShareWorkspaceControl,
} from "../../../shared/account/share-records";
import type { SecretStore } from "../../platform/secrets/secret-store";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { AccountApiClient } from "../account/account-client";
import { isAccountError } from "../account/account-error";
import type { OwnShareWrapping } from "../account/share-client";
import { AccountSharingKey, type SharingKeyStatus } from "./account-sharing-key";
import { DeviceSharingKeys } from "./device-sharing-keys";
import { ShareGenerationKeyStore } from "./generation-keys";
import type { OfferNote, SharingKeyHandle } from "./key-envelopes";
import {
  isPendingWrappingCurrent,
  PendingMemberships,
  type PendingShareMembership,
  pendingMembershipFromAcceptance,
} from "./pending-membership";
import { RecipientSharingError, toShareAcceptError } from "./recipient-sharing-error";
import type { generateSharingKeyBundle, unlockSharingKeyBundle } from "./sharing-key-bundle";
import { buildSharedWorkspaceMetadata, openRootMetadata, type ShareKeys } from "./workspace-metadata";
import {
  type EstablishedWorkspace,
  type SharedWorkspaceSetup,
  sharedWorkspaceSetupDisplay,
  type WorkspaceFolderFs,
  type WorkspaceToEstablish,
} from "./workspace-setup";

export interface RecipientSharingPorts {
  readonly client: Pick<AccountApiClient, "me" | "login" | "logout" | "shares" | "address">;
  readonly session: Pick<AuthSessionStore, "getSession" | "withSession">;
  readonly secrets: SecretStore;
  readonly state: SyncStateStore;
  /** Makes a folder the place of a share. What fails on the way leaves it as it was. */
  establishFolder(fs: WorkspaceFolderFs, workspace: WorkspaceToEstablish): Promise<EstablishedWorkspace>;
  /**
   * This and `unlock` aren't called here; the constructor passes them on to AccountSharingKey with
   * the other ports.
   */
  readonly generate?: typeof generateSharingKeyBundle;
  readonly unlock?: typeof unlockSharingKeyBundle;
}

/** A folder that somebody offers to share. Its name and the words with it are null and "" where they can't be read. */
export interface SharedOffer extends ShareInvite, Pick<OfferNote, "message"> {
  readonly folderName: string | null;
}

/**
 * What a setupRef stands for between preparing and establishing. It lives in the memory of one
 * manager, so a ref from another instance counts as expired.
 */
interface PreparedWorkspace {
  /** Of the pending membership. */
  readonly name: string;
  /**
   * As it was when prepared; its active generation is compared with the server's before a folder
   * is touched.
   */
  readonly control: ShareWorkspaceControl;
  /**
   * The account that prepared this. Nobody else may finish it, even on the same device.
   */
  readonly userId: string;
}

interface KeyToTake {
  readonly wrapping: ShareKeyEnvelope;
  readonly control: ShareWorkspaceControl;
  /** What the folder knew before. */
  readonly metadata: SharedWorkspaceMetadata | null;
}

/**
 * The pending part is stored so that the set-up can go on later; the wrapping is used once, to get
 * at the share key.
 */
interface ObtainedMembership {
  readonly pending: PendingShareMembership;
  readonly wrapping: ShareKeyEnvelope;
}

/** All that somebody does with folders that others share: set up a key, look at offers, join, and go on with new keys. */
export class RecipientSharingManager {
  readonly key: AccountSharingKey;
  private readonly pending: PendingMemberships;
  private readonly prepared = new Map<string, PreparedWorkspace>();

  constructor(private readonly ports: RecipientSharingPorts) {
    this.key = new AccountSharingKey({ ...ports, deviceKeys: new DeviceSharingKeys(ports.state) });
    this.pending = new PendingMemberships(ports.state);
  }

  sharingKeyStatus(): Promise<SharingKeyStatus> {
    return this.key.status();
  }

  async listOffers(): Promise<readonly SharedOffer[]> {
    const { client, session } = this.ports;
    const owner = await session.getSession();
    if (!owner) return [];
    const { invites } = await session.withSession((token) => client.shares.listReceivedShareInvites(token));
    // The key is opened only if there is a note to read, and without asking for a password. Where
    // it can't be had so, the offers are still listed, just without name and message.
    const key = invites.some(({ sealedNote }) => sealedNote !== null)
      ? await this.key.openedBefore(owner.userId)
      : null;
    try {
      const open = async (invite: ShareInvite): Promise<SharedOffer> => {
        const { sealedNote, shareSpaceId } = invite;
        const context = { shareSpaceId, recipientUserId: owner.userId };
        const note = sealedNote === null ? null : await key?.openOfferNote(sealedNote, context);
        // An empty folder name becomes null as well, so callers have one case for "unknown".
        return { ...invite, folderName: note?.folderName || null, message: note?.message ?? "" };
      };
      // The await matters: without it, `finally` would close the key while notes are still being
      // opened.
      return await Promise.all(invites.map(open));
    } finally {
      key?.close();
    }
  }

  /** The shares of others that the account is in. */
  async listMemberships(): Promise<readonly ShareSpace[]> {
    const { client, session } = this.ports;
    if (!(await session.getSession())) return [];
    const joined: ShareSpace[] = [];
    // Null asks for the first page, and null from the server ends the loop, so even an empty first
    // page is fetched once.
    let cursor: string | null = null;
    do {
      const page: Page<"shareSpaces", ShareSpace> = await session.withSession((token) =>
        client.shares.listShareSpaces(token, cursor),
      );
      // The server lists the account's own shares, too; those are left out here.
      joined.push(...page.shareSpaces.filter(({ callerRole }) => callerRole !== "owner"));
      cursor = page.nextCursor;
    } while (cursor !== null);
    return joined;
  }

  /** What a share is called that isn't on this device. Null where only a password would tell. */
  async nameOf(shareSpaceId: string): Promise<string | null> {
    const owner = await this.ports.session.getSession();
    // Takes no password, so a name can be looked up without disturbing anybody.
    const own = owner && (await this.key.openedBefore(owner.userId));
    if (!own) return null;
    try {
      const [{ wrapping }, { roots }] = await Promise.all([this.ownWrapping(shareSpaceId), this.control(shareSpaceId)]);
      const { keyGeneration } = wrapping;
      const key = await own.unwrapShareKey(wrapping, { shareSpaceId, recipientUserId: owner.userId, keyGeneration });
      // Every root gets the one unwrapped key, whatever generation it asks for. Nothing is put
      // into the device's key store for a mere name.
      const keys: ShareKeys = { withKey: (_, work) => work(key) };
      // Clears the share key once the roots are read, or as soon as one of them fails.
      const opened = await Promise.all(roots.map((root) => openRootMetadata(keys, root))).finally(() => key.fill(0));
      // Roots "Recipes" and "Notes" give "Recipes, Notes"; a share without roots gives an empty
      // text, and so null.
      return opened.map(({ name }) => name).join(", ") || null;
    } catch (error) {
      // Its key may be about to change.
      console.warn("[sync] a share's name could not be read", error);
      return null;
    } finally {
      own.close();
    }
  }

  async declineOffer(inviteId: string): Promise<void> {
    const { client, session } = this.ports;
    await session.withSession((token) => client.shares.declineShareInvite(token, inviteId));
  }

  async leaveShare(shareSpaceId: string): Promise<void> {
    const { client, session } = this.ports;
    await session.withSession((token) => client.shares.leaveShareSpace(token, shareSpaceId));
  }

  /** Accepts an invitation, and gets everything ready but the folder. */
  prepareOffer(inviteId: string, password: string | null): Promise<SharedWorkspaceSetup> {
    // The prefix keeps offers and memberships apart among the pending records. The callback runs
    // only if there is no earlier acceptance to go on from.
    return this.prepare(`offer:${inviteId}`, password, async (userId) => {
      const { client, session } = this.ports;
      const accepted = await session
        .withSession((token) => client.shares.acceptShareInviteById(token, inviteId))
        .catch((error: unknown) => {
          throw toShareAcceptError(error);
        });
      return { pending: pendingMembershipFromAcceptance(accepted, userId), wrapping: accepted.wrapping };
    });
  }

  /** The same for a share that the account is in already, as on another device. */
  prepareMembership(shareSpaceId: string, password: string | null): Promise<SharedWorkspaceSetup> {
    return this.prepare(`membership:${shareSpaceId}`, password, async (userId) => {
      const [own, { originVaultId }] = await Promise.all([this.ownWrapping(shareSpaceId), this.control(shareSpaceId)]);
      const { role, wrapping, membershipState, keyState } = own;
      // An owner is refused as well: this way in is for the shares of others.
      if (membershipState !== "active" || role === "owner") throw new RecipientSharingError("membership-invalid");
      if (keyState.status !== "active") throw new RecipientSharingError("rotation-pending");
      const { keyGeneration } = wrapping;
      // The generation comes from the wrapping. `prepare` then compares it with the active one in
      // the control data, which was asked for separately.
      return { pending: { version: 1, shareSpaceId, originVaultId, role, keyGeneration, userId }, wrapping };
    });
  }

  /** Puts a share into the folder that somebody chose for it. */
  async establishPreparedWorkspace(setupRef: string, fs: WorkspaceFolderFs) {
    const prepared = this.prepared.get(setupRef);
    if (!prepared) throw new RecipientSharingError("setup-expired");
    const { name, control, userId } = prepared;
    const { shareSpaceId, keyState } = control;
    // Somebody may have signed out or changed accounts since the preparation. The set-up is
    // dropped then, as its key was fetched for the other account.
    if ((await this.ports.session.getSession())?.userId !== userId) {
      this.prepared.delete(setupRef);
      throw new RecipientSharingError("sign-in-required");
    }
    // Whatever makes this call fail ends the set-up. The pending record stays, so preparing again
    // can pick it up.
    const current = await this.ownWrapping(shareSpaceId).catch((cause: unknown) => {
      this.prepared.delete(setupRef);
      throw new RecipientSharingError("setup-expired", { cause });
    });
    // Prepared at generation 1 with 2 active now, the stored key would be the old one, so the
    // set-up has to be prepared again.
    const isCurrent =
      current.membershipState === "active" &&
      current.keyState.status === "active" &&
      current.keyState.activeGeneration === keyState.activeGeneration;
    if (!isCurrent) {
      this.prepared.delete(setupRef);
      throw new RecipientSharingError("setup-expired");
    }
    // establishFolder is called apart from its object, so an implementation can't rely on `this`.
    const { state, client, establishFolder } = this.ports;
    const keys = this.keysOf(shareSpaceId);
    const established = await establishFolder(fs, { control, keys, userId, state, serverUrl: client.address });
    // Both records go only after the folder stands. If establishFolder throws, they remain, and
    // the same setupRef can be tried again, with another folder too.
    await this.pending.delete(name);
    this.prepared.delete(setupRef);
    const display = sharedWorkspaceSetupDisplay(setupRef, established.metadata, await keys.ownerKey());
    return { binding: established.binding, display };
  }

  /** Gets the key with which the owner has replaced that of the folder. Nothing in the folder changes by this. */
  async prepareGenerationAdvance(
    binding: SharedWorkspaceBinding,
    password: string | null,
    metadata: SharedWorkspaceMetadata | null,
  ): Promise<{ readonly control: SharedWorkspaceMetadata; readonly binding: SharedWorkspaceBinding }> {
    // Refuses at once if the folder belongs to another account than the one signed in.
    const userId = await this.requireAccount(binding.accountUserId);
    const { shareSpaceId } = binding;
    const { membershipState, role, keyState, wrapping, ...own } = await this.ownWrapping(shareSpaceId);
    // Membership is looked at before the key state, so somebody who is out isn't told to wait for
    // a new key.
    if (membershipState !== "active") throw new RecipientSharingError("membership-invalid");
    if (keyState.status !== "active") throw new RecipientSharingError("rotation-pending");
    const keyGeneration = keyState.activeGeneration;
    // The wrapping must be for this share, this account and the active generation, and that must
    // be newer than the folder's. With the folder at 2, an active 2 is refused as
    // "wrapping-invalid", while 3 goes on.
    const isNext =
      own.shareSpaceId === shareSpaceId &&
      wrapping.shareSpaceId === shareSpaceId &&
      wrapping.recipientUserId === userId &&
      wrapping.keyGeneration === keyGeneration &&
      keyGeneration > binding.keyGeneration;
    if (!isNext) throw new RecipientSharingError("wrapping-invalid");
    const control = await this.control(shareSpaceId);
    checkControl(control, { shareSpaceId, originVaultId: binding.originVaultId, role, keyGeneration });
    const key = await this.key.open(userId, password);
    // The handle is closed whether or not the key could be taken.
    const next = await this.takeKey(key, userId, { wrapping, control, metadata }).finally(() => key.close());
    // Returned, not written: up to here only the device's key store has changed. The caller has to
    // put both parts into the folder together, as they name the same generation.
    return {
      control: next,
      binding: {
        ...binding,
        role: role === "viewer" ? "viewer" : "editor",
        keyGeneration,
        controlManifestGeneration: next.controlGeneration,
        accountUserId: userId,
      },
    };
  }

  /**
   * The common way of both prepare calls; `obtain` is all that differs. Whatever fails, the opened
   * sharing key is closed.
   */
  private async prepare(
    name: string,
    password: string | null,
    obtain: (userId: string) => Promise<ObtainedMembership>,
  ): Promise<SharedWorkspaceSetup> {
    const userId = await this.requireAccount();
    // Nothing is accepted before it is clear that its key can be opened.
    const key = await this.key.open(userId, password);
    try {
      // An earlier acceptance goes first, so an interrupted set-up doesn't have to accept its
      // invitation anew.
      const { pending, wrapping } = (await this.goOn(name, userId)) ?? (await obtain(userId));
      // Stored before anything else can fail. If the control data can't be fetched, the next
      // attempt still finds what was accepted.
      await this.pending.put(name, pending);
      const control = await this.control(pending.shareSpaceId);
      checkControl(control, pending);
      // There is no folder yet, so there is no earlier metadata to compare with.
      const metadata = await this.takeKey(key, userId, { wrapping, control, metadata: null });
      const setupRef = crypto.randomUUID();
      // Set last, so a setupRef exists only for a share whose key is stored and whose control data
      // was checked.
      this.prepared.set(setupRef, { name, control, userId });
      return sharedWorkspaceSetupDisplay(setupRef, metadata, await this.keysOf(pending.shareSpaceId).ownerKey());
    } finally {
      key.close();
    }
  }

  /** What was accepted before, if its set-up was interrupted. */
  private async goOn(name: string, userId: string): Promise<ObtainedMembership | null> {
    const pending = await this.pending.get(name, userId);
    if (!pending) return null;
    const current = await this.ownWrapping(pending.shareSpaceId);
    // Null sends `prepare` on to `obtain`, as if nothing had been accepted. The wrapping is the
    // one just fetched, since the pending record holds none.
    return isPendingWrappingCurrent(current, pending) ? { pending, wrapping: current.wrapping } : null;
  }

  /** Whose key is needed. Refuses an account that can't take part yet, or isn't the one that a folder belongs to. */
  private async requireAccount(expected?: string): Promise<string> {
    const { client, session } = this.ports;
    const owner = await session.getSession();
    if (!owner) throw new RecipientSharingError("sign-in-required");
    // Only a bound folder passes `expected`. This needs no request, so it comes before the server
    // is asked.
    if (expected !== undefined && expected !== owner.userId) throw new RecipientSharingError("invite-account-mismatch");
    const account = await session.withSession((token) => client.me(token));
    // The session and the server must mean the same account, or keys could be fetched for one and
    // stored for the other.
    if (account.userId !== owner.userId) throw new RecipientSharingError("sign-in-required");
    if (account.emailVerifiedAt === null) throw new RecipientSharingError("verification-required");
    if (account.sharingKeyState === "not-registered") throw new RecipientSharingError("sharing-key-not-registered");
    // Any state besides "ready" and "not-registered" ends here, so a state that is added later
    // blocks joining until it is handled.
    if (account.sharingKeyState !== "ready") throw new RecipientSharingError("sharing-key-recovery-required");
    return owner.userId;
  }

  /**
   * Keeps the key of a share on this device, and tells what is shared. A key that the owner didn't sign never takes the
   * place of one in use.
   */
  private async takeKey(
    own: SharingKeyHandle,
    userId: string,
    { wrapping, control, metadata }: KeyToTake,
  ): Promise<SharedWorkspaceMetadata> {
    const { shareSpaceId, keyGeneration } = wrapping;
    // The recipient is the signed-in account, not what the wrapping says, so an envelope made out
    // to somebody else doesn't fit its context.
    const context = { shareSpaceId, recipientUserId: userId, keyGeneration };
    const key = await own.unwrapShareKey(wrapping, context).catch((cause: unknown) => {
      throw new RecipientSharingError("wrapping-invalid", { cause });
    });
    const keys = this.keysOf(shareSpaceId);
    const candidates = keys.candidates();
    // The new key goes among the candidates first, apart from the keys in use. The plain copy is
    // zeroed even if storing it fails.
    await candidates.put(keyGeneration, key).finally(() => key.fill(0));
    try {
      const next = await buildSharedWorkspaceMetadata(control, candidates, metadata);
      // Promoted only after the metadata could be built with the candidate. The other way round, a
      // key that fails there would already be in use.
      await keys.promote(keyGeneration);
      return next;
    } catch (cause) {
      // Removes the rejected candidate, so the keys in use stay as they were before the call.
      await candidates.delete(keyGeneration);
      throw new RecipientSharingError("control-invalid", { cause });
    }
  }

  private async ownWrapping(shareSpaceId: string): Promise<OwnShareWrapping> {
    const { client, session } = this.ports;
    try {
      return await session.withSession((token) => client.shares.getCallerShareWrapping(token, shareSpaceId));
    } catch (cause) {
      // Only this error means that the membership is over. Others pass unchanged, so a passing
      // failure isn't taken for a removal.
      if (!isAccountError(cause, "AccountGoneError")) throw cause;
      throw new RecipientSharingError("membership-invalid", { cause });
    }
  }

  private control(shareSpaceId: string): Promise<ShareWorkspaceControl> {
    const { client, session } = this.ports;
    return session.withSession((token) => client.shares.getShareWorkspaceControl(token, shareSpaceId));
  }

  /**
   * A new object for each call is enough, because the keys themselves are kept in `ports.secrets`.
   */
  private keysOf(shareSpaceId: string): ShareGenerationKeyStore {
    return new ShareGenerationKeyStore(this.ports.secrets, shareSpaceId);
  }
}

/**
 * Has the wider role type of the control data, so that both a pending membership and the server's
 * own answer can be passed in.
 */
interface ExpectedControl extends Pick<PendingShareMembership, "shareSpaceId" | "originVaultId" | "keyGeneration"> {
  readonly role: ShareWorkspaceControl["callerRole"];
}

/**
 * Holds the control data against what is known from the wrapping or the pending record. The two
 * come from separate requests, so a change between them shows here: a wrapping of generation 1
 * with 2 active gives "control-invalid", before any key is unwrapped.
 */
function checkControl(control: ShareWorkspaceControl, expected: ExpectedControl): void {
  const { keyState } = control;
  const fits =
    control.shareSpaceId === expected.shareSpaceId &&
    control.originVaultId === expected.originVaultId &&
    control.callerRole === expected.role &&
    keyState.status === "active" &&
    keyState.activeGeneration === expected.keyGeneration;
  if (!fits) throw new RecipientSharingError("control-invalid");
}
