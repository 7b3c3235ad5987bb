/*
 * Builds one element with the settings for API keys, models, on-device models and translation, and
 * keeps it in step with the stores behind it. Controls write straight to those stores as they
 * change; change listeners then read the stored values back into the controls. Text fields that
 * have the focus are left out of that, so a change from elsewhere doesn't overwrite half-typed
 * input. Stored keys are read asynchronously, so the element is usable before they arrive, and the
 * hint about a missing key waits for them. Whoever creates the settings must call destroy, which
 * ends the listening and empties the key fields.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showConfirmDialog } from "../../kit/dialogs";
import { wrapPasswordInput } from "../../kit/password-input";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsStatus,
  createSettingsSwitch,
  createSettingsTextInput,
} from "../../kit/settings/controls";
import { languageLabel, languageOptions, normalizeLanguageCode } from "../../note/locale/languages";
import type { GeneralSettings } from "../../vault/settings/app-settings";
import { getSettings, onChange, updateSettings } from "../../vault/settings/settings";
import { readExplainModelChoice, writeExplainModelChoice } from "../language-tasks/explain-translation";
import { getAiDefaultMode, setAiDefaultMode } from "../selected-model/default-mode";
import {
  aiSecretStore,
  clearAiApiKeys,
  getAiKeyStorageState,
  onApiKeysChange,
  readApiKey,
  setAiApiKey,
  startApiKeys,
} from "../selected-model/keys/api-keys";
import { readChosenModel, readModelSelection, saveModelSelection } from "../selected-model/model-choice";
import { onDevicePreferences } from "../selected-model/on-device/preferences";
import { onDeviceState } from "../selected-model/on-device/state";
import { getAiProvider, listAiProviders } from "../selected-model/provider-registry";
import { onModelSelectionChange } from "../selected-model/selection-changes";
import { ON_DEVICE_SERVICE } from "../translation/translation-service";
import { LocalModelSection } from "./local-models/local-model-section";
import {
  buildModelOptionGroups,
  decodeModelChoice,
  encodeModelChoice,
  type ModelOptionGroup,
  providerGroups,
} from "./model-options";
import "./ai-settings.css";

const CONVERSATION_MODES = [
  { value: "vault", label: "The vault" },
  { value: "web-only", label: "The web only" },
];

/** The settings of models, translation and their keys, wherever they are shown. */
export function createAiSettings(): { readonly element: HTMLElement; destroy(): void } {
  const settings = new AiSettings();
  return { element: settings.element, destroy: () => settings.destroy() };
}

class AiSettings {
  readonly element: HTMLElement;
  /**
   * Filled by keyField while the constructor builds the element. Refreshing, clearing and
   * destroying all go through this map, so a key field that isn't in it would keep showing an old
   * key.
   */
  private readonly keyInputs = new Map<string, HTMLInputElement>();
  private readonly keyStatus = createSettingsStatus();
  private readonly assistantSelect = buildElement("select", { class: "settings-select kit-input" });
  /**
   * Stays false until startApiKeys succeeds. Without it, a key that is stored but not yet read
   * would be reported as missing each time the settings open.
   */
  private areKeysRead = false;
  private readonly missingKey = createSettingsStatus();
  private readonly explainSelect = buildElement("select", { class: "settings-select kit-input" });
  private readonly modeSelect = createSettingsSelect(CONVERSATION_MODES, getAiDefaultMode(), setAiDefaultMode);
  /**
   * This initializer runs before the constructor body. That works because the method only reads
   * the secret store at once; its handler touches other fields of this object only when somebody
   * uses the switch.
   */
  private readonly keySync = this.createKeySyncSwitch();
  private readonly translation = createTranslationFields();
  private readonly localModels = createLocalModelSection();
  private readonly stopListening: readonly (() => void)[];

