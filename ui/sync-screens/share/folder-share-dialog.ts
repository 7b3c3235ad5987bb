/*
 * Runs the dialog in which an owner shares a folder, invites people and ends the share. `load` is
 * the centre: it reads the owned shares, sets the obstacles and buttons, and hands the people to
 * `show`, which draws them and lets `follow` schedule the next look. Adding someone, changing
 * something in the list and stopping the share each end in another `load`, so the dialog is
 * redrawn from what the records say. A share that is ending takes another path, `waitForEnd`,
 * which goes back to `load` once it is gone. The form is held while any obstacle remains.
 */
import { isEmail } from "../../../shared/account/checks";
import { normalizeEmail } from "../../../shared/account/credentials";
import type { InviteeRole } from "../../../shared/account/share-records";
import { failureMessage } from "../../../shared/error-message";
import { fileNameOf, isInFolder } from "../../../shared/fs/paths";
import { buildElement, shownText } from "../../kit/build-element";
import { createButton, createField, createSelect } from "../../kit/controls";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import { whenReleased } from "../../kit/pressed";
import { keepDialogField } from "../../note-session/half-typed-field";
import type { SharedTrash } from "../../records/sync/shared-trash";
import { lastSyncStatus } from "../../records/sync/sync-status";
import { isAccountError } from "../../sync/account/account-error";
import type { SharingKeyStatus } from "../../sync/share/account-sharing-key";
import { MAX_OFFER_MESSAGE_LENGTH, type OwnerPeople, type SharePeople } from "../../sync/share/owner-people";
import { isStopping, type OwnerShares, sharesAround, sharesOf } from "../../sync/share/owner-shares";
import { OwnerSharingError } from "../../sync/share/owner-sharing-error";
import type { ShareContentPreview } from "../../vault/data-layer/operations/sharing";
import { createDialogForm, createEmailInput, createPasswordField, type PasswordField } from "../dialog-form";
import { confirmSharingChange, showSharingMessage } from "./ask";
import { openDeletedFiles } from "./deleted-files";
import { describeAdopted, describeComingAlong, describeHeldBack, describeUnshown } from "./held-back";
import { type PeopleChanges, peopleList } from "./people-list";
import { ROLES } from "./roles";
import { folderCode, securityCode } from "./security-code";
import { describeShareSyncHealth } from "./share-health";
import { describeStopping, type StoppingFolders, WAITING_FOR_SYNC } from "./stop-progress";
import "../dialogs.css";
import "./share.css";

/**
 * The faster look applies while the share's key is not active or must be replaced, the slower one
 * otherwise.
 */
const KEY_LOOK_MS = 2000;
const PEOPLE_LOOK_MS = 5000;
/** Each of these looks asks for a key of everybody who has none yet. */
const WAITING_LOOK_MS = 30_000;

/** What the owner of a vault does with its shared folders. */
export interface FolderSharing extends StoppingFolders {
  readonly key: {
    status(): Promise<SharingKeyStatus>;
    canOpenWithoutPassword(): Promise<boolean>;
    setUp(password: string): Promise<void>;
  };
  readonly people: OwnerPeople;
  readonly shares: Pick<OwnerShares, "read" | "noteDeleted">;
  /** The public key that signs a share's keys; null if this device doesn't have it yet. */
  signer(shareSpaceId: string): Promise<string | null>;
  preview(folder: string): Promise<ShareContentPreview>;
  /** Gives the id of the new share. */
  create(folder: string, name: string): Promise<string>;
  /** The folder syncs with the vault again, and whatever shares it has end. */
  stop(folder: string): Promise<void>;
  /** What was deleted from shared folders; null while the vault doesn't sync. */
  trash(): SharedTrash | null;
  /** Tells of each change of what is shared. Gives the way to end that. */
  onChange(listener: () => void): () => void;
}

/** Shows who else has a folder, and lets others in. The folder is shared with the first of them. */
export function openFolderShareDialog(sharing: FolderSharing, folder: string): void {
  new FolderShareDialog(sharing, folder).start();
}

type Obstacle = "offline" | "overlap" | "ending";

