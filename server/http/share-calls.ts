/*
 * Connects the names of the share calls to the services in the core that carry them out. Each
 * handler calls caller() for itself and gives the user id to its service as the first argument, so
 * the service knows who is asking. The other arguments come from the ids, the query or the body.
 * Some results go back as the service gave them, others are put under a name such as `details` or
 * `invite`. The handlers keep nothing between two calls.
 */
import type { SHARE_CALLS } from "../../shared/account/share-calls";
import type { ServerCore } from "../server-core";
import type { Handlers } from "./call-request";

/** What the calls of shared folders do. */
export function createShareCallHandlers(core: ServerCore): Handlers<keyof typeof SHARE_CALLS> {
  const { accounts, sharingKeys, shares, invitations, rotations } = core;
  return {
    fetchAccountSharingKeyBundle: ({ caller }) => sharingKeys.own(caller().userId),
    registerAccountSharingKeyBundle: ({ caller, body }) => sharingKeys.register(caller().userId, body.bundle),
    // Goes to `shares`, unlike the two calls above, which go to `sharingKeys`.
    replaceAccountSharingKeyBundle: ({ caller, body }) => shares.replaceSharingKey(caller().userId, body.bundle),

    listShareSpaces: ({ caller, query }) => shares.list(caller().userId, query.get("cursor")),
    createShareSpace: ({ caller, body }) => shares.create(caller().userId, body),
    // What is put into an object like this has to be a finished value: awaiting the object
    // wouldn't await a promise inside it.
    getShareSpace: ({ caller, ids }) => ({ details: shares.details(caller().userId, ids.shareSpaceId) }),
    deleteShareSpace: ({ caller, ids }) => shares.remove(caller().userId, ids.shareSpaceId),
    addShareRoot: ({ caller, ids, body }) => shares.addRoot(caller().userId, ids.shareSpaceId, body),
    removeShareRoot: ({ caller, ids }) => shares.removeRoot(caller().userId, ids.shareSpaceId, ids.rootScopeId),
    getShareWorkspaceControl: ({ caller, ids }) => shares.control(caller().userId, ids.shareSpaceId),
    getCallerShareWrapping: ({ caller, ids }) => shares.wrapping(caller().userId, ids.shareSpaceId),

    // A share never has more people than one page.
    listShareMembers: ({ caller, ids }) => ({
      members: shares.members(caller().userId, ids.shareSpaceId),
      nextCursor: null,
    }),
    // Two user ids go in here: first that of the caller, later `ids.userId`, the member whose role
    // changes. Keep their order, also in the calls below that name a member.
    setShareMemberRole: ({ caller, ids, body }) =>
      shares.setRole(caller().userId, ids.shareSpaceId, ids.userId, body.role),
    removeShareMember: ({ caller, ids }) => shares.removeMember(caller().userId, ids.shareSpaceId, ids.userId),
    getShareMemberKey: ({ caller, ids }) => ({
      publicKey: shares.memberKey(caller().userId, ids.shareSpaceId, ids.userId),
    }),
    leaveShareSpace: ({ caller, ids }) => shares.leave(caller().userId, ids.shareSpaceId),

    resolveShareInviteeKey: ({ caller, ids, body }) => ({
      publicKey: invitations.inviteeKey(caller().userId, ids.shareSpaceId, body.email),
    }),
    // No cursor is read and `nextCursor` is always null, so the whole list has to fit into this
    // one answer.
    listShareInvites: ({ caller, ids }) => ({
      invites: invitations.list(caller().userId, ids.shareSpaceId),
      nextCursor: null,
    }),
    createShareInvite: ({ caller, ids, body }) => ({
      invite: invitations.create(caller().userId, ids.shareSpaceId, body),
    }),
    revokeShareInvite: ({ caller, ids }) => invitations.revoke(caller().userId, ids.shareSpaceId, ids.inviteId),
    listPendingShareInvites: ({ caller, ids }) => ({
      pendingInvites: invitations.listPending(caller().userId, ids.shareSpaceId),
    }),
    createPendingShareInvite: ({ caller, ids, body }) =>
      invitations.addPending(caller().userId, ids.shareSpaceId, body),
    deletePendingShareInvite: ({ caller, ids }) =>
      invitations.removePending(caller().userId, ids.shareSpaceId, ids.pendingInviteId),

    listReceivedShareInvites: ({ caller }) => ({ invites: invitations.received(caller().userId) }),
    acceptShareInviteById: ({ caller, ids }) => {
      // Comes before accept, so that a throw here leaves the invitation untouched. It takes the
      // whole caller and not just the id, and its result isn't looked at. Declining has no such
      // condition.
      accounts.requireSync(caller());
      return invitations.accept(caller().userId, ids.inviteId);
    },
    declineShareInvite: ({ caller, ids }) => invitations.decline(caller().userId, ids.inviteId),

    // A rotation takes separate requests: prepare takes no body, while begin and complete each
    // send one. Whatever links them is kept by `rotations`, not here.
    getShareKeyRotationPreparation: ({ caller, ids }) => rotations.prepare(caller().userId, ids.shareSpaceId),
    beginShareKeyRotation: ({ caller, ids, body }) => rotations.begin(caller().userId, ids.shareSpaceId, body),
    completeShareKeyRotation: ({ caller, ids, body }) => rotations.complete(caller().userId, ids.shareSpaceId, body),
  };
}
