import { isPlainObject } from "../../../shared/json/values";
import type { ContextScope } from "../../../ui/ai/assistant/contracts";
import type { ChatMessage } from "../../../ui/ai/records/chat";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../ui/vault/startup/device-keys";
import type { Conversation } from "./conversation";

const PREFIX = "quimbel-ai-conversation:";
/** The conversation that each vault shows next, by what it is about. */
const CURRENT_PREFIX = "quimbel-ai-current:";
const ASKED_KEY = "quimbel-ai-asked";
/** In 16-bit units. A device keeps about five million for the whole application. */
const MAX_LENGTH = 1_000_000;
const MAX_ASKED = 200;
const VERSION = 2;

/** What is kept of a conversation. */
export type StoredConversation = Readonly<
  Pick<Conversation, "scope" | "history" | "webOnly" | "inactiveHistory" | "onDeviceModel" | "inactiveOnDeviceModel">
>;

/** Keeps conversations on this device. */
export class ConversationStore {
  constructor(
    private readonly store: DeviceStore,
    private readonly vaultKey: string,
  ) {}

  /** False when the conversation has grown too long for the device, which then keeps the last one that fitted. */
  save(id: string, conversation: StoredConversation): boolean {
    if (id === "") return true;
    const { scope, history, webOnly, inactiveHistory, onDeviceModel, inactiveOnDeviceModel } = conversation;
    const models = { onDeviceModel, inactiveOnDeviceModel };
    try {
      const updatedAt = new Date().toISOString();
      const text = JSON.stringify({ version: VERSION, updatedAt, scope, history, webOnly, inactiveHistory, ...models });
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
        onDeviceModel: readModel(value["onDeviceModel"]),
        inactiveOnDeviceModel: readModel(value["inactiveOnDeviceModel"]),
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

export function readScope(value: unknown): ContextScope {
  const { type, fileId } = isPlainObject(value) ? value : {};
  return type === "file" && typeof fileId === "string" && fileId !== "" ? { type, fileId } : { type: "none" };
}

function scopeKey(scope: ContextScope): string {
  return scope.type === "file" ? `file:${scope.fileId}` : "none";
}

function readModel(value: unknown): string | null {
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
