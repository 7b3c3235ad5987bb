/*
 * Draws the sharing part of the settings: a way to sign in, or the account's key state with the
 * vault's shared folders below it. A draw starts at mount, on each session change and when the
 * window gets focus. Draws wait for one another, and each compares what it has read with what was
 * last shown before it touches the page. The folder list also follows the owner's shares and is
 * then replaced by itself, while sync health is put on the marks that are already there. Whoever
 * mounts this must call `destroy`, or the listeners outlive the section.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { whenReleased } from "../../kit/pressed";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import type { ShareHealth } from "../../records/sync/sync-status";
import type { SharingKeyStatus } from "../../sync/share/account-sharing-key";
import { isStopping, offeredName } from "../../sync/share/owner-shares";
import { createPasswordField } from "../dialog-form";
import { buttons, hint, run } from "../view-parts";
import { type FolderSharing, openFolderShareDialog } from "./folder-share-dialog";
import type { InviteContext } from "./invite-dialog";
import { codeRow, securityCode } from "./security-code";
import { createHealthMark, showHealth } from "./share-health";
import { openSharedWithMeDialog } from "./shared-with-me";
import { showStopping } from "./stop-progress";
import "../dialogs.css";

export interface SharingSectionPorts {
  readonly invites: InviteContext;
  /** Null for a vault that doesn't sync. */
  openOwned(): Promise<FolderSharing | null>;
  /** Tells how sync goes with the vault's shares, now and after each change. Gives the way to end that. */
  followHealth(listener: (shares: Readonly<Record<string, ShareHealth>>) => void): () => void;
  openSyncSettings(): void;
}

/** What this account shares, and what others share with it. `look` follows what has changed elsewhere. */
export function mountSharingSection(
  container: HTMLElement,
  ports: SharingSectionPorts,
): { look(): void; destroy(): void } {
  const host = buildElement("div", { class: "settings-sections" });
  container.append(host);
  const section = new SharingSection(host, ports);
  // Nobody waits for this draw, which is fine because `draw` handles its own failures.
  const look = () => void section.show();
  const stop = ports.invites.session.onChange(look);
  // The address is verified in another program.
  window.addEventListener("focus", look);
  look();
  return {
    look,
    // Ends what is followed but leaves the host in its container, so removing the elements is up
    // to the caller.
    destroy() {
      stop();
      window.removeEventListener("focus", look);
      section.destroy();
    },
  };
}

/** What somebody's password is needed for, by what has become of their sharing key. */
const KEY_ROWS = {
  "not-registered": {
    name: "Set up sharing for this account",
    description:
      "After this you get the folders that others share with you. They are protected by your account password.",
    action: "Set up sharing",
  },
  "replacement-required": {
    name: "Your sharing key needs replacing",
    description:
      "A password reset can’t recover your old key. After you replace it, each person who shares with you confirms the new one before you can open new shares from them.",
    action: "Replace sharing key",
  },
  locked: {
    name: "Open your sharing key on this device",
    description: "Folders that you share get new keys with it. This device asks for your account password once.",
    action: "Open sharing key",
  },
} as const;

class SharingSection {
  private isGone = false;
  /**
   * Does nothing at first, so that it can be called before any folder list has been followed.
   */
  private stopFollowing = () => {};
  private readonly stopHealth: () => void;
  /**
   * The last health told, kept for folder rows that are drawn later.
   */
  private health: Readonly<Record<string, ShareHealth>> = {};
  /** What is shown. The same again would take a button away under the pointer. */
  private shown = "";
  /**
   * True only after a draw failed with nothing on the page yet. The next word about health then
   * tries again.
   */
  private hasFailed = false;
  private drawn = Promise.resolve();

  constructor(
    private readonly host: HTMLElement,
    private readonly ports: SharingSectionPorts,
  ) {
    // The listener may be called before `followHealth` returns. The fields have their first values
    // by then, and `hasFailed` is false, so that call starts no draw.
    this.stopHealth = ports.followHealth((health) => {
      this.health = health;
      showHealth(host, health);
      // The server may answer by now.
      if (this.hasFailed) void this.show();
    });
  }

