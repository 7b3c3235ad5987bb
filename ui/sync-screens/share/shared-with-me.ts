/*
 * Shows a dialog with the offers made to this account, the shares that it is in, and the open copy
 * of a share that it is in no more. `load` gathers all of this, draws it if it differs from what
 * is there, and plans the next quiet look. Actions on the rows either close the dialog for the
 * invitation dialog, open a folder, or go through `change`, which loads again afterwards. Loads
 * can overlap, so each takes a number and only the latest may draw. `removeEndedCopy` also serves
 * callers outside the dialog.
 */
import type { ShareSpace } from "../../../shared/account/share-records";
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showConfirmDialog } from "../../kit/dialogs";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import { whenReleased } from "../../kit/pressed";
import { showToast } from "../../kit/toast";
import type { SharingKeyStatus } from "../../sync/share/account-sharing-key";
import type { SharedOffer } from "../../sync/share/recipient-sharing-manager";
import { describeUnsent } from "./held-back";
import { type FolderHere, type InviteContext, openShareInviteModal, type SharesHere } from "./invite-dialog";
import { endOfferNotices } from "./offer-notices";
import { ROLES } from "./roles";
import "../dialogs.css";
import "./share.css";

/**
 * Counted from the end of a look, not from its start, so a slow server isn't asked again while it
 * is still answering.
 */
const LOOK_MS = 10_000;

/** What others share with this account: invitations, and the shares that it is in. */
export function openSharedWithMeDialog(context: InviteContext): void {
  endOfferNotices();
  const shell = createModalShell({ testIdPrefix: "shared-with-me" });
  shell.titleEl.textContent = "Shared with me";
  const place = createButton({
    label: "Change shares folder",
    onClick: async () => {
      // Without one, the next share asks anyway.
      await context.here.forgetPlace().catch((error: unknown) => console.warn("[sync]", error));
      showToast({
        message: "You will choose a new folder the next time you add a share. Existing shares stay where they are.",
      });
    },
  });
  const done = createButton({ label: "Done", onClick: () => shell.close() });
  shell.footer.append(place, done);
  // “Done” holds the focus while the lists load. Afterwards it moves to the first “Accept”, but
  // only if the person hasn't gone elsewhere in the meantime.
  done.focus();
  void new SharedWithMe(shell, context).load().then(() => {
    if (document.activeElement === done) shell.body.querySelector<HTMLElement>(".kit-button--primary")?.focus();
  });
}

/** The e-mail about an invitation comes before the invitation itself, which a device of its sender brings. */
const HOW_INVITATIONS_COME: Partial<Record<SharingKeyStatus, string>> = {
  unverified: "Invitations arrive once you have confirmed your e-mail address. The link is in the e-mail you got.",
  "not-registered": "Invitations arrive once you have set up sharing under Settings → Sharing.",
  ready: "An invitation that you got an e-mail about arrives here within minutes while its sender is online.",
};

/**
 * A membership together with what this device knows of it. Without `folder` the row offers to add
 * the share instead of opening it.
 */
interface ShareHere extends ShareSpace {
  readonly name: string;
  /** Where it lies, if it is on this device. */
  readonly folder?: FolderHere;
}

