import { canonicalLanguageTag, type LocaleMatchOptions, matchLocale } from "./match-locale";

export interface LanguageOption {
  readonly code: string;
  readonly label: string;
}

const OFFERED_CODES =
  "af sq am ar hy as az eu be bn bs bg my ca ceb zh-Hans zh-Hant co hr cs da nl en en-GB en-US eo et fo fil fi fr " +
  "fr-CA gl ka de el gu ht ha haw he hi hu is ig id ga it ja jv kn kk km rw ko ku ky lo la lv lt lb mk mg ms ml mt " +
  "mi mr mn ne nb nn or ps fa pl pt pt-BR pt-PT pa qu ro ru sm gd sr st sn sd si sk sl so es es-419 su sw sv tg ta " +
  "tt te th bo ti tr tk uk ur ug uz vi cy fy xh yi yo zu";

const englishNames = new Intl.DisplayNames("en", { type: "language", fallback: "none" });

/** The languages a person can pick, by their English names. */
export const languageOptions: readonly LanguageOption[] = OFFERED_CODES.split(" ")
  .map((code) => ({ code, label: englishNames.of(code) ?? code }))
  .sort((a, b) => a.label.localeCompare(b.label, "en"));

const labels = new Map(languageOptions.map(({ code, label }) => [code, label]));

export function languageLabel(code: string): string | null {
  return labels.get(code) ?? null;
}

/** The code of a language given by its code or by its name, in English or in the language itself. */
export function normalizeLanguageCode(text: unknown): string | null {
  if (typeof text !== "string" || !text.trim()) return null;
  const named = codesByName().get(nameKey(text));
  if (named) return named;
  const tag = canonicalLanguageTag(text.replaceAll("_", "-"));
  // Any word of five to eight letters has the form of a tag, so the language must be a known one.
  return tag && englishNames.of(new Intl.Locale(tag).language) ? tag : null;
}

/** As `matchLocale`, for codes that services and people write in their own ways. */
export function matchLanguageCode(code: unknown, available: unknown, options?: LocaleMatchOptions): string | null {
  return matchLocale(code, available, options, normalizeLanguageCode);
}

let names: Map<string, string> | undefined;

function codesByName(): Map<string, string> {
  if (names) return names;
  names = new Map();
  for (const { code } of languageOptions) {
    const own = new Intl.DisplayNames(code, { type: "language", fallback: "none" }).of(code);
    if (own) names.set(nameKey(own), code);
  }
  // An English name wins over another language's name for itself.
  for (const { code, label } of languageOptions) names.set(nameKey(label), code);
  return names;
}

function nameKey(name: string): string {
  return name.trim().normalize("NFC").toLowerCase();
}
