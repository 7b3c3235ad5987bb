import { compareText, isPlainObject } from "../../../shared/json/values";
import { deviceTexts, type TextStore } from "../../platform/device-texts";
import type { ChatMessage, ToldOfNotes, ToolResultBlock } from "../../records/ai/chat";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { ContextScope } from "./contracts";
import { withholdNotes } from "./withhold-notes";

const PREFIX = "quimbel-ai-conversation:";
/** The conversation that each vault shows next, by what it is about. */
const CURRENT_PREFIX = "quimbel-ai-current:";
/** Questions that the window was closed with, by conversation. */
const DRAFT_PREFIX = "quimbel-ai-draft:";
const ASKED_KEY = "quimbel-ai-asked";
/** In 16-bit units. */
const MAX_LENGTH = 1_000_000;
/** Of all conversations together: the assistant reads them when it opens. */
const MAX_KEPT_LENGTH = 3_000_000;
const MAX_ASKED = 200;
const VERSION = 2;

/** What is kept of a conversation. */
export interface StoredConversation {
  readonly scope: ContextScope;
  readonly webOnly: boolean;
  /** Of the present mode. */
  readonly history: readonly ChatMessage[];
  /** Of the other mode. */
  readonly inactiveHistory: readonly ChatMessage[];
  /** The model on this device that answers, and to which alone these words may go. Null: a provider's model. */
  readonly onDeviceModel: string | null;
  /** Of the other mode. */
  readonly inactiveOnDeviceModel: string | null;
  /** The shared folder from which all comes that the model has seen of the vault. Null: it may know more. */
  readonly onlyFolder: string | null;
  /** The last message is an answer that broke off. */
  readonly isPartial: boolean;
}

/** All that this device keeps of conversations. */
export function openConversations(): Promise<TextStore> {
  return deviceTexts.open([PREFIX, CURRENT_PREFIX, DRAFT_PREFIX, ASKED_KEY]);
}

/** Keeps conversations on this device. */
export class ConversationStore {
  constructor(
    private readonly store: DeviceStore,
    private readonly vaultKey: string,
  ) {}

  /** False when the conversation has grown too long for the device, which then keeps the last one that fitted. */
  save(id: string, conversation: StoredConversation): boolean {
    if (id === "") return true;
    const { scope, history, webOnly, inactiveHistory, onlyFolder, isPartial } = conversation;
    const { onDeviceModel, inactiveOnDeviceModel } = conversation;
    try {
      const updatedAt = new Date().toISOString();
      const models = { onDeviceModel, inactiveOnDeviceModel };
      const stored = { scope, history, webOnly, inactiveHistory, ...models, onlyFolder, isPartial };
      const text = JSON.stringify({ version: VERSION, updatedAt, ...stored });
      if (text.length > MAX_LENGTH) return false;
      this.store.setItem(PREFIX + id, text);
      return true;
    } catch {
      return false;
    }
  }

  read(id: string): StoredConversation | null {
    try {
      const value: unknown = JSON.parse(readDeviceKey(this.store, PREFIX + id) ?? "null");
      if (!isPlainObject(value) || value["version"] !== VERSION) return null;
      const { scope, history, webOnly, inactiveHistory } = value;
      return {
        scope: readScope(scope),
        history: readHistory(history),
        webOnly: webOnly === true,
        inactiveHistory: readHistory(inactiveHistory),
        onDeviceModel: readFilled(value["onDeviceModel"]),
        inactiveOnDeviceModel: readFilled(value["inactiveOnDeviceModel"]),
        onlyFolder: readFilled(value["onlyFolder"]),
        isPartial: value["isPartial"] === true,
      };
    } catch {
      return null;
    }
  }

  remove(id: string): void {
    writeDeviceKey(this.store, PREFIX + id, null);
  }

  /** The conversation to go on with when somebody opens the assistant without naming one. */
  currentId(scope: ContextScope): string | null {
    const id = this.readCurrent()[scopeKey(scope)];
    return typeof id === "string" ? id : null;
  }

  setCurrent(scope: ContextScope, id: string): void {
    const current = { ...this.readCurrent(), [scopeKey(scope)]: id };
    writeDeviceKey(this.store, CURRENT_PREFIX + this.vaultKey, JSON.stringify(current));
  }

  /** Keeps a question that isn't sent yet; an empty one is none. */
  saveDraft(id: string, text: string): void {
    writeDeviceKey(this.store, DRAFT_PREFIX + id, text || null);
  }

  /** Hands over the question that was kept, once: it may be sent, or written on, from then on. */
  takeDraft(id: string): string {
    const text = readDeviceKey(this.store, DRAFT_PREFIX + id) ?? "";
    if (text !== "") this.saveDraft(id, "");
    return text;
  }

  /**
   * True once for each conversation. The question with which a tab was opened stays in the tab's parameters, and would
   * be asked again after each start.
   */
  takeQuestion(conversationId: string): boolean {
    let asked: unknown;
    try {
      asked = JSON.parse(readDeviceKey(this.store, ASKED_KEY) ?? "[]");
    } catch {
      asked = [];
    }
    const ids = Array.isArray(asked) ? asked : [];
    if (ids.includes(conversationId)) return false;
    writeDeviceKey(this.store, ASKED_KEY, JSON.stringify([...ids, conversationId].slice(-MAX_ASKED)));
    return true;
  }

