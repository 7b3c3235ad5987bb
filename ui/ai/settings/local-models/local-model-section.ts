/*
 * Shows the models that can run on this device and lets the user download, check, choose and
 * delete them. It holds a copy of the catalogue and of the installed models, loaded once at the
 * start and then kept current by events from the model manager. Actions go to the manager, and
 * their effects come back as those events; an event that leaves a model's state unchanged updates
 * its card in place, while others rebuild the list from the copies. The on/off switch is stored in
 * the preferences, and each render sets the control from there. The owner must call destroy to end
 * the subscriptions.
 */
import { CATALOGUE_MANIFEST } from "../../../../shared/ai/local/catalogue-manifest";
import { explainFit } from "../../../../shared/ai/local/device-fit";
import type { ModelManifest } from "../../../../shared/ai/local/manifest";
import type {
  CatalogueModel,
  InstalledModel,
  LocalLlmCapabilities,
  LocalLlmPort,
  LocalModelManagerPort,
  ModelManagerEvent,
} from "../../../../shared/ai/local/ports";
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { formatSize } from "../../../kit/format-size";
import {
  createSettingsNumberInput,
  createSettingsRow,
  createSettingsSection,
  createSettingsStatus,
  createSettingsSwitch,
  createUnit,
  numberWriter,
} from "../../../kit/settings/controls";
import { LOCAL_PROVIDER_ID } from "../../../records/ai/providers";
import { IDLE_UNLOAD_MINUTES_MAX, type OnDevicePreferences } from "../../selected-model/on-device/preferences";
import { onDeviceState } from "../../selected-model/on-device/state";
import { getAiProvider } from "../../selected-model/provider-registry";
import { onModelSelectionChange } from "../../selected-model/selection-changes";
import {
  createDownloadCard,
  createInstalledCard,
  createOfferCard,
  type DownloadCard,
  type ModelActions,
} from "./model-cards";
import { failureText, TIER_TITLES } from "./model-texts";
import { askToDelete, askToTurnOff, offerDownload } from "./on-off-dialogs";
import "./local-models.css";

export interface LocalModelSectionPorts {
  readonly llm: Pick<LocalLlmPort, "getCapabilities">;
  readonly models: LocalModelManagerPort;
  readonly preferences: OnDevicePreferences;
  /**
   * If it is left out, the built-in catalogue manifest supplies memory needs and licences.
   */
  readonly manifest?: ModelManifest;
}

/**
 * These states get a download card, let the feature be turned on without an offer, and are
 * cancelled when it is turned off with deletion. "failed" is missing because nothing is running
 * then; buildCards treats it separately.
 */
const UNDER_WAY: ReadonlySet<CatalogueModel["state"]> = new Set(["queued", "downloading", "paused", "verifying"]);

function isUnderWay({ state }: CatalogueModel): boolean {
  return UNDER_WAY.has(state);
}

function totalSize(models: readonly { readonly sizeBytes: number }[]): number {
  return models.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
}

const TITLE = "On-device model";

/** The models of this device: which there are, which is used, and what becomes of downloads. Empty where none can run. */
export class LocalModelSection {
  readonly element = buildElement("div", { class: "local-models" });
  private catalogue: readonly CatalogueModel[] = [];
  private installed: readonly InstalledModel[] = [];
  /**
   * Milliseconds until the next try, by model id. Kept outside the catalogue so that a card built
   * anew by a render can still show the wait.
   */
  private readonly retryIn = new Map<string, number>();
  private device: LocalLlmCapabilities | null = null;
  private error = "";
  private notice = "";
  /**
   * Holds the cards of downloads only, as those are the ones updated in place. Each render starts
   * a new map, so it matches what is on the page.
   */
  private cards = new Map<string, DownloadCard>();
  /** Checks that somebody waits for. */
  private readonly checks = new Set<string>();
  private readonly list = buildElement("div", { class: "local-model-list" });
  private readonly status = createSettingsStatus();
  private readonly toggle: HTMLInputElement;
  private readonly further: HTMLElement;
  private readonly stopListening: readonly (() => void)[];
  private readonly actions: ModelActions = {
    download: (model) => this.install(model),
    pause: ({ id }) => this.run(this.ports.models.pause(id), "Could not pause."),
    resume: ({ id }) => this.run(this.ports.models.resume(id), "Could not resume."),
    cancel: ({ id }) => {
      // Taking the id out first tells a waiting verify that it was stopped. Otherwise it could
      // report a cancelled check as passed.
      this.checks.delete(id);
      return this.run(this.ports.models.cancel(id), "Could not cancel.");
    },
    remove: ({ id }) => this.run(this.ports.models.remove(id), "Could not remove."),
    use: ({ id }) => {
      this.ports.preferences.setModelChoice(id);
      this.render();
    },
    verify: (model) => this.verify(model),
    delete: (model) => this.delete(model),
  };

