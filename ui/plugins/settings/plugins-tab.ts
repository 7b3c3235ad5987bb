/*
 * Holds the state of the Plugins tab and carries out what its controls ask for. render() draws
 * either the list or the details of the plug-in in openFolder, and the drawing functions read
 * busy, error, notice and dataOwners from this object. Operations pass through run(), which lets
 * in one at a time, draws before and after it, and keeps its outcome for display. Most questions
 * are asked before run(); turning on and removing data ask inside it, because they must first
 * fetch what the question shows. destroy() has to be called at the end, or the controller goes on
 * calling the tab.
 */
import { failureMessage } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import type { PluginRuntime } from "../../records/plugin-api/constants";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";
import type { DataOwners } from "./controller";
import { createDataReview, createInheritedData } from "./data-review";
import { DrawnParts } from "./drawn-parts";
import { drawPackageDetails } from "./package-details";
import { drawPluginList, isOffHere } from "./plugin-list";
import type {
  OperationOptions,
  Outcome,
  PluginPlace,
  PluginsTabPorts,
  PluginsTabView,
  RunningOperation,
} from "./tab-view";
import { createTrustReview } from "./trust-review";
import { packageTurnOff } from "./turn-off";
import "./plugins-tab.css";

/**
 * isTrusted() falls back to the native text for a candidate without a runtime, which is the one
 * that asks for the most caution.
 */
const REVIEW_TEXTS: Readonly<Record<PluginRuntime, string>> = {
  native: "Turn it on only if you trust whoever made it.",
  "sandboxed-page": "It runs apart from the rest of Quimbel, and can do only what is listed here.",
  "live-sandboxed": "Check what this plugin will be able to do. Your OK applies to this device only.",
};

/**
 * Laid over the general texts in turnOff(): it replaces their message and adds a third answer,
 * "everywhere", beside yes and no.
 */
const LIVE_TURN_OFF = {
  message:
    "It stops running here and its views close. Its versions and settings are kept, and your other devices are not affected.",
  extraChoices: [{ text: "Turn off on all devices", value: "everywhere" as const }],
};

const ALLOWS_LIVE = {
  heading: "Allow Assistant-made plugins on this device?",
  message:
    "Plugins you make with the Assistant sync between your devices, but each device decides whether they may run. You can turn this off again at the bottom of the plugin list.",
  confirmText: "Allow",
  cancelText: "Cancel",
  careful: true,
};

const PACKAGE_REMOVAL =
  "Quimbel turns the plugin off and deletes its package. Its settings, stored data, and secrets are kept until you remove them separately.";
const LIVE_REMOVAL =
  "This deletes the plugin, its settings, and its version history from your vault on all your devices. Notes that show its blocks will show a placeholder instead. This can’t be undone.";

/** The Plugins tab of the settings: a list, and the details of one plug-in. */
export class PluginSettingsSection implements PluginsTabView {
  /**
   * Serves as the lock of run() as well as the progress on display.
   */
  busy: RunningOperation | null = null;
  error: Outcome | null = null;
  notice: Outcome | null = null;
  /**
   * Keeps its last value when a later listing fails, so that offers don't vanish because of one
   * error.
   */
  dataOwners: DataOwners = { data: [], secrets: [] };
  /** Whether the plug-in of the notice was on then. */
  private wasOn = false;
  private readonly root = buildElement("div", { class: "plugins-tab" });
  private readonly parts = new DrawnParts(this.root);
  private readonly listening: readonly (() => void)[];
  /**
   * Kept in a field because the package may be found only later: render() then hands it to
   * showDetails() once more.
   */
  settingsAt: string | null = null;
  /** The folder of the plug-in whose details are shown. It is named like the plug-in, unless something is wrong. */
  private openFolder: string | null = null;
  /**
   * Promises that are under way can't be called back. When they end after destroy(), this makes
   * render() and run() do nothing.
   */
  private isDestroyed = false;

