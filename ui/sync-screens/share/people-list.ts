/*
 * Builds the rows of a share's people for its owner: members first, then invitations that still
 * wait for a key, then those already made. Buttons and selects hand their work to the caller's
 * run, which shows failures and then everybody anew, so the rows themselves keep no state between
 * changes. Removing a member and confirming a new key ask first, and nothing is changed unless the
 * owner agrees.
 */
import type { InviteeRole, ShareMember } from "../../../shared/account/share-records";
import { buildElement, type ElementChild } from "../../kit/build-element";
import { createButton, createSelect } from "../../kit/controls";
import type { MemberKeys, OwnerPeople, SharePeople } from "../../sync/share/owner-people";
import { confirmSharingChange, showSharingMessage } from "./ask";
import { ROLES } from "./roles";
import { securityCode } from "./security-code";

export interface PeopleChanges {
  readonly people: OwnerPeople;
  /** Shows by what members know that the folder is really the owner's. */
  showFolderCode(): Promise<void>;
  /** Makes a change, shows what went wrong, and then everybody anew. */
  run(change: () => Promise<unknown>): Promise<void>;
}

/** Everybody who is in a share, or asked to be, with what the owner can do about it. */
export function peopleList(
  { members, pendingInvites, invites }: SharePeople,
  changes: PeopleChanges,
  /** Those who wait for the owner to confirm their key. */
  withNewKey: readonly string[],
): readonly HTMLElement[] {
  const { people, run } = changes;
  // The work comes as a function, so nothing is cancelled until the click. The two kinds of
  // invitation need different calls, which is why each row passes its own.
  const cancel = (email: string, work: () => Promise<unknown>) =>
    createButton({
      label: "Cancel",
      small: true,
      attributes: { "aria-label": `Cancel the invitation of ${email}` },
      onClick: () => void run(work),
    });
  return [
    ...members.map((member) => memberRow(member, changes)),
    ...pendingInvites.map((invite) =>
      shareRow(
        invite.email,
        `${ROLES[invite.role]} · ${withNewKey.includes(invite.email) ? "Has a new key. Add them again to confirm it" : "Waiting for them to set up"}`,
        cancel(invite.email, () => people.cancelPendingInvite(invite)),
      ),
    ),
    ...invites.map((invite) =>
      shareRow(
        invite.inviteeEmail,
        `${ROLES[invite.role]} · ${invite.awaitingApproval ? "Waiting for approval" : "Invited"}`,
        cancel(invite.inviteeEmail, () => people.revokeInvite(invite)),
      ),
    ),
  ];
}

function memberRow(member: ShareMember, { people, run, showFolderCode }: PeopleChanges): HTMLElement {
  const { email, role } = member;
  // The owner's row ends here, without a select or a remove button. ROLES has no entry for an
  // owner, so the select below could not show that role.
  if (role === "owner") {
    const code = createButton({
      label: "Folder’s code",
      kind: "quiet",
      small: true,
      onClick: () => void run(showFolderCode),
    });
    return shareRow(email, "Owner", buildElement("div", { class: "share-person-acts" }, code));
  }
  const access = createSelect({
    choices: Object.entries(ROLES),
    value: role,
    label: `Access for ${email}`,
    // The choices are the keys of ROLES, which is why the chosen string can be taken as an
    // InviteeRole.
    onChoose: (chosen) =>
      void run(() =>
        people.setMemberRole(member, chosen as InviteeRole).catch((error: unknown) => {
          // The select already shows the new choice when the change fails. It goes back to the
          // role that still holds, and the error is thrown on so that run can show it.
          access.value = role;
          throw error;
        }),
      ),
  });
  const code = createButton({
    label: "Security code",
    kind: "quiet",
    small: true,
    attributes: { "aria-label": `Security code of ${email}` },
    onClick: () =>
      void run(async () => {
        // The keys are asked for at the click, inside run, so that a failed request is shown like
        // any other.
        showSharingMessage(`Security code for ${email}`, describeKeys(await people.memberKeys(member)));
      }),
  });
  const remove = createButton({
    label: "Remove",
    kind: "quiet",
    small: true,
    attributes: { "aria-label": `Remove ${email}` },
    onClick: async () => {
      const isSure = await confirmSharingChange({
        heading: `Remove ${email}?`,
        message: "They lose access straight away, but keep anything they already have.",
        confirmText: "Remove",
      });
      // A declined question ends here, without a call to run and so without the list being shown
      // anew.
      if (isSure) await run(() => people.removeMember(member));
    },
  });
  const confirm = createButton({
    label: "Confirm new key",
    kind: "primary",
    small: true,
    attributes: { "aria-label": `Confirm new key of ${email}` },
    onClick: () => void run(() => confirmKey()),
  });
  // The confirm button is added only where keyStale is exactly true. A missing flag counts as no
  // new key.
  const acts = buildElement("div", { class: "share-person-acts" }, code, remove, member.keyStale === true && confirm);
  return shareRow(email, null, access, acts);

  async function confirmKey(): Promise<void> {
    // The fingerprint that the owner is shown is the same one that is handed on for confirming.
    // Reading it again after the question could confirm a key that nobody has compared.
    const { fingerprint } = await people.reviewMemberKey(member);
    const isConfirmed = await confirmSharingChange({
      heading: `Confirm ${email}’s new key`,
      message: `They replaced their key, which is normal after a password reset. Check with them outside Quimbel if this is unexpected. Confirming replaces this share’s key for everyone, and members reconnect once it finishes. New security code: ${securityCode(fingerprint)}`,
      confirmText: "Confirm",
      danger: false,
    });
    if (!isConfirmed) return;
    await people.confirmMemberKey(member, fingerprint);
  }
}

/**
 * Tells three cases apart: no remembered key, a remembered key that the server doesn't contradict,
 * and two keys that differ. The code to compare comes from the remembered key, never from the
 * server's alone.
 */
function describeKeys({ remembered, named }: MemberKeys): string {
  if (remembered === null) {
    return "You never gave them a key of this folder, although the account server names them as a member. Ask whoever runs the server.";
  }
  const code = `${securityCode(remembered)}. To check you have the right person, compare this with what they see, outside Quimbel.`;
  // With no key named by the server there is nothing to hold against the remembered one, so the
  // plain code is enough.
  if (named === null || named === remembered) return code;
  return `${code} The account server names another one now: ${securityCode(named)}. That is right only if they have set up a new sharing key. Otherwise, somebody else may be reading along: remove them from the folder.`;
}

/** Somebody or something of a share, with what can be done about it. */
export function shareRow(title: string, note: string | null, ...controls: ElementChild[]): HTMLElement {
  // Without a note, the row has just its title and the controls, as for members whose select
  // already tells their role.
  return buildElement("li", { class: "share-person" }, [
    buildElement("span", { class: "share-person-text" }, [
      buildElement("strong", { text: title }),
      note !== null && buildElement("span", { class: "share-person-note", text: note }),
    ]),
    ...controls,
  ]);
}