class SharedWithMe {
  /**
   * Progress and hints go here, failures into the element below, whose role "alert" makes screen
   * readers speak at once.
   */
  private readonly status = buildElement("p", { class: "sync-dialog-hint", role: "status" });
  private readonly error = buildElement("p", { class: "sync-form-error", role: "alert" });
  private readonly lists = buildElement("div");
  /** Folders that could not be opened: they may lie on a disk that isn't there now. */
  private readonly missing = new Set<string>();
  /**
   * What was drawn last, as JSON. The empty string equals no JSON text, so the first load that
   * gets through always draws.
   */
  private shown = "";
  /**
   * The number of the latest load. An older one finds that it no longer matches and gives up.
   */
  private turn = 0;
  private nextLook: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly shell: ModalShellHandle,
    private readonly context: InviteContext,
  ) {
    shell.body.append(this.status, this.lists, this.error);
  }

  /** What others offer may come at any time, also some minutes after somebody has set up sharing. */
  private lookAgain(): void {
    // Keeps it to one timer, however many loads ask for the next look.
    clearTimeout(this.nextLook);
    // A closed dialog ends the chain here, as nothing else plans another look for it.
    this.nextLook = setTimeout(() => {
      if (!this.shell.isClosed()) void this.load(true);
    }, LOOK_MS);
  }

  /**
   * A quiet load comes from the timer: it shows no “Loading…” and keeps failures to the console.
   */
  async load(isQuiet = false): Promise<void> {
    const { session, recipient, here } = this.context;
    this.turn += 1;
    const { turn } = this;
    // A text that is already there, such as the one for empty lists, stays until the new result is
    // known.
    if (!isQuiet && this.status.textContent === "") this.status.textContent = "Loading…";
    try {
      // Signed out, there is nothing to ask the server for, and this path plans no further look.
      if (!(await session.getSession())) {
        this.status.textContent = "Sign in under Settings → Sync to see what others share with you.";
        return;
      }
      const [offers, memberships, folders] = await Promise.all([
        recipient.listOffers(),
        recipient.listMemberships(),
        here.folders(),
      ]);
      const shares = await Promise.all(memberships.map((share) => this.describe(share, folders)));
      const current = here.current();
      // The open folder belongs to a share that isn't among the memberships. With "a" open and
      // memberships "b" and "c" this is true; with no memberships `every` is true as well, so the
      // last share to end is also noticed.
      const isOver = current !== null && memberships.every(({ shareSpaceId }) => shareSpaceId !== current.shareSpaceId);
      const isEmpty = offers.length + memberships.length === 0 && !isOver;
      // An ended copy counts as content, so the text for empty lists isn't shown above it.
      const status = isEmpty ? await this.describeNothing() : "";
      // Plain values are compared, since each load brings new objects even when nothing has
      // changed.
      const found = JSON.stringify([offers, shares, current, isOver]);
      // A redraw replaces the buttons, so one that is being pressed is waited for. The number is
      // checked after this last wait: a load overtaken up to here must not draw older data over
      // newer.
      await whenReleased(this.lists);
      if (turn !== this.turn) return;
      this.status.textContent = status;
      // Before the comparison, because an unchanged result returns early and would otherwise end
      // the looking.
      this.lookAgain();
      // The same again would take a button away under the pointer.
      if (found === this.shown) return;
      this.shown = found;
      this.lists.replaceChildren(
        ...list(
          "Offers",
          offers.map((offer) => {
            // The filter finds the offer itself too, so more than one means a twin. Two offers of
            // “Trip” from one owner both get their time; a single one doesn't.
            const isSame = (other: SharedOffer) =>
              other.ownerEmail === offer.ownerEmail && other.folderName === offer.folderName;
            return this.offerRow(offer, offers.filter(isSame).length > 1);
          }),
        ),
        ...list(
          "Your shares",
          shares.map((share) => {
            // Compares the names as shown, so two shares that both fall back to “Shared folder”
            // are twins as well if one person owns them.
            const isSame = ({ name, ownerEmail }: ShareHere) => name === share.name && ownerEmail === share.ownerEmail;
            return this.shareRow(share, shares.filter(isSame).length > 1);
          }),
        ),
        ...list("No longer shared with you", isOver ? [this.endedRow(folders.get(current.shareSpaceId))] : []),
      );
    } catch (error) {
      console.warn("[sync] what others share could not be read", error);
      // The lists stay as they are and the next look tries again. A load that the person is
      // waiting for shows the failure instead.
      if (isQuiet) return this.lookAgain();
      this.status.textContent = "";
      this.error.textContent = "Shared folders could not be loaded. Check your connection and try again.";
    }
  }

  /** Whoever was invited before they could be given a key finds nothing here, either, and may have an e-mail about it. */
  private async describeNothing(): Promise<string> {
    const status = await this.context.recipient.key.status();
    // A status without an entry leaves this undefined, and then just the plain sentence is shown.
    // For "unverified" and "not-registered" the next step stands alone, since nothing can arrive
    // before it; "ready" gets both sentences.
    const next = HOW_INVITATIONS_COME[status];
    if (next && status !== "ready") return next;
    return ["Nothing has been shared with you yet.", next].filter(Boolean).join(" ");
  }

  private offerRow(
    { inviteId, ownerEmail, role, folderName, message, createdAt }: SharedOffer,
    hasTwin: boolean,
  ): HTMLElement {
    // Tells its buttons from those of the other offers when the list is drawn anew.
    const attributes = { "data-offer": inviteId };
    const accept = createButton({
      label: "Accept",
      kind: "primary",
      small: true,
      attributes,
      onClick: () => this.open({ inviteId }),
    });
    const decline = createButton({
      label: "Decline",
      small: true,
      attributes,
      // Stays in the dialog, unlike “Accept”: the load after it takes the declined offer off the
      // list.
      onClick: () => void this.change(() => this.context.recipient.declineOffer(inviteId)),
    });
    return row(
      `${ownerEmail} shared ${folderName ?? "a folder"}`,
      [message, joined(ROLES[role], hasTwin && momentOf(createdAt))],
      accept,
      decline,
    );
  }

  private async describe(share: ShareSpace, folders: ReadonlyMap<string, FolderHere>): Promise<ShareHere> {
    // The name of the folder on this device comes first, then what `nameOf` finds, then a general
    // one. A folder that failed to open still lends its name but isn't passed on, so its row
    // offers “Add to this device”.
    const folder = folders.get(share.shareSpaceId);
    const name = folder?.name ?? (await this.context.recipient.nameOf(share.shareSpaceId));
    return { ...share, name: name ?? "Shared folder", ...(folder && !this.missing.has(folder.key) && { folder }) };
  }

  /** One of several folders that somebody shares under one name also tells where it is, or since when. */
  private shareRow(
    { shareSpaceId, ownerEmail, callerRole, name, folder, createdAt }: ShareHere,
    hasTwin: boolean,
  ): HTMLElement {
    const isOpen = this.context.here.current()?.shareSpaceId === shareSpaceId;
    const isHere = folder !== undefined;
    const attributes = { "data-share": shareSpaceId };
    // One button for both cases. It is disabled for the folder that is open already, as there is
    // nowhere to go.
    const open = createButton({
      label: isHere ? "Open" : "Add to this device",
      small: true,
      attributes,
      disabled: isOpen,
      onClick: () => (isHere ? this.openFolder(folder.key) : this.open({ shareSpaceId })),
    });
    const leave = createButton({
      label: "Leave",
      small: true,
      attributes,
      onClick: () => this.leave(shareSpaceId, isOpen, isHere),
    });
    const role = callerRole !== "owner" && ROLES[callerRole];
    // The place tells twins apart best, but only a copy on this device can have one. Otherwise the
    // time of sharing does.
    const twin = hasTwin && (folder?.place ? `Folder: ${folder.place}` : momentOf(createdAt));
    return row(name, [`Shared by ${ownerEmail}`, joined(role, isOpen && "Open now", twin)], open, leave);
  }

  /** What is left here of a share that somebody is in no more. */
  private endedRow(folder?: FolderHere): HTMLElement {
    const remove = createButton({
      label: "Remove…",
      small: true,
      onClick: () => void this.change(() => removeEndedCopy(this.context.here)),
    });
    return row(folder?.name ?? "Shared folder", ["Open now. Your copy can still be read."], remove);
  }

  private async leave(shareSpaceId: string, isOpen: boolean, isHere: boolean): Promise<void> {
    const { here, recipient } = this.context;
    // Unsent edits are asked for only with the folder that is open. For another one this stays
    // null, and the message says nothing of them.
    const unsent = isOpen ? await here.unsent() : null;
    const count = unsent?.files.length ?? 0;
    // Parts that don't apply are false and drop out before joining. One unsent edit gives “1
    // unsent edit has”, three give “3 unsent edits have”, none gives no sentence.
    const message = [
      "You lose access straight away. A copy you keep stays read-only.",
      count > 0 && `${count === 1 ? "1 unsent edit has" : `${count} unsent edits have`} not reached other members.`,
      unsent !== null && describeUnsent(unsent),
      isHere && !isOpen && "To remove the copy on this device, open it first.",
    ];
    const answer = await showConfirmDialog<"remove">({
      heading: "Leave this share?",
      message: message.filter(Boolean).join(" "),
      confirmText: "Leave and keep a copy",
      cancelText: "Cancel",
      danger: true,
      careful: true,
      width: 560,
      ...(isOpen && { extraChoices: [{ text: "Leave and remove from this device", value: "remove" }] }),
    });
    if (answer === false) return;
    // Handed over as a step for `removeCurrent` to carry out when the copy goes too, instead of
    // being done beforehand. Without removal it is simply called.
    const leave = () => recipient.leaveShare(shareSpaceId);
    await this.change(() => (answer === "remove" ? here.removeCurrent(leave) : leave()));
  }

  private async openFolder(folder: string): Promise<void> {
    try {
      await this.context.here.open(folder);
    } catch (error) {
      console.warn("[sync] a shared folder could not be opened", error);
      showToast({ message: "That folder could not be opened. Add it to this device again." });
      // Remembered before loading again, so that `describe` leaves the folder out. The result then
      // differs from what was drawn, and the row changes to “Add to this device”. This lasts as
      // long as the dialog.
      this.missing.add(folder);
      await this.load();
    }
  }

  private open(share: Parameters<typeof openShareInviteModal>[0]): void {
    // Closed first, which also stops the quiet looks behind the other dialog.
    this.shell.close();
    openShareInviteModal(share, this.context);
  }

  private async change(work: () => Promise<unknown>): Promise<void> {
    // Clears the error of an earlier action. One from this action stays beside the fresh lists,
    // because a load that succeeds leaves the error alone.
    this.error.textContent = "";
    try {
      await work();
    } catch (error) {
      this.error.textContent = messageOf(error);
    }
    // Also after a failure, as the action may have got partway and the lists should show how
    // things stand.
    await this.load();
  }
}

