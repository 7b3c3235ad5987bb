import type { AssistantContext, ContextItem, ContextScope, LastRead } from "../../../ui/ai/assistant/contracts";
import type { StoredConversation } from "../../../ui/ai/assistant/conversation-store";
import { isQuoteOf } from "../../../ui/ai/assistant/withhold-notes";
import { blocksText, contentBlocks } from "../../../ui/ai/selected-model";
import type { ChatMessage } from "../../../ui/records/ai/chat";

/** The state of the conversation that a page shows. */
export interface Conversation extends Writable<StoredConversation> {
  id: string;
  context: AssistantContext;
  /** What the model last read of each note. */
  lastRead: LastRead;
}

type Writable<Value> = { -readonly [Name in keyof Value]: Value[Name] };

export const NO_CONTEXT: AssistantContext = { items: [] };

export function newConversation(
  scope: ContextScope,
  webOnly: boolean,
  id = crypto.randomUUID() as string,
): Conversation {
  return {
    id,
    webOnly,
    scope,
    context: NO_CONTEXT,
    history: [],
    inactiveHistory: [],
    onDeviceModel: null,
    inactiveOnDeviceModel: null,
    onlyFolder: null,
    isPartial: false,
    lastRead: { bodies: new Map(), canvases: new Map() },
  };
}

/** Goes on with the conversation of the other mode, and with its model. One without words has the present model. */
export function changeMode(conversation: Conversation): void {
  const { history, inactiveHistory, onDeviceModel, inactiveOnDeviceModel } = conversation;
  Object.assign(conversation, {
    history: inactiveHistory,
    inactiveHistory: history,
    onDeviceModel: inactiveHistory.length === 0 ? onDeviceModel : inactiveOnDeviceModel,
    inactiveOnDeviceModel: onDeviceModel,
    isPartial: false,
  } satisfies Partial<Conversation>);
}

/**
 * Notes that the model answers next about a note in this shared folder, or null for all else. Whether that is the only
 * folder that it has seen in this conversation.
 */
export function staysInFolder(conversation: Conversation, folder: string | null): boolean {
  const isFirst = conversation.history.length <= 1;
  if (isFirst || conversation.onlyFolder !== folder) conversation.onlyFolder = isFirst ? folder : null;
  return conversation.onlyFolder !== null;
}

export function userMessage(text: string): ChatMessage {
  return { role: "user", content: [{ type: "text", text }] };
}

/**
 * The history, in which the last question says which notes go along with it, and which it quotes. `about` is the note that
 * the question may be from where the model only knows the web: as much of it goes along as the question quotes.
 */
export function withAttached(
  { history, context: { items } }: Conversation,
  about: Pick<ContextItem, "id" | "content"> | null = null,
): readonly ChatMessage[] {
  const last = history.at(-1);
  if (last?.role !== "user") return history;
  const question = blocksText(contentBlocks(last));
  const quoted = [...items, ...(about ? [about] : [])]
    .filter(({ content }) => isQuoteOf(question, content))
    .map(({ id }) => id);
  const attached = [...new Set([...items.map(({ id }) => id), ...quoted])];
  return [...history.slice(0, -1), { ...last, attached, ...(quoted.length > 0 && { quoted }) }];
}

const TITLE_LENGTH = 60;

/** The title under which a conversation is saved unless the person gives another. */
export function proposedTitle(history: readonly ChatMessage[]): string {
  const first = history.find(({ role }) => role === "user")?.content;
  const block = Array.isArray(first) ? first[0] : undefined;
  const text = (block?.type === "text" ? block.text : "").replace(/\s+/g, " ").trim().slice(0, TITLE_LENGTH);
  return `AI — ${text || "conversation"}`;
}
