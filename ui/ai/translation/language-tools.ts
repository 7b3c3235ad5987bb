import { followOpenDocument } from "../../note-session/open-documents";
import type { LanguageTools } from "../../records/ai/translation";
import { getSettings } from "../../vault/settings/settings";
import { explainTranslation } from "../language-tasks/explain-translation";
import { readApiKey, startApiKeys } from "../selected-model/keys/api-keys";
import { onDeviceState } from "../selected-model/on-device/state";
import { desktopDeepLTransport } from "./deepl";
import { OnDeviceTranslator } from "./on-device";
import { TranslationCache } from "./translation-cache";
import { ON_DEVICE_SERVICE, TranslationService } from "./translation-service";

const onDevice = new OnDeviceTranslator();

const translations = new TranslationCache(
  new TranslationService({
    getConfig: () => getSettings().general,
    readApiKey,
    deepLTransport: desktopDeepLTransport(),
    get onDevice() {
      return onDeviceState().engine ? onDevice : null;
    },
  }),
);

/** The window's translations and explanations, with the services and keys that the settings name. */
export const languageTools: LanguageTools = {
  async translate(request) {
    // A translation on this device needs no key, and works also where none can be read.
    if (getSettings().general.translationService !== ON_DEVICE_SERVICE) await startApiKeys();
    return translations.translate(request);
  },
  explain: (request) => explainTranslation(request, { startKeys: startApiKeys }),
};

/** Translations say what a note said, and nobody knows any more which of them came from which note. */
export function forgetTranslations(): Promise<void> {
  return translations.clear();
}

// What was translated in the last seconds would have to be asked for again. The browser keeps nothing that is stored
// only while its page goes.
followOpenDocument(
  () => translations.flush(),
  () => true,
);
