/*
 * Draws the page of one installed package as a row of named parts, from the way back at the top to
 * removal at the bottom. drawPackageDetails can be called again with each new candidate: each part
 * has a key, and DrawnParts rebuilds it only when that key has changed. What a builder reads
 * therefore has to be reflected in its key, or the page goes stale. Parts that listen to something
 * receive a signal that ends with their content. Actions go back to the view, which also holds the
 * busy, notice and error state read here.
 */
import { buildElement, type ElementChild } from "../../kit/build-element";
import { type ButtonOptions, createButton } from "../../kit/controls";
import type { ConfirmDialogOptions } from "../../kit/dialogs";
import { createIcon, type IconName } from "../../kit/icons";
import type { PluginRuntime } from "../../records/plugin-api/constants";
import type { SettingsDeclaration } from "../../records/plugin-api/settings";
import type { PluginCandidate, PluginInventoryDiagnostic } from "../contracts/inventory";
import { createConnections } from "./connections";
import { drawDeveloperReport } from "./developer";
import type { DrawnParts } from "./drawn-parts";
import { createJobs } from "./jobs";
import { permissionText } from "./permission-texts";
import { createError, createNotice, createStatusControl, isOffHere, statusOf } from "./plugin-list";
import { createRevisions, createVersionChoice } from "./revisions";
import { createSettingsForm } from "./settings-form";
import type { PluginsTabView } from "./tab-view";
import { createFact, createList } from "./trust-review";
import { VersionDialogs } from "./version-dialogs";

/** Everything about one installed package. */
export function drawPackageDetails(parts: DrawnParts, view: PluginsTabView, candidate: PluginCandidate): void {
  const { id, directoryName, name = id ?? directoryName, permissions = [], diagnostics } = candidate;
  const { busy, notice, error, ports } = view;
  // The view holds one outcome for all plug-ins. One that belongs to another plug-in counts as
  // null here, so it neither shows on this page nor changes a key.
  const own = <T extends { readonly pluginId: string }>(outcome: T | null) =>
    outcome?.pluginId === id ? outcome : null;
  const isRunning = id !== undefined && ports.controller.isRunning(id);
  const runtimeFindings = id === undefined ? [] : ports.controller.getRuntimeDiagnostics(id);

  // A part is appended when it is first drawn, so the order of these calls is the order on the
  // page. The key is constant, which means this button is built once.
  parts.draw("back", null, () =>
    buildElement(
      "button",
      { type: "button", class: "plugin-back", "data-back": true, onClick: () => view.showDetails(null) },
      createIcon("chevron-left"),
      "Plugins",
    ),
  );
  // The status is worked out from the view as well as the candidate, so it is in the key beside
  // the candidate.
  parts.draw("header", [candidate, own(busy), statusOf(view, candidate)], () =>
    createHeader(view, candidate, name, own(busy) !== null),
  );
  parts.draw("outcome", [own(notice), own(error)], () => [own(notice) && createNotice(view), createError(own(error))]);
  // A finding from the preview phase while the plug-in still runs means that a newer version was
  // tried and did not replace the running one.
  const hasFailedUpdate = isRunning && runtimeFindings.some(({ phase }) => phase === "preview");
  parts.draw("banner", [candidate, isRunning, hasFailedUpdate, ports.controller.allowsLive], () =>
    createBanner(view, candidate, isRunning, hasFailedUpdate),
  );
  parts.draw("findings", diagnostics, () =>
    diagnostics.length > 0 ? buildElement("ul", { class: "plugin-findings" }, diagnostics.map(createFinding)) : null,
  );
  parts.draw("permissions", permissions, () =>
    permissions.length > 0 ? createList("What it asks for", permissions.map(permissionText)) : null,
  );
  // Only an enabled plug-in with an id has its settings asked for. The other cases become null,
  // which draws the part without content.
  const settings = (candidate.enabled && id !== undefined && ports.controller.getSettingsContribution(id)) || null;
  // The declaration is the key, so a new inventory with the same declaration leaves the form, and
  // what is being typed into it, untouched.
  parts.draw("settings", settings, (signal) => settings && createSettings(view, candidate, settings, signal));
  // Nobody is led there twice.
  view.settingsAt = null;
  // From here on the approved snapshot that runs is decisive, not the package on disk. An update
  // that waits for approval may ask for other permissions, and those must not bring up connections
  // or jobs yet.
  const running = isRunning ? candidate.activeSnapshot : undefined;
  // The id is certain here, because isRunning is false without one. A changed snapshot aborts the
  // signal and builds the part again.
  parts.draw("connections", running, (signal) =>
    running?.permissions.includes("network.request") ? createPluginConnections(view, id!, signal) : null,
  );
  parts.draw("jobs", running, (signal) =>
    running?.permissions.includes("jobs.schedule")
      ? createJobs({ pluginId: id!, jobs: ports.controller.services.jobs, signal })
      : null,
  );
  drawVersions(parts, view, candidate);
  parts.draw("facts", [candidate, runtimeFindings], () =>
    buildElement("details", { class: "plugin-more" }, [
      buildElement("summary", { text: "Details" }),
      buildElement("dl", { class: "plugin-facts" }, [
        createFact("Plugin ID", id ?? directoryName),
        createFact("Status", candidate.status),
        createFact("Runtime", candidate.runtime ?? "unknown"),
        createFact("Package digest", candidate.digest ?? "not read yet"),
      ]),
      runtimeFindings.map(({ phase, code, message }) =>
        buildElement("p", { class: "plugin-finding", text: `${phase}: ${code}. ${message}` }),
      ),
    ]),
  );
  drawDeveloperReport(parts, view, candidate);
  const hasSecrets = id !== undefined && ports.controller.hasSecrets(id);
  // Removal is offered only when the package lies in a directory named like its id. The candidate
  // in the key covers both names, and hasSecrets adds or takes away the third button.
  parts.draw("remove", [candidate, hasSecrets], () =>
    id === directoryName
      ? buildElement("section", { class: "plugin-remove" }, [
          buildElement("h3", { text: "Remove" }),
          buildElement("div", { class: "plugin-notice-actions" }, [
            createOperation({ label: "Remove plugin", onClick: () => view.remove(candidate) }),
            createOperation({ label: "Remove plugin data", onClick: () => view.removeData(candidate) }),
            hasSecrets &&
              createOperation({ label: "Remove secret data", onClick: () => view.removeSecrets(candidate) }),
          ]),
        ])
      : null,
  );
}