  constructor(private readonly ports: LocalModelSectionPorts) {
    const { preferences, models } = ports;
    this.toggle = createSettingsSwitch(preferences.enabled, async (on) => {
      // Locked while a dialog is open or models are being removed, so that a second click can't
      // start another round.
      this.toggle.disabled = true;
      await (on ? this.turnOn() : this.turnOff()).catch((error: unknown) => this.fail(messageOf(error)));
      this.toggle.disabled = false;
      // Sets the switch from the stored preference. After a cancelled dialog it thus springs back
      // to where it was.
      this.render();
      // Must come after the switch is enabled again, since a disabled input can't take the focus.
      this.toggle.focus();
    });
    const minutes = createSettingsNumberInput(preferences.idleUnloadMinutes, {
      min: 0,
      max: IDLE_UNLOAD_MINUTES_MAX,
      label: "Free its memory after",
      onChange: numberWriter(
        (text) => preferences.setIdleUnloadMinutes(Number(text)),
        () => preferences.idleUnloadMinutes,
      ),
    });
    this.further = createSettingsRow(
      "Free its memory after",
      "When nobody has used it for so long. 0 keeps it ready.",
      buildElement("span", { class: "settings-control" }, minutes, createUnit("minutes")),
    );
    // Subscribed before loading starts, so that no event is missed in between. A state event that
    // comes before the catalogue is there finds no model and is dropped.
    this.stopListening = [models.subscribe((event) => this.hear(event)), onModelSelectionChange(() => this.render())];
    this.start();
  }

  destroy(): void {
    // Ends only the listening; downloads aren't cancelled when the settings close.
    for (const stop of this.stopListening) stop();
  }

  private async start(): Promise<void> {
    // Also called by "Try again", so the earlier error has to go first. On a device that can't run
    // models the method returns below and the element stays empty.
    this.element.replaceChildren();
    try {
      this.device = await this.ports.llm.getCapabilities();
      if (!this.device.supported) return;
      await this.reload();
    } catch (error) {
      const text = `The models of this device could not be listed: ${messageOf(error)}`;
      const again = createButton({ label: "Try again", onClick: () => void this.start() });
      this.element.append(createSettingsSection(TITLE, createSettingsRow(text, "", again)));
      return;
    }
    // By now reload has rendered into the list and status, which aren't attached yet. With nothing
    // in the catalogue they never are, and no heading appears.
    if (this.catalogue.length === 0) return;
    const about = "Answers and translates without the internet. Nothing leaves this device.";
    this.element.append(
      createSettingsSection(
        TITLE,
        createSettingsRow("Use an on-device model", about, this.toggle, {
          id: "on-device-model",
          keywords: "local offline private llm download",
        }),
        this.status,
        this.list,
        this.further,
      ),
    );
  }

  private async reload(): Promise<void> {
    const { models } = this.ports;
    // Both lists are replaced together once both have arrived, so no render sees a new catalogue
    // beside old installed models. If either call fails, both keep their former content.
    [this.catalogue, this.installed] = await Promise.all([models.listCatalogue(), models.listInstalled()]);
    this.render();
  }

  private hear(event: ModelManagerEvent): void {
    if (event.type === "installed-changed") {
      this.reload().catch(() => this.fail("The models could not be listed."));
      return;
    }
    const { modelId, state, bytesDownloaded, errorCode, retryInMs } = event;
    const before = this.catalogue.find(({ id }) => id === modelId);
    if (!before) return;
    // The old error code is dropped before the event's values are merged in, so a download that
    // failed and was started again doesn't keep the former reason.
    const { errorCode: _, ...rest } = before;
    const now: CatalogueModel = { ...rest, state, bytesDownloaded, ...(errorCode && { errorCode }) };
    this.catalogue = this.catalogue.map((model) => (model === before ? now : model));
    // Each event says afresh whether a new try is pending. Without a value the former wait is over
    // and must go, or the next rebuild would show it again.
    if (retryInMs === undefined) this.retryIn.delete(modelId);
    else this.retryIn.set(modelId, retryInMs);
    // A failed update leaves the model in "update-available", which isn't shown as a failed
    // download. The reason is therefore put into the status line of the section.
    if (errorCode && state === "update-available")
      this.error = `${now.label} was not updated. ${failureText(errorCode)}`;
    // With the state unchanged, only the figures on the card need to change, and the button under
    // the pointer or the focus stays the same element. A change of state can bring other buttons
    // or another kind of card, so the list is built again.
    const card = before.state === state ? this.cards.get(modelId) : undefined;
    if (card) card.update(now, retryInMs);
    else this.render();
  }

