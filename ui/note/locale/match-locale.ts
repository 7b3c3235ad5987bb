export interface LocaleParts {
  readonly language: string;
  /** Empty when the tag leaves it open. */
  readonly script: string;
  readonly region: string;
}

export interface LocaleMatchOptions {
  /** A service's own code for a tag. */
  readonly aliases?: Readonly<Record<string, string>>;
  /** Which variant stands for a language of which the service knows several. */
  readonly preferredVariants?: Readonly<Record<string, string>>;
}

/** A language tag in the form in which all spellings of it agree, or null for anything else. */
export function canonicalLanguageTag(tag: unknown): string | null {
  if (typeof tag !== "string" || tag.trim() === "") return null;
  try {
    return new Intl.Locale(tag.trim()).toString();
  } catch {
    return null;
  }
}

/** The parts of a tag, with the script and region that its language most likely means. */
export function localeParts(tag: string): LocaleParts {
  try {
    const { language, script = "", region = "" } = new Intl.Locale(tag).maximize();
    return { language, script, region };
  } catch {
    return { language: (tag.split("-", 1)[0] ?? "").toLowerCase(), script: "", region: "" };
  }
}

/**
 * The code among those a service offers that serves the requested language best, or null. A language of
 * which the service has several variants needs a preferred one, unless the script decides.
 */
export function matchLocale(
  requested: unknown,
  available: unknown,
  options: LocaleMatchOptions = {},
  canonical: (code: unknown) => string | null = canonicalLanguageTag,
): string | null {
  const tag = canonical(requested);
  if (!tag || !Array.isArray(available)) return null;
  const codes = new Map<string, string>();
  for (const entry of available) {
    const code = canonical(entry);
    if (code) codes.set(code.toLowerCase(), code);
  }
  const offered = (code: unknown) => codes.get(canonical(code)?.toLowerCase() ?? "") ?? null;

  const { language, script } = localeParts(tag);
  const { aliases = {}, preferredVariants = {} } = options;
  const direct = offered(tag) ?? offered(aliases[tag] ?? aliases[tag.toLowerCase()]) ?? offered(language);
  if (direct) return direct;

  const related = [...codes.values()].filter((code) => localeParts(code).language === language);
  const sameScript = related.filter((code) => script && localeParts(code).script === script);
  if (sameScript.length === 1) return sameScript[0] ?? null;
  const preferred = preferredVariants[tag] ?? preferredVariants[tag.toLowerCase()] ?? preferredVariants[language];
  return offered(preferred) ?? (related.length === 1 ? (related[0] ?? null) : null);
}