  /**
   * A draw that is under way is not cut short. It finds `isGone` set when it has its folders, and
   * lets go of them itself.
   */
  destroy(): void {
    this.isGone = true;
    this.stopFollowing();
    this.stopHealth();
  }

  /** One after the other, so that the last answer is the newest. */
  show(): Promise<void> {
    // This chain relies on `draw` catching its errors: one rejection would keep all later draws
    // from running.
    this.drawn = this.drawn.then(() => this.draw());
    return this.drawn;
  }

  private async draw(): Promise<void> {
    const { openOwned, invites } = this.ports;
    this.hasFailed = false;
    try {
      const status = await invites.recipient.key.status();
      const isSignedIn = status !== "signed-out";
      // A key can be ready for the account and still need the password on this device. Status
      // "ready" without that ability gives the "locked" row and no security code.
      const isLocked = status === "ready" && !(await invites.recipient.key.canOpenWithoutPassword());
      const code = isSignedIn && !isLocked ? await this.readCode() : null;
      const owned = isSignedIn ? await openOwned() : null;
      // These four values choose what the account part shows. When an address gets verified,
      // "unverified" gives way to another status, the string differs, and the section is drawn
      // anew. Folder names are not in it, because the list follows its own changes.
      const shown = JSON.stringify([status, isLocked, code, owned !== null]);
      // Leaving here, before anything is built, also keeps a half-typed password when the window
      // merely gets focus again.
      if (shown === this.shown) return;
      const content = isSignedIn ? await this.signedIn(isLocked ? "locked" : status, code, owned) : [this.signedOut()];
      await whenReleased(this.host);
      this.host.replaceChildren(...content);
      // Set only once the page has changed, so a draw that failed on the way is not taken for
      // shown.
      this.shown = shown;
    } catch (error) {
      // Without an answer, all is as it was.
      if (this.shown !== "") return;
      // `shown` stays empty here, so the next draw that gets an answer differs from it and
      // replaces the message.
      this.hasFailed = true;
      this.host.replaceChildren(createSettingsSection("Sharing", hint(messageOf(error))));
    }
  }

  private signedOut(): HTMLElement {
    const open = createButton({
      label: "Open sync settings",
      kind: "primary",
      onClick: () => this.ports.openSyncSettings(),
    });
    return createSettingsSection(
      "Sharing",
      hint("Folders are shared between Quimbel accounts. Nobody else can read them, not even the server."),
      createSettingsRow("Account", "Sign in or create an account first.", open),
    );
  }

  private async signedIn(
    status: SharingKeyStatus | "locked",
    code: string | null,
    owned: FolderSharing | null,
  ): Promise<readonly HTMLElement[]> {
    const { invites } = this.ports;
    const received = createButton({ label: "Shared with me", onClick: () => openSharedWithMeDialog(invites) });
    // "unverified" has no entry in `KEY_ROWS`, so it gets the hint, plus the code row if there is
    // a code. The three states with an entry get a password row instead of the code.
    const account = createSettingsSection(
      "Sharing",
      status === "unverified" && hint("Confirm your e-mail address first. The link is in the e-mail you got."),
      status in KEY_ROWS ? this.keyRow(status as keyof typeof KEY_ROWS) : code !== null && ownCodeRow(code),
      createSettingsRow("From others", "Invitations, and the folders that others share with you.", received),
    );
    if (!owned) return [account];
    let folders = await this.ownFolders(owned);
    // The earlier list is let go only after the new one was read. If that reading fails, the old
    // list stays on the page and is still followed.
    this.stopFollowing();
    const stop = owned.onChange(async () => {
      // The account's key comes with its first shared folder.
      await this.show();
      // The draw above may have replaced the whole section. Its new list has a listener of its
      // own, and this one has nothing left to update.
      if (!folders.element.isConnected) return;
      const next = await this.ownFolders(owned);
      await whenReleased(folders.element);
      // The same again would take a button away under the pointer.
      if (next.element.textContent === folders.element.textContent) return next.stop();
      folders.element.replaceWith(next.element);
      folders.stop();
      folders = next;
    });
    // `folders` is looked up at the time of the call, so this ends the list shown then, not the
    // one that was built first.
    this.stopFollowing = () => {
      stop();
      folders.stop();
    };
    // Somebody may have left before the vault had answered.
    if (this.isGone) this.stopFollowing();
    return [account, folders.element];
  }