  constructor() {
    this.assistantSelect.addEventListener("change", () => {
      // A value that doesn't decode to a choice is ignored, so the saved selection stays as it
      // was.
      const choice = decodeModelChoice(this.assistantSelect.value);
      if (choice) saveModelSelection(choice);
    });
    this.explainSelect.addEventListener("change", () => {
      // Unlike the assistant's choice above, an empty result is passed on too, so this setting can
      // go back to having no model of its own.
      writeExplainModelChoice(decodeModelChoice(this.explainSelect.value));
    });
    this.element = buildElement(
      "div",
      { class: "ai-settings" },
      createSettingsSection(
        "API keys",
        buildElement("p", {
          class: "settings-hint",
          text: "A key connects you with a service that answers or translates. You get it on that service’s website, and one is enough to begin with.",
        }),
        ...remoteProviders().flatMap(({ id, label }) => this.keyField(id, label)),
        ...this.keyField("deepl", "DeepL"),
        ...this.keyField("azure", "Azure Translator"),
        ...this.keyActions(),
        this.keyStatus,
      ),
      createSettingsSection(
        "Models",
        createSettingsRow("Assistant", "The model that answers and acts.", this.assistantSelect, {
          id: "assistant-model",
          keywords: "model provider chat claude gpt gemini",
        }),
        this.missingKey,
        createSettingsRow("New conversations", "What the assistant looks at to begin with.", this.modeSelect, {
          id: "assistant-mode",
          keywords: "assistant chat context vault web only research private",
        }),
        createSettingsRow("Explain words", "The model that explains words of other languages.", this.explainSelect, {
          id: "explain-model",
          keywords: "model dictionary vocabulary translate",
        }),
      ),
      this.localModels?.element,
      createSettingsSection("Translation", ...this.translation.rows),
    );
    // Each of these calls returns the function that ends its subscription, and destroy runs them
    // all. A new listener belongs in this list, or it would go on updating an element that is no
    // longer shown.
    this.stopListening = [
      onApiKeysChange(() => this.refresh()),
      onModelSelectionChange(() => this.showModels()),
      // They may be changed in another pane, or on another device.
      onChange(() => {
        this.modeSelect.value = getAiDefaultMode();
        this.translation.show();
      }),
    ];
    // Must come after the element is built, since keyField has only then registered the inputs to
    // fill. It shows what is known already, without waiting for the stored keys.
    this.refresh();
    startApiKeys().then(
      () => {
        // Set before showModels, which reads it to decide whether the hint about a missing key may
        // appear.
        this.areKeysRead = true;
        this.showModels();
      },
      (error: unknown) => {
        // The flag stays false here, so no model is said to lack a key when the truth is that the
        // keys couldn't be read.
        this.keyStatus.textContent = `The stored keys could not be read: ${messageOf(error)}`;
      },
    );
  }

  destroy(): void {
    for (const stop of this.stopListening) stop();
    this.localModels?.destroy();
    // Empties the password fields so that the detached inputs don't go on holding keys. Setting
    // the value from code fires no change event, so the stored keys aren't touched.
    for (const input of this.keyInputs.values()) input.value = "";
  }

  private refresh(): void {
    for (const [name, input] of this.keyInputs) {
      // What is being typed isn't replaced.
      if (document.activeElement !== input) input.value = readApiKey(name) ?? "";
    }
    this.keySync.checked = aiSecretStore().isKeySyncOn();
    this.showKeyStorageStatus();
    this.showModels();
  }

  /** Models of this device come and go while this is open. */
  private showModels(): void {
    // Rebuilds both selects from the stored choices. It runs on changes of keys and of the model
    // selection, and once more when the keys have been read.
    const selection = readModelSelection();
    fillSelect(this.assistantSelect, providerGroups(remoteProviders()), encodeModelChoice(selection));
    const company = getAiProvider(selection.provider)?.label;
    // Three things must hold: the keys have been read, somebody has chosen a model, and its
    // provider has no key. Without the second, a fresh setup would ask for the key of a model that
    // nobody picked.
    const isMissing = this.areKeysRead && readChosenModel() !== null && !readApiKey(selection.provider);
    this.missingKey.textContent = isMissing ? `This model needs a key for ${company}. Add it above.` : "";
    const choice = readExplainModelChoice();
    fillSelect(this.explainSelect, buildModelOptionGroups({ choice }), encodeModelChoice(choice));
  }

