/** What a model on the device can read and write at once, where nothing says otherwise. */
export const DEFAULT_CONTEXT_TOKENS = 4096;

/** What the form of a conversation takes, and of each message in it. */
export const CONVERSATION_OVERHEAD = 16;
export const MESSAGE_OVERHEAD = 8;

const LARGEST_RESERVE = 1024;

/** How much of a context is kept for the answer. */
export function outputReserve(contextTokens: number): number {
  return Math.min(LARGEST_RESERVE, Math.floor(contextTokens / 4));
}

/** A careful guess, for when nobody can count. Scripts with longer letters take more tokens, as they take more bytes. */
export function estimateTokens(text: string): number {
  return Math.ceil(new TextEncoder().encode(text).length / 3);
}

export interface Turn {
  readonly role: "user" | "assistant";
  readonly content: string;
}

export type CountTokens = (texts: readonly string[]) => Promise<readonly number[]>;

export interface FittedConversation {
  readonly system: string;
  readonly turns: readonly Turn[];
  readonly droppedTurns: number;
  readonly inputTokens: number;
}

export type FitFailure = "message-too-long" | "note-too-long";

const FAILURES: Readonly<Record<FitFailure, string>> = {
  "message-too-long": "This message is too long for the on-device model. Shorten it, or ask about a part of it.",
  "note-too-long": "The open note is too long for the on-device model. Copy the part that matters into your message.",
};

export class ConversationFitError extends Error {
  override readonly name = "ConversationFitError";

  constructor(readonly code: FitFailure) {
    super(FAILURES[code]);
  }
}

/** Drops the oldest turns until the rest and its answer have room. The newest turn always stays, or it fails. */
export async function fitConversationToContext(request: {
  readonly system: string | undefined;
  readonly turns: readonly Turn[];
  readonly contextTokens: number;
  readonly reserveTokens: number;
  readonly countTokens: CountTokens;
}): Promise<FittedConversation> {
  const { system = "", turns, contextTokens, reserveTokens, countTokens } = request;
  const [systemTokens = 0, ...turnTokens] = await countTokens([system, ...turns.map(({ content }) => content)]);
  const costs = turns.map((_, index) => (turnTokens[index] ?? 0) + MESSAGE_OVERHEAD);
  const budget = contextTokens - reserveTokens;
  const lastCost = costs.at(-1) ?? 0;
  let total = systemTokens + CONVERSATION_OVERHEAD + (system === "" ? 0 : MESSAGE_OVERHEAD) + lastCost;
  if (total > budget) throw new ConversationFitError(lastCost > budget / 2 ? "message-too-long" : "note-too-long");

  let first = Math.max(0, turns.length - 1);
  while (first > 0 && total + costs[first - 1]! <= budget) total += costs[--first]!;
  // Models expect the user to begin.
  while (turns[first]?.role === "assistant") total -= costs[first++]!;
  return { system, turns: turns.slice(first), droppedTurns: first, inputTokens: total };
}
