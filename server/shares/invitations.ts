/*
 * Gets people into a share by way of the owner. The owner's calls first pass `shares.own`, those
 * of the invited person pass `receivedInvite`. Somebody with a sharing key gets an invitation that
 * carries the wrapped share key. For somebody without one, only the address and the role are kept,
 * until the owner's device can call `create`. Changes to what is stored run inside
 * `shares.change`. E-mails follow after it, and only where the address had no open entry before.
 * `accept` turns an invitation into a membership.
 */
import { isEmail } from "../../shared/account/checks";
import { normalizeEmail } from "../../shared/account/credentials";
import { ACCOUNT_LIMITS, LIFETIMES } from "../../shared/account/limits";
import type { NewPendingInvite, NewShareInvite } from "../../shared/account/share-calls";
import type {
  CallerShareWrapping,
  PendingShareInvite,
  ShareInvite,
  ShareKeyEnvelope,
  ShareSpaceInvite,
  SharingPublicKey,
} from "../../shared/account/share-records";
import { Tries } from "../accounts/tries";
import { CallError } from "../call-error";
import { invitationMail, type SendMail } from "../mail/mail";
import { randomText, type World } from "../ports";
import type { AccountRecords } from "../records/account-records";
import type { InviteRecords, KnownInvite } from "../records/invite-records";
import type { ShareRecords } from "../records/share-records";
import type { Shares } from "./shares";
import type { SharingKeys } from "./sharing-keys";
import { toInvite } from "./views";

const HOUR = 60 * 60_000;
const DAY = 24 * HOUR;

export interface InvitationsOptions {
  readonly records: InviteRecords;
  readonly accounts: AccountRecords;
  readonly shareRecords: ShareRecords;
  readonly shares: Shares;
  readonly keys: SharingKeys;
  readonly world: World;
  readonly sendMail: SendMail;
  /** Where people reach the server. */
  readonly address: string;
}

/** How somebody gets into a share: the owner asks them, with the key wrapped for them alone, and they accept. */
export class Invitations {
  private readonly records: InviteRecords;
  /** Owners' devices ask again and again for those who have no key yet. Nobody needs to try out long lists. */
  private readonly lookUps: Tries;
  /**
   * Counted by the owner's id, so it spans all the shares of one owner.
   */
  private readonly mailsFrom: Tries;
  /** Apart from those of accounts: nobody can use up what somebody needs for a new password. */
  private readonly mailsTo: Tries;

  /**
   * Per key that is counted: 1000 look-ups an hour for a caller, 100 e-mails a day from an owner
   * and 5 an hour to an address.
   */
  constructor(private readonly options: InvitationsOptions) {
    this.records = options.records;
    this.lookUps = new Tries({ most: 1000, withinMs: HOUR }, options.world);
    this.mailsFrom = new Tries({ most: 100, withinMs: DAY }, options.world);
    this.mailsTo = new Tries({ most: 5, withinMs: HOUR }, options.world);
  }

  /** The key of whoever has an address, to wrap for. */
  inviteeKey(userId: string, shareId: string, address: string): SharingPublicKey {
    const { shares, accounts, keys } = this.options;
    // Comes before the count, so that only somebody who owns the share gets as far as a look-up.
    shares.own(userId, shareId);
    // What `check` returns isn't used, so it can refuse only by throwing. The look-up is then
    // counted whether or not it finds somebody.
    this.lookUps.check(userId);
    this.lookUps.count(userId);
    const invitee = accounts.byEmail(normalizeEmail(address));
    // An account alone isn't enough: a key that was marked as lost isn't "ready", and nobody
    // should wrap for it. An unknown address and an account without a usable key get the same
    // answer.
    const isReady = invitee !== undefined && keys.state(invitee.userId) === "ready";
    const key = isReady ? keys.publicKey(invitee.userId) : undefined;
    if (!key) throw new CallError("not_found", "Nobody with this address can take part in shared folders yet.");
    return key;
  }

  list(userId: string, shareId: string): readonly ShareSpaceInvite[] {
    this.options.shares.own(userId, shareId);
    return this.records.openInvitesOf(shareId, this.now()).map(toInvite);
  }