class FolderShareDialog {
  private readonly shell: ModalShellHandle;
  private readonly list = buildElement("ul", { class: "kit-list share-people", "aria-label": "People" });
  private readonly email = createEmailInput("");
  private readonly role = createSelect({ choices: Object.entries(ROLES) });
  private readonly message = buildElement("textarea", {
    class: "kit-input",
    rows: 2,
    maxlength: MAX_OFFER_MESSAGE_LENGTH,
  });
  private readonly progress = buildElement("p", { class: "sync-dialog-hint", role: "status" });
  private readonly passwordSlot = buildElement("div", { hidden: true });
  private readonly stopButton = createButton({
    label: "Stop sharing",
    kind: "quiet",
    onClick: () => this.stopSharing(),
    attributes: { class: "kit-button kit-button--quiet share-footer-start" },
  });
  private readonly deletedButton = createButton({
    label: "Deleted files",
    kind: "quiet",
    onClick: () => this.showDeleted(),
  });
  private readonly form;
  /**
   * Set exactly while the password field is in the dialog. `add` takes that as the sign that the
   * key must be set up first.
   */
  private password: PasswordField | null = null;
  private shareSpaceId: string | null = null;
  /**
   * Besides stopping the timer, this handle tells a look already under way whether it has been
   * overtaken: a load or a newer timer changes it.
   */
  private nextLook: ReturnType<typeof setTimeout> | undefined;
  private lastDeliveryAt = 0;
  /**
   * Remembers that a key change was seen here, so the message about the new key appears once
   * afterwards, and not when the key was active all along.
   */
  private isKeyReplaced = false;
  /**
   * What the last delivery returned. Looks that only load the people leave it as it is, so the
   * rows keep what they show about it between deliveries.
   */
  private withNewKey: readonly string[] = [];
  /** Why nobody can be added now. */
  private readonly obstacles = new Set<Obstacle>();
  private readonly name: string;

  constructor(
    private readonly sharing: FolderSharing,
    private readonly folder: string,
  ) {
    this.name = fileNameOf(folder);
    this.shell = createModalShell({ testIdPrefix: "folder-share" });
    this.shell.titleEl.textContent = shownText(`Share ${this.name}`);
    this.form = createDialogForm({
      testId: "folder-share",
      submitLabel: "Add",
      content: [
        createField("Add a person", this.email),
        createField("Access", this.role),
        createField(
          "Message (optional)",
          this.message,
          "They see the folder name and your message in Quimbel before accepting. The email doesn’t include them.",
        ),
        this.passwordSlot,
        this.progress,
      ],
      onSubmit: () => this.add(),
    });
    this.shell.body.append(
      this.list,
      this.form.element,
      buildElement("p", {
        class: "sync-dialog-hint",
        text: "Removing someone stops future access, but cannot erase copies they already have.",
      }),
    );
    // Both stay hidden until `load` has found a share of this very folder that isn't ending.
    this.stopButton.hidden = true;
    this.deletedButton.hidden = true;
    const done = createButton({ label: "Done", onClick: () => this.shell.close() });
    keepDialogField(this.message, { at: `share-message/${folder}` });
    this.shell.footer.append(this.stopButton, this.deletedButton, done, this.form.submit);
    this.email.focus();
  }

  /** Loads everything, and does so again whenever the server is lost or back. */
  start(): void {
    // Null differs from true and false, so the first report always gets through and starts the
    // first load. Later reports that leave the line as it was, such as mere progress in stopping,
    // are dropped.
    let wasOffline: boolean | null = null;
    const stop = this.sharing.followStopping(this.folder, ({ isOffline }) => {
      if (this.shell.isClosed()) return stop();
      if (isOffline === wasOffline) return;
      wasOffline = isOffline;
      this.setObstacle("offline", isOffline);
      this.form.showError("");
      void this.load();
    });
  }

  private setObstacle(obstacle: Obstacle, isThere: boolean): void {
    // Reasons come and go independently. If the line returns while the folder still overlaps
    // another share, one entry is left and the form stays held.
    if (isThere) this.obstacles.add(obstacle);
    else this.obstacles.delete(obstacle);
    this.form.hold(this.obstacles.size > 0);
  }

  private async load(): Promise<void> {
    // Ends the current round of looks. Setting the handle to undefined also makes a look that is
    // waiting for its answer give up; `follow` starts a new round after the people are shown.
    clearTimeout(this.nextLook);
    this.nextLook = undefined;
    try {
      const owned = await this.sharing.shares.read();
      const around = sharesAround(owned, this.folder);
      this.shareSpaceId = sharesOf(owned, this.folder)[0] ?? null;
      // Counts as an obstacle only if the folder has no share of its own. One that is shared
      // itself can still be managed when another shared folder lies around or inside it.
      const isOverlapping = this.shareSpaceId === null && around.length > 0;
      this.setObstacle("overlap", isOverlapping);
      if (isOverlapping) {
        this.form.showError("This folder is inside, or contains, a folder that is already shared.");
      }
      const entry = this.shareSpaceId === null ? null : owned.spaces[this.shareSpaceId]!;
      this.stopButton.hidden = entry === null || isStopping(entry);
      this.deletedButton.hidden = this.stopButton.hidden || this.sharing.trash() === null;
      // Leaves before the people are loaded, so no looks are scheduled for a share that is ending.
      if (entry && isStopping(entry)) return this.waitForEnd();
      if (this.obstacles.has("offline") && !isOverlapping) this.form.showError(WAITING_FOR_SYNC);
      if (!(await this.sharing.key.canOpenWithoutPassword())) this.askForPassword();
      this.show(this.shareSpaceId === null ? null : await this.loadPeople(this.shareSpaceId));
    } catch (error) {
      // The dialog says so already.
      if (this.obstacles.has("offline") && isAccountError(error, "AccountTransportError")) return;
      this.form.showError(failureMessage("Sharing details could not be loaded.", error));
    }
  }

