/*
 * Draws the list side of the Plugins tab: heading, messages, one row for each candidate, the
 * switch for Assistant-made plug-ins and the data that removed ones left. drawPluginList() goes
 * through the parts in order and gives each one a builder together with the values on which it
 * depends. The builders read the view and hand clicks back to it, so that operations run there and
 * their results arrive with the next drawing. The status and switch of a row are worked out by
 * functions that are exported for use outside the list too.
 */
import { buildElement } from "../../kit/build-element";
import { createButton, createEmptyState } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import { createSettingsRow, createSettingsSection, createSettingsSwitch } from "../../kit/settings/controls";
import { PLUGIN_FOLDER } from "../../records/plugin-api/constants";
import type { PluginCandidate } from "../contracts/inventory";
import { drawDeveloperResources } from "./developer";
import type { DrawnParts } from "./drawn-parts";
import { CHOICE_STATUS, OFF_EVERYWHERE, OFF_HERE, type PluginStatusView, packageStatusView } from "./status";
import type { Outcome, PluginsTabPorts, PluginsTabView } from "./tab-view";

export function drawPluginList(parts: DrawnParts, view: PluginsTabView): void {
  const { inventory, busy, notice, error, ports } = view;
  const { openFolder } = ports;
  const isPersonal = inventory.workspace === "personal";
  // Without a personal vault, only the heading and a hint are drawn before the early return below.
  // Clearing first takes away the rows and messages that belonged to the vault that was open
  // before.
  if (!isPersonal) parts.clear();
  parts.draw("heading", null, () =>
    buildElement("header", { class: "plugins-heading" }, [
      buildElement("div", null, [
        buildElement("h2", { class: "settings-section-title", text: "Plugins" }),
        buildElement("p", {
          class: "settings-hint",
          text: `Plugins add views, note blocks, and commands. Ask the Assistant to make one, or install a package in ${PLUGIN_FOLDER}.`,
        }),
      ]),
      openFolder && createButton({ label: "Open folder", icon: "folder-open", onClick: () => void openFolder() }),
    ]),
  );
  const needsVault = () =>
    buildElement("p", { class: "settings-hint", text: "Open a personal vault to manage vault plugins." });
  // With a personal vault the builder gives false, which leaves this part empty, so the hint goes
  // away as soon as a vault opens.
  parts.draw("workspace", isPersonal, () => !isPersonal && needsVault());
  if (!isPersonal) return;
  // What goes on with a plug-in stands in its row.
  const progress = busy && !inventory.candidates.some(({ id }) => id === busy.pluginId) ? busy.progress : null;
  // Progress is shown here if no row can carry it, for instance while the leftover data of a
  // plug-in that isn't installed is being removed.
  parts.draw("notice", [notice, error, progress], () => [
    progress !== null && buildElement("div", { class: "kit-notice plugin-notice", role: "status", text: progress }),
    createNotice(view),
    createError(error),
  ]);
  parts.draw("findings", inventory.diagnostics, () =>
    inventory.diagnostics.map(({ message }) => createFinding(message)),
  );
  // A candidate without an id can't have a choice and gives false here.
  const choices = inventory.candidates.map(({ id }) => id !== undefined && ports.controller.revisions.findChoice(id));
  // Another device may have turned one off on all of them that was off here before.
  const statuses = inventory.candidates.map((candidate) => statusOf(view, candidate));
  // Of a folder that isn't a plug-in, all is known.
  const isKnown = !inventory.isBeingRead && inventory.diagnostics.every(({ details }) => details?.["folder"]);
  // Choices and statuses are listed although createRow() works them out again: both come from the
  // controller and may change while the candidates stay the same. If nothing was found but not all
  // is known, the part stays empty, since inviting somebody to make a first plug-in could be
  // wrong.
  parts.draw("list", [inventory.candidates, choices, busy, statuses, isKnown], () =>
    inventory.candidates.length > 0
      ? buildElement(
          "ul",
          { class: "plugins-list", "aria-label": "Plugins" },
          inventory.candidates.map((candidate) => createRow(view, candidate)),
        )
      : isKnown && createFirstPlugin(ports),
  );
  const { allowsLive } = ports.controller;
  // The switch also stays while live plug-ins are allowed but none is there; otherwise nobody
  // could turn the permission off again after removing the last one.
  const hasLive = allowsLive || inventory.candidates.some(({ runtime }) => runtime === "live-sandboxed");
  parts.draw("live", [hasLive, allowsLive], () => hasLive && createLiveSwitch(view));
  // The folder counts as well as the id, because a package whose id couldn't be read is still
  // there, and its data must not be offered as left behind.
  const isInstalled = (owner: string) =>
    inventory.candidates.some(({ id, directoryName }) => id === owner || directoryName === owner);
  const { data, secrets } = view.dataOwners;
  // With data of a and b, secrets of b and c, and b installed, this gives a and c. As long as the
  // list of packages isn't certain it gives nothing, since an installed plug-in could pass for a
  // removed one.
  const left = isKnown ? [...new Set([...data, ...secrets])].filter((owner) => !isInstalled(owner)) : [];
  // The owners are compared beside the names: once the data of a plug-in is removed and its
  // secrets remain, the names are the same, but one of its two buttons has to go.
  parts.draw("data", [left, view.dataOwners], () => left.length > 0 && createLeftData(view, left));
  drawDeveloperResources(parts, view);
}

