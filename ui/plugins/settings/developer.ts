/*
 * Draws what authors of plug-ins see in the settings: a switch for developer mode with the kit
 * under it, and a report on a single plug-in. The switch keeps its state under one key in this
 * device's localStorage, and both drawing functions read it anew on each call. What they show goes
 * through DrawnParts, so a part is rebuilt only when its key changes. Both use the same copy
 * button, which comes with a line for its outcome.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { copyTextToClipboard } from "../../kit/copy-text";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsStatus,
  createSettingsSwitch,
} from "../../kit/settings/controls";
import { PLUGIN_HOST_API_VERSION } from "../../records/plugin-api/constants";
import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { PluginCandidate } from "../contracts/inventory";
import { DEVELOPER_KIT } from "./developer-kit";
import type { DrawnParts } from "./drawn-parts";
import type { PluginsTabView } from "./tab-view";

const KEY = "quimbel:plugin-developer-mode";

/** Whether whoever sits here writes plug-ins. It shows them more, and changes nothing else. */
function isDeveloperMode(): boolean {
  // Only the exact value "on" counts, so a key that is absent or holds something else means off.
  return readDeviceKey(localStorage, KEY) === "on";
}

export function drawDeveloperResources(parts: DrawnParts, view: PluginsTabView): void {
  const isOn = isDeveloperMode();
  // The mode alone is the key, so a call that finds it unchanged leaves the switch and its focus
  // as they are.
  parts.draw("developer", isOn, () => {
    const toggle = createSettingsSwitch(isOn, (next) => {
      // The order matters. The redraw reads the stored key again, finds another mode and replaces
      // the whole part, this switch included, so the focus has to be given to the new input
      // afterwards.
      writeDeviceKey(localStorage, KEY, next ? "on" : null);
      drawDeveloperResources(parts, view);
      parts.element("developer")?.querySelector("input")?.focus();
    });
    toggle.setAttribute("aria-label", "Plugin developer mode");
    return createSettingsSection(
      "Developer resources",
      createSettingsRow(
        "Developer mode",
        "For people who write plugins: shows their tools on this device. It turns no plugin on.",
        toggle,
      ),
      isOn && createKit(view.ports.openManual),
    );
  });
}

/** What a new plug-in is made with. */
function createKit(openManual?: () => void): HTMLElement {
  const { scaffolderVersion, cliVersion, bootstrapCommand } = DEVELOPER_KIT;
  const versions = [
    `Plugin API ${PLUGIN_HOST_API_VERSION}`,
    `create-quimbel-plugin ${scaffolderVersion}`,
    `@quimbel/plugin-cli ${cliVersion}`,
  ];
  const download = (text: string, href: string, name: string) => buildElement("a", { href, download: name, text });
  const { button, outcome } = createCopyButton("Copy bootstrap command", bootstrapCommand, {
    copied: "Kit bootstrap command copied.",
    failed: "The kit bootstrap command could not be copied.",
  });
  return buildElement("div", { class: "plugin-kit" }, [
    buildElement("p", { class: "settings-hint", text: versions.join(" · ") }),
    buildElement("pre", { class: "plugin-code", tabindex: "0", text: bootstrapCommand }),
    buildElement("div", { class: "plugin-notice-actions" }, [
      button,
      openManual && createButton({ label: "Open developer manual", small: true, onClick: openManual }),
      download("Download developer kit", DEVELOPER_KIT.downloadUrl, DEVELOPER_KIT.downloadFileName),
      download("Download agent skill", DEVELOPER_KIT.skillUrl, DEVELOPER_KIT.skillDownloadFileName),
    ]),
    outcome,
  ]);
}

/** A button that copies a text, and the line that tells whether it did. */
function createCopyButton(label: string, text: string, said: { readonly copied: string; readonly failed: string }) {
  // The outcome line is returned beside the button and not inside it, because the callers place it
  // below a whole row of buttons.
  const outcome = createSettingsStatus();
  const button = createButton({
    label,
    small: true,
    onClick: async () => {
      button.disabled = true;
      // Both results of the copy become a text here, so a failed copy does not end the handler and
      // the button is enabled again below.
      outcome.textContent = await copyTextToClipboard(text).then(
        () => said.copied,
        () => said.failed,
      );
      button.disabled = false;
    },
  });
  return { button, outcome };
}

/** For the author of a plug-in: what the host knows of it, and what its code threw. */
export function drawDeveloperReport(parts: DrawnParts, view: PluginsTabView, candidate: PluginCandidate): void {
  const { id, status } = candidate;
  const { controller, appBuild } = view.ports;
  const isShown = id !== undefined && isDeveloperMode();
  // With the mode off, or without an id, the controller is not asked. The key is then [null, []],
  // and the part is drawn without content.
  const report = isShown ? controller.getPluginDiagnosticReport(id, { appBuild }) : null;
  const thrown = isShown ? controller.getThrownErrors(id) : [];
  // The thrown errors belong to the key as well, so a new one redraws the part even when the
  // report has stayed the same.
  parts.draw("developer-report", [report, thrown], () => {
    if (!report || id === undefined) return null;
    // The same string is shown and copied. The thrown errors are only shown, in blocks of their
    // own, and are not in what the button copies.
    const text = JSON.stringify(report, null, 2);
    const copy = createCopyButton("Copy diagnostic report", text, {
      copied: `Diagnostic report copied for ${id}.`,
      failed: `The diagnostic report for ${id} could not be copied.`,
    });
    // createCopyButton leaves this attribute out, while the helper below sets it from the label,
    // so it is added by hand.
    copy.button.dataset["operation"] = "copy";
    const button = (label: string, onClick: () => void) =>
      createButton({ label, small: true, onClick, attributes: { "data-operation": label } });
    return buildElement("details", { class: "plugin-more" }, [
      buildElement("summary", { text: "Developer report" }),
      buildElement("pre", { class: "plugin-code", tabindex: "0", text }),
      thrown.map(({ phase, text: stack }) =>
        buildElement("pre", { class: "plugin-code", tabindex: "0", text: `${phase}: ${stack}` }),
      ),
      buildElement("div", { class: "plugin-notice-actions" }, [
        button("Rescan package", () => view.rescan(candidate)),
        status === "failed" && button("Retry runtime", () => view.retry(candidate)),
        copy.button,
      ]),
      copy.outcome,
    ]);
  });
}
