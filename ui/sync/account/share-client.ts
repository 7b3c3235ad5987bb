/*
 * Gives each call about shared folders a typed method, which sorts its arguments into ids for the
 * path, a query and a JSON body and leaves the rest to `sendCall`. The client keeps no session,
 * key or answer between calls: the token comes with each one, and failures reach the caller as
 * rejected promises. The order of calls that belong together, as in a key rotation, is up to the
 * caller.
 */
import type {
  CompletedKeyRotation,
  KeyRotationStart,
  NewPendingInvite,
  NewShareInvite,
  NewShareRoot,
  NewShareSpace,
  Page,
  RegisteredSharingKey,
} from "../../../shared/account/share-calls";
import type {
  CallerShareWrapping,
  InviteeRole,
  PendingShareInvite,
  ShareInvite,
  ShareKeyEnvelope,
  ShareKeyRotationPreparation,
  ShareKeyState,
  ShareMember,
  ShareSpace,
  ShareSpaceDetails,
  ShareSpaceInvite,
  ShareWorkspaceControl,
  SharingKeyBundle,
  SharingPublicKey,
} from "../../../shared/account/share-records";
import type { HttpRequester } from "./http-requester";
import { sendCall } from "./send-call";

/**
 * Lets a method take the share's id and the body as one object. The methods split the id off
 * again, because it belongs in the path.
 */
type InShare<Body> = Body & { readonly shareSpaceId: string };
type PublicKeyAnswer = { readonly publicKey: SharingPublicKey };

/**
 * Both ids are needed to name a member, as the same user may be in several shares.
 */
export interface MemberId {
  readonly shareSpaceId: string;
  readonly userId: string;
}

/** How somebody is in a share, with its key as only they can open it. */
export interface OwnShareWrapping extends Pick<ShareMember, "shareSpaceId" | "membershipState" | "role" | "joinedAt"> {
  readonly keyState: ShareKeyState;
  readonly wrapping: ShareKeyEnvelope;
}

/** The calls of the account server that concern shared folders. Each takes the session's token first. */
export class ShareApiClient {
  /**
   * Only `request` is asked for, so that any object with this method will do in place of a whole
   * `HttpRequester`.
   */
  constructor(private readonly http: Pick<HttpRequester, "request">) {}

  fetchAccountSharingKeyBundle(token: string): Promise<RegisteredSharingKey> {
    return sendCall(this.http, "fetchAccountSharingKeyBundle", { token });
  }

  registerAccountSharingKeyBundle(token: string, bundle: SharingKeyBundle): Promise<RegisteredSharingKey> {
    return sendCall(this.http, "registerAccountSharingKeyBundle", { token, body: { bundle } });
  }

  /**
   * Sends the same body as `registerAccountSharingKeyBundle`. Only the name of the call differs,
   * and by it the table decides on method and path.
   */
  replaceAccountSharingKeyBundle(token: string, bundle: SharingKeyBundle): Promise<RegisteredSharingKey> {
    return sendCall(this.http, "replaceAccountSharingKeyBundle", { token, body: { bundle } });
  }

  /**
   * The share goes out whole as the body, without ids for the path.
   */
  createShareSpace(token: string, share: NewShareSpace): Promise<null> {
    return sendCall(this.http, "createShareSpace", { token, body: share });
  }

  /**
   * Whatever is left beside the id becomes the body, including properties that the type doesn't
   * know but the object has at run time. Callers should build the object from just what the server
   * may get. This holds for the other methods that spread their rest into the body, too.
   */
  addShareRoot(token: string, { shareSpaceId, ...root }: InShare<NewShareRoot>): Promise<null> {
    return sendCall(this.http, "addShareRoot", { token, ids: { shareSpaceId }, body: root });
  }

  removeShareRoot(token: string, shareSpaceId: string, rootScopeId: string): Promise<null> {
    return sendCall(this.http, "removeShareRoot", { token, ids: { shareSpaceId, rootScopeId } });
  }

  deleteShareSpace(token: string, shareSpaceId: string): Promise<null> {
    return sendCall(this.http, "deleteShareSpace", { token, ids: { shareSpaceId } });
  }

  /**
   * Gives a single page, so a caller who wants the whole list has to ask again with a further
   * cursor. A null cursor has no value and is left out of the query.
   */
  listShareSpaces(token: string, cursor: string | null): Promise<Page<"shareSpaces", ShareSpace>> {
    return sendCall(this.http, "listShareSpaces", { token, query: { cursor } });
  }

  getShareSpace(token: string, shareSpaceId: string): Promise<{ readonly details: ShareSpaceDetails }> {
    return sendCall(this.http, "getShareSpace", { token, ids: { shareSpaceId } });
  }

  listShareMembers(token: string, shareSpaceId: string, cursor: string | null): Promise<Page<"members", ShareMember>> {
    return sendCall(this.http, "listShareMembers", { token, ids: { shareSpaceId }, query: { cursor } });
  }

  /**
   * Paged like the members. `listPendingShareInvites` takes no cursor and asks just once.
   */
  listShareInvites(
    token: string,
    shareSpaceId: string,
    cursor: string | null,
  ): Promise<Page<"invites", ShareSpaceInvite>> {
    return sendCall(this.http, "listShareInvites", { token, ids: { shareSpaceId }, query: { cursor } });
  }

  getShareWorkspaceControl(token: string, shareSpaceId: string): Promise<ShareWorkspaceControl> {
    return sendCall(this.http, "getShareWorkspaceControl", { token, ids: { shareSpaceId } });
  }