  private readCurrent(): Readonly<Record<string, unknown>> {
    try {
      const value: unknown = JSON.parse(readDeviceKey(this.store, CURRENT_PREFIX + this.vaultKey) ?? "{}");
      return isPlainObject(value) ? value : {};
    } catch {
      return {};
    }
  }
}

/** Takes the text of notes that are private or locked by now out of all conversations on this device. */
export function withholdNotesEverywhere(storage: TextStore, isHidden: (noteId: string) => boolean): void {
  const store = new ConversationStore(storage, "");
  for (const id of conversationIds(storage)) {
    const kept = store.read(id);
    if (!kept) continue;
    if (kept.scope.type === "file" && isHidden(kept.scope.fileId)) store.saveDraft(id, "");
    const [history, inactiveHistory] = withheldConversation(kept, isHidden);
    if (history === kept.history && inactiveHistory === kept.inactiveHistory) continue;
    store.save(id, { ...kept, history, inactiveHistory });
  }
}

/** Both histories of a conversation without hidden notes. That of the web never had the note that it is about. */
export function withheldConversation(
  { scope, history, inactiveHistory, webOnly }: StoredConversation,
  isHidden: (noteId: string) => boolean,
): readonly [history: readonly ChatMessage[], inactiveHistory: readonly ChatMessage[]] {
  const none = { type: "none" } as const;
  return [
    withholdNotes(history, isHidden, webOnly ? none : scope),
    withholdNotes(inactiveHistory, isHidden, webOnly ? scope : none),
  ];
}

/** Takes conversations off this device, with the questions that weren't sent in them yet. */
export function forgetConversations(storage: TextStore, isMeant: (conversationId: string) => boolean): void {
  for (const prefix of [PREFIX, DRAFT_PREFIX]) {
    for (const id of conversationIds(storage, prefix)) if (isMeant(id)) storage.removeItem(prefix + id);
  }
}

const ANSWER_LEFT_OUT = "What this tool answered is no longer kept. Call it again if it is needed.";

/**
 * Makes room for new conversations. Each note that the assistant was asked about has one, which nobody removes. Those that
 * were left for longest lose what tools have read for them, which can be read again. Only if that isn't enough do they go.
 */
export function shortenOldConversations(storage: TextStore, isOpen: (conversationId: string) => boolean): void {
  const kept = conversationIds(storage).map((id) => {
    const text = storage.getItem(PREFIX + id) ?? "";
    const updatedAt = /"updatedAt":"([^"]*)"/.exec(text.slice(0, 100))?.[1] ?? "";
    return { id, updatedAt, text };
  });
  let length = kept.reduce((sum, { text }) => sum + text.length, 0);
  const left = kept.filter(({ id }) => !isOpen(id)).sort((a, b) => compareText(a.updatedAt, b.updatedAt));
  for (const each of left) {
    if (length <= MAX_KEPT_LENGTH) return;
    const shortened = withoutToolAnswers(each.text);
    length += shortened.length - each.text.length;
    each.text = shortened;
    storage.setItem(PREFIX + each.id, shortened);
  }
  for (const { id, text } of left) {
    if (length <= MAX_KEPT_LENGTH) return;
    length -= text.length;
    storage.removeItem(PREFIX + id);
  }
}

function withoutToolAnswers(stored: string): string {
  const shorten = (message: ChatMessage): ChatMessage => {
    const { role, content } = message;
    const hasAnswer = typeof content !== "string" && content.some(({ type }) => type === "tool_result");
    if (!hasAnswer) return message;
    const shortened = content.map((block) =>
      block.type === "tool_result" ? { ...block, content: ANSWER_LEFT_OUT, notes: wholeNotes(block) } : block,
    );
    return { role, content: shortened };
  };
  try {
    const value = JSON.parse(stored) as Record<string, unknown>;
    const [history, inactiveHistory] = [value["history"], value["inactiveHistory"]].map((each) =>
      readHistory(each).map(shorten),
    );
    return JSON.stringify({ ...value, history, inactiveHistory });
  } catch {
    return stored;
  }
}

/** Of which notes an answer told that isn't kept: what was said after it may quote them. */
function wholeNotes({ notes = [] }: ToolResultBlock): readonly ToldOfNotes[] {
  const ids = [...new Set(notes.flatMap((told) => told.ids))];
  return ids.length === 0 ? [] : [{ ids, from: 0, to: ANSWER_LEFT_OUT.length }];
}

function conversationIds(storage: TextStore, prefix = PREFIX): readonly string[] {
  const entries = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "");
  return entries.flatMap((entry) => (entry.startsWith(prefix) ? entry.slice(prefix.length) : []));
}

export function readScope(value: unknown): ContextScope {
  const { type, fileId } = isPlainObject(value) ? value : {};
  return type === "file" && typeof fileId === "string" && fileId !== "" ? { type, fileId } : { type: "none" };
}

function scopeKey(scope: ContextScope): string {
  return scope.type === "file" ? `file:${scope.fileId}` : "none";
}

function readFilled(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

function readHistory(value: unknown): readonly ChatMessage[] {
  return Array.isArray(value) ? value.filter(isMessage) : [];
}

function isMessage(value: unknown): value is ChatMessage {
  if (!isPlainObject(value) || (value["role"] !== "user" && value["role"] !== "assistant")) return false;
  const { content } = value;
  return typeof content === "string" || (Array.isArray(content) && content.every(isPlainObject));
}