  /** Another device may have shared the folder at the same moment: then one of the two shares has ended since. */
  private async findShare(): Promise<string | null> {
    return sharesOf(await this.sharing.shares.read(), this.folder)[0] ?? null;
  }

  private async loadPeople(shareSpaceId: string): Promise<SharePeople> {
    const { people } = this.sharing;
    // Noted before the attempt, so a delivery that fails isn't tried again at the very next look,
    // but only after the full interval.
    this.lastDeliveryAt = Date.now();
    // Whoever has set up sharing since gets the invitation now.
    this.withNewKey = await people.deliverPendingInvites(shareSpaceId).catch((error) => {
      console.warn("[sync]", error);
      return [];
    });
    // Loaded after the delivery, so the list can already reflect invitations that went out just
    // now. A failed delivery doesn't keep the people from being shown.
    return people.load(shareSpaceId);
  }

  private show(people: SharePeople | null): void {
    // The answer may arrive after closing. Returning here also keeps `follow` from setting another
    // timer.
    if (this.shell.isClosed()) return;
    const rows = people ? peopleList(people, this.changes(), this.withNewKey) : [];
    const nobody = buildElement("li", { class: "share-nobody", text: "Only you have access." });
    // Whoever has the folder around it has this one, too.
    const none = this.obstacles.has("overlap") ? [] : [nobody];
    this.list.replaceChildren(...(rows.length > 0 ? rows : none));
    if (people) this.follow(people);
  }

  /** Others accept and leave, and the share gets a new key, while the dialog is open. */
  private follow(people: SharePeople): void {
    const isActive = people.keyState.status === "active" && !people.needsNewKey;
    if (!isActive) {
      this.isKeyReplaced = true;
      this.progress.textContent = this.describeKeyChange(people);
    } else if (this.isKeyReplaced) {
      this.isKeyReplaced = false;
      this.progress.textContent = "The share has its new key.";
    }
    clearTimeout(this.nextLook);
    // One look at a time: the next timer is set only when this one has finished, through `follow`
    // or by way of `show`.
    const look = async () => {
      const { shareSpaceId, nextLook } = this;
      if (this.shell.isClosed() || shareSpaceId === null) return;
      // The share has ended, or another has taken its place. Then buttons and obstacles may be
      // outdated too, not just the people.
      if ((await this.findShare()) !== shareSpaceId) return this.load();
      // With an active key the looks come about every 5 seconds, and the first one at least 30
      // seconds after the last delivery delivers again. Without pending invitations, none of them
      // does.
      const isDue = people.pendingInvites.length > 0 && Date.now() - this.lastDeliveryAt >= WAITING_LOOK_MS;
      const load = isDue ? this.loadPeople(shareSpaceId) : this.sharing.people.load(shareSpaceId);
      // After a failure the old people stand in for the answer. They equal themselves, so the list
      // stays and the looks go on.
      const now = await load.catch(() => people);
      // Waiting here takes time in which a load can start, so the handle is compared after it and
      // not before.
      await whenReleased(this.list);
      // All is loaded anew, or was.
      if (nextLook !== this.nextLook) return;
      // The same again would take a button away under the pointer.
      if (JSON.stringify(now) === JSON.stringify(people)) this.follow(people);
      else this.show(now);
    };
    this.nextLook = setTimeout(() => void look(), isActive ? PEOPLE_LOOK_MS : KEY_LOOK_MS);
  }

