import { messageOf } from "../../../shared/error-message";
import type { IVaultFs } from "../../../shared/fs/types";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { AccountApiClient } from "../../sync/account/account-client";
import { readSyncBinding } from "../../sync/runner/binding-file";
import type { RecipientSharingManager } from "../../sync/share/recipient-sharing-manager";
import { shareFolderNamePair } from "../../sync/share/share-folder-names";
import type { SharedWorkspaceSetup } from "../../sync/share/workspace-setup";
import type { VaultFolderChoice } from "../../vault/startup/vault-folder";
import { openAuthModal } from "../auth-modal";
import { createDialogForm, createPasswordField } from "../dialog-form";
import { folderCode } from "./security-code";
import "../dialogs.css";

export interface JoinedFolder {
  readonly binding: SharedWorkspaceBinding;
  readonly display: SharedWorkspaceSetup;
}

/** The place of a share on this device. */
export interface FolderHere {
  readonly key: string;
  /** Of what is shared, as it was when it came here. */
  readonly name: string | null;
  /** How its folder on this device is called. */
  readonly place: string;
}

/** Files of somebody's copy that hold what never reached the others. */
export interface UnsentFiles {
  readonly files: readonly string[];
  /** How the folder of the copy is called on this device. */
  readonly folder: string;
}

/** What others share, as far as this device has it. */
export interface SharesHere {
  /** The folders by the ids of their shares. */
  folders(): Promise<ReadonlyMap<string, FolderHere>>;
  /** The share that this window shows. */
  current(): { readonly shareSpaceId: string } | null;
  /** What it holds that nobody else has. */
  unsent(): Promise<UnsentFiles>;
  /** Starts the window anew with a folder. */
  open(folder: string): Promise<void>;
  /** Has the folder sync again that this window shows, if it is a copy of a share that was over. */
  resume(shareSpaceId: string): Promise<boolean>;
  /** The next share asks again where the folders of others go. */
  forgetPlace(): Promise<void>;
  /**
   * Leaves the share that this window shows, removes its folder's files but for those that nobody else has, and starts anew
   * with another vault.
   */
  removeCurrent(leave: () => Promise<void>): Promise<void>;
}

/** What an invited person's dialogs work with. */
export interface InviteContext {
  readonly client: AccountApiClient;
  readonly session: AuthSessionStore;
  readonly recipient: RecipientSharingManager;
  /** Whether shares can get folders in this application. */
  readonly canChooseFolder: boolean;
  /** Has a new folder made for a share, and puts the share there. */
  chooseFolder(
    establish: (fs: IVaultFs) => Promise<JoinedFolder>,
    names: readonly [string, string],
  ): Promise<VaultFolderChoice<JoinedFolder>>;
  /** Opens the window anew, with the folder that was chosen. */
  reload(): void;
  readonly here: SharesHere;
}

/** An invitation that is to be accepted, or a share that the account is in and this device isn't. */
export type ShareToOpen = { readonly inviteId: string } | { readonly shareSpaceId: string };

let current: ModalShellHandle | null = null;

/** Leads from an invitation to the open folder. It is accepted once its key can be opened, and not before. */
export function openShareInviteModal(share: ShareToOpen, context: InviteContext): void {
  current?.close();
  current = createModalShell({ testIdPrefix: "share-invite-modal" });
  current.titleEl.textContent = "Open shared workspace";
  void new InviteDialog(current, share, context).checkAccount();
}

class InviteDialog {
  constructor(
    private readonly shell: ModalShellHandle,
    private readonly share: ShareToOpen,
    private readonly context: InviteContext,
  ) {}

  /** What the account still lacks is asked for here. */
  async checkAccount(): Promise<void> {
    const { client, session, recipient, canChooseFolder } = this.context;
    if (!canChooseFolder) {
      const text =
        "Open this invitation in Chrome or Edge. Shared folders can’t be set up in this app yet. The invitation has not been used.";
      return this.show([problem(text)]);
    }
    this.show([line(CHECKING)]);
    try {
      if (!(await session.getSession())) return this.askToSignIn();
      const { email, emailVerifiedAt, sharingKeyState } = await session.withSession((token) => client.me(token));
      if (emailVerifiedAt === null) {
        const retry = createButton({
          label: "I’ve verified — retry",
          kind: "primary",
          onClick: () => void this.checkAccount(),
        });
        return this.show([problem("Verify this account’s email before accepting the invitation.")], retry);
      }
      if (sharingKeyState === "ready" && (await recipient.key.canOpenWithoutPassword())) {
        return this.chooseFolder(await this.prepare(null));
      }
      this.askForPassword(email, sharingKeyState);
    } catch (error) {
      this.show([problem(messageOf(error))]);
    }
  }

  private askToSignIn(): void {
    const { client, session, recipient } = this.context;
    // The password that signs in opens the sharing key, too: it would be asked for again if nobody waited for that.
    let keySetUp: Promise<void> = Promise.resolve();
    const setUpSharingKey = (password: string) => {
      keySetUp = recipient.key.setUp(password);
      return keySetUp;
    };
    const onSuccess = () => {
      this.show([line(CHECKING)]);
      const check = () => void this.checkAccount();
      // What keeps the key from being set up is found and said there.
      keySetUp.then(check, check);
    };
    const open = createButton({
      label: "Sign in or create account",
      kind: "primary",
      onClick: () => void openAuthModal({ mode: "login", deps: { client, session, setUpSharingKey }, onSuccess }),
    });
    const text =
      "Sign in or create the verified account the owner invited. The invitation is checked against that account.";
    this.show([line(text)], open);
  }