  /** Takes the place of an older invitation for the same person. */
  create(userId: string, shareId: string, invite: NewShareInvite): ShareSpaceInvite {
    const { shares, keys, accounts } = this.options;
    const { generation } = shares.own(userId, shareId);
    const { inviteeUserId: inviteeId, role, wrapping, sealedNote } = invite;
    const email = accounts.byId(inviteeId)?.email ?? "";
    // Refuses a key that was wrapped for another person, another share or another generation than
    // the present one, before anything is stored.
    keys.checkEnvelope(wrapping, { userId: inviteeId, shareId, generation });
    this.requirePlaceFor(shareId, email);
    const now = this.now();
    // Has to be read before the change: afterwards the new invitation itself would make the
    // address known, and no e-mail would ever go out.
    const isKnown = this.isInvited(shareId, email);
    const inviteId = randomText(this.options.world, 15);
    // Revoking the older invitation, dropping the pending entry and adding the new one belong
    // together. Otherwise the same person could hold two open invitations with different roles or
    // keys.
    shares.change(shareId, () => {
      for (const older of this.records.openInvitesOf(shareId, now)) {
        if (older.inviteeId === inviteeId) this.records.resolve(older.inviteId, "revoked", now);
      }
      this.records.removePendingFor(shareId, email);
      // `expiresAt` is kept between one day and `LIFETIMES.invitation` from now. A device that
      // sends 0 gets `now + DAY`, and one that sends a date years ahead gets `now +
      // LIFETIMES.invitation`.
      this.records.addInvite({
        inviteId,
        shareId,
        inviteeId,
        role,
        state: "pending",
        wrapping: JSON.stringify(wrapping),
        sealedNote,
        // The device's clock may be wrong.
        expiresAt: Math.min(Math.max(invite.expiresAt, now + DAY), now + LIFETIMES.invitation),
        createdAt: now,
        resolvedAt: null,
      });
    });
    if (!isKnown) this.tell(userId, email);
    return toInvite(this.records.invite(inviteId)!);
  }

  /** Until it was accepted, an invitation can be taken back. */
  revoke(userId: string, shareId: string, inviteId: string): void {
    this.options.shares.own(userId, shareId);
    const invite = this.records.invite(inviteId);
    // An unknown id and the id of another share's invitation get the same answer, as `undefined`
    // differs from `shareId` too.
    if (invite?.shareId !== shareId) throw new CallError("not_found", "There is no such invitation.");
    if (invite.state === "accepted") throw new CallError("state_changed", "This invitation was accepted already.");
    // One that was revoked or declined before stays as it is, so a repeated call does no harm.
    if (invite.state === "pending") this.resolve(invite, "revoked");
  }

  listPending(userId: string, shareId: string): readonly PendingShareInvite[] {
    this.options.shares.own(userId, shareId);
    return this.records.pendingOf(shareId, this.now());
  }

  /** Remembers whom the owner's device is to invite once they have a key. */
  addPending(userId: string, shareId: string, { email: address, role }: NewPendingInvite): PendingShareInvite {
    const { shares, world } = this.options;
    shares.own(userId, shareId);
    const email = normalizeEmail(address);
    if (!isEmail(email)) throw new CallError("email_invalid", "This is no e-mail address.");
    this.requirePlaceFor(shareId, email);
    const createdAt = this.now();
    // No date comes from the device here, so nothing has to be bounded.
    const expiresAt = createdAt + LIFETIMES.invitation;
    const pendingInviteId = randomText(world, 15);
    const pending = { pendingInviteId, shareSpaceId: shareId, email, role, expiresAt, createdAt };
    const isKnown = this.isInvited(shareId, email);
    shares.change(shareId, () => this.records.putPending(pending));
    if (!isKnown) this.tell(userId, email);
    return pending;
  }

  removePending(userId: string, shareId: string, pendingId: string): void {
    this.options.shares.own(userId, shareId);
    this.options.shares.change(shareId, () => this.records.removePending(shareId, pendingId));
  }

  /** What somebody was invited to, the newest first. */
  received(userId: string): readonly ShareInvite[] {
    const { shareRecords, accounts } = this.options;
    return this.records.openInvitesFor(userId, this.now(), ACCOUNT_LIMITS.maxShareListItems).map((invite) => {
      const { inviteId, shareId, role, expiresAt, createdAt, sealedNote } = invite;
      // Relies on the share and its owner's account being there for as long as an invitation to it
      // is open.
      const ownerEmail = accounts.byId(shareRecords.share(shareId)!.userId)!.email;
      return { inviteId, shareSpaceId: shareId, ownerEmail, role, expiresAt, createdAt, sealedNote };
    });
  }