  /**
   * Returns the row and its own status line, so a failed save is reported under the key it
   * concerns. The name is the one under which the key is stored and read, and also makes the row's
   * id: "deepl" gives "api-key-deepl".
   */
  private keyField(name: string, label: string): readonly HTMLElement[] {
    const status = createSettingsStatus();
    const input = buildElement("input", {
      type: "password",
      class: "settings-input kit-input",
      autocomplete: "off",
      spellcheck: "false",
      onChange: async () => {
        try {
          // The message of an earlier failure is removed only once a save has succeeded.
          await setAiApiKey(name, input.value);
          status.textContent = "";
        } catch (error) {
          status.textContent = `The key was not saved: ${messageOf(error)}`;
        }
      },
    });
    this.keyInputs.set(name, input);
    const options = { id: `api-key-${name}`, keywords: "api key token secret password account ai" };
    return [createSettingsRow(label, "", wrapPasswordInput(input, label), options), status];
  }

  private keyActions(): readonly HTMLElement[] {
    const clear = createButton({ label: "Clear…", onClick: () => void this.clearKeys(clear) });
    const clearRow = createSettingsRow("Clear all API keys", "", clear, { keywords: "remove delete forget" });
    const about = "Your other devices get them, end-to-end encrypted, once the vault is synced.";
    return [createSettingsRow("Sync API keys with this vault", about, this.keySync), clearRow];
  }

  private createKeySyncSwitch(): HTMLInputElement {
    // The switch has already flipped when the store is asked to follow. If that fails, the catch
    // sets it back to what the store really holds and shows the reason in place of the usual
    // sentence about storage.
    const sync = createSettingsSwitch(aiSecretStore().isKeySyncOn(), (on) => {
      aiSecretStore()
        .setKeySync(on)
        .catch((error: unknown) => {
          sync.checked = aiSecretStore().isKeySyncOn();
          this.showKeyStorageStatus(messageOf(error));
        });
    });
    return sync;
  }

  private async clearKeys(button: HTMLButtonElement): Promise<void> {
    const isSure = await showConfirmDialog({
      heading: "Clear all API keys?",
      message: "You will need to re-enter any keys you want to keep using.",
      confirmText: "Clear",
    });
    if (!isSure) return;
    // Blocks a second press while the keys are being cleared. Both outcomes reach the last line,
    // which enables the button again, because the catch doesn't rethrow.
    button.disabled = true;
    this.showKeyStorageStatus("Clearing API keys…");
    try {
      await clearAiApiKeys();
      // Empties every field, also one that has the focus and that refresh would skip. If clearing
      // fails, this line isn't reached and the fields keep their text.
      for (const input of this.keyInputs.values()) input.value = "";
      this.showKeyStorageStatus();
    } catch (error) {
      this.showKeyStorageStatus(`API keys were not cleared: ${messageOf(error)}`);
    }
    button.disabled = false;
  }

  private showKeyStorageStatus(text = ""): void {
    // Called without a text, it goes back to the sentence about storage, so a passing message or
    // an error is replaced at the next refresh.
    this.keyStatus.textContent = text || storageSentence();
  }
}

/** Null where the device has no models of its own. */
function createLocalModelSection(): LocalModelSection | null {
  // Both globals are needed: one tells what the device can do, the other manages the model files.
  // With either missing, the section is left out.
  const { quimbelLocalLlm: llm, quimbelLocalModels: models } = globalThis;
  return llm && models ? new LocalModelSection({ llm, models, preferences: onDevicePreferences }) : null;
}

function storageSentence(): string {
  const { enabled, mode, isVaultSynced } = getAiKeyStorageState();
  // The order of the checks matters. A vault that isn't synced gets this sentence whatever the
  // sync switch says; the switch counts only for a synced vault, and the mode only when the switch
  // is on. Synced, enabled and any mode but "synced-encrypted" gives the last sentence, that keys
  // are still waiting for the vault to be unlocked.
  if (!isVaultSynced) return "API keys are stored encrypted on this device.";
  if (!enabled) return "Key sync is off on this device. API keys are stored in this browser only.";
  return mode === "synced-encrypted"
    ? "API keys are encrypted for this vault and synced end to end."
    : "Key sync is on. Keys will sync once this device has unlocked the synced vault.";
}