  constructor(
    panel: HTMLElement,
    readonly ports: PluginsTabPorts,
    place: PluginPlace | null,
  ) {
    // The root has to be in the document before showDetails() runs, since a detached element can't
    // take the focus.
    panel.append(this.root);
    this.root.addEventListener("keydown", (event) => this.leaveDetails(event));
    const render = () => this.render();
    const follow = () => {
      this.render();
      void this.lookForData();
    };
    // Subscribed before the first drawing and before the rescan below, so that no change they
    // cause is missed. A change of the inventory also looks for stored data; a change of choices
    // only draws.
    this.listening = [ports.controller.subscribe(follow), ports.controller.revisions.onChoiceChange(render)];
    this.showDetails(place?.pluginId ?? null, place?.settingsAt);
    // Other programs may have changed packages where nobody saw it.
    void ports.controller.rescanAll().then(() => this.lookForData());
  }

  /** Plug-ins may have left something behind, here or on another device. */
  private async lookForData(): Promise<void> {
    try {
      this.dataOwners = await this.ports.controller.listDataOwners();
    } catch (error) {
      console.warn("[plugins] what they have stored can't be listed:", error);
    }
    // Drawn after a failure too, then with the owners known before.
    this.render();
  }

  get inventory(): PluginInventory {
    return this.ports.controller.inventory;
  }

  destroy(): void {
    this.isDestroyed = true;
    for (const stop of this.listening) stop();
    this.parts.clear();
    this.root.remove();
  }

  /** Shows the plug-in in a folder, or with null the list. */
  showDetails(folder: string | null, settingsAt: string | null = null): void {
    // Remembered before it is overwritten: on the way back to the list, the focus goes to the row
    // of the plug-in just left.
    const left = this.openFolder;
    this.settingsAt = settingsAt;
    this.openFolder = folder;
    // Has to be read before the parts are cleared, because removing the focused element takes the
    // focus out of the tab.
    const hadFocus = this.root.contains(document.activeElement);
    // Clearing also tells render() that nothing is drawn yet. Otherwise it would still find the
    // former view, take it for the wrong one and call this method again.
    this.parts.clear();
    this.render();
    const find = (selector: string) => this.root.querySelector<HTMLElement>(selector);
    // A folder may have quotes or other special characters in its name, which would break the
    // selector without CSS.escape.
    const target = folder === null ? left && find(`[data-open="${CSS.escape(left)}"]`) : find("[data-back]");
    // Whoever has removed a plug-in goes on at the others: the next Enter must not remove anything more.
    const next = target || (hadFocus && (find("[data-open]") ?? find("button")));
    if (next) next.focus();
  }

  /** Escape leads back to the list, unless a text is being written. */
  private leaveDetails(event: KeyboardEvent): void {
    // A checkbox is an input too, but holds no text to lose, so Escape works from there. In the
    // other fields it stays with the field.
    const isWriting = (event.target as Element).matches('input:not([type="checkbox"]), select, textarea');
    if (event.key !== "Escape" || event.defaultPrevented || isWriting || this.openFolder === null) return;
    event.preventDefault();
    this.showDetails(null);
  }

  /**
   * A plug-in that can't be found counts as off, which lets the notice of a removal stay: it was
   * off when the operation ended and still is.
   */
  private isOn(pluginId: string): boolean {
    return this.ports.controller.find(pluginId)?.enabled ?? false;
  }

