/*
 * Builds the bar over the tree that names the open vault, and offers the ways to other vaults by a
 * button and a context menu. Opening a vault subscribes to its name; each change first carries
 * that name into the device's list of recent vaults and then redraws. The text shown comes from
 * that list, not straight from the vault, so a rename has to reach the list before the redraw. The
 * ports are asked for the list at each use instead of once at the start.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement, shownText } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { openMenu } from "../../kit/menu";
import { showToast } from "../../kit/toast";
import type { RecentVaults } from "../vault-folder";
import type { PanelVault } from "./panel-vault";
import { switchVault } from "./switch-vault";

export interface VaultHeaderPorts {
  /** Null where no other vault can be opened. */
  vaults(): RecentVaults | null;
  /** Shows the vault's root in the tree. */
  showRoot(): void;
}

/** The name of the open vault over its tree, and the way to the other vaults. */
export function createVaultHeader(ports: VaultHeaderPorts) {
  // Reads "Files" until update finds a display name for the open vault.
  const name = buildElement("button", {
    type: "button",
    class: "fp-vault-header-name",
    text: "Files",
    onClick: () => ports.showRoot(),
  });
  // Starts hidden; update shows it once the ports return a list of vaults.
  const switcher = createIconButton({
    label: "Switch vault",
    icon: "sort",
    onClick: () => void choose(),
    attributes: {
      class: "kit-icon-button fp-vault-switch-btn",
      "data-tooltip": "Switch to another vault folder",
      hidden: true,
    },
  });
  const element = buildElement(
    "div",
    { id: "file-panel-vault-slot", class: "fp-vault-header", onContextmenu: showMenu },
    name,
    switcher,
  );

  let vault: PanelVault | null = null;
  // Does nothing at first, so open can call it without asking whether a vault was followed before.
  let stopFollowing = () => {};
  /** What the vault itself says it is called. */
  let ownName: string | null = null;

  /** Shows the name of a vault that was opened, and follows it. */
  async function open(opened: PanelVault): Promise<void> {
    // Ends the subscription to the vault before, whose name changes would otherwise go on calling
    // takeOverName for the new one.
    stopFollowing();
    vault = opened;
    stopFollowing = opened.onVaultNameChange(() => void takeOverName());
    await takeOverName();
  }

  /** A vault may bring its name along. One that brings none keeps what this device calls it. */
  async function takeOverName(): Promise<void> {
    try {
      const vaults = ports.vaults();
      const active = await vaults?.status();
      const before = ownName;
      ownName = (await vault?.getVaultName()) ?? null;
      // A vault that calls itself "Work" but is listed as "Old" gets renamed to "Work" in the
      // list. With no own name now or before, the listed name is compared with itself, so nothing
      // is written.
      const name = ownName ?? (before === null ? active?.displayName : "");
      if (vaults && active && name !== undefined && name !== active.displayName) {
        await vaults.renameRecent(active.identity, name);
      }
    } catch (error) {
      console.warn("syncVaultNameFromVault failed", error);
    }
    // Stands outside the try, so the header is redrawn even when the name could not be read or
    // stored.
    await update();
  }

  async function rename(vaults: RecentVaults, key: string, name: string): Promise<void> {
    const active = await vaults.status();
    // Only the open vault is told its new name; another one is renamed in the list alone. The
    // vault comes first, so if that write fails, the list keeps the old name. Errors go on to the
    // caller.
    if (key === active?.identity) await vault?.putVaultName(name);
    await vaults.renameRecent(key, name);
    await update();
  }

  async function update(): Promise<void> {
    const vaults = ports.vaults();
    switcher.hidden = !vaults;
    try {
      // Whoever came here from another vault has to find the way back.
      switcher.classList.toggle("is-needed", ((await vaults?.listRecent()) ?? []).length > 1);
      const shown = (await vaults?.status())?.displayName;
      // Without a display name the header keeps the text it has.
      if (!shown) return;
      name.textContent = shownText(shown);
      name.title = `${shown} — show notes at the vault root`;
    } catch (error) {
      console.warn("primeVaultHeaderName failed", error);
    }
  }

  async function choose(): Promise<void> {
    const vaults = ports.vaults();
    if (!vaults) return;
    try {
      // The list may offer any recent vault, so the key handed back need not be that of the open
      // one; rename tells them apart.
      await switchVault(vaults, (key, name) => rename(vaults, key, name));
    } catch (error) {
      console.error("switch vault failed", error);
      showToast({ message: `The vaults could not be listed: ${messageOf(error)}` });
    }
  }

  function showMenu(event: MouseEvent): void {
    const vaults = ports.vaults();
    // Returns before preventDefault, so that the event keeps its usual course where there are no
    // vaults to offer.
    if (!vaults) return;
    event.preventDefault();
    event.stopPropagation();
    openMenu({
      anchor: { x: event.clientX, y: event.clientY },
      label: "Vault",
      entries: [
        ...(vaults.revealRecent
          ? ([
              { label: "Open vault in file explorer", icon: "open-outside", onSelect: () => void reveal(vaults) },
              { label: "Copy vault path", icon: "copy", onSelect: () => void copyPath(vaults) },
              "separator",
            ] as const)
          : []),
        {
          label: "Shared with me",
          icon: "share",
          // The header only announces the wish on the window, and needs no reference to whatever
          // answers it.
          onSelect: () => void window.dispatchEvent(new CustomEvent("quimbel:open-shared-with-me")),
        },
        { label: "Switch vault", icon: "sort", onSelect: () => void choose() },
      ],
    });
  }

  async function reveal(vaults: RecentVaults): Promise<void> {
    try {
      // Asked when the entry is picked, not when the menu opens, so it concerns the vault that is
      // open by then.
      const open = await vaults.status();
      if (open) await vaults.revealRecent?.(open.identity);
    } catch (error) {
      showToast({ message: `Could not open the vault folder: ${messageOf(error)}` });
    }
  }

  async function copyPath(vaults: RecentVaults): Promise<void> {
    try {
      const open = await vaults.status();
      // Thrown into the catch below, so that having no open vault is logged and shown like other
      // failures.
      if (!open) throw new Error("No vault folder is configured.");
      await vaults.copyRecentPath?.(open.identity);
      showToast({ message: "Vault path copied to clipboard." });
    } catch (error) {
      console.error("copy vault path failed", error);
      showToast({ message: `Could not copy vault path: ${messageOf(error)}` });
    }
  }

  // Hands out choose as well, so that switching can be started from outside the header.
  return { element, open, choose };
}
