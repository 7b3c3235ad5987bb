import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { ConfirmDialogOptions } from "../../kit/dialogs";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import type {
  NetworkApprovalCandidate,
  NetworkConnectionReview,
  PluginNetworkApprovalController,
  UnresolvedConnection,
} from "../services/network/approvals";

export interface ConnectionsPorts {
  readonly approvals: PluginNetworkApprovalController;
  /** The plug-in as it is now. Throws when it no longer runs. */
  readonly candidate: () => NetworkApprovalCandidate;
  readonly confirm: (options: ConfirmDialogOptions) => Promise<boolean>;
  readonly signal: AbortSignal;
}

/** The connections of a plug-in, each to be approved for this device. */
export function createConnections({ approvals, candidate, confirm, signal }: ConnectionsPorts): HTMLElement {
  const intro = buildElement("p", {
    class: "settings-label-desc",
    text: "Approvals are stored only on this device and bind the vault, exact package digest, connection declaration, permission set, and exact HTTPS origin.",
  });
  const status = createSettingsStatus();
  const section = createSettingsSection("Network connections", intro, status);
  section.hidden = true;

  const load = async () => {
    try {
      const found = await approvals.inspectAll(candidate());
      if (signal.aborted) return;
      const focused = section.querySelector(":focus")?.getAttribute("data-connection");
      intro.parentElement?.replaceChildren(intro, ...found.map(createRow), status);
      if (focused) section.querySelector<HTMLElement>(`[data-connection="${CSS.escape(focused)}"]`)?.focus();
      status.textContent = "";
    } catch {
      status.textContent = "Network connection approvals are unavailable.";
    }
    section.hidden = false;
  };

  function createRow(connection: NetworkConnectionReview | UnresolvedConnection): HTMLElement {
    const { connectionId, origin, approved } = connection;
    if (!origin) {
      const missing = "Set a valid public HTTPS origin before approving this connection.";
      return createSettingsRow(connectionId, missing, buildElement("span"));
    }
    const button = createButton({
      label: approved ? "Revoke" : "Approve exact origin",
      small: true,
      onClick: () => void change(connection),
      attributes: { "data-connection": connectionId },
    });
    const state = approved ? "Approved on this device" : "Approval required";
    return createSettingsRow(connectionId, `${origin} · ${state}`, button);
  }

  async function change(connection: NetworkConnectionReview | UnresolvedConnection): Promise<void> {
    const { connectionId, origin } = connection;
    try {
      if (origin === null) return;
      if (connection.approved) {
        const isSure = await confirm({
          heading: `Revoke ${connectionId} network approval?`,
          message: `Active requests to ${origin} will be cancelled immediately. The saved URL and plugin secrets are retained.`,
          confirmText: "Revoke approval",
          cancelText: "Cancel",
          danger: true,
        });
        if (isSure) await approvals.revoke(candidate(), connectionId);
      } else {
        const isSure = await confirm({
          heading: `Approve ${connectionId} network connection?`,
          message: `Allow this exact plugin package and permission set to connect to ${origin}. Paths, request values, and credentials are not shown or stored in this approval.`,
          confirmText: "Approve exact origin",
          cancelText: "Cancel",
          careful: true,
        });
        if (isSure) await approvals.approve(candidate(), connectionId, connection);
      }
      await load();
    } catch {
      await load();
      status.textContent = "The exact-origin approval could not be changed.";
    }
  }

  // Tells also when a setting leads elsewhere.
  const subscription = approvals.subscribe(() => void load());
  signal.addEventListener("abort", () => subscription.dispose());
  void load();
  return section;
}
