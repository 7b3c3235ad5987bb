import { normalizeEmail } from "../../../shared/account/credentials";
import { LIFETIMES } from "../../../shared/account/limits";
import type {
  InviteeRole,
  PendingShareInvite,
  ShareKeyState,
  ShareMember,
  ShareSpaceDetails,
  ShareSpaceInvite,
  SharingPublicKey,
} from "../../../shared/account/share-records";
import { ownValue } from "../../note/properties/plain-data";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import { isAccountError } from "../account/account-error";
import type { AccountSharingKey } from "./account-sharing-key";
import { sealOfferNote, wrapShareKeyForRecipient } from "./key-envelopes";
import type { OwnerShareKeys } from "./owner-keys";
import { type KnownPerson, type OwnerShareEntry, type OwnerShares, offeredNames } from "./owner-shares";
import { OwnerSharingError } from "./owner-sharing-error";
import { toSharingPublicKeyRecord } from "./sharing-key-bundle";

export const MAX_OFFER_MESSAGE_LENGTH = 500;
const MAX_OFFER_NAME_LENGTH = 200;
const SHARED_TWICE =
  "This folder was shared twice at the same moment. Please accept it once more: this takes the place of what you accepted before.";

export interface OwnerPeoplePorts {
  readonly client: Pick<AccountApiClient, "shares">;
  readonly session: Pick<AuthSessionStore, "getSession" | "withSession">;
  readonly key: Pick<AccountSharingKey, "open">;
  readonly keys: OwnerShareKeys;
  readonly shares: OwnerShares;
  readonly now?: () => number;
}

/** Everybody who is in a share, or is to be. */
export interface SharePeople {
  readonly keyState: ShareKeyState;
  /** Somebody may have the key who is no longer here, whatever the server says of it. */
  readonly needsNewKey: boolean;
  readonly members: readonly ShareMember[];
  readonly invites: readonly ShareSpaceInvite[];
  readonly pendingInvites: readonly PendingShareInvite[];
}

/** Somebody with a sharing key, before they are invited. */
export interface ReviewedInvitee {
  readonly email: string;
  readonly publicKey: SharingPublicKey;
  /** The owner knows them with another key: that may be a new one, or somebody else's. */
  readonly keyChanged: boolean;
}

/** Fingerprints of a member's keys. */
export interface MemberKeys {
  /** The one for which this share's key was wrapped; null if the owner never let such a person in. */
  readonly remembered: string | null;
  /** The one that the server names now; null without an answer. */
  readonly named: string | null;
}

export interface InviteToCreate {
  readonly shareSpaceId: string;
  readonly invitee: ReviewedInvitee;
  readonly role: InviteeRole;
  readonly message?: string;
  /** The owner has compared the security codes. */
  readonly acknowledgeFingerprint?: boolean;
}

/** Whom the owner of a vault lets into its shared folders. */
export class OwnerPeople {
  constructor(private readonly ports: OwnerPeoplePorts) {}

  async load(shareSpaceId: string): Promise<SharePeople> {
    const [{ shareSpace, members, invites }, { pendingInvites }] = await Promise.all([
      this.details(shareSpaceId),
      this.call((shares, token) => shares.listPendingShareInvites(token, shareSpaceId)),
    ]);
    const { keyState } = shareSpace;
    const needsNewKey = await this.needsNewKey(shareSpaceId, keyState.activeGeneration);
    const people = (await this.ports.shares.find(shareSpaceId))?.people ?? {};
    const named = members.map((member): ShareMember => {
      const known = ownValue(people, normalizeEmail(member.email))?.fingerprint;
      // Until the owner has confirmed it, the folder gets no key, whatever the server says of it.
      const isUnconfirmed = member.role !== "owner" && known !== undefined && known !== member.keyFingerprint;
      return isUnconfirmed ? { ...member, keyStale: true } : member;
    });
    return { keyState, needsNewKey, members: named, invites, pendingInvites };
  }

  /** Fails with "invitee-unavailable" for somebody who can only be asked to wait. */
  async resolveInvitee(shareSpaceId: string, address: string): Promise<ReviewedInvitee> {
    const email = normalizeEmail(address);
    const { publicKey } = await this.call((shares, token) =>
      shares.resolveShareInviteeKey(token, { shareSpaceId, email }),
    ).catch((cause: unknown) => {
      throw isAccountError(cause, "AccountNotFoundError")
        ? new OwnerSharingError("invitee-unavailable", { cause })
        : cause;
    });
    const { trustedKeys } = await this.ports.shares.read();
    const known = ownValue(trustedKeys, email);
    return { email, publicKey, keyChanged: known !== undefined && known !== publicKey.fingerprint };
  }

