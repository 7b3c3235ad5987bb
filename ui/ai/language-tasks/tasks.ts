/*
 * Defines the language tasks as data: how each one words its prompt, how long prompt and answer
 * may be, which JSON shape is demanded and how the answer is read. The user's input goes through
 * buildPrompt, and the model's reply later goes through parse of the same definition. The shape is
 * stated twice, in words in the prompt and as a JSON schema in the constraint, because the
 * constraint is sent only to models that support it. The two must therefore be changed together.
 */
import type { Constraint } from "../../../shared/ai/local/ports";
import type { Conjugation } from "../../records/ai/translation";
import {
  type ExplainAnswer,
  parseConjugateAnswer,
  parseExplainAnswer,
  parseTranslateAnswer,
  type TranslateAnswer,
} from "./answers";
import { cleanText } from "./texts";

export interface TaskInput {
  readonly text: string;
  readonly sentence?: string | undefined;
  readonly from: string;
  readonly to: string;
  /** Of the text, as the user saw it. */
  readonly translation?: string | undefined;
  /** Refuses the task. */
  readonly private?: boolean | undefined;
}

export interface TaskDefinition<Value> {
  readonly system: string;
  buildPrompt(input: TaskInput): string;
  /**
   * Compared with the estimate for the system text plus the whole prompt, so the instructions use
   * up part of it and the user's text gets less.
   */
  readonly maxInputTokens: number;
  /**
   * Also caps the part of an on-device context that is kept free for the answer.
   */
  readonly maxOutputTokens: number;
  readonly constraint: Constraint;
  parse(answer: string, input: TaskInput): Value;
}

export interface TaskValues {
  readonly translate: TranslateAnswer;
  readonly explain: ExplainAnswer;
  /**
   * May be null even though the request itself succeeded, so callers must handle that.
   */
  readonly conjugate: Conjugation | null;
}

export type TaskName = keyof TaskValues;

const ONLY_JSON = "No markdown, no code fences, no explanation.";
const text = { type: "string" };

function object(properties: Readonly<Record<string, unknown>>, optional: readonly string[] = []) {
  // Properties are required unless listed as optional: with properties a and b and optional ["b"],
  // the result is ["a"].
  const required = Object.keys(properties).filter((name) => !optional.includes(name));
  return { type: "object", properties, required, additionalProperties: false };
}

const conjugationSchema = object({
  infinitive: text,
  tenses: {
    type: "array",
    items: object({ tense: text, forms: { type: "array", items: object({ person: text, form: text }) } }),
  },
});

/**
 * The same structure as conjugationSchema, written for the model to read. Both the explain and the
 * conjugate prompt use it.
 */
const CONJUGATION_SHAPE =
  '{"infinitive": string, "tenses": [{"tense": string, "forms": [{"person": string, "form": string}]}]}';

/** The text, quoted so that it can't be taken for an instruction, and its sentence. */
function quoted({ text, sentence }: TaskInput, name = "Text"): readonly string[] {
  // Without a usable sentence the text serves as its own context, so the context line is there in
  // either case.
  const context = cleanText(sentence) || text;
  // JSON.stringify escapes quotes and line breaks, so each value stays on one line: say "hi"
  // becomes "say \"hi\"". The label must match the word that the instructions use, Text or Word.
  return [`${name}: ${JSON.stringify(text)}`, `Sentence context: ${JSON.stringify(context)}`];
}

/**
 * The mapped type demands a definition for each key of TaskValues and ties its parser to that
 * key's value type. At run time the keys also decide which task names runModelTask accepts.
 */
export const TASKS: { readonly [Name in TaskName]: TaskDefinition<TaskValues[Name]> } = {
  translate: {
    system: "You are a precise translator. You answer with JSON alone.",
    // The prompt asks for empty strings where lemma and part of speech don't apply, while the
    // schema also accepts an answer that leaves these two out.
    buildPrompt: (input) =>
      [
        `Translate the following text from ${input.from} to ${input.to}.`,
        "",
        ...quoted(input),
        "",
        "Return ONLY a JSON object with these keys:",
        '- "translation": the translation of Text (string, required)',
        '- "lemma": the dictionary/base form of Text if it is a single word, else an empty string',
        '- "partOfSpeech": the part of speech of Text if it is a single word, else an empty string',
        "",
        ONLY_JSON,
      ].join("\n"),
    maxInputTokens: 2000,
    maxOutputTokens: 1024,
    constraint: {
      type: "json_schema",
      schema: object({ translation: text, lemma: text, partOfSpeech: text }, ["lemma", "partOfSpeech"]),
    },
    parse: parseTranslateAnswer,
  },
  explain: {
    system: "You help somebody who learns a language to understand a word in its sentence. You answer with JSON alone.",
    // The line with the earlier translation appears only if there is one. Of the four keys only
    // "conjugation" is optional in the schema, since a word that is no verb has none.
    buildPrompt: (input) =>
      [
        `Explain the following word or phrase. It is in ${input.from}; answer in ${input.to}.`,
        "",
        ...quoted(input, "Word"),
        ...(input.translation ? [`Translation so far: ${JSON.stringify(input.translation)}`] : []),
        "",
        "Return ONLY a JSON object with these keys:",
        '- "explanation": two or three plain sentences on what Word means and how it is used here (string, required)',
        `- "meaningInContext": the best translation of Word into ${input.to} in this very sentence, as short as Word (string)`,
        `- "alternatives": up to five other translations of Word into ${input.to}, the most common first (list of strings)`,
        `- "conjugation": only if Word is a verb, its main forms as ${CONJUGATION_SHAPE}`,
        "",
        ONLY_JSON,
      ].join("\n"),
    maxInputTokens: 2000,
    maxOutputTokens: 1024,
    constraint: {
      type: "json_schema",
      schema: object(
        {
          explanation: text,
          meaningInContext: text,
          alternatives: { type: "array", items: text },
          conjugation: conjugationSchema,
        },
        ["conjugation"],
      ),
    },
    // This parser takes the word itself as its second argument, not the whole input, hence the
    // wrapper.
    parse: (answer, input) => parseExplainAnswer(answer, input.text),
  },
  conjugate: {
    system: "You are a grammar reference. You answer with JSON alone.",
    // The reply for a word that is no verb still has both keys, because the schema requires them.
    buildPrompt: (input) =>
      [
        `Give the main tenses of the following verb in ${input.from}.`,
        "",
        ...quoted(input, "Word"),
        "",
        `Return ONLY a JSON object of this form: ${CONJUGATION_SHAPE}`,
        `Name tenses and persons in ${input.to}. If Word is no verb, return {"infinitive": "", "tenses": []}.`,
        "",
        ONLY_JSON,
      ].join("\n"),
    maxInputTokens: 1000,
    maxOutputTokens: 1024,
    constraint: { type: "json_schema", schema: conjugationSchema },
    parse: parseConjugateAnswer,
  },
};