/** Of a live plug-in: the choice that sync left to the person, and what it was before. */
function drawVersions(parts: DrawnParts, view: PluginsTabView, candidate: PluginCandidate): void {
  const { id, runtime, digest: revision } = candidate;
  // Without an id or a digest there is no revision to compare with, and other runtimes have no
  // version parts at all.
  if (id === undefined || revision === undefined || runtime !== "live-sandboxed") return;
  const { revisions } = view.ports.controller;
  const ports = { pluginId: id, revision, revisions, actions: new VersionDialogs(view, candidate, revision) };
  const choice = revisions.findChoice(id);
  // The key holds the revision beside the choice, because the dialogs in ports are bound to the
  // digest they were made with.
  parts.draw("choice", [choice, revision], () => choice !== null && createVersionChoice(choice, ports));
  parts.draw("revisions", revision, (signal) => createRevisions({ ...ports, signal }));
}

function createSettings(
  { ports, settingsAt }: PluginsTabView,
  { id: pluginId = "", status }: PluginCandidate,
  declaration: SettingsDeclaration,
  signal: AbortSignal,
): HTMLElement {
  // Handed over as a function, so the form decides when the values are opened.
  const openValues = () => ports.controller.openSettings(pluginId);
  const confirm = (options: ConfirmDialogOptions) => ports.showConfirmDialog(options);
  const { secrets } = ports.controller.services;
  const { element, ready } = createSettingsForm({
    data: ports.data,
    pluginId,
    declaration,
    openValues,
    secrets,
    confirm,
    signal,
  });
  // Whoever comes because of an update or a failure looks at what is said of it above.
  if (settingsAt || (settingsAt === "" && status === "admitted")) {
    // The target is looked up only once the form reports that it is ready. The wanted section was
    // taken from the view when this function was called, so the caller may clear it in the
    // meantime.
    void ready.then(() => {
      // A section's name may hold characters that mean something in a selector, hence the escape.
      // An empty name stands for the first section.
      const section = settingsAt ? `[data-section="${CSS.escape(settingsAt)}"]` : "[data-section]";
      const target = element.querySelector(section);
      target?.scrollIntoView({ block: "nearest" });
      // Focusing would scroll by itself, so that is turned off to keep the position chosen in the
      // line above.
      target?.querySelector<HTMLElement>("input, select, textarea, button")?.focus({ preventScroll: true });
    });
  }
  return element;
}

function createPluginConnections({ ports }: PluginsTabView, pluginId: string, signal: AbortSignal): HTMLElement {
  const { controller } = ports;
  return createConnections({
    approvals: controller.services.approvals,
    // A function, so each call gets the controller's current candidate and not the one from the
    // time of drawing.
    candidate: () => controller.networkCandidate(pluginId),
    confirm: (options) => ports.showConfirmDialog(options),
    signal,
  });
}

const KINDS: Readonly<Record<PluginRuntime, string>> = {
  native: "Full access",
  "sandboxed-page": "Sandboxed page",
  "live-sandboxed": "In a cage",
};

function createHeader(view: PluginsTabView, candidate: PluginCandidate, name: string, isBusy: boolean): HTMLElement {
  const { description, version, runtime } = candidate;
  const status = statusOf(view, candidate);
  const isLive = runtime === "live-sandboxed";
  // While work goes on, the first badge replaces the status. The others appear only if there is
  // something to say: a package without a version or a runtime gets no chip for it.
  const badges = [
    buildElement("span", {
      class: "kit-chip plugin-badge",
      "data-tone": isBusy ? "muted" : status.tone,
      text: isBusy ? "Working…" : status.label,
    }),
    ...[
      isLive ? "Made with Assistant" : "Installed package",
      version && `Version ${version}`,
      runtime && KINDS[runtime],
    ].map((text) => text && buildElement("span", { class: "kit-chip", text })),
  ];
  return buildElement("header", { class: "plugin-header" }, [
    buildElement("div", { class: "plugin-title" }, [
      buildElement("h2", { text: name }),
      (status.toggle || isBusy) && createStatusControl(view, candidate, status),
    ]),
    description && buildElement("p", { text: description }),
    buildElement("div", { class: "plugin-badges" }, badges),
  ]);
}