  async createInvite(invite: InviteToCreate): Promise<ShareSpaceInvite> {
    const { shareSpaceId, invitee, role, acknowledgeFingerprint = false } = invite;
    const message = cut(invite.message ?? "", MAX_OFFER_MESSAGE_LENGTH);
    const { email, publicKey: recipient, keyChanged } = invitee;
    if (keyChanged && !acknowledgeFingerprint) throw new OwnerSharingError("key-changed");
    const details = await this.details(shareSpaceId);
    const keyGeneration = details.shareSpace.keyState.activeGeneration;
    await this.requireKey(details);
    // Whoever is invited must be known as such when the next key is wrapped, whatever becomes of this device.
    const person = { message, fingerprint: recipient.fingerprint };
    await this.letIn(shareSpaceId, email, person);
    const name = offeredNames(await this.entry(shareSpaceId));
    const recipientUserId = recipient.userId;
    const wrapping = await this.ports.keys
      .on(shareSpaceId)
      .withKey(keyGeneration, (shareKey) =>
        wrapShareKeyForRecipient({ shareSpaceId, recipientUserId, keyGeneration, shareKey, recipient }),
      );
    const note = { folderName: cut(name, MAX_OFFER_NAME_LENGTH), message };
    const sealedNote = await sealOfferNote({ recipient, shareSpaceId, note });
    const expiresAt = (this.ports.now ?? Date.now)() + LIFETIMES.invitation;
    const offer = { shareSpaceId, inviteeUserId: recipientUserId, role, expiresAt, wrapping, sealedNote };
    try {
      const { invite: made } = await this.call((shares, token) => shares.createShareInvite(token, offer));
      await this.keepIn(shareSpaceId, email, person);
      return made;
    } catch (error) {
      if (!isAccountError(error, "AccountConflictError", "state_changed")) throw error;
      const { activeGeneration } = (await this.details(shareSpaceId)).shareSpace.keyState;
      if (activeGeneration === keyGeneration) throw error;
      // The folder has got its next key meanwhile, as after somebody was removed.
      return this.createInvite(invite);
    }
  }

  /** Remembers somebody who has no sharing key yet. `deliverPendingInvites` invites them once they have one. */
  async addPendingInvite(shareSpaceId: string, address: string, role: InviteeRole, message = ""): Promise<void> {
    const email = normalizeEmail(address);
    const person = { message: cut(message, MAX_OFFER_MESSAGE_LENGTH) };
    await this.letIn(shareSpaceId, email, person);
    await this.call((shares, token) => shares.createPendingShareInvite(token, { shareSpaceId, email, role }));
    await this.keepIn(shareSpaceId, email, person);
  }

  async cancelPendingInvite({ shareSpaceId, pendingInviteId, email }: PendingShareInvite): Promise<void> {
    await this.forgetInvited(shareSpaceId, email);
    await this.call((shares, token) => shares.deletePendingShareInvite(token, shareSpaceId, pendingInviteId));
  }

  /**
   * Invites those who have waited and have a sharing key by now. One who can't be invited holds up nobody. The server
   * says who waits, but only people whom the owner named get a key. Gives the addresses of those who have another key than
   * the owner knows: they wait until the owner names them again.
   */
  async deliverPendingInvites(shareSpaceId: string): Promise<readonly string[]> {
    const withNewKey: string[] = [];
    const { pendingInvites } = await this.call((shares, token) => shares.listPendingShareInvites(token, shareSpaceId));
    for (const { email: address, role, pendingInviteId } of pendingInvites) {
      const email = normalizeEmail(address);
      const known = ownValue((await this.entry(shareSpaceId)).people, email);
      if (!known) continue;
      try {
        const invitee = await this.resolveInvitee(shareSpaceId, email);
        if (invitee.keyChanged) {
          withNewKey.push(address);
          continue;
        }
        await this.createInvite({ shareSpaceId, invitee, role, message: known.message });
      } catch (error) {
        // Nobody else could be invited either.
        if (isAccountError(error, "AccountTransportError") || isAccountError(error, "AccountAuthError")) throw error;
        if (!isAccountError(error, "AccountConflictError", "membership_conflict")) continue;
        await this.call((shares, token) => shares.deletePendingShareInvite(token, shareSpaceId, pendingInviteId));
      }
    }
    return withNewKey;
  }