/** What plug-ins have left behind when they were removed: nobody else would lead there. */
function createLeftData(view: PluginsTabView, owners: readonly string[]): HTMLElement {
  const { data, secrets } = view.dataOwners;
  const rows = owners.map((id) => {
    // The data-operation attribute is what render() of the tab looks for when it marks controls as
    // disabled during an operation. The label names the plug-in, since the same two buttons may
    // stand in several rows.
    const offer = (label: string, name: string, onClick: () => void) =>
      createButton({
        ...{ label, small: true, onClick },
        attributes: { "data-operation": name, "aria-label": `${label} of ${id}` },
      });
    return createSettingsRow(
      id,
      "This plugin isn’t installed here. It finds what it has left again if you install it.",
      buildElement("div", { class: "plugin-notice-actions" }, [
        data.includes(id) && offer("Remove plugin data", "data", () => view.removeData({ id })),
        secrets.includes(id) && offer("Remove secret data", "secrets", () => view.removeSecrets({ id })),
      ]),
    );
  });
  return createSettingsSection("Data without a plugin", ...rows);
}

/**
 * Without a way to ask the Assistant, actions is undefined and the invitation has no button.
 */
function createFirstPlugin({ askAssistant }: PluginsTabPorts): HTMLElement {
  return createEmptyState({
    icon: "plugin",
    title: "Make your first plugin",
    text: "Describe what you want, such as a chart of your run times, and the Assistant builds it.",
    actions: askAssistant && [
      createButton({
        label: "Ask the Assistant",
        kind: "primary",
        onClick: () => askAssistant("Make me a plugin that "),
      }),
    ],
  });
}

/** What holds for all plug-ins that are scripts of the vault, which change on one device and arrive on the others. */
function createLiveSwitch(view: PluginsTabView): HTMLElement {
  const { allowsLive } = view.ports.controller;
  // The browser has already flipped the switch when this is called, so it is set back to the value
  // it was drawn with. If the question that follows is declined, it is right without a new
  // drawing.
  const input = createSettingsSwitch(allowsLive, (isAllowed) => {
    // It moves once the decision is saved.
    input.checked = allowsLive;
    view.setAllowsLive(isAllowed);
  });
  input.dataset["operation"] = "live";
  return createSettingsSection(
    "Made with Assistant",
    createSettingsRow(
      "Allow Assistant-made plugins on this device",
      allowsLive
        ? "Plugins you approve here can run. Updates start automatically unless they ask for new access."
        : "Assistant-made plugins sync here but never run while this is off.",
      input,
    ),
  );
}

/** What became of the last operation. */
export function createNotice({ notice, ports }: PluginsTabView): HTMLElement | null {
  if (!notice) return null;
  const hint = "A plugin with full access can leave things behind in the window. Reloading clears them away.";
  return buildElement("div", { class: "kit-notice kit-notice--success plugin-notice", role: "status" }, [
    createIcon("success"),
    buildElement("p", null, notice.message, notice.offersReload && buildElement("span", { text: ` ${hint}` })),
    notice.offersReload && createButton({ label: "Reload window", small: true, onClick: () => ports.reloadWindow() }),
  ]);
}

/**
 * The role "alert" has a screen reader announce a failure at once, while the "status" of a notice
 * waits for a pause.
 */
export function createError(error: Outcome | null): HTMLElement | null {
  if (!error) return null;
  return buildElement("div", { class: "kit-notice kit-notice--danger plugin-notice", role: "alert" }, [
    createIcon("error"),
    buildElement("p", { text: error.message }),
  ]);
}