  /**
   * The order matters: a member's unconfirmed key comes first, then a refusal reported by sync,
   * and only then the question whether this device still lacks the password.
   */
  private describeKeyChange({ members }: SharePeople): string {
    // It stays so for some seconds after the owner has confirmed it.
    if (members.some(({ role, keyStale }) => role !== "owner" && keyStale === true)) {
      return "Someone has a new key. Once you have confirmed it, the share gets a new one, too, which takes a few seconds.";
    }
    const health = lastSyncStatus()?.shares?.[this.shareSpaceId!];
    if (health === "key-refused") return describeShareSyncHealth(health).copy!;
    return this.password
      ? "This folder needs a new key. Enter your account password under Settings → Sharing, and it gets one."
      : "The folder is getting a new key. Changes wait for some seconds and then sync.";
  }

  /** The account's password opens the key with which folders are shared, once on each device. */
  private askForPassword(): void {
    // `load` comes by here repeatedly. Keeping the field that is there keeps what has been typed
    // into it.
    if (this.password) return;
    this.password = createPasswordField("Your account password", "current-password", {
      hint: "It protects the keys of your shared folders. This device asks for it once.",
    });
    this.passwordSlot.append(this.password.element);
    this.passwordSlot.hidden = false;
  }

  /**
   * Checks the address, sets up the key if needed, shares the folder if it has no share yet, and
   * then invites. If the owner declines on the way, address and message stay in their fields for
   * another try.
   */
  private async add(): Promise<void> {
    const { sharing } = this;
    const email = normalizeEmail(this.email.value);
    if (!isEmail(email)) {
      this.email.focus();
      throw new Error("Enter a valid email address.");
    }
    if (this.password) {
      const { input } = this.password;
      if (input.value === "") {
        input.focus();
        throw new Error("Enter your account password.");
      }
      // The field is taken away only after this has succeeded. If it fails, the field stays and
      // nothing has been shared.
      await sharing.key.setUp(input.value);
      this.passwordSlot.replaceChildren();
      this.passwordSlot.hidden = true;
      this.password = null;
    }
    try {
      // Asked anew, because the last look may be seconds old. A share made elsewhere since is
      // used, instead of creating a second one.
      this.shareSpaceId = await this.findShare();
      if (this.shareSpaceId === null && !(await this.shareFolder())) return;
      const isInvited = await this.invite(this.shareSpaceId!, email);
      if (!isInvited) return;
      this.email.value = "";
      this.message.value = "";
    } finally {
      // Cleared before loading, because `follow` may write a message about the key into the same
      // line.
      this.progress.textContent = "";
      // The folder may be shared by now, also if nobody could be added.
      await this.load();
    }
    // The password's field had the focus, and is gone.
    if (document.activeElement === document.body) this.email.focus();
  }

  /** False when the owner thinks better of it. */
  private async shareFolder(): Promise<boolean> {
    this.progress.textContent = "Checking what would be shared…";
    // Nothing is shared by asking for this; `create` runs only after the owner has agreed to what
    // it lists. With 2 notes and 1 other file the question says “3 files go”.
    const preview = await this.sharing.preview(this.folder);
    const count = preview.noteCount + preview.assetCount;
    const details = [
      describeComingAlong(preview.comingAlong),
      describeUnshown(preview.unshown),
      describeAdopted(preview.adoptedCount),
      describeHeldBack(preview.heldBack),
    ].filter(Boolean);
    const isSure = await confirmSharingChange({
      heading: `Share ${this.name}?`,
      message:
        count === 0
          ? "What you put into the folder goes to everybody you add."
          : `${count === 1 ? "One file goes" : `${count} files go`} to everybody you add, and so does what you put into the folder later.`,
      details,
      confirmText: "Share",
      danger: false,
    });
    if (!isSure) return false;
    this.progress.textContent = "Sharing the folder…";
    this.shareSpaceId = await this.sharing.create(this.folder, this.name);
    return true;
  }

  /**
   * True means that the person is invited or noted for later, false that the owner declined. Other
   * failures are thrown to the caller.
   */
  private async invite(shareSpaceId: string, email: string): Promise<boolean> {
    const { people, shares } = this.sharing;
    // Whoever had the folder before its files were deleted for everybody is in the list above.
    if ((await shares.read()).spaces[shareSpaceId]?.deletedOn) await shares.noteDeleted(shareSpaceId, undefined);
    const role = this.role.value as InviteeRole;
    const message = this.message.value.trim();
    // Only this code means that the person can't be invited yet. Any other error goes on, so a
    // lost connection isn't mistaken for somebody without a key.
    const invitee = await people.resolveInvitee(shareSpaceId, email).catch((error: unknown) => {
      if (error instanceof OwnerSharingError && error.code === "invitee-unavailable") return null;
      throw error;
    });
    if (!invitee) {
      // Role and message are kept with the address. `loadPeople` tries to deliver such invitations
      // at each full load and, while the dialog is open, at intervals.
      await people.addPendingInvite(shareSpaceId, email, role, message);
      return true;
    }
    if (invitee.keyChanged) {
      const isExpected = await confirmSharingChange({
        heading: "This person’s key has changed",
        message: `Confirm with them outside Quimbel that this is expected. Their key: ${securityCode(invitee.publicKey.fingerprint)}`,
        confirmText: "Share anyway",
      });
      if (!isExpected) return false;
    }
    // Reached only if the key is unchanged or the owner has just confirmed the new one, so the
    // acknowledgement holds in both cases.
    await people.createInvite({ shareSpaceId, invitee, role, message, acknowledgeFingerprint: true });
    return true;
  }

