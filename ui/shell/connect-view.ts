import { messageOf } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { showToast } from "../kit/toast";
import "./connect-view.css";

export interface ConnectViewPorts {
  /** Asks for the vault's folder and connects it; rejects with an abort error when the user thinks better of it. */
  chooseVaultFolder(): Promise<unknown>;
  /** Whether this platform can ask for a folder at all. */
  canChooseFolder(): boolean;
  /** What stands above the button: the vault of the last time, where it doesn't open by itself. */
  createLastVaultPlace?(): HTMLElement;
}

/**
 * Gives `renderConnectView(container, title, connected)`: what a page shows in place of its content until there is
 * a vault. `connected` is called once a folder was chosen.
 */
export function createConnectView(ports: ConnectViewPorts) {
  return function renderConnectView(container: HTMLElement, title: string, connected: () => void): void {
    const heading = buildElement("h1", { text: title });
    const content = ports.canChooseFolder()
      ? [
          buildElement("p", { text: "Connect your vault folder to get started." }),
          createButton({
            label: "Connect Vault",
            kind: "primary",
            icon: "folder-open",
            onClick: ({ currentTarget }) => void connect(currentTarget as HTMLButtonElement, connected),
          }),
        ]
      : [
          buildElement("p", {
            text: "Quimbel requires the File System Access API, which is not available in this browser.",
          }),
          buildElement("p", { text: "Please use a Chromium-based browser such as Chrome or Edge." }),
        ];
    const view = buildElement("div", { class: "connect-view" }, heading, ports.createLastVaultPlace?.(), content);
    view.querySelector(":scope > button")?.classList.add("connect-vault-btn");
    container.replaceChildren(view);
  };

  async function connect(button: HTMLButtonElement, connected: () => void): Promise<void> {
    // A second folder dialog over the first would connect two vaults in turn.
    button.disabled = true;
    try {
      await ports.chooseVaultFolder();
    } catch (error) {
      if ((error as Error)?.name !== "AbortError") {
        showToast({ message: "The vault folder could not be connected.", detail: detailOf(error) });
      }
      return;
    } finally {
      button.disabled = false;
    }
    connected();
  }
}

function detailOf(error: unknown) {
  return { label: "Show details", text: messageOf(error) };
}