  /** Open invitations tell the folder's name. The server puts the new ones in their place, and sends no further e-mail. */
  async renewInvites(shareSpaceId: string): Promise<void> {
    const { invites } = await this.details(shareSpaceId);
    for (const { inviteeEmail, role } of invites) {
      const known = ownValue((await this.entry(shareSpaceId)).people, normalizeEmail(inviteeEmail));
      const invitee = known && (await this.resolveInvitee(shareSpaceId, inviteeEmail));
      if (!invitee || invitee.keyChanged) continue;
      await this.createInvite({ shareSpaceId, invitee, role, message: known.message });
    }
  }

  /**
   * Invites everybody to another share who is in this one, or was invited to it. Gives the addresses of those who had accepted
   * already: nobody but they can say that the other share is their owner's, too.
   */
  async inviteAllTo(other: string, shareSpaceId: string): Promise<readonly string[]> {
    await this.requireKey(await this.details(other));
    const [{ people }, present] = [await this.entry(shareSpaceId), everybodyIn(await this.load(other))];
    const former = await this.load(shareSpaceId);
    const members = former.members.map(({ email }) => normalizeEmail(email));
    const invitedAnew: string[] = [];
    for (const { email, role } of everybodyIn(former)) {
      const known = ownValue(people, email);
      const isNew = known !== undefined && role !== "owner" && !present.some((person) => person.email === email);
      if (!isNew) continue;
      const isAnew = members.includes(email);
      if (isAnew) invitedAnew.push(email);
      await this.addPendingInvite(
        other,
        email,
        role,
        isAnew ? `${SHARED_TWICE} ${known.message}`.trim() : known.message,
      );
    }
    await this.deliverPendingInvites(other);
    return invitedAnew;
  }

  async revokeInvite({ shareSpaceId, inviteId, inviteeEmail }: ShareSpaceInvite): Promise<void> {
    await this.call((shares, token) => shares.revokeShareInvite(token, shareSpaceId, inviteId));
    await this.forgetInvited(shareSpaceId, inviteeEmail);
  }

  /** A server that named a key of its own for them has the folder's: that needs a new one, as after a removal. */
  private async forgetInvited(shareSpaceId: string, address: string): Promise<void> {
    const { fingerprint } = ownValue((await this.entry(shareSpaceId)).people, normalizeEmail(address)) ?? {};
    if (fingerprint !== undefined) await this.ports.keys.letKnow(shareSpaceId, fingerprint);
    await this.forget(shareSpaceId, address);
  }

  /** From now on the member gets no new key, and the folder needs one, whatever the server says of them. */
  async removeMember({ shareSpaceId, userId, email: address, keyFingerprint }: ShareMember): Promise<void> {
    const email = normalizeEmail(address);
    const known = ownValue((await this.entry(shareSpaceId)).people, email);
    // The server may name them again later, under either key.
    for (const fingerprint of new Set([known?.fingerprint ?? keyFingerprint, keyFingerprint])) {
      await this.ports.keys.letKnow(shareSpaceId, fingerprint);
    }
    // First: the next key may be made while the server still answers.
    await this.forget(shareSpaceId, email);
    try {
      await this.call((shares, token) => shares.removeShareMember(token, { shareSpaceId, userId }));
    } catch (error) {
      // They have just left, or a device that makes the next key was sooner.
      if (isAccountError(error, "AccountNotFoundError")) return;
      // One who is still in the share, and whom nobody knows, would hold up its next key.
      if (known) {
        await this.update(shareSpaceId, (entry) => ({ ...entry, people: { ...entry.people, [email]: known } }));
      }
      throw error;
    }
  }

  /**
   * Whether somebody may have this key who is no longer in the share. Then it needs a new one, whatever the server says.
   */
  async needsNewKey(shareSpaceId: string, keyGeneration: number): Promise<boolean> {
    const entry = await this.ports.shares.find(shareSpaceId);
    return entry !== null && this.ports.keys.isKnownToOthers(shareSpaceId, keyGeneration, fingerprintsOf(entry));
  }

