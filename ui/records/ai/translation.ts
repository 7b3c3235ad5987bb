/** A piece of a note to translate. */
export interface TranslationRequest {
  readonly text: string;
  /** What stands around it, which tells one meaning from another. */
  readonly sentence?: string;
  /** A language's code or name. */
  readonly from?: string | null;
  /** English unless given. */
  readonly to?: string;
  /** The text comes from a private or locked note, so nobody may see it. */
  readonly private?: boolean;
  readonly signal?: AbortSignal;
}

export interface TranslationResult {
  readonly translation: string;
  readonly from: string;
  readonly to: string;
  /** The dictionary form of a single word. */
  readonly lemma?: string;
  readonly partOfSpeech?: string;
}

export interface Translator {
  translate(request: TranslationRequest): Promise<TranslationResult>;
}

export interface ExplainRequest extends TranslationRequest {
  readonly translation?: string;
  /** Asks for the forms of a verb, too. */
  readonly conjugate?: boolean;
}

export interface Conjugation {
  readonly infinitive: string;
  readonly tenses: readonly {
    readonly tense: string;
    readonly forms: readonly { readonly person: string; readonly form: string }[];
  }[];
}

export interface Explanation {
  readonly explanation: string;
  /** Other translations, the one for this sentence first. */
  readonly alternatives: readonly string[];
  readonly conjugation: Conjugation | null;
  /** Who said it. */
  readonly provider: string;
  readonly model: string;
}

/** What helps with words of other languages. */
export interface LanguageTools extends Translator {
  explain(request: ExplainRequest): Promise<Explanation>;
}

/** The language of whatever is translated without another wish. */
export const DEFAULT_TARGET_LANGUAGE = "en";

export const PRIVATE_TRANSLATION_REFUSAL = "Translation is disabled for private notes.";
