import { matchLanguageCode, normalizeLanguageCode } from "../../note/locale/languages";
import type { LocaleMatchOptions } from "../../note/locale/match-locale";
import { DEFAULT_TARGET_LANGUAGE, type TranslationRequest } from "../../records/ai/translation";
import { type LanguagePair, type Side, unsupportedLanguage } from "./http";

/** The codes that a service translates from and into. */
export interface LanguageLists {
  readonly source: readonly string[];
  readonly target: readonly string[];
}

/** The languages of a request by their usual codes. */
export function requestedLanguages({ from, to }: TranslationRequest): LanguagePair {
  return { source: codeOf(from, "source"), target: codeOf(to ?? DEFAULT_TARGET_LANGUAGE, "target") };
}

function codeOf(language: unknown, side: Side): string {
  const code = normalizeLanguageCode(language);
  if (!code) throw new Error(`Translation needs a supported ${side} language or language code.`);
  return code;
}

/** The service's own code for a language that it lists. */
export function listedCode(
  service: string,
  side: Side,
  { languages, lists }: { readonly languages: LanguagePair; readonly lists: LanguageLists },
  options?: LocaleMatchOptions,
): string {
  const code = matchLanguageCode(languages[side], lists[side], options);
  if (!code) throw unsupportedLanguage(service, side, languages[side]);
  return code;
}
