import { isErrorNamed } from "../../../shared/fs/errors";
import { buildElement } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { createIcon } from "../../kit/icons";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import "./switch-vault-modal.css";

/** A vault that was open on this device. */
export interface SwitchVaultEntry {
  readonly key: string;
  readonly displayName: string;
  /** Milliseconds since the epoch. */
  readonly lastOpened?: number | null;
  readonly folderName?: string;
  readonly handle?: { readonly name: string };
  /** Where the folder is, in words, on systems that tell. */
  readonly location?: string;
}

/** What is missing isn't offered. */
export interface SwitchVaultModalOptions {
  readonly listEntries?: () => Promise<readonly SwitchVaultEntry[]>;
  readonly activeKey?: string | null;
  readonly onActivate: (key: string) => void | Promise<void>;
  readonly onPickNew: () => void | Promise<void>;
  readonly onForget: (key: string) => void | Promise<void>;
  /** Whether something that was done in a vault would be lost with it: its folder doesn't have it. */
  readonly holdsOnlyCopy?: (key: string) => Promise<boolean>;
  readonly onRename?: (key: string, name: string) => void | Promise<void>;
  readonly onReveal?: (key: string) => void | Promise<void>;
  readonly onSignOut?: () => void | Promise<void>;
}

/** Lists the vaults of this device to open, name or forget one, or to choose another folder. */
export function openSwitchVaultModal(options: SwitchVaultModalOptions): ModalShellHandle {
  const shell = createModalShell({ testIdPrefix: "switch-vault" });
  shell.titleEl.textContent = "Switch vault";
  const list = buildElement("ul", { class: "kit-list", "aria-label": "Recent vaults" });
  const status = buildElement("p", { class: "switch-vault-status", role: "alert" });
  const pick = createButton({
    label: "Open another folder…",
    kind: "primary",
    icon: "folder-open",
    onClick: () => leave(options.onPickNew),
  });
  shell.body.append(list, status);
  const { onSignOut } = options;
  if (onSignOut) shell.footer.append(createButton({ label: "Sign out", onClick: () => leave(onSignOut) }));
  shell.footer.append(pick);
  pick.focus();
  void run(showEntries).then(() => {
    // Whoever only wants to go back to their other vault is there with the next key.
    if (document.activeElement === pick)
      list.querySelector<HTMLElement>(".switch-vault-open:not([aria-current])")?.focus();
  });
  return shell;

  async function showEntries(): Promise<void> {
    const entries = (await options.listEntries?.()) ?? [];
    list.replaceChildren(...entries.map(createRow));
  }

  function createRow(entry: SwitchVaultEntry): HTMLElement {
    const { key, displayName } = entry;
    const active = key === options.activeKey;
    const opened = active ? "Open now" : formatLastOpened(entry.lastOpened);
    const { onReveal, onRename } = options;
    return buildElement("li", { class: "switch-vault-entry" }, [
      buildElement(
        "button",
        {
          type: "button",
          class: "kit-row switch-vault-open",
          "aria-current": active && "true",
          onClick: () => (active ? shell.cancel() : leave(() => options.onActivate(key))),
        },
        createIcon("folder"),
        buildElement("span", { class: "switch-vault-text" }, [
          buildElement("span", { class: "switch-vault-name", text: displayName }),
          switchVaultFolderLine(entry),
          opened && buildElement("span", { class: "switch-vault-note", text: opened }),
        ]),
      ),
      onReveal &&
        createIconButton({
          label: `Show the folder of ${displayName}`,
          icon: "open-outside",
          onClick: () => run(() => onReveal(key)),
        }),
      onRename &&
        createIconButton({
          label: `Rename ${displayName}`,
          icon: "edit",
          onClick: () => rename(entry, onRename),
        }),
      active
        ? buildElement("span", { class: "switch-vault-gap" })
        : createIconButton({
            label: `Remove ${displayName} from the list`,
            icon: "close",
            onClick: () => forget(entry),
          }),
    ]);
  }

  async function rename(entry: SwitchVaultEntry, onRename: NonNullable<typeof options.onRename>): Promise<void> {
    const name = await showPromptDialog({
      heading: "Rename vault",
      message: "The folder keeps its name. Leave this empty to show the folder's name.",
      defaultValue: entry.displayName,
      confirmText: "Rename",
    });
    if (name === null) return;
    await run(async () => {
      await onRename(entry.key, name);
      await showEntries();
    });
  }

  async function forget(entry: SwitchVaultEntry): Promise<void> {
    const isLost = await options.holdsOnlyCopy?.(entry.key).catch(() => false);
    const confirmed = await showConfirmDialog({
      heading: `Remove “${entry.displayName}” from the list?`,
      message: isLost
        ? "What you did there last is not in its folder yet. Only this device has it, and it would be lost. Open the vault to save it."
        : "The folder and everything in it stay where they are.",
      confirmText: "Remove",
      cancelText: "Cancel",
      ...(isLost && { danger: true }),
    });
    if (!confirmed) return;
    await run(async () => {
      await options.onForget(entry.key);
      await showEntries();
    });
  }

  /** Runs what ends in another vault; the dialog stays until it has worked. */
  async function leave(action: () => void | Promise<void>): Promise<void> {
    if (await run(action)) shell.close();
  }

  /** Says whether the action worked, and otherwise shows why not. One runs at a time. */
  async function run(action: () => void | Promise<void>): Promise<boolean> {
    if (shell.body.inert) return false;
    status.textContent = "";
    const focused = document.activeElement;
    setBusy(true);
    try {
      await action();
      return true;
    } catch (error) {
      // A cancelled folder choice needs no words.
      if (!isErrorNamed(error, "AbortError")) {
        status.textContent = error instanceof Error && error.message ? error.message : "That didn't work. Try again.";
      }
      return false;
    } finally {
      setBusy(false);
      // What can't be used can't keep the focus, and a pressed button may be gone with its row.
      if (!shell.isClosed()) (focused instanceof HTMLElement && focused.isConnected ? focused : pick).focus();
    }
  }

  function setBusy(busy: boolean): void {
    shell.body.inert = busy;
    shell.footer.inert = busy;
    shell.card.setAttribute("aria-busy", String(busy));
  }
}

const DAY_MS = 86_400_000;

/** "Opened yesterday" and the like; null when the time isn't known. */
export function formatLastOpened(lastOpened: number | null | undefined, now = Date.now()): string | null {
  if (!lastOpened || !Number.isFinite(lastOpened)) return null;
  const days = Math.trunc((now - lastOpened) / DAY_MS);
  if (days <= 0) return "Opened today";
  if (days === 1) return "Opened yesterday";
  if (days < 7) return `Opened ${days} days ago`;
  return `Last opened ${new Date(lastOpened).toLocaleDateString()}`;
}

/** The line that tells where a vault's folder is; null when nobody knows. */
export function switchVaultFolderLine(entry: SwitchVaultEntry): HTMLElement | null {
  const folder = entry.folderName || entry.handle?.name;
  if (!folder) return null;
  const place = entry.location || folder;
  return buildElement("span", {
    class: "switch-vault-note",
    title: `Folder on disk: ${place}`,
    text: `Folder: ${place}`,
  });
}