/** Asks whether the copy is to go that this window shows of a share that is over for its person. */
export async function removeEndedCopy(here: Pick<SharesHere, "unsent" | "removeCurrent">): Promise<void> {
  // Counted before asking, so that the question can name the edits which would be lost.
  const unsent = await here.unsent();
  const count = unsent.files.length;
  const isSure = await showConfirmDialog({
    heading: "Remove this copy?",
    message: [
      "Its files are removed from this device. Others keep theirs.",
      count > 0 && `${countOf(count, "edit")} of yours never reached the others.`,
      describeUnsent(unsent),
    ]
      .filter(Boolean)
      .join(" "),
    confirmText: "Remove",
    cancelText: "Cancel",
    danger: true,
    careful: true,
  });
  // The share is over already, so the step for leaving it does nothing.
  if (isSure) await here.removeCurrent(async () => {});
}

/**
 * Leaves out what is false or empty: `joined("Can edit", false, "Open now")` gives “Can edit ·
 * Open now”, and nothing but false gives an empty string.
 */
const joined = (...parts: readonly (string | false)[]) => parts.filter(Boolean).join(" · ");

/**
 * Takes milliseconds since 1970 and writes them in the language and time zone of the device.
 */
function momentOf(time: number): string {
  return `Shared ${new Date(time).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" })}`;
}

function list(title: string, rows: readonly HTMLElement[]): readonly HTMLElement[] {
  // No rows, no heading: an empty part of the dialog takes up no space.
  if (rows.length === 0) return [];
  return [buildElement("h3", { text: title }), buildElement("ul", { class: "kit-list", "aria-label": title }, rows)];
}

/**
 * Empty notes are dropped here, so callers can pass a message that is blank or a joined line
 * without parts.
 */
function row(title: string, notes: readonly string[], ...controls: readonly HTMLElement[]): HTMLElement {
  return buildElement("li", { class: "share-person" }, [
    buildElement("span", { class: "share-person-text" }, [
      buildElement("strong", { text: title }),
      ...notes.filter(Boolean).map((text) => buildElement("span", { class: "share-person-note", text })),
    ]),
    ...controls,
  ]);
}
