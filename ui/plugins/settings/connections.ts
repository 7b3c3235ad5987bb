/*
 * Builds the settings section in which a person approves or withdraws the connections of a
 * plug-in. load asks the approvals how things stand and draws the rows anew; change asks the
 * person, passes the answer on and loads again. A change reported by the subscription leads to
 * load too, so the rows hold no state of their own.
 */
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
  /**
   * Once aborted, the subscription ends and a load still under way leaves the rows alone.
   */
  readonly signal: AbortSignal;
}

/** The connections of a plug-in, each to be approved for this device. */
export function createConnections({ approvals, candidate, confirm, signal }: ConnectionsPorts): HTMLElement {
  const intro = buildElement("p", {
    class: "settings-label-desc",
    text: "Your OK counts on this device, for this vault, and until the plugin or the address changes.",
  });
  const status = createSettingsStatus();
  const section = createSettingsSection("Network connections", intro, status);
  // Stays hidden until the first load has ended, be it with rows or with a message.
  section.hidden = true;

  const load = async () => {
    try {
      // candidate() is called within the try, so a plug-in that no longer runs ends in the message
      // below. The rows drawn before then stay.
      const found = await approvals.inspectAll(candidate());
      if (signal.aborted) return;
      // Replacing the rows removes the button that has the focus. Its connection is noted after
      // the wait, as the focus may have moved meanwhile, and the new button for it gets the focus
      // back.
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
    // Without an address there is nothing to approve, so the row has an empty span in place of a
    // button.
    if (!origin) {
      const missing = "Enter an address that begins with https:// in the plugin's settings first.";
      return createSettingsRow(connectionId, missing, buildElement("span"));
    }
    const button = createButton({
      label: approved ? "Withdraw" : "Allow connection",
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
      // Such a row has no button that leads here; the check narrows the type for the calls below.
      if (origin === null) return;
      if (connection.approved) {
        const isSure = await confirm({
          heading: `No longer allow “${connectionId}”?`,
          message: `What the plugin is fetching from ${origin} is stopped at once. Its settings and secrets stay.`,
          confirmText: "Revoke approval",
          cancelText: "Cancel",
          danger: true,
        });
        // The candidate is taken after the answer, since the plug-in may have stopped while the
        // question was open. It then throws, and the catch tells the person.
        if (isSure) await approvals.revoke(candidate(), connectionId);
      } else {
        const isSure = await confirm({
          heading: `Allow “${connectionId}”?`,
          message: `The plugin may then connect to ${origin}, and send anything there that it can read. An update of the plugin asks again.`,
          confirmText: "Allow connection",
          cancelText: "Cancel",
          careful: true,
        });
        // Passes on the connection whose address the question named, beside a candidate that is
        // taken anew.
        if (isSure) await approvals.approve(candidate(), connectionId, connection);
      }
      // Also after a no, so that the row shows how things stand by now.
      await load();
    } catch {
      // Has to come before the message, because a load that succeeds clears the status.
      await load();
      status.textContent = "That could not be changed.";
    }
  }

  // Tells also when a setting leads elsewhere.
  const subscription = approvals.subscribe(() => void load());
  signal.addEventListener("abort", () => subscription.dispose());
  void load();
  return section;
}