  private render(): void {
    if (this.isDestroyed) return;
    // Another device may have turned it off or on since.
    const { notice } = this;
    // After "is on", wasOn is true; if the plug-in is then turned off from elsewhere, the notice
    // no longer fits and goes. A notice that offers to reload stays, as its advice still holds.
    if (notice && !notice.offersReload && this.isOn(notice.pluginId) !== this.wasOn) this.notice = null;
    const open = this.inventory.candidates.find(({ directoryName }) => directoryName === this.openFolder);
    const isDrawn = this.root.childElementCount > 0;
    // The back button exists only in the details, so it tells which of the two views stands at the
    // moment.
    const showsDetails = this.parts.element("back") !== null;
    // It has gone, or was still looked for until now. Meanwhile the list stands here.
    if (isDrawn && this.openFolder !== null && showsDetails !== (open !== undefined)) {
      // While a folder is awaited, the list stands and no candidate is open, so both sides agree
      // and the list is just drawn again. Once the candidate appears, its details open; if it
      // disappears later, the list comes back. showDetails() draws by itself, hence the return.
      this.showDetails(open ? this.openFolder : null, this.settingsAt);
      return;
    }
    if (open) drawPackageDetails(this.parts, this, open);
    else drawPluginList(this.parts, this);
    this.root.toggleAttribute("data-busy", this.busy !== null);
    // Done after drawing, so that new controls are covered. aria-disabled leaves them focusable,
    // and clicks still arrive, which is why the methods below check busy themselves or leave it to
    // run().
    for (const control of this.root.querySelectorAll("[data-operation]")) {
      control.setAttribute("aria-disabled", String(this.busy !== null));
    }
  }

  /** Runs one operation at a time; whatever is asked for meanwhile is dropped. A failure is shown, never thrown. */
  async run<T>(
    pluginId: string,
    operation: () => Promise<T>,
    { progress = "Working…", notice, offersReload }: OperationOptions<T> = {},
  ): Promise<void> {
    // Nothing is awaited between this check and setting busy, so two calls can't both get through.
    if (this.isDestroyed || this.busy) return;
    this.busy = { pluginId, progress };
    this.error = null;
    this.notice = null;
    this.render();
    try {
      const result = await operation();
      // An operation that ended without effect, such as a declined approval, gives null here and
      // leaves no notice.
      const message = notice?.(result);
      if (message) this.notice = { pluginId, message, offersReload };
      this.wasOn = this.isOn(pluginId);
    } catch (error) {
      this.error = { pluginId, message: failureMessage("The plugin operation failed.", error) };
    }
    this.busy = null;
    this.render();
    // The operation may have stored or removed data. Nobody waits for this, and it draws again
    // when it is done.
    void this.lookForData();
    if (!this.error && !this.notice) return;
    // It stands above everything, and the button that was pressed may be far below.
    const outcome = this.parts.element("outcome") ?? this.parts.element("notice");
    // With "nearest", nothing scrolls if the message is already in view.
    outcome?.scrollIntoView({ block: "nearest" });
  }

  async turnOn(candidate: PluginCandidate): Promise<void> {
    const { controller } = this.ports;
    // Only a live plug-in that the device switch holds back needs the detour below, which may ask
    // two questions: first for all of them, then for this one.
    if (!isOffHere(this.ports, candidate)) return this.start(candidate);
    await this.switchLive(true);
    // The candidate passed in is from before the switch, so the current one is looked up. If the
    // question was declined or the change failed, allowsLive is still false and nothing starts.
    const found = controller.allowsLive ? this.inventory.candidates.find(({ id }) => id === candidate.id) : null;
    // Allowed, it may go on by itself.
    if (found && found.status !== "admitted") await this.start(found);
  }

  private async start(candidate: PluginCandidate): Promise<void> {
    const { controller } = this.ports;
    const { id, name = id } = candidate;
    if (id === undefined) return;
    const turnOn = async () => {
      const prepared = await controller.prepareEnable(id);
      // Only a package that waits for approval leads to the question. With any other result there
      // is nothing to approve, and no notice claims that it is on.
      if (prepared?.status !== "approval-required") return false;
      if (await this.isTrusted(prepared)) {
        // The prepared candidate goes along, so that the approval refers to the package that was
        // on display and not to one that has arrived since.
        await controller.approveAndEnable(id, prepared);
        const { status, activeSnapshot } = controller.find(id) ?? {};
        // An earlier version may run on, which the details tell.
        return status === "admitted" && activeSnapshot?.digest === prepared.digest;
      }
      // This is the candidate from before prepareEnable(). If it was already enabled, declining
      // must not turn it off; if it wasn't, the preparation is taken back.
      if (!candidate.enabled) await controller.cancelEnable(id);
      return false;
    };
    await this.run(id, turnOn, {
      progress:
        candidate.runtime === "live-sandboxed"
          ? "Turning on and checking it starts…"
          : "Checking the package and starting it…",
      notice: (isOn) => (isOn ? `${name} is on.` : null),
    });
  }