  /** The key of a share, as it was wrapped for whoever asks, and how they are in it. */
  async getCallerShareWrapping(token: string, shareSpaceId: string): Promise<OwnShareWrapping> {
    const answer = await sendCall(this.http, "getCallerShareWrapping", { token, ids: { shareSpaceId } });
    const { shareSpace, member, wrapping } = answer;
    const { membershipState, role, joinedAt } = member;
    const { shareSpaceId: id, keyState } = shareSpace;
    // The fields are named one by one, so that anything else in the answer is dropped. A new field
    // of `OwnShareWrapping` has to be added here as well.
    return { shareSpaceId: id, membershipState, role, joinedAt, keyState, wrapping };
  }

  getShareMemberKey(token: string, shareSpaceId: string, userId: string): Promise<PublicKeyAnswer> {
    return sendCall(this.http, "getShareMemberKey", { token, ids: { shareSpaceId, userId } });
  }

  /** Fails with an `AccountNotFoundError` while nobody with this address has a sharing key. */
  resolveShareInviteeKey(token: string, { shareSpaceId, email }: InShare<{ email: string }>): Promise<PublicKeyAnswer> {
    // The email address travels in the body and not in the path, unlike the ids.
    return sendCall(this.http, "resolveShareInviteeKey", { token, ids: { shareSpaceId }, body: { email } });
  }

  createShareInvite(
    token: string,
    { shareSpaceId, ...invite }: InShare<NewShareInvite>,
  ): Promise<{ readonly invite: ShareSpaceInvite }> {
    return sendCall(this.http, "createShareInvite", { token, ids: { shareSpaceId }, body: invite });
  }

  /**
   * Takes the id of an invite, whereas `deletePendingShareInvite` takes that of a pending one.
   * Both are plain strings, so the compiler doesn't notice when they are mixed up.
   */
  revokeShareInvite(token: string, shareSpaceId: string, inviteId: string): Promise<null> {
    return sendCall(this.http, "revokeShareInvite", { token, ids: { shareSpaceId, inviteId } });
  }

  createPendingShareInvite(
    token: string,
    { shareSpaceId, ...invite }: InShare<NewPendingInvite>,
  ): Promise<PendingShareInvite> {
    return sendCall(this.http, "createPendingShareInvite", { token, ids: { shareSpaceId }, body: invite });
  }

  listPendingShareInvites(
    token: string,
    shareSpaceId: string,
  ): Promise<{ readonly pendingInvites: readonly PendingShareInvite[] }> {
    return sendCall(this.http, "listPendingShareInvites", { token, ids: { shareSpaceId } });
  }

  deletePendingShareInvite(token: string, shareSpaceId: string, pendingInviteId: string): Promise<null> {
    return sendCall(this.http, "deletePendingShareInvite", { token, ids: { shareSpaceId, pendingInviteId } });
  }

  listReceivedShareInvites(token: string): Promise<{ readonly invites: readonly ShareInvite[] }> {
    return sendCall(this.http, "listReceivedShareInvites", { token });
  }

  /**
   * The invite's id is enough, without that of the share. The answer goes out as it came, while
   * `getCallerShareWrapping` picks fields from its own.
   */
  acceptShareInviteById(token: string, inviteId: string): Promise<CallerShareWrapping> {
    return sendCall(this.http, "acceptShareInviteById", { token, ids: { inviteId } });
  }

  declineShareInvite(token: string, inviteId: string): Promise<null> {
    return sendCall(this.http, "declineShareInvite", { token, ids: { inviteId } });
  }

  /**
   * Names no user: the session's token alone tells the server who is leaving. To take out somebody
   * by id there is `removeShareMember`.
   */
  leaveShareSpace(token: string, shareSpaceId: string): Promise<null> {
    return sendCall(this.http, "leaveShareSpace", { token, ids: { shareSpaceId } });
  }

  /**
   * Here the rest goes the other way: the role is the body, and what remains are the ids for the
   * path.
   */
  setShareMemberRole(token: string, { role, ...ids }: MemberId & { readonly role: InviteeRole }): Promise<null> {
    return sendCall(this.http, "setShareMemberRole", { token, ids, body: { role } });
  }

  removeShareMember(token: string, { shareSpaceId, userId }: MemberId): Promise<null> {
    return sendCall(this.http, "removeShareMember", { token, ids: { shareSpaceId, userId } });
  }

  getShareKeyRotationPreparation(token: string, shareSpaceId: string): Promise<ShareKeyRotationPreparation> {
    return sendCall(this.http, "getShareKeyRotationPreparation", { token, ids: { shareSpaceId } });
  }

  /**
   * Resolves to null, so nothing that `completeShareKeyRotation` needs comes from here. The caller
   * has to keep its own rotation data between the two calls.
   */
  beginShareKeyRotation(token: string, { shareSpaceId, ...start }: InShare<KeyRotationStart>): Promise<null> {
    return sendCall(this.http, "beginShareKeyRotation", { token, ids: { shareSpaceId }, body: start });
  }

  /**
   * The id must be that of the share whose rotation was begun. Nothing here remembers it or
   * compares the two.
   */
  completeShareKeyRotation(token: string, { shareSpaceId, ...rotation }: InShare<CompletedKeyRotation>): Promise<null> {
    return sendCall(this.http, "completeShareKeyRotation", { token, ids: { shareSpaceId }, body: rotation });
  }
}