  /**
   * Whether somebody who is no longer in the share may have the key with which this device has begun its next generation.
   */
  async isNextKeySpent(shareSpaceId: string, nextGeneration: number): Promise<boolean> {
    const people = fingerprintsOf(await this.entry(shareSpaceId));
    return this.ports.keys.isGivenToOthers(shareSpaceId, nextGeneration, people);
  }

  /** The server may still name people who were removed: it may not have heard of it. Fails if it goes on doing so. */
  async removeAgain(shareSpaceId: string): Promise<void> {
    const isFormer = await this.formerPeople(shareSpaceId);
    const find = async () =>
      (await this.details(shareSpaceId)).members.filter(
        ({ role, keyFingerprint }) => role !== "owner" && isFormer(keyFingerprint),
      );
    const named = await find();
    for (const member of named) await this.removeMember(member);
    if (named.length > 0 && (await find()).length > 0) throw new OwnerSharingError("new-key-refused");
  }

  /** Only the owner is in the share afterwards, and nobody can still come. */
  async removeEverybody(shareSpaceId: string): Promise<void> {
    const { members, invites, pendingInvites } = await this.load(shareSpaceId);
    for (const invite of pendingInvites) await this.cancelPendingInvite(invite);
    for (const invite of invites) await this.revokeInvite(invite);
    for (const member of members) if (member.role !== "owner") await this.removeMember(member);
  }

  /** Whoever has left by themselves gets no new key either, whatever the server says of them later. */
  async forgetAbsent(shareSpaceId: string): Promise<void> {
    const { people } = await this.entry(shareSpaceId);
    const absent = await this.absentOf(shareSpaceId, Object.keys(people));
    for (const email of absent) await this.forget(shareSpaceId, email);
    if (absent.length === 0) return;
    // The server may have heard only now of somebody who has just been invited.
    const stillAbsent = await this.absentOf(shareSpaceId, absent);
    for (const email of absent) {
      if (!stillAbsent.includes(email)) await this.letIn(shareSpaceId, email, people[email]!);
    }
  }

  /** Those whom the server has neither in the share nor invited. */
  private async absentOf(shareSpaceId: string, people: readonly string[]): Promise<readonly string[]> {
    const present = everybodyIn(await this.load(shareSpaceId)).map(({ email }) => email);
    return people.filter((email) => !present.includes(email));
  }

  async setMemberRole({ shareSpaceId, userId }: ShareMember, role: InviteeRole): Promise<void> {
    await this.call((shares, token) => shares.setShareMemberRole(token, { shareSpaceId, userId, role }));
  }

  /**
   * What the owner compares with what a member sees. A server that reads along has given the owner a key of its own, and
   * could name the member's now: what counts is the one that this vault remembers.
   */
  async memberKeys(member: ShareMember): Promise<MemberKeys> {
    const { people } = await this.entry(member.shareSpaceId);
    const { fingerprint: remembered = null } = ownValue(people, normalizeEmail(member.email)) ?? {};
    const named = await this.reviewMemberKey(member).then(
      ({ fingerprint }) => fingerprint,
      () => null,
    );
    return { remembered, named };
  }

  /** The key that a member has by the server's word, for the owner to confirm it. */
  async reviewMemberKey({ shareSpaceId, userId }: ShareMember): Promise<SharingPublicKey> {
    return (await this.call((shares, token) => shares.getShareMemberKey(token, shareSpaceId, userId))).publicKey;
  }

  confirmMemberKey({ shareSpaceId, email }: ShareMember, fingerprint: string): Promise<void> {
    return this.letIn(shareSpaceId, email, { fingerprint });
  }

  /**
   * Refuses to go on with keys that are neither the owner's own nor those of people whom the owner let in. Gives the
   * fingerprints of these people.
   */
  async approveMemberKeys(shareSpaceId: string, keys: readonly SharingPublicKey[]): Promise<readonly string[]> {
    const own = (await this.ownPublicKey()).fingerprint;
    const [known, isFormer] = [fingerprintsOf(await this.entry(shareSpaceId)), await this.formerPeople(shareSpaceId)];
    const others = keys.map(({ fingerprint }) => fingerprint).filter((fingerprint) => fingerprint !== own);
    if (others.some(isFormer)) throw new OwnerSharingError("member-removed");
    if (!others.every((fingerprint) => known.includes(fingerprint)))
      throw new OwnerSharingError("member-key-unconfirmed");
    return others;
  }

