import { messageOf } from "../../../shared/error-message";
import { languageLabel, languageOptions, normalizeLanguageCode } from "../../note/locale/languages";
import { buildElement, uniqueElementId } from "../../shell/kit/build-element";
import { createButton, createField } from "../../shell/kit/controls";
import { showConfirmDialog } from "../../shell/kit/dialogs";
import type { GeneralSettings } from "../../vault/settings/app-settings";
import { getSettings, updateSettings } from "../../vault/settings/settings";
import { readExplainModelChoice, writeExplainModelChoice } from "../language-tasks/explain-translation";
import {
  aiSecretStore,
  clearAiApiKeys,
  getAiKeyStorageState,
  onApiKeysChange,
  readApiKey,
  setAiApiKey,
  startApiKeys,
} from "../selected-model/keys/api-keys";
import { readModelSelection, saveModelSelection } from "../selected-model/model-choice";
import { onDeviceState } from "../selected-model/on-device/state";
import { listAiProviders } from "../selected-model/provider-registry";
import { ON_DEVICE_SERVICE } from "../translation/translation-service";
import {
  buildModelOptionGroups,
  decodeModelChoice,
  encodeModelChoice,
  type ModelOptionGroup,
  providerGroups,
} from "./model-options";
import { wrapPasswordInput } from "./password-input";
import "./ai-settings.css";

/** The settings of models, translation and their keys, wherever they are shown. */
export function createAiSettings(): { readonly element: HTMLElement; destroy(): void } {
  const settings = new AiSettings();
  return { element: settings.element, destroy: () => settings.destroy() };
}

class AiSettings {
  readonly element: HTMLElement;
  private readonly keyInputs = new Map<string, HTMLInputElement>();
  private readonly keyStatus = statusLine();
  private readonly assistantSelect = buildElement("select", { class: "kit-input" });
  private readonly explainSelect = buildElement("select", { class: "kit-input" });
  private readonly stopListening: () => void;

  constructor() {
    this.assistantSelect.addEventListener("change", () => {
      const choice = decodeModelChoice(this.assistantSelect.value);
      if (choice) saveModelSelection(choice);
    });
    this.explainSelect.addEventListener("change", () => {
      writeExplainModelChoice(decodeModelChoice(this.explainSelect.value));
    });
    this.element = buildElement(
      "div",
      { class: "ai-settings" },
      section("API keys", [
        ...remoteProviders().map(({ id, label }) => this.keyField(id, label)),
        this.keyField("deepl", "DeepL"),
        this.keyField("azure", "Azure Translator"),
        this.keyStatus,
        ...this.keyActions(),
      ]),
      section("Models", [
        createField("Assistant", this.assistantSelect),
        createField("Explain words", this.explainSelect, "The model that explains words of other languages."),
      ]),
      section("Translation", translationFields()),
    );
    this.stopListening = onApiKeysChange(() => this.refresh());
    this.refresh();
    startApiKeys().catch((error: unknown) => {
      this.keyStatus.textContent = `The stored keys could not be read: ${messageOf(error)}`;
    });
  }

  destroy(): void {
    this.stopListening();
    for (const input of this.keyInputs.values()) input.value = "";
  }

  private refresh(): void {
    for (const [name, input] of this.keyInputs) {
      // What is being typed isn't replaced.
      if (document.activeElement !== input) input.value = readApiKey(name) ?? "";
    }
    this.showKeyStorageStatus();
    const offered = listAiProviders().filter(({ models }) => models.length > 0);
    fillSelect(this.assistantSelect, providerGroups(offered), encodeModelChoice(readModelSelection()));
    const choice = readExplainModelChoice();
    fillSelect(this.explainSelect, buildModelOptionGroups({ choice }), encodeModelChoice(choice));
  }

  private keyField(name: string, label: string): HTMLElement {
    const status = statusLine();
    const input = buildElement("input", {
      type: "password",
      class: "kit-input",
      id: uniqueElementId("api-key"),
      autocomplete: "off",
      spellcheck: "false",
      onChange: async () => {
        try {
          await setAiApiKey(name, input.value);
          status.textContent = "";
        } catch (error) {
          status.textContent = `The key was not saved: ${messageOf(error)}`;
        }
      },
    });
    this.keyInputs.set(name, input);
    return buildElement(
      "div",
      { class: "kit-field" },
      buildElement("label", { class: "kit-field-label", for: input.id, text: label }),
      wrapPasswordInput(input),
      status,
    );
  }