  private keyRow(status: keyof typeof KEY_ROWS): HTMLElement {
    const { key } = this.ports.invites.recipient;
    const { name, description, action } = KEY_ROWS[status];
    const password = createPasswordField("Account password", "current-password");
    const state = createSettingsStatus();
    const submit = createButton({
      label: action,
      kind: "primary",
      onClick: () =>
        run(submit, state, async () => {
          const typed = password.input.value;
          // `run` shows the message in `state`, next to the label, and the key is not touched.
          if (typed === "") throw new Error("Enter your account password.");
          // Replacing comes first, then the same set-up as for the other two states, with the same
          // password. If it fails, set-up is not tried.
          if (status === "replacement-required") await key.replace(typed);
          await key.setUp(typed);
          await this.show();
        }),
    });
    // Enter goes through the button, so both ways share one check and one place for errors. The
    // pressed key is renamed because `key` is the sharing key here.
    password.input.addEventListener("keydown", ({ key: pressed }) => {
      if (pressed === "Enter") submit.click();
    });
    const row = createSettingsRow(name, description, buttons(password.element, submit), {
      id: "sharing-key",
      keywords: "password",
    });
    row.querySelector(".settings-label")!.append(state);
    return row;
  }

  /** What others compare before they trust that this account is its owner's. */
  private async readCode(): Promise<string | null> {
    const { session, recipient } = this.ports.invites;
    const owner = await session.getSession();
    const known = owner && (await recipient.key.openedBefore(owner.userId));
    // Only the fingerprint is needed, so the key is closed at once. Without a session or a key
    // opened before, there is no code.
    known?.close();
    return known ? securityCode(known.fingerprint) : null;
  }

  private async ownFolders(sharing: FolderSharing): Promise<{ readonly element: HTMLElement; stop(): void }> {
    const { spaces } = await sharing.shares.read();
    // Makes one row per root, not per space: a space with two roots and one with a single root
    // give three rows. Rows of one space share its id, and so its health and whether it is ending.
    const folders = Object.entries(spaces).flatMap(([id, entry]) =>
      Object.values(entry.roots).map((root) => ({ ...root, name: offeredName(root), id, isEnding: isStopping(entry) })),
    );
    // One entry for each folder that is ending, as each follows its own progress. With two of
    // three folders ending, `stop` below makes two calls.
    const endings: (() => void)[] = [];
    const section = createSettingsSection(
      "Your shared folders",
      folders.length === 0 && hint("None yet. “Share…” in a folder’s menu lets others have it, too."),
      ...folders.map(({ id, name, sourcePath, isEnding }) => {
        const people = createButton({
          label: "People…",
          onClick: () => openFolderShareDialog(sharing, sourcePath),
          // Tells it from those of the other folders when the list is drawn anew.
          attributes: { "data-folder": sourcePath },
        });
        const row = createSettingsRow(name, sourcePath || "The whole vault", people);
        const description = row.querySelector(".settings-label-desc")!;
        // A folder on its way back shows what it waits for in place of its health mark.
        if (isEnding) {
          const stopping = showStopping(sharing, sourcePath);
          endings.push(stopping.stop);
          description.append(stopping.element);
        } else description.append(createHealthMark(id));
        return row;
      }),
    );
    // The new marks missed what was told before they existed, so they get the last known health
    // now.
    showHealth(section, this.health);
    return {
      element: section,
      // Must be called for every list that is dropped, also for one that was built only to compare
      // and never shown.
      stop() {
        for (const end of endings) end();
      },
    };
  }
}

function ownCodeRow(code: string): HTMLElement {
  const use = "People who share with you can compare it with what they see, outside Quimbel.";
  return codeRow("Your security code", use, code, "security-code");
}