  /** The owner's own key as this device has opened it: the server could give another one. */
  async ownPublicKey(): Promise<SharingPublicKey> {
    const session = await this.ports.session.getSession();
    const userId = session?.userId ?? "";
    const handle = await this.ports.key.open(userId, null);
    handle.close();
    return toSharingPublicKeyRecord(handle, userId);
  }

  /** The share's folders as the vault knows them. */
  async rootsOf(shareSpaceId: string): Promise<OwnerShareEntry["roots"]> {
    return (await this.entry(shareSpaceId)).roots;
  }

  async details(shareSpaceId: string): Promise<ShareSpaceDetails> {
    return (await this.call((shares, token) => shares.getShareSpace(token, shareSpaceId))).details;
  }

  /** Has this device use the key that the share has now. Another device of the owner may have made it. */
  async requireKey({ shareSpace: { shareSpaceId, keyState }, roots }: ShareSpaceDetails): Promise<void> {
    const { keys } = this.ports;
    const { status, activeGeneration } = keyState;
    // A server that was set back says that the key has to be replaced, and that needs the old one.
    if (status === "active" && (await keys.isReplaced(shareSpaceId, activeGeneration))) {
      throw new OwnerSharingError("share-key-replaced");
    }
    if (await keys.on(shareSpaceId).has(activeGeneration)) return;
    for (const root of roots) if (await keys.install(root)) return;
    throw new OwnerSharingError("share-key-missing");
  }

  private async letIn(shareSpaceId: string, address: string, person: Partial<KnownPerson>): Promise<void> {
    const email = normalizeEmail(address);
    if (person.fingerprint !== undefined) await this.ports.shares.trustKey(email, person.fingerprint);
    const invited = { message: "", invitedAt: (this.ports.now ?? Date.now)() };
    await this.update(shareSpaceId, ({ people, ...entry }) => ({
      ...entry,
      people: { ...people, [email]: { ...(ownValue(people, email) ?? invited), ...person } },
    }));
  }

  /** A device that makes the next key may have taken them for gone, as long as the server hadn't heard of them. */
  private async keepIn(shareSpaceId: string, email: string, person: KnownPerson): Promise<void> {
    if (!ownValue((await this.entry(shareSpaceId)).people, email)) await this.letIn(shareSpaceId, email, person);
  }

  private forget(shareSpaceId: string, address: string): Promise<void> {
    return this.update(shareSpaceId, (entry) => {
      const { [normalizeEmail(address)]: _, ...people } = entry.people;
      return { ...entry, people };
    });
  }

  private update(shareSpaceId: string, change: (entry: OwnerShareEntry) => OwnerShareEntry): Promise<void> {
    return this.ports.shares.updateShare(shareSpaceId, (entry) => {
      if (!entry) throw new OwnerSharingError("local-mapping-missing");
      return change(entry);
    });
  }

  /** Tells keys of people who were in the share, and no longer are. */
  private async formerPeople(shareSpaceId: string): Promise<(fingerprint: string) => boolean> {
    const present = fingerprintsOf(await this.entry(shareSpaceId));
    const all = await this.ports.keys.everybody(shareSpaceId);
    return (fingerprint) => all.has(fingerprint) && !present.includes(fingerprint);
  }

  private async entry(shareSpaceId: string): Promise<OwnerShareEntry> {
    const entry = await this.ports.shares.find(shareSpaceId);
    if (!entry) throw new OwnerSharingError("local-mapping-missing");
    return entry;
  }

  private call<T>(call: (shares: AccountApiClient["shares"], token: string) => Promise<T>): Promise<T> {
    const { session, client } = this.ports;
    return session.withSession((token) => call(client.shares, token));
  }
}

/** Whoever the server has in a share, or invited. */
function everybodyIn({ members, invites, pendingInvites }: SharePeople) {
  const invited = invites.map(({ inviteeEmail: email, role }) => ({ email, role }));
  const all = [...members, ...pendingInvites, ...invited];
  return all.map(({ email, role }) => ({ email: normalizeEmail(email), role }));
}

/** Of everybody whom the owner let into a share. */
function fingerprintsOf({ people }: OwnerShareEntry): readonly string[] {
  return Object.values(people).flatMap(({ fingerprint }) => fingerprint ?? []);
}

/** Never half an emoji. */
function cut(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}