  // ---- What is shown

  private render(): void {
    const { enabled } = this.ports.preferences;
    const stored = totalSize(this.installed);
    this.toggle.checked = enabled;
    this.list.hidden = !enabled;
    this.further.hidden = !enabled;
    const asleep = `A downloaded model (${formatSize(stored)}) is kept on this device but is not in use.`;
    // An error goes before a notice, and both go before the sentence about models that are kept
    // but unused.
    this.status.textContent = this.error || this.notice || (!enabled && stored > 0 ? asleep : "");

    // Has to be read before the cards are replaced: removing the focused button from the page also
    // takes the focus away.
    const focused = this.list.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    this.cards = new Map();
    this.list.replaceChildren(...(enabled ? this.buildCards() : []));
    if (focused) this.restoreFocus(focused);
  }

  private buildCards(): readonly HTMLElement[] {
    const isInstalled = ({ id }: CatalogueModel) => this.installed.some((model) => model.id === id);
    const onTheWay = this.catalogue.filter(
      (model) => isUnderWay(model) || (model.state === "failed" && !isInstalled(model)),
    );
    const downloads = onTheWay.map((model) => {
      const card = createDownloadCard(model, this.actions, this.retryIn.get(model.id));
      this.cards.set(model.id, card);
      return card.element;
    });
    // Everything not shown as a download. An installed model that is being downloaded again is
    // missing here, finds no entry below and so gets just the one download card. An installed
    // model that the catalogue doesn't list gets no card either.
    const others = this.catalogue.filter((model) => !onTheWay.includes(model));
    const present = this.installed.flatMap((model) => {
      const known = others.find(({ id }) => id === model.id);
      return known ? [createInstalledCard(known, model, this.factsOf(model), this.actions)] : [];
    });
    return [...downloads, ...present, ...this.buildOffers(others.filter((model) => !isInstalled(model)))];
  }

  private buildOffers(models: readonly CatalogueModel[]): readonly HTMLElement[] {
    if (models.length === 0) return [];
    const title = this.installed.length > 0 ? "Choose a different model" : "Available models";
    // The order here is the order on the page, compact before standard. A tier without models gets
    // no heading.
    const groups = (["compact", "standard"] as const).flatMap((tier) => {
      const ofTier = models.filter((model) => model.tier === tier);
      if (ofTier.length === 0) return [];
      return [
        buildElement("h4", { class: "local-model-tier", text: TIER_TITLES[tier] }),
        ...ofTier.map((model) => createOfferCard(model, this.memoryNote(model), this.actions)),
      ];
    });
    return [buildElement("h3", { class: "local-model-subtitle", text: title }), ...groups];
  }

  private factsOf({ id }: InstalledModel) {
    return {
      isInUse: getAiProvider(LOCAL_PROVIDER_ID)?.defaultModel === id,
      contextTokens: onDeviceState().models.find((model) => model.id === id)?.contextTokens ?? null,
      lastUsed: this.ports.preferences.lastUsed(id),
    };
  }

  private memoryNote({ id, fit }: CatalogueModel): string | null {
    const { manifest = CATALOGUE_MANIFEST } = this.ports;
    const model = manifest.models.find((entry) => entry.id === id);
    // A note is needed only where memory is the problem: for a model that doesn't fit or would be
    // slow. Without a manifest entry or the device's figures there is nothing to work it out from.
    if (!model || !this.device || (fit !== "no-fit" && fit !== "slow")) return null;
    const { neededBytes, budgetBytes, totalBytes } = explainFit(model, this.device);
    return `Needs about ${formatSize(neededBytes)} of free memory; this device can offer ${formatSize(budgetBytes)} (${formatSize(totalBytes)} total).`;
  }

  /** The pressed button may have given way to another one of the same model. */
  private restoreFocus(focused: HTMLElement): void {
    const id = focused.closest<HTMLElement>("[data-model]")?.dataset.model;
    const buttons = [...this.list.querySelectorAll<HTMLElement>("button:not(:disabled)")];
    const ofModel = buttons.filter((button) => button.closest<HTMLElement>("[data-model]")?.dataset.model === id);
    const name = focused.getAttribute("aria-label");
    // Tries the button of the same name, then the first enabled one of the same model, then the
    // switch. After "Pause Small" has become "Resume Small" the second rule applies; when the
    // whole card is gone, the third.
    (ofModel.find((button) => button.getAttribute("aria-label") === name) ?? ofModel[0] ?? this.toggle).focus();
  }

  private fail(text: string): void {
    this.error = text;
    this.render();
  }

  // ---- What the user does