/** Says what the plug-in needs of the person, with the buttons for it. */
function createBanner(
  view: PluginsTabView,
  candidate: PluginCandidate,
  isRunning: boolean,
  hasFailedUpdate: boolean,
): HTMLElement | null {
  const { status, enabled, activeSnapshot, digest, failedAt } = candidate;
  if (isOffHere(view.ports, candidate)) return null;
  const turnOff = { label: "Turn off", onClick: () => view.turnOff(candidate) };
  // Names the snapshot's version, not the candidate's: with 1.0 running and 1.1 waiting, the
  // person reads that 1.0 keeps running.
  const keepsRunning =
    isRunning && activeSnapshot ? `The approved version ${activeSnapshot.version} keeps running.` : "";
  // Anything but "work" reads as a failed start, and that includes a missing failedAt. The
  // sentence below is therefore made only when failedAt is set.
  const failed = failedAt === "work" ? "was stopped by an error" : "couldn’t start";
  const before = failedAt ? `The version before ${failed}.` : "";
  switch (status) {
    case "failed":
      return createBannerOf("error", `This plugin ${failed}.`, [
        { label: "Try again", kind: "primary", onClick: () => view.retry(candidate) },
        turnOff,
      ]);
    // A version that still runs is mentioned before an earlier failure. If there is neither, the
    // sentence ends in a space, which createBannerOf trims.
    case "approval-required":
      return createBannerOf("warning", `Review this package before it can run. ${keepsRunning || before}`, [
        { label: "Review and turn on", kind: "primary", onClick: () => view.turnOn(candidate) },
        ...tryButton(view, candidate),
        turnOff,
      ]);
    case "invalid":
    case "incompatible":
      // A broken package that is turned off needs nothing from the person, so it gets no banner.
      return enabled
        ? createBannerOf("error", keepsRunning || "It doesn’t run until this is mended.", [turnOff])
        : null;
    case "admitted":
      // The digests tell whether the update is still outstanding. If A runs and the package is B,
      // the banner shows; once B itself runs, an old preview finding no longer brings it up.
      return hasFailedUpdate && activeSnapshot?.digest !== digest
        ? createBannerOf("warning", `The update couldn’t start. ${keepsRunning}`, [
            { label: "Retry update", kind: "primary", onClick: () => view.retry(candidate) },
          ])
        : null;
    default:
      return null;
  }
}

/** Somebody who is to approve a live plug-in can look at it first. */
function tryButton(view: PluginsTabView, candidate: PluginCandidate): readonly ButtonOptions[] {
  const { id, runtime, digest } = candidate;
  if (id === undefined || digest === undefined || runtime !== "live-sandboxed") return [];
  const { revisions } = view.ports.controller;
  // The files are read through the function passed along, for exactly the digest this banner was
  // drawn with.
  const tryOut = () => new VersionDialogs(view, candidate, digest).tryOut(() => revisions.read(id, digest));
  return [{ label: "Try it", onClick: tryOut }];
}

/**
 * The kind has to be an icon's name as well, since it picks the icon, the colour and the role. An
 * error is announced at once as an alert, a warning more quietly as a status.
 */
function createBannerOf(kind: IconName & ("error" | "warning"), text: string, buttons: readonly ButtonOptions[]) {
  return buildElement(
    "div",
    {
      class: `kit-notice kit-notice--${kind === "error" ? "danger" : "warning"} plugin-notice`,
      role: kind === "error" ? "alert" : "status",
    },
    createIcon(kind),
    buildElement("p", { text: text.trim() }),
    buildElement(
      "div",
      { class: "plugin-notice-actions" },
      buttons.map((button) => createOperation({ ...button, small: true })),
    ),
  );
}

/** A button that waits while something else is going on. */
function createOperation(options: ButtonOptions): HTMLButtonElement {
  // The label also serves as the operation's name in the page, so rewording a button changes this
  // attribute.
  return createButton({ ...options, attributes: { "data-operation": options.label } });
}

/** What is wrong, where, and what was found there: the words of whoever has to mend it. */
function createFinding({ message, details = {} }: PluginInventoryDiagnostic): ElementChild {
  const { file, path, found } = details as Readonly<Record<string, unknown>>;
  // The details are untyped, so anything but a non-empty text is left out. With the file
  // "manifest.json" and no path, the place is just "manifest.json".
  const place = [file, path].filter((part) => typeof part === "string" && part !== "").join(" ");
  return buildElement("li", null, [
    message,
    place && buildElement("code", { text: place }),
    Array.isArray(found) && buildElement("code", { text: found.join(", ") }),
  ]);
}
