/*
 * Draws the sync settings and keeps them in step with the account, the folder and the status.
 * open() fetches account and controller and subscribes refresh() to their changes; refresh()
 * queues show(), which builds a new view only when something that decides about the view has
 * changed, and otherwise just runs the small updates which that view registered. loadRecord()
 * fetches the account's record beside this and refreshes when it arrives. A change of server ends
 * in open(), which starts afresh.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { whenReleased } from "../kit/pressed";
import { createSettingsSection } from "../kit/settings/controls";
import type { AuthSession } from "../records/sync/auth-session";
import type { OwnAccount } from "../sync/account/account-client";
import { isAccountError } from "../sync/account/account-error";
import { getDefaultServerUrl } from "../sync/account/server-choice";
import { isVaultGone } from "../sync/sync-status";
import { openAuthModal } from "./auth-modal";
import { connectedView } from "./connected-view";
import { sharedFolderView } from "./share/shared-folder-view";
import { needsPassphrase } from "./status-text";
import { noVaultView, signedOutView, unreadableView, waitlistView } from "./sync-views";
import { vaultGoneView } from "./vault-gone-view";
import type { OpenedSync, SyncViewContext } from "./view-context";
import { hint } from "./view-parts";

export interface SyncSectionPorts {
  /** Anew for each server that is chosen. */
  openAccount(): Promise<OpenedSync>;
  /** The next account is one of another server. */
  serverChanged(): Promise<void>;
}

/** The way from a folder on one device to one that syncs, and back. What it shows follows the account by itself. */
export function mountSyncSection(container: HTMLElement, ports: SyncSectionPorts): { destroy(): void } {
  const section = new SyncSection(container, ports);
  void section.open();
  return section;
}

class SyncSection {
  private readonly host = buildElement("div", { class: "settings-sections" });
  /**
   * Also tells late answers apart: destroy() clears it and open() sets a new object, so work begun
   * for an earlier opening sees the difference and stops.
   */
  private opened: OpenedSync | null = null;
  private stopListening: (() => void)[] = [];
  private session: AuthSession | null = null;
  private record: OwnAccount | null = null;
  /** Which view is shown, and for whom. The same again would take its buttons away under the pointer. */
  private shown = "";
  private isLoadingRecord = false;
  /**
   * Belong to the view on show, and are dropped when another is built.
   */
  private updates: (() => void)[] = [];
  private refreshing: Promise<void> = Promise.resolve();
  /** Ends once the account is one of the server that was chosen last. */
  private changing: Promise<void> = Promise.resolve();

  constructor(
    container: HTMLElement,
    private readonly ports: SyncSectionPorts,
  ) {
    container.append(this.host);
  }

  async open(): Promise<void> {
    // Takes the listeners of the last opening away, or each change would refresh twice. The host
    // stays in its container and is filled again.
    this.destroy();
    let opened: OpenedSync;
    try {
      opened = await this.ports.openAccount();
    } catch (error) {
      const again = createButton({ label: "Try again", onClick: () => void this.open() });
      this.host.replaceChildren(createSettingsSection("Sync", hint(messageOf(error)), again));
      return;
    }
    // The settings may have been closed during the wait. Nothing is subscribed then, as nobody
    // would end it.
    if (!this.host.isConnected) return;
    this.opened = opened;
    const { account, controller } = opened;
    const refresh = () => this.refresh();
    // The address is verified in another program.
    const lookAgain = () => {
      // Without a record this compares undefined with null, so it loads again only for an account
      // known to be unverified.
      if (this.record?.emailVerifiedAt === null) void this.loadRecord(opened);
    };
    window.addEventListener("focus", lookAgain);
    this.stopListening = [
      () => window.removeEventListener("focus", lookAgain),
      account.session.onChange(refresh),
      controller.onWorkspaceStatusChange(refresh),
      controller.onStatusChange(refresh),
    ];
    this.refresh();
  }

  destroy(): void {
    for (const stop of this.stopListening) stop();
    this.stopListening = [];
    this.opened = null;
    this.session = null;
    this.record = null;
    this.shown = "";
  }

  private refresh(): void {
    // Chained, so that one show() ends before the next begins. The catch keeps the chain going: a
    // rejected promise would skip all later ones.
    this.refreshing = this.refreshing
      .then(() => this.show())
      .catch((error: unknown) => console.warn("[sync] the settings could not be shown", error));
  }