  private async run(work: Promise<void>, failure: string): Promise<boolean> {
    // Clears the messages of the previous action, then waits for work that the caller has already
    // started. A failure shows the given sentence and not the error's own text. The result tells
    // verify and delete whether to go on.
    this.error = "";
    this.notice = "";
    try {
      await work;
      return true;
    } catch {
      this.fail(failure);
      return false;
    }
  }

  private async install({ id }: CatalogueModel): Promise<void> {
    this.error = "";
    this.notice = "";
    try {
      await this.ports.models.install(id);
    } catch (error) {
      const isTooLarge = messageOf(error) === "no-fit";
      this.fail(
        isTooLarge ? "This device does not have enough memory for this model." : "The download could not be started.",
      );
    }
  }

  private async verify({ id, label }: CatalogueModel): Promise<void> {
    this.checks.add(id);
    const wasChecked = await this.run(this.ports.models.verify(id), `${label} could not be checked.`);
    // The set's delete returns false if cancel has already removed the id, which means the user
    // stopped the check.
    const wasStopped = !this.checks.delete(id);
    // Looked up again because events may have replaced the entry during the check. A model that
    // has become "failed" shows that on its card, so no notice may call it complete.
    const { state } = this.catalogue.find((model) => model.id === id) ?? {};
    if (!wasChecked || wasStopped || state === "failed") return;
    this.notice = `${label} is complete and unchanged.`;
    this.render();
  }

  private async delete(model: CatalogueModel): Promise<void> {
    const sizeBytes = this.installed.find(({ id }) => id === model.id)?.sizeBytes ?? model.sizeBytes;
    if (!(await askToDelete(model, sizeBytes))) return;
    const { models, preferences } = this.ports;
    // What the preferences remember of a model is dropped only after its removal has succeeded, so
    // a failed deletion leaves its settings as they were.
    if (await this.run(models.remove(model.id), "The model could not be deleted.")) preferences.forget(model.id);
    this.render();
  }

  private async turnOn(): Promise<void> {
    const { llm, preferences, manifest = CATALOGUE_MANIFEST } = this.ports;
    this.error = "";
    // With a model installed or on its way there is nothing to offer, so the feature goes on
    // without a dialog.
    if (this.installed.length > 0 || this.catalogue.some(isUnderWay)) return preferences.setEnabled(true);
    const fitting = this.catalogue.filter(({ fit }) => fit !== "no-fit");
    const bySize = [...fitting].sort((a, b) => a.sizeBytes - b.sizeBytes);
    // Prefers the model marked as default, then the smallest that fits, then none. If 2 GB and 5
    // GB models fit and neither is the default, the 2 GB one is offered.
    const model = fitting.find(({ fit }) => fit === "default") ?? bySize[0] ?? null;
    // Asked again because the free space may have changed since the section was loaded. If that
    // fails, the first reading is used; it is there, since the switch is shown only after it
    // succeeded.
    const { freeStorageBytes } = await llm.getCapabilities().catch(() => this.device!);
    const answer = await offerDownload({
      model,
      freeBytes: freeStorageBytes,
      licence: manifest.models.find(({ id }) => id === model?.id)?.license.spdx,
      hasOthers: fitting.length > 1,
    });
    if (answer === "no") return;
    // Turned on before the download starts, because render builds no cards while the feature is
    // off. An answer that is neither "no" nor "download" turns it on and leaves the choice to the
    // list.
    preferences.setEnabled(true);
    if (answer === "download" && model) await this.install(model);
  }

  private async turnOff(): Promise<void> {
    const { models, preferences } = this.ports;
    const underWay = this.catalogue.filter(isUnderWay);
    this.error = "";
    this.notice = "";
    if (this.installed.length === 0 && underWay.length === 0) return preferences.setEnabled(false);
    // Names the size of the installed models, or of the unfinished ones if none is installed. With
    // 1 GB installed and 3 GB paused, the dialog says 1 GB.
    const answer = await askToTurnOff(totalSize(this.installed) || totalSize(underWay));
    if (answer === "no") return;
    preferences.setEnabled(false);
    if (answer === "keep") return;
    // Filtered again, as a download may have finished or started while the dialog was open. A
    // failed cancel is passed over so that the rest is still dealt with.
    for (const { id } of this.catalogue.filter(isUnderWay)) await models.cancel(id).catch(() => {});
    // The loop keeps to the array it started with. Events during the removals may make reload
    // assign a new one, but that doesn't disturb the loop.
    for (const { id } of this.installed) {
      await models.remove(id).catch(() => {});
      preferences.forget(id);
    }
    // Reads back what is really left. If a model couldn't be removed, the status line then says
    // that it is still kept on the device.
    await this.reload();
  }
}
