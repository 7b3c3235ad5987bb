/*
 * Turns the raw reply of a model into a translation, an explanation or a table of verb forms. The
 * parsers share one path: `readObject` cuts out and parses the JSON, then each field is cleaned,
 * checked and limited by itself. A reply without its main text throws an error meant for the
 * person, while missing extras are left out or become null. Nothing in a reply is taken to have
 * the right type.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import type { Conjugation, Explanation, TranslationResult } from "../../records/ai/translation";
import { cleanText } from "./texts";

// Models are asked for JSON, and send it in fences, between sentences, or not at all.

const EXPLANATION_LENGTH = 1200;
const ALTERNATIVE_LENGTH = 120;
const MOST_ALTERNATIVES = 5;
const MOST_TENSES = 12;
const MOST_FORMS = 12;
/** A longer alternative is a remark and no translation. */
const MOST_WORDS_PER_WORD = 6;

export type TranslateAnswer = Pick<TranslationResult, "translation" | "lemma" | "partOfSpeech">;
export type ExplainAnswer = Pick<Explanation, "explanation" | "alternatives" | "conjugation">;

export function parseTranslateAnswer(answer: unknown): TranslateAnswer {
  const text = typeof answer === "string" ? answer.trim() : "";
  // With a fence, only its inside is read, so braces in the sentences around it can't widen the
  // cut that `readObject` makes.
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1];
  const object = readObject(fenced ?? text);
  const translation = trimmed(object?.["translation"]);
  if (!object || !translation) throw new Error("The model's answer could not be read. Try again.");
  const lemma = trimmed(object["lemma"]);
  // `??` passes over null and missing names but stops at an empty string: with `"partOfSpeech":""`
  // and `"pos":"noun"` no part of speech is given.
  const partOfSpeech = trimmed(object["partOfSpeech"] ?? object["part_of_speech"] ?? object["pos"]);
  // Empty extras leave no key at all, so callers never meet an empty string here.
  return { translation, ...(lemma && { lemma }), ...(partOfSpeech && { partOfSpeech }) };
}

/** `word` is what was explained; it never stands among its own translations. */
export function parseExplainAnswer(answer: unknown, word: string): ExplainAnswer {
  const object = typeof answer === "string" ? readObject(answer.trim()) : null;
  // Spreading goes by code point, so the cut can't split a surrogate pair in half.
  const explanation = [...trimmed(object?.["explanation"])].slice(0, EXPLANATION_LENGTH).join("");
  if (!object || !explanation) throw new Error("The model's explanation could not be read. Try again.");
  const given = object["alternatives"];
  // The meaning in context comes first and so takes the first place if it passes. It counts
  // towards the limit like the others.
  const alternatives = chooseAlternatives([object["meaningInContext"], ...(Array.isArray(given) ? given : [])], word);
  return { explanation, alternatives, conjugation: parseConjugation(object["conjugation"]) };
}

/**
 * Compares without regard to case and keeps the order given. For "dom", the candidates "house",
 * "Dom", "House " and "home" leave "house" and "home".
 */
function chooseAlternatives(candidates: readonly unknown[], word: string): readonly string[] {
  const chosen: string[] = [];
  const seen = new Set([cleanText(word).toLocaleLowerCase()]);
  for (const candidate of candidates) {
    const text = cleanText(candidate).slice(0, ALTERNATIVE_LENGTH).trim();
    const key = text.toLocaleLowerCase();
    if (text === "" || seen.has(key) || !isPlausible(text, word)) continue;
    seen.add(key);
    chosen.push(text);
    if (chosen.length === MOST_ALTERNATIVES) break;
  }
  return chosen;
}

/**
 * The limit grows with the word explained: one word allows six, two allow twelve. A text without
 * any letter fails.
 */
function isPlausible(text: string, word: string): boolean {
  const wordsIn = (value: string) => value.split(/\s+/).length;
  return /\p{L}/u.test(text) && wordsIn(text) <= wordsIn(cleanText(word)) * MOST_WORDS_PER_WORD;
}

/**
 * Unlike the other two parsers, this one never throws for an unreadable reply, but gives null.
 */
export function parseConjugateAnswer(answer: unknown): Conjugation | null {
  return typeof answer === "string" ? parseConjugation(readObject(answer)) : null;
}

function parseConjugation(value: unknown): Conjugation | null {
  if (!isPlainObject(value) || !Array.isArray(value["tenses"])) return null;
  const infinitive = cleanText(value["infinitive"]);
  const tenses = value["tenses"].flatMap((entry) => {
    const { tense, forms } = isPlainObject(entry) ? entry : {};
    const name = cleanText(tense);
    // Empty forms go before the cut, so they don't use up places. A form may lack its person, but
    // not its text.
    const kept = (Array.isArray(forms) ? forms.filter(isPlainObject) : [])
      .map(({ person, form }) => ({ person: cleanText(person), form: cleanText(form) }))
      .filter(({ form }) => form !== "")
      .slice(0, MOST_FORMS);
    return name !== "" && kept.length > 0 ? [{ tense: name, forms: kept }] : [];
  });
  // An infinitive and at least one named tense with forms are needed, or there is no conjugation.
  return infinitive !== "" && tenses.length > 0 ? { infinitive, tenses: tenses.slice(0, MOST_TENSES) } : null;
}

/** The object between the first and the last brace. */
function readObject(text: string): PlainObject | null {
  // Without a closing brace `end` is -1, and in "}{" it is 0 with `start` at 1. Both end in null
  // before any parsing.
  const [start, end] = [text.indexOf("{"), text.lastIndexOf("}")];
  if (start < 0 || end < start) return null;
  try {
    const value: unknown = JSON.parse(text.slice(start, end + 1));
    return isPlainObject(value) ? value : null;
  } catch {
    return null;
  }
}

function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
