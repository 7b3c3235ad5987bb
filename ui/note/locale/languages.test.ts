/*
 * Tables of cases fix two things: how a requested language is matched to the codes a service
 * offers, and how a name or code typed by a person becomes one code. The first group calls
 * matchLocale and localeParts with real tags only. The second goes through normalizeLanguageCode,
 * which also knows languages by name, and ends with the list of languages on offer.
 */
import { describe, expect, it } from "vitest";
import { languageLabel, languageOptions, matchLanguageCode, normalizeLanguageCode } from "./languages";
import { localeParts, matchLocale } from "./match-locale";

describe("matchLocale", () => {
  // For "sr-Latn", the malformed entry has no canonical form and is dropped, and no script agrees,
  // so the one Serbian code left is taken. For "en", both variants are in Latin script and none is
  // preferred, so the answer is null.
  it.each([
    ["its own code, whatever the letter case", "pt-br", ["PT-PT", "PT-BR"], {}, "pt-BR"],
    ["the code itself before an alias", "nb", ["NB", "NO"], { aliases: { nb: "no" } }, "nb"],
    ["an alias before the bare language", "nb-NO", ["no", "nb"], { aliases: { "nb-no": "no" } }, "no"],
    ["the bare language", "de-AT", ["de", "de-CH"], {}, "de"],
    ["the only one in the same script", "zh-TW", ["zh-Hans", "zh-Hant"], {}, "zh-Hant"],
    ["nothing among equal variants", "en", ["EN-GB", "EN-US"], {}, null],
    ["the preferred variant", "en", ["EN-GB", "EN-US"], { preferredVariants: { en: "en-us" } }, "en-US"],
    ["the only variant", "sr-Latn", ["sr-Cyrl", "xx-not a tag"], {}, "sr-Cyrl"],
    ["nothing for what is no tag", "not a tag", ["en"], {}, null],
    ["nothing without a list", "en", "en", {}, null],
  ])("takes %s", (_, requested, available, options, expected) => {
    expect(matchLocale(requested, available, options)).toBe(expected);
  });

  it("fills in what a tag leaves open", () => {
    expect(localeParts("zh-TW")).toEqual({ language: "zh", script: "Hant", region: "TW" });
    // The exclamation mark makes Intl.Locale throw, so the fallback lowers the part before the
    // first hyphen.
    expect(localeParts("EN_x!-1")).toEqual({ language: "en_x!", script: "", region: "" });
  });
});

describe("languages", () => {
  it.each([
    ["Polish", "pl"],
    [" polski ", "pl"],
    ["PL", "pl"],
    ["pt_br", "pt-BR"],
    ["Simplified Chinese", "zh-Hans"],
    ["elvish", null],
    ["xx", null],
    ["", null],
    [null, null],
  ])("reads %j as %j", (text, code) => {
    expect(normalizeLanguageCode(text)).toBe(code);
  });

  it("matches codes as services write them", () => {
    // The name becomes "pt" and the underscores become hyphens; both variants share a script, so
    // the preferred one decides.
    expect(matchLanguageCode("portuguese", ["pt_PT", "pt_BR"], { preferredVariants: { pt: "pt-BR" } })).toBe("pt-BR");
  });

  it("offers every language once, with a name", () => {
    expect(new Set(languageOptions.map(({ label }) => label)).size).toBe(languageOptions.length);
    // A label equal to its code would mean that no English name was found. Each label must also
    // lead back to its own code.
    expect(
      languageOptions.filter(({ code, label }) => code === label || normalizeLanguageCode(label) !== code),
    ).toEqual([]);
    expect([languageLabel("pl"), languageLabel("xx")]).toEqual(["Polish", null]);
  });
});