  /**
   * The order of the checks decides the answer. A repeated call by somebody who is in the share
   * gets its wrapping again. An accepted invitation whose membership is gone counts as no longer
   * good, so it can't be used to come back.
   */
  accept(userId: string, inviteId: string): CallerShareWrapping {
    const { shares } = this.options;
    const invite = this.receivedInvite(userId, inviteId);
    const { shareId, role, state, wrapping } = invite;
    const joined = shares.find(userId, shareId);
    // The answer got lost on its way.
    if (state === "accepted" && joined) return shares.wrapping(userId, shareId);
    if (state !== "pending") throw new CallError("invite_revoked", "This invitation is no longer good.");
    // The very millisecond of `expiresAt` is already too late.
    if (invite.expiresAt <= this.now()) throw new CallError("invite_expired", "This invitation has expired.");
    if (joined) throw new CallError("membership_conflict", "You are in this share already.");
    // While a new key is due or under way, the wrapping in the invitation is for the key that is
    // about to go. A new member would also upset the rotation, which completes only with one
    // wrapping for each member.
    if (this.options.shareRecords.share(shareId)!.status !== "active") {
      throw new CallError("state_changed", "The shared folder is getting a new key. Please try again in a minute.");
    }
    // Both in one change, so that an invitation isn't used up without a membership, nor a
    // membership given while the invitation stays open.
    shares.change(shareId, () => {
      this.records.resolve(inviteId, "accepted", this.now());
      shares.addMember(shareId, userId, role, JSON.parse(wrapping) as ShareKeyEnvelope);
    });
    return shares.wrapping(userId, shareId);
  }

  decline(userId: string, inviteId: string): void {
    const invite = this.receivedInvite(userId, inviteId);
    if (invite.state === "pending") this.resolve(invite, "declined");
  }

  /** One e-mail is enough, however often the owner's device sends the invitation anew. */
  private tell(ownerId: string, email: string): void {
    const { accounts, sendMail, address } = this.options;
    // An owner's try isn't spent where the address has had its share already. When either is used
    // up, the e-mail is left out without an error, and the invitation stands all the same.
    if (!this.mailsTo.take(email) || !this.mailsFrom.take(ownerId)) return;
    sendMail(invitationMail(email, address, accounts.byId(ownerId)!.email));
  }

  private isInvited(shareId: string, email: string): boolean {
    return this.invited(shareId).some((invite) => invite.email === email);
  }

  /**
   * Both kinds hold a place in the share and count as having been told by e-mail.
   */
  private invited(shareId: string): readonly { readonly email: string }[] {
    return [...this.records.openInvitesOf(shareId, this.now()), ...this.records.pendingOf(shareId, this.now())];
  }

  /**
   * Looks only at whom the invitation is for. Its state and its expiry are for the callers to
   * check.
   */
  private receivedInvite(userId: string, inviteId: string): KnownInvite {
    const invite = this.records.invite(inviteId);
    if (!invite) throw new CallError("not_found", "There is no such invitation.");
    if (invite.inviteeId !== userId) throw new CallError("invitee_mismatch", "This invitation is for somebody else.");
    return invite;
  }

  private resolve({ inviteId, shareId }: KnownInvite, state: "revoked" | "declined"): void {
    this.options.shares.change(shareId, () => this.records.resolve(inviteId, state, this.now()));
  }

  /** Everybody who might come has a place, so that nobody finds the share full. */
  private requirePlaceFor(shareId: string, email: string): void {
    const members = this.options.shareRecords.members(shareId);
    if (members.some((member) => member.email === email)) {
      throw new CallError("membership_conflict", "This person is in the share already.");
    }
    // Entries for the same address don't count, so an invitation can be renewed when the share is
    // full. Members and others together must stay below the limit: at one less there is still a
    // place, at the limit there is none.
    const others = this.invited(shareId).filter((invite) => invite.email !== email);
    if (members.length + others.length < ACCOUNT_LIMITS.maxShareListItems) return;
    throw new CallError("forbidden", `A share has room for ${ACCOUNT_LIMITS.maxShareListItems} people.`);
  }

  private now(): number {
    return this.options.world.now();
  }
}