  /** One password makes the account's sharing key where there is none, and opens it on this device. */
  private askForPassword(email: string, state: "not-registered" | "ready" | "replacement-required"): void {
    const { key } = this.context.recipient;
    const password = createPasswordField("Account password", "current-password");
    const texts = {
      ready: "Enter your account password once to unlock shares on this device.",
      "not-registered": "Your account password will protect the key with which you open what others share.",
      "replacement-required":
        "Your password was reset, so you need a new sharing key. Each person who shares with you confirms it.",
    };
    const form = createDialogForm({
      testId: "share-invite-modal",
      submitLabel: "Unlock and accept",
      content: [line(`Signed in as ${email}. ${texts[state]}`), password.element],
      onSubmit: async () => {
        const typed = password.input.value;
        if (typed === "") throw new Error("Enter your account password.");
        if (state === "replacement-required") await key.replace(typed);
        if (state !== "ready") await key.setUp(typed);
        await this.chooseFolder(await this.prepare(typed));
      },
    });
    this.show([form.element], form.submit);
    password.input.focus();
  }

  private prepare(password: string | null): Promise<SharedWorkspaceSetup> {
    const { recipient } = this.context;
    return "inviteId" in this.share
      ? recipient.prepareOffer(this.share.inviteId, password)
      : recipient.prepareMembership(this.share.shareSpaceId, password);
  }

  private async chooseFolder(setup: SharedWorkspaceSetup): Promise<void> {
    const { recipient, reload, here } = this.context;
    // Whoever is let in again goes on with the copy that is open, and with what they wrote there last.
    if (await here.resume(setup.shareSpaceId)) return this.shell.close();
    const cancel = createButton({ label: "Cancel", onClick: () => this.shell.cancel() });
    const error = problem("");
    error.hidden = true;
    let choice: VaultFolderChoice<JoinedFolder> | null = null;
    const add = createButton({
      label: ADD,
      kind: "primary",
      onClick: async () => {
        add.disabled = true;
        add.lastElementChild!.textContent = "Opening workspace…";
        error.hidden = true;
        try {
          choice ??= await this.establish(setup, (fs) =>
            recipient
              .establishPreparedWorkspace(setup.setupRef, fs)
              .catch((failure: unknown) => findEarlierCopy(setup, fs, failure)),
          );
          await choice.activate();
          this.shell.close();
          return reload();
        } catch (failure) {
          if (!isCancelled(failure)) {
            error.textContent = choice
              ? "The folder is here, but Quimbel could not open it yet. Try again."
              : messageOf(failure);
            error.hidden = false;
          }
        }
        add.disabled = false;
        add.lastElementChild!.textContent = choice ? "Retry opening workspace" : ADD;
        add.focus();
      },
    });
    this.show(
      [
        buildElement("p", {}, buildElement("strong", { text: setup.name })),
        line(`Owner: ${setup.owner}`),
        line(`Origin: ${setup.origin}`),
        line(`Role: ${setup.role}`),
        ...(setup.signer === null ? [] : [line(`Code: ${folderCode(setup.signer)}`), line(compareWith(setup.owner))]),
        buildElement("h3", { text: "Owner-managed folders" }),
        buildElement(
          "ul",
          { "aria-label": "Owner-managed folders" },
          setup.roots.map((name) => buildElement("li", { text: name })),
        ),
        line(
          "Quimbel keeps shared files in a folder for each person who shares with you. The first time, you choose where those folders go.",
        ),
        line("It opens as a vault of its own. “Switch vault”, beside the vault’s name, leads back to your notes."),
        error,
      ],
      cancel,
      add,
    );
    this.shell.askWithCare();
  }

  /** A folder of that name may hold something else: the next free one is taken then. */
  private async establish(
    setup: SharedWorkspaceSetup,
    establish: (fs: IVaultFs) => Promise<JoinedFolder>,
  ): Promise<VaultFolderChoice<JoinedFolder>> {
    const name = setup.roots[0] ?? setup.origin;
    for (let number = 1; ; number += 1) {
      try {
        return await this.context.chooseFolder(establish, shareFolderNamePair(setup.owner, name, number));
      } catch (error) {
        if (number === MOST_FOLDERS || !TAKEN.has((error as { code?: string }).code ?? "")) throw error;
      }
    }
  }

  private show(content: readonly HTMLElement[], ...footer: readonly HTMLElement[]): void {
    if (this.shell.isClosed()) return;
    this.shell.body.replaceChildren(...content);
    this.shell.footer.replaceChildren(...footer);
    footer[0]?.focus();
  }
}

const CHECKING = "Checking the invited account…";
const ADD = "Add to this device";
const MOST_FOLDERS = 20;
const TAKEN = new Set([
  "folder-open",
  "folder-not-empty",
  "personal-binding",
  "binding-active",
  "different-share-space",
  "different-origin-vault",
  "different-server",
  // Another account of this device has its copy there.
  "invite-account-mismatch",
]);

/** Whoever is let in again goes on with the copy that they had, and with what they wrote there last. */
async function findEarlierCopy(setup: SharedWorkspaceSetup, fs: IVaultFs, failure: unknown): Promise<JoinedFolder> {
  if ((failure as { code?: string }).code !== "binding-active") throw failure;
  const read = await readSyncBinding(fs);
  const binding = read.kind === "binding" && read.binding.kind === "shared-workspace" ? read.binding : null;
  if (binding?.shareSpaceId !== setup.shareSpaceId) throw failure;
  return { binding, display: setup };
}

function compareWith(owner: string): string {
  return `To be sure that it is ${owner} who shares this, ask them for the code outside Quimbel. They find it in the folder’s menu, under “Share…”.`;
}

function isCancelled(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}

function line(text: string): HTMLElement {
  return buildElement("p", { class: "sync-dialog-hint", text });
}

function problem(text: string): HTMLElement {
  return buildElement("p", { class: "sync-form-error", role: "alert", text });
}
