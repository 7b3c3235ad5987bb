/*
 * Chooses a translator for each request by the setting `translationService`. DeepL and Azure are
 * built once and share the way to read keys and to fetch, while the translator on the device is
 * handed in by the owner and may be absent.
 */
import type { ReadApiKey } from "../../records/ai/providers";
import type { TranslationRequest, TranslationResult, Translator } from "../../records/ai/translation";
import type { GeneralSettings } from "../../vault/settings/app-settings";
import { AzureTranslator } from "./azure";
import { DeepLTranslator, type DeepLTransport } from "./deepl";

/** The value of the setting that keeps translations on the device. */
export const ON_DEVICE_SERVICE = "on-device";

export interface TranslationServiceOptions {
  readonly getConfig: () => Partial<Pick<GeneralSettings, "translationService" | "azureTranslatorRegion">>;
  readonly readApiKey: ReadApiKey;
  readonly fetchFn?: typeof fetch;
  readonly deepLTransport?: DeepLTransport | null;
  readonly onDevice?: Translator | null;
}

/** Gives each translation to the service that the settings name at that moment. */
export class TranslationService implements Translator {
  private readonly deepL: Translator;
  private readonly azure: Translator;

  constructor(private readonly options: TranslationServiceOptions) {
    const { readApiKey, getConfig, fetchFn, deepLTransport = null } = options;
    // Without a `fetchFn` the property is left out, not set to undefined.
    const shared = { readApiKey, ...(fetchFn && { fetchFn }) };
    this.deepL = new DeepLTranslator({ ...shared, transport: deepLTransport });
    // A function, so that the region isn't fixed when the service is built.
    this.azure = new AzureTranslator({ ...shared, readRegion: () => getConfig().azureTranslatorRegion ?? "" });
  }

  async translate(request: TranslationRequest): Promise<TranslationResult> {
    const { translationService } = this.options.getConfig();
    if (translationService === "azure") return this.azure.translate(request);
    // Any other value, also a missing one, means DeepL.
    if (translationService !== ON_DEVICE_SERVICE) return this.deepL.translate(request);
    // Read from the options at each request, not in the constructor, because it may be a getter
    // whose answer changes over time.
    if (!this.options.onDevice) throw new Error("On-device translation is not available here.");
    return this.options.onDevice.translate(request);
  }
}