  private keyActions(): readonly HTMLElement[] {
    const clear = createButton({
      label: "Clear all API keys",
      kind: "danger",
      small: true,
      onClick: () => void this.clearKeys(clear),
    });
    if (getAiKeyStorageState().isVaultSynced !== true) return [clear];
    const sync = checkbox("Sync API keys with this vault", aiSecretStore().isKeySyncOn(), (on) => {
      aiSecretStore()
        .setKeySync(on)
        .catch((error: unknown) => this.showKeyStorageStatus(messageOf(error)));
    });
    return [sync, clear];
  }

  private async clearKeys(button: HTMLButtonElement): Promise<void> {
    const isSure = await showConfirmDialog({
      heading: "Clear all API keys?",
      message: "You will need to re-enter any keys you want to keep using.",
      confirmText: "Clear",
    });
    if (!isSure) return;
    button.disabled = true;
    this.showKeyStorageStatus("Clearing API keys…");
    try {
      await clearAiApiKeys();
      for (const input of this.keyInputs.values()) input.value = "";
      this.showKeyStorageStatus();
    } catch (error) {
      this.showKeyStorageStatus(`API keys were not cleared: ${messageOf(error)}`);
    }
    button.disabled = false;
  }

  private showKeyStorageStatus(text = ""): void {
    this.keyStatus.textContent = text || storageSentence();
  }
}

function storageSentence(): string {
  const { enabled, mode, isVaultSynced } = getAiKeyStorageState();
  if (!isVaultSynced) return "API keys are stored encrypted on this device.";
  if (!enabled) return "Key sync is off on this device. API keys are stored in this browser only.";
  return mode === "synced-encrypted"
    ? "API keys are encrypted for this vault and synced end to end."
    : "Key sync is on. Keys will sync once this device has unlocked the synced vault.";
}

function translationFields(): readonly HTMLElement[] {
  const { general } = getSettings();
  const change = (changes: Partial<GeneralSettings>) => updateSettings({ general: changes });
  const service = buildElement("select", { class: "kit-input" });
  const services = [
    { value: "deepl", label: "DeepL" },
    { value: "azure", label: "Azure Translator" },
    ...(onDeviceState().engine ? [{ value: ON_DEVICE_SERVICE, label: "On this device" }] : []),
  ];
  fillSelect(service, [{ label: "", options: services }], general.translationService);
  const region = buildElement("input", { type: "text", class: "kit-input", placeholder: "westeurope" });
  region.value = general.azureTranslatorRegion;
  region.addEventListener("change", () => change({ azureTranslatorRegion: region.value.trim() }));
  const regionField = createField("Azure region", region);
  const showRegion = () => {
    regionField.hidden = service.value !== "azure";
  };
  service.addEventListener("change", () => {
    change({ translationService: service.value });
    showRegion();
  });
  showRegion();

  const list = buildElement(
    "datalist",
    { id: uniqueElementId("languages") },
    languageOptions.map(({ code, label }) => buildElement("option", { value: label, label: code })),
  );
  const language = buildElement("input", {
    type: "text",
    class: "kit-input",
    list: list.id,
    placeholder: "Ask each time",
  });
  const showLanguage = () => {
    const code = getSettings().general.translateSourceLanguage;
    language.value = languageLabel(code) ?? code;
  };
  showLanguage();
  language.addEventListener("change", () => {
    const code = normalizeLanguageCode(language.value);
    if (code || language.value.trim() === "") change({ translateSourceLanguage: code ?? "" });
    showLanguage();
  });
  return [
    checkbox("Translate words in notes", general.translateEnabled, (translateEnabled) => change({ translateEnabled })),
    createField("Service", service),
    regionField,
    createField("Language of your notes", language, "For notes that don't have a “language” property."),
    list,
  ];
}

function remoteProviders() {
  return listAiProviders().filter(({ isLocal }) => !isLocal);
}

function section(title: string, content: readonly HTMLElement[]): HTMLElement {
  return buildElement("section", { class: "ai-settings-section" }, buildElement("h3", { text: title }), content);
}

function statusLine(): HTMLElement {
  return buildElement("p", { class: "kit-field-hint", role: "status" });
}

function checkbox(label: string, isOn: boolean, onChange: (isOn: boolean) => void): HTMLElement {
  const input = buildElement("input", { type: "checkbox", onChange: () => onChange(input.checked) });
  input.checked = isOn;
  return buildElement("label", { class: "kit-check" }, input, buildElement("span", { text: label }));
}

function fillSelect(select: HTMLSelectElement, groups: readonly ModelOptionGroup[], value: string): void {
  select.replaceChildren(
    ...groups.flatMap(({ label, options }) => {
      const built = options.map((option) => buildElement("option", { value: option.value, text: option.label }));
      return label === "" ? built : [buildElement("optgroup", { label }, built)];
    }),
  );
  select.value = value;
}
