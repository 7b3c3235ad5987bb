import { asPlainObject, isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { isPluginMethodName, methodOf, type PluginMethodName } from "../../../records/plugin-api/methods";
import { checkMessageAllocation } from "./message-guard";
import {
  SANDBOX_PROTOCOL_LIMITS,
  SANDBOX_PROTOCOL_VERSION,
  type SandboxGuestMessage,
  type SandboxHostMessage,
} from "./messages";

const REQUEST_ID = new RegExp(`^[\\w.~-]{1,${SANDBOX_PROTOCOL_LIMITS.requestIdCharacters}}$`);
export const isRequestId = (value: unknown) => typeof value === "string" && REQUEST_ID.test(value);
const isSequence = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0;
const isText = (value: unknown) => typeof value === "string";

const isAnything = () => true;
const isErrorRecord = (value: unknown) =>
  isPlainObject(value) && isText(value["code"]) && isText(value["message"]) && typeof value["retryable"] === "boolean";

/** The members of each message beside its type, version and session, with what each must hold. */
type Messages = Readonly<Record<string, Readonly<Record<string, (value: unknown) => boolean>>>>;

const GUEST_MESSAGES: Messages = {
  request: { requestId: isRequestId, method: isText, params: isPlainObject },
  cancel: { requestId: isRequestId },
  "stream ack": { streamId: isText, action: isText, sequence: isSequence },
  "stream unsubscribe": { streamId: isText, action: isText, requestId: isRequestId },
};

const HOST_MESSAGES: Messages = {
  handshake: {},
  "response true": { requestId: isRequestId, ok: isAnything, result: isAnything },
  "response false": { requestId: isRequestId, ok: isAnything, error: isErrorRecord },
  event: { streamId: isText, sequence: isSequence, snapshot: isAnything },
};

/** What code in a cage sent, or null when it keeps to no rule. The name of a method may still be none. */
export function readGuestMessage(data: unknown, sessionId: string): SandboxGuestMessage | null {
  const { type, action, method } = asPlainObject(data);
  const kind = type === "stream" ? `stream ${action}` : String(type);
  const bytes = type === "request" && isPluginMethodName(method) ? methodOf(method).bytes.request : 0;
  return isMessage(data, GUEST_MESSAGES, kind, bytes) && data["sessionId"] === sessionId
    ? (data as unknown as SandboxGuestMessage)
    : null;
}

/**
 * What the host sent, or null when it keeps to no rule. Before the handshake there is no session. `methodOfRequest`
 * tells what was asked: the answers of some methods carry bytes.
 */
export function readHostMessage(
  data: unknown,
  sessionId: string | null,
  methodOfRequest: (requestId: string) => PluginMethodName | null | undefined,
): SandboxHostMessage | null {
  const { type, ok, requestId, sessionId: named } = asPlainObject(data);
  const kind = type === "response" ? `response ${ok}` : String(type);
  const method = type === "response" ? methodOfRequest(String(requestId)) : null;
  const isOfSession = sessionId === null ? isText(named) : named === sessionId;
  return isMessage(data, HOST_MESSAGES, kind, method ? methodOf(method).bytes.result : 0) && isOfSession
    ? (data as unknown as SandboxHostMessage)
    : null;
}

function isMessage(data: unknown, messages: Messages, kind: string, maxTransferredBytes: number): data is PlainObject {
  const members = Object.hasOwn(messages, kind) ? messages[kind]! : null;
  if (!isPlainObject(data) || data["version"] !== SANDBOX_PROTOCOL_VERSION || !members) return false;
  if (Object.keys(data).length !== Object.keys(members).length + 3) return false;
  const isComplete = Object.entries(members).every(([name, check]) => Object.hasOwn(data, name) && check(data[name]));
  // Where bytes may stand, the method's own check knows.
  const allowances = maxTransferredBytes > 0 ? { maxTransferredBytes, allowBytesAt: () => true } : {};
  return isComplete && checkMessageAllocation(data, allowances).ok;
}