function createTranslationFields(): { readonly rows: readonly HTMLElement[]; show(): void } {
  const { general } = getSettings();
  const change = (changes: Partial<GeneralSettings>) => updateSettings({ general: changes });
  const services = [
    { value: "deepl", label: "DeepL" },
    { value: "azure", label: "Azure Translator" },
    ...(onDeviceState().engine ? [{ value: ON_DEVICE_SERVICE, label: "On this device" }] : []),
  ];
  const service = createSettingsSelect(services, general.translationService, (translationService) => {
    change({ translationService });
    // The region row depends on the service, so it must follow at once. showRegion is declared
    // further down, which is fine because this handler runs only after the function has finished.
    showRegion();
  });
  const region = createSettingsTextInput(general.azureTranslatorRegion, "westeurope", (value) =>
    change({ azureTranslatorRegion: value.trim() }),
  );
  const regionRow = createSettingsRow("Azure region", "", region, { keywords: "location" });
  const showRegion = () => {
    // Reads the select and not the stored setting, so the select must have its new value before
    // this is called, as it has in show below.
    regionRow.hidden = service.value !== "azure";
  };
  showRegion();
  const isOn = createSettingsSwitch(general.translateEnabled, (translateEnabled) => change({ translateEnabled }));
  const language = createTranslationLanguageInput(general.translateSourceLanguage, (translateSourceLanguage) =>
    change({ translateSourceLanguage }),
  );
  const rows = [
    createSettingsRow("Translate words in notes", "", isOn, { keywords: "dictionary language hover" }),
    createSettingsRow("Translation service", "", service, { keywords: "deepl azure provider language" }),
    regionRow,
    createSettingsRow("Default source language", "For notes that don't have a “language” property.", language.element, {
      id: "source-language",
      keywords: "translation polish spanish german french foreign words",
    }),
  ];
  return {
    rows,
    show() {
      const now = getSettings().general;
      isOn.checked = now.translateEnabled;
      service.value = now.translationService;
      // What is being typed isn't replaced.
      if (document.activeElement !== region) region.value = now.azureTranslatorRegion;
      language.show(now.translateSourceLanguage);
      showRegion();
    },
  };
}

/** A language by its name or code, or none. */
function createTranslationLanguageInput(value: string, write: (code: string) => void) {
  const list = buildElement(
    "datalist",
    { id: uniqueElementId("languages") },
    languageOptions.map(({ code, label }) => buildElement("option", { value: label, label: code })),
  );
  // Takes a name or a code and stores the code: "Polish" is looked up, written as "pl" and shown
  // by its label. Blank text is valid and writes an empty code, for no default language. Other
  // text that can't be resolved is marked invalid and not written, so the previous setting stays.
  const input = createSettingsTextInput("", "Ask each time", (text) => {
    const code = normalizeLanguageCode(text);
    if (code === null && text.trim() !== "") {
      input.setCustomValidity("Enter a language name or BCP-47 code, such as Polish or pl.");
      input.reportValidity();
      return;
    }
    // Calls the function at the end, which has no check for focus: after a commit the field should
    // show the language's label even while it still has the focus.
    show(code ?? "");
    write(code ?? "");
  });
  // A datalist is tied to its input by id. The id is generated so that two copies of these
  // settings in one document don't share a list.
  input.setAttribute("list", list.id);
  // A custom validity message stays until it is reset, so without this the field would still count
  // as invalid after the text was corrected.
  input.addEventListener("input", () => input.setCustomValidity(""));
  show(value);
  return {
    element: buildElement("span", { class: "ai-settings-language" }, input, list),
    show(code: string) {
      // Inside this method, show means the function declared below, not the method itself, so this
      // is no recursion.
      if (document.activeElement !== input) show(code);
    },
  };

  function show(code: string): void {
    // A code without a known label is shown as it is, so a stored value never disappears from
    // view.
    input.value = languageLabel(code) ?? code;
  }
}

function remoteProviders() {
  // On-device models need no key and have a section of their own, so their provider gets no key
  // field.
  return listAiProviders().filter(({ isLocal }) => !isLocal);
}

function fillSelect(select: HTMLSelectElement, groups: readonly ModelOptionGroup[], value: string): void {
  // Options directly in the select and options in a labelled group can be mixed: a group with an
  // empty label adds its options without an optgroup around them.
  select.replaceChildren(
    ...groups.flatMap(({ label, options }) => {
      const built = options.map((option) => buildElement("option", { value: option.value, text: option.label }));
      return label === "" ? built : [buildElement("optgroup", { label }, built)];
    }),
  );
  // Has to follow the new options, because a select can only take a value that one of its options
  // has. Setting it from code fires no change event, so filling the select doesn't save anything.
  select.value = value;
}
