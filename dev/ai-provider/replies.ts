/** What a maker's server is asked, whichever format the question came in. */
export interface AskedModel {
  readonly maker: "anthropic" | "openai" | "gemini";
  readonly model: string;
  readonly system: string;
  /** The text of the newest message, without what tools answered. */
  readonly text: string;
  /** What tools answered, when the newest message brings that. */
  readonly toolResults: readonly string[];
  readonly tools: readonly string[];
  readonly webResearch: boolean;
}

/** One thing that happens while a model answers. */
export type Step =
  | { readonly text: string }
  | { readonly tool: string; readonly input: Readonly<Record<string, unknown>> }
  /** Breaks the answer off as a maker does when it fails in the middle. */
  | { readonly error: "overloaded" | "rate-limit" | "other"; readonly message: string }
  /** Nothing more comes, and the connection stays open. */
  | { readonly stall: true };

export interface Reply {
  /** A refusal before any answer. */
  readonly refuse?: { readonly status: number; readonly message: string };
  readonly steps?: readonly Step[];
  /** Between two pieces of text. */
  readonly pauseMs?: number;
}

export type AnswerModel = (asked: AskedModel) => Reply;

/** Text in pieces of a few letters, as it arrives from a real model. */
export function inPieces(text: string): readonly Step[] {
  return (text.match(/[\s\S]{1,6}/g) ?? []).map((piece) => ({ text: piece }));
}

/**
 * For trying things by hand: a word in the question decides what happens. Questions that want JSON get what a model
 * would say to them.
 */
export const answerForDemo: AnswerModel = (asked) => {
  const { text, tools, toolResults } = asked;
  const pauseMs = 25;
  if (/\bplease refuse\b/i.test(text)) return { refuse: { status: 400, message: "This request was refused." } };
  if (/\brate limit\b/i.test(text)) return { refuse: { status: 429, message: "Too many requests. Try again later." } };
  if (/\bplease break\b/i.test(text)) {
    return { pauseMs, steps: [...inPieces("This is how far I "), { error: "overloaded", message: "Overloaded" }] };
  }
  if (/\bplease stall\b/i.test(text)) return { pauseMs, steps: [...inPieces("One moment "), { stall: true }] };
  if (text.includes("Return ONLY a JSON object")) return { pauseMs, steps: inPieces(answerTask(text)) };
  const call = /\buse (\w+)(?: with (\{.*\}))?/is.exec(text);
  if (toolResults.length === 0 && call && tools.includes(call[1] ?? "")) {
    return { steps: [{ text: "Let me look." }, { tool: call[1]!, input: JSON.parse(call[2] ?? "{}") }] };
  }
  const said = toolResults.length > 0 ? `The tool says: ${toolResults.join(", ")}` : `You wrote: **${text.trim()}**`;
  return { pauseMs, steps: inPieces(`${said}\n\nThis answer comes from the stand-in for ${asked.model}.`) };
};

function answerTask(prompt: string): string {
  const text = /^(?:Text|Word): (".*")$/m.exec(prompt)?.[1];
  const word: string = text ? JSON.parse(text) : "word";
  if (prompt.includes('"tenses"') && !prompt.includes('"explanation"')) {
    const forms = [{ person: "1st person", form: `${word}-1` }];
    return JSON.stringify({ infinitive: word, tenses: [{ tense: "Present", forms }] });
  }
  if (prompt.includes('"explanation"')) {
    return JSON.stringify({
      explanation: `“${word}” is a common word. In this sentence it names the thing itself.`,
      meaningInContext: `the ${word} meant here`,
      alternatives: [`small ${word}`, `large ${word}`],
    });
  }
  return JSON.stringify({ translation: `${word} (translated)`, lemma: word, partOfSpeech: "noun" });
}