  private async isTrusted({ id, name = id, runtime }: PluginCandidate): Promise<boolean> {
    const { controller, showConfirmDialog } = this.ports;
    const review = controller.review(id!);
    // Without a review there is nothing to show, and that counts as a no.
    if (!review) return false;
    // Whoever takes the place of a plug-in that was removed finds what that one stored.
    const stored = review.update ? null : await controller.previewPluginDataRemoval(id!);
    const secrets = await controller.listInheritedSecrets(id!);
    const inherited = createInheritedData(stored, secrets);
    const isLive = runtime === "live-sandboxed";
    const isTrusted = await showConfirmDialog({
      heading: isLive ? `Turn on ${name}?` : `Trust ${name}?`,
      message: REVIEW_TEXTS[runtime ?? "native"],
      bodyNode: createTrustReview(review, inherited?.element),
      confirmText: isLive ? "Turn on" : "Approve and enable",
      cancelText: "Cancel",
      careful: true,
      width: 560,
    });
    if (!isTrusted) return false;
    // Read only after the dialog has closed, as the choice is made inside it. The removal ends
    // before true is returned, and so before approveAndEnable(); later, the new plug-in could
    // already have read the old data.
    if (inherited?.isToGo()) {
      if (stored) await controller.removePluginData(id!, stored);
      await controller.removePluginSecretData(id!, secrets);
    }
    return true;
  }

  async turnOff({ id, name = id, runtime }: PluginCandidate): Promise<void> {
    // run() would drop the request anyway, but only after a pointless question. It checks again,
    // since another operation may have begun while the dialog was open.
    if (id === undefined || this.busy) return;
    const { controller, showConfirmDialog } = this.ports;
    const isLive = runtime === "live-sandboxed";
    // False means cancelled, "everywhere" is the extra answer of live plug-ins, and any other
    // answer turns it off on this device only. For other plug-ins the spread of false adds
    // nothing.
    const answer = await showConfirmDialog<"everywhere">({
      ...packageTurnOff(name ?? id),
      ...(isLive && LIVE_TURN_OFF),
    });
    if (answer === false) return;
    // Asked before turning off, because afterwards it would no longer be running. Only a native
    // plug-in that did run gets the offer to reload.
    const wasRunning = controller.isRunning(id);
    const isEverywhere = answer === "everywhere";
    await this.run(id, () => (isEverywhere ? controller.disableEverywhere(id) : controller.disable(id)), {
      progress: "Turning off…",
      notice: () => `${name} is off${isEverywhere ? " on all your devices" : ""}.`,
      offersReload: wasRunning && runtime === "native",
    });
  }

  async retry({ id, name = id, status }: PluginCandidate): Promise<void> {
    if (id === undefined || this.busy) return;
    // Any status but "failed" is taken for an update that didn't start while an earlier version
    // runs on, and the text promises that this one continues.
    const texts =
      status === "failed"
        ? {
            heading: `Retry ${name}?`,
            message: "The plugin starts from the beginning.",
            confirmText: "Retry plugin",
          }
        : {
            heading: `Retry update for ${name}?`,
            message: "The version that runs now goes on until the new one has started.",
            confirmText: "Retry update",
          };
    const isSure = await this.ports.showConfirmDialog({
      ...texts,
      cancelText: "Cancel",
    });
    if (isSure) await this.run(id, () => this.ports.controller.retry(id), { progress: "Restarting…" });
  }