  private showDeleted(): void {
    // Asked again at the click: sync may have ended since the button was shown, and then no dialog
    // opens.
    const trash = this.sharing.trash();
    const { folder, name: folderName } = this;
    // Passes on just the offline flag of the stopping progress and hands back the way to end it,
    // which the other dialog calls after it has closed.
    const followLine = (listener: (isOffline: boolean) => void) =>
      this.sharing.followStopping(folder, ({ isOffline }) => listener(isOffline));
    if (trash) openDeletedFiles({ trash, folder, folderName, canRestore: true, canPurge: true, followLine });
  }

  private async stopSharing(): Promise<void> {
    // Looks for a share around the folder, not one inside it. Stopping “Projects/In” within a
    // shared “Projects” adds the sentence about the outer one; stopping “Projects” with
    // “Projects/In” shared doesn't.
    const outer = sharesAround(await this.sharing.shares.read(), this.folder).find(
      ({ sourcePath }) => sourcePath !== this.folder && isInFolder(this.folder, sourcePath),
    );
    const next = outer && ` Then they go to everybody with whom you share “${fileNameOf(outer.sourcePath)}”.`;
    const isSure = await confirmSharingChange({
      heading: `Stop sharing ${this.name}?`,
      message: `Your files stay where they are, and sync with your own devices again. Everybody else keeps the copy that they have, and gets nothing new.${next ?? ""}`,
      confirmText: "Stop sharing",
    });
    if (!isSure) return;
    // Going through `run` shows a failure in the form and loads again, and that load finds the
    // share ending and starts `waitForEnd`.
    await this.changes().run(() => this.sharing.stop(this.folder));
  }

  /** Nothing can be changed about a share that is ending. */
  private waitForEnd(): void {
    // `load` can arrive here again, for instance when the line is lost and comes back. The
    // obstacle doubles as the mark that the listeners below are already in place.
    if (this.obstacles.has("ending")) return;
    // Held fast here, because a later load may set the field to another share or to null while
    // this one is still awaited.
    const { shareSpaceId, sharing } = this;
    this.setObstacle("ending", true);
    this.list.replaceChildren();
    const stopProgress = sharing.followStopping(this.folder, (progress) => {
      this.progress.textContent = describeStopping(progress);
    });
    const look = async () => {
      // Because of this wait, `stop` is assigned by the time it is called below, even when a look
      // starts at once.
      const { spaces } = await sharing.shares.read();
      // Several looks can be under way together. The first to find the share gone removes the
      // obstacle, and the others then stop here.
      if (shareSpaceId! in spaces || !this.obstacles.has("ending")) return;
      stop();
      stopProgress();
      // Removed before loading: if another share of the folder is ending too, `waitForEnd` must be
      // able to start anew.
      this.setObstacle("ending", false);
      this.progress.textContent = "";
      await this.load();
    };
    const stop = sharing.onChange(() => void look());
    // It may have ended meanwhile.
    void look();
  }

  private async showFolderCode(): Promise<void> {
    const signer = await this.sharing.signer(this.shareSpaceId!);
    // A missing key is reported as an error, so no code is shown that people could compare in
    // vain.
    if (signer === null) throw new Error("The key of this folder is still on its way to this device.");
    showSharingMessage(
      `Code of ${this.name}`,
      `${folderCode(signer)}. Everybody you share this folder with sees the same code. Whoever sees another one was invited by somebody who uses your name.`,
    );
  }

  private changes(): PeopleChanges {
    const { people } = this.sharing;
    return {
      people,
      showFolderCode: () => this.showFolderCode(),
      run: async (change) => {
        this.form.showError("");
        // Turns a rejection into text, so the load below runs after a failed change as well.
        const failure = await change().then(
          () => null,
          (error: unknown) => failureMessage("That change could not be made.", error),
        );
        await this.load();
        // Shown after the load, which may write a message of its own into the same place; the
        // failed change has the last word.
        if (failure !== null) this.form.showError(failure);
      },
    };
  }
}