  private async show(): Promise<void> {
    const { opened } = this;
    const session = (await opened?.account.session.getSession()) ?? null;
    await whenReleased(this.host);
    // Two waits lie behind, in which the section may have been destroyed or opened anew.
    if (!opened || this.opened !== opened) return;
    const { controller } = opened;
    // Nobody before and nobody now are both undefined, and so no change.
    const isOther = session?.userId !== this.session?.userId;
    if (isOther) this.record = null;
    // Whoever opened the settings without a network sees their account once the server answers.
    const isMissed = !this.record && !this.isLoadingRecord && controller.status().kind === "online";
    if (session && (isOther || isMissed)) void this.loadRecord(opened);
    this.session = session;
    // Must hold whatever viewOf() chooses by, or a change would leave the old view standing. A
    // step from scanning to syncing alone alters nothing in it, so the buttons stay and the
    // updates bring the new text.
    const shown = JSON.stringify([
      controller.workspaceStatus(),
      session?.userId,
      this.record?.syncAuthorised === false,
      controller.currentVaultId(),
      getDefaultServerUrl(),
      needsPassphrase(controller.status()),
      controller.status().kind === "observer",
      isVaultGone(controller.status()),
    ]);
    if (shown !== this.shown) {
      this.shown = shown;
      this.updates = [];
      this.host.replaceChildren(...this.viewOf(opened));
    }
    // Runs after a rebuild too: the elements from live() are empty until their first update.
    for (const update of this.updates) update();
  }

  /** Without an answer all goes on as before: the account is as good as it was. */
  private async loadRecord(opened: OpenedSync): Promise<void> {
    const { client, session } = opened.account;
    this.isLoadingRecord = true;
    try {
      const record = await session.withSession((token) => client.me(token));
      if (this.opened !== opened) return;
      this.record = record;
      this.refresh();
    } catch (error) {
      // Being without a network is ordinary here and isn't logged. show() tries again once sync is
      // online.
      if (!isAccountError(error, "AccountTransportError")) console.warn("[sync] the account could not be read", error);
    } finally {
      this.isLoadingRecord = false;
    }
  }

  /**
   * The first condition that holds decides. A binding that can't be read comes before the question
   * of who is signed in, and a record that hasn't arrived doesn't count as a refusal.
   */
  private viewOf(opened: OpenedSync): readonly HTMLElement[] {
    const context: SyncViewContext = {
      ...opened,
      // A function, since the record may arrive or change while the same view stays.
      record: () => this.record,
      setRecord: (record) => {
        this.record = record;
        this.refresh();
      },
      follow: (update) => this.updates.push(update),
      live: (read) => {
        const element = buildElement("span");
        this.updates.push(() => {
          const text = read();
          // Screen readers would say the same again.
          if (element.textContent !== text) element.textContent = text;
        });
        return element;
      },
      enterAccount: async (mode) => {
        // The address may have been typed just before the press.
        await this.changing;
        // Read anew after the wait, because a change of server has replaced the opening that this
        // view was built for. If that failed, there is none and no dialog opens.
        if (!this.opened) return;
        const { account, setUpSharingKey } = this.opened;
        openAuthModal({ mode, deps: { ...account, setUpSharingKey } });
      },
      serverChanged: () => {
        // Set in the same run as the change, so a press right after it finds the promise to wait
        // for. As the catch stands before the last step, the section opens anew even if the change
        // failed.
        this.changing = this.ports
          .serverChanged()
          .catch((error: unknown) => console.warn("[sync] the folder could not go over to another server", error))
          .then(() => this.open());
      },
    };
    const workspace = opened.controller.workspaceStatus();
    if (workspace.kind === "binding-error") return [unreadableView(context, workspace.code)];
    if (!this.session) return [signedOutView(context)];
    if (this.record?.syncAuthorised === false) return [waitlistView(context)];
    if (workspace.kind === "shared-workspace") return sharedFolderView(context, workspace);
    if (opened.controller.currentVaultId() === null) return [noVaultView(context)];
    return isVaultGone(opened.controller.status()) ? [vaultGoneView(context)] : connectedView(context);
  }
}