  rescan({ id }: PluginCandidate): void {
    if (id === undefined) return;
    void this.run(id, () => this.ports.controller.rescanPlugin(id), { progress: "Rescanning…" });
  }

  async setAllowsLive(isAllowed: boolean): Promise<void> {
    // The switch was drawn anew by the operation, and the focus is given to the one that stands
    // there now.
    if (await this.switchLive(isAllowed)) this.parts.element("live")?.querySelector("input")?.focus();
  }

  /** Whether it was done, or at least tried. */
  private async switchLive(isAllowed: boolean): Promise<boolean> {
    if (this.busy) return false;
    const { controller, showConfirmDialog } = this.ports;
    // Only allowing needs consent; forbidding happens at once.
    if (isAllowed && !(await showConfirmDialog(ALLOWS_LIVE))) return false;
    await this.run("", () => controller.setAllowsLive(isAllowed), {
      progress: isAllowed ? "Allowing Assistant-made plugins…" : "Turning off Assistant-made plugins…",
    });
    // run() keeps failures to itself, so true doesn't mean that the setting changed. turnOn()
    // therefore looks at allowsLive afterwards.
    return true;
  }

  async remove({ id, name = id, runtime }: PluginCandidate): Promise<void> {
    if (id === undefined || this.busy) return;
    const isSure = await this.ports.showConfirmDialog({
      heading: `Remove ${name}?`,
      message: runtime === "live-sandboxed" ? LIVE_REMOVAL : PACKAGE_REMOVAL,
      confirmText: "Remove plugin",
      cancelText: "Cancel",
      danger: true,
    });
    if (!isSure) return;
    // If its details are open, render() finds the candidate gone and goes back to the list, where
    // the notice then stands.
    await this.run(id, () => this.ports.controller.uninstallPlugin(id), {
      progress: "Removing…",
      notice: () => `${name} was removed.`,
    });
  }

  removeData({ id, name = id }: Pick<PluginCandidate, "id" | "name">): void {
    if (id === undefined) return;
    const { controller, showConfirmDialog } = this.ports;
    // Being busy needs no check of its own here: the question is asked inside run(), which turns a
    // second request away before any dialog opens.
    void this.run(id, async () => {
      const review = await controller.previewPluginDataRemoval(id);
      const { element, keepsChoices } = createDataReview(review, controller.find(id) !== null);
      const isSure = await showConfirmDialog({
        heading: `Remove all stored data for ${name}?`,
        message: "This can’t be undone.",
        bodyNode: element,
        confirmText: "Remove plugin data",
        cancelText: "Cancel",
        danger: true,
        width: 620,
      });
      // Gets the same review that was on display, and reads keepsChoices() only now, after the
      // dialog. A refusal ends the operation quietly.
      if (isSure) await controller.removePluginData(id, review, { keepsChoices: keepsChoices() });
    });
  }

  async removeSecrets({ id, name = id }: Pick<PluginCandidate, "id" | "name">): Promise<void> {
    if (id === undefined || this.busy) return;
    const { controller, showConfirmDialog } = this.ports;
    const isSure = await showConfirmDialog({
      heading: `Remove stored secrets for ${name}?`,
      message:
        "They go from this device and from your synced vault. Turning a plugin off, or removing it, leaves them there.",
      confirmText: "Remove secret data",
      cancelText: "Cancel",
      danger: true,
    });
    if (!isSure) return;
    const remove = async () => {
      try {
        // Called without a list, unlike in isTrusted(), which passes the inherited secrets it has
        // shown.
        await controller.removePluginSecretData(id);
      } catch (error) {
        // No error tells anything of a secret.
        throw new Error("Stored plugin secret data could not be removed.", { cause: error });
      }
    };
    await this.run(id, remove, { progress: "Removing stored secrets…", notice: () => "Stored secrets removed." });
  }
}