function createFinding(message: string): HTMLElement {
  return buildElement("p", { class: "plugin-finding", text: message });
}

function createRow(view: PluginsTabView, candidate: PluginCandidate): HTMLElement {
  const { id, directoryName, name = id ?? directoryName } = candidate;
  // An open choice between revisions outranks every other status of the row.
  const hasChoice = id !== undefined && view.ports.controller.revisions.findChoice(id) !== null;
  const status = hasChoice ? CHOICE_STATUS : statusOf(view, candidate);
  const open = () => view.showDetails(directoryName);
  const progress = view.busy && view.busy.pluginId === id ? view.busy.progress : null;
  // Progress takes the place of the whole line. Otherwise a plug-in "clock" that lies in
  // "clock-copy" ends with: in the folder “clock-copy”.
  const line = progress ?? [
    buildElement("span", { "data-tone": status.tone, text: status.label }),
    ` · ${candidate.runtime === "live-sandboxed" ? "Made with Assistant" : "Installed package"}`,
    // Copies of a package are told apart by their folders.
    id === directoryName ? "" : ` in the folder “${directoryName}”`,
  ];
  return buildElement(
    "li",
    {
      class: "plugin-row",
      // A click anywhere in the row opens the details, but the name button and the switch have
      // handlers of their own. Without this check the button would open them twice, and the switch
      // would open them besides switching.
      onClick: ({ target }) => {
        if (target instanceof Element && !target.closest("button, input")) open();
      },
    },
    createIcon("plugin", 20),
    buildElement(
      "button",
      {
        type: "button",
        class: "plugin-row-main",
        "data-open": directoryName,
        "aria-label": `${name}: ${status.label}. Open details`,
        onClick: open,
      },
      buildElement("span", { class: "plugin-row-name", text: name }),
      buildElement("span", { class: "plugin-row-status" }, line),
    ),
    createStatusControl(view, candidate, status),
    createIcon("chevron-right"),
  );
}

/**
 * The order decides: what holds for all live plug-ins on this device comes first, then being off
 * on all devices, and only then what the package itself says.
 */
export function statusOf({ ports }: PluginsTabView, candidate: PluginCandidate): PluginStatusView {
  const { id, status } = candidate;
  if (id !== undefined && isOffHere(ports, candidate)) return OFF_HERE;
  const isOffEverywhere = status === "off" && id !== undefined && ports.controller.isOffEverywhere(id);
  return isOffEverywhere ? OFF_EVERYWHERE : packageStatusView(candidate);
}

/** Whether a live plug-in doesn't run because none of them may, here. */
export function isOffHere({ controller }: PluginsTabPorts, { id, runtime, status }: PluginCandidate): boolean {
  // Only a plug-in that is off or waits for approval is described by the device switch. One with
  // another status, such as "failed", keeps it, so that its own trouble stays visible.
  const isWhole = status === "off" || status === "approval-required";
  return isWhole && runtime === "live-sandboxed" && id !== undefined && controller.isLiveOff(id);
}

/** The switch of a plug-in, or what it needs in place of one. The switch moves only when the plug-in has followed. */
export function createStatusControl(
  view: PluginsTabView,
  candidate: PluginCandidate,
  { toggle: known, badge, tone }: PluginStatusView,
): HTMLElement | null {
  // While it is being turned on, its switch stays, and with it the focus.
  const isBusy = view.busy !== null && view.busy.pluginId === candidate.id;
  // A status that brings no toggle gets one only while its plug-in is busy, and it stands at on
  // only if the plug-in is admitted.
  const toggle = known ?? (isBusy ? { on: candidate.status === "admitted" } : undefined);
  if (badge && !toggle) return buildElement("span", { class: "kit-chip plugin-badge", "data-tone": tone, text: badge });
  if (!toggle) return null;
  const name = candidate.name ?? candidate.id;
  // As with the switch for live plug-ins, the flip is undone first and the request passed on; a
  // later drawing shows the new position.
  const input = createSettingsSwitch(toggle.on, (on) => {
    input.checked = toggle.on;
    if (on) view.turnOn(candidate);
    else view.turnOff(candidate);
  });
  // Built from the folder, because two copies of a package share their plug-in id, and an element
  // id may occur only once in a page.
  input.id = `plugin-switch-${candidate.directoryName}`;
  input.dataset["operation"] = "switch";
  input.setAttribute("aria-label", `Turn ${toggle.on ? "off" : "on"} ${name}`);
  return input;
}
