import { isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { isPluginMethodName, methodOf } from "../../plugin-api/records/methods";
import { checkMessageAllocation, type MessageAllowances } from "./message-guard";
import { SANDBOX_PROTOCOL_LIMITS, SANDBOX_PROTOCOL_VERSION, type SandboxGuestMessage } from "./messages";

const REQUEST_ID = new RegExp(`^[\\w.~-]{1,${SANDBOX_PROTOCOL_LIMITS.requestIdCharacters}}$`);
const isRequestId = (value: unknown) => typeof value === "string" && REQUEST_ID.test(value);
const isSequence = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0;
const isText = (value: unknown) => typeof value === "string";

/** The members of each message beside its type, version and session, with what each must hold. */
const MESSAGES: Readonly<Record<string, Readonly<Record<string, (value: unknown) => boolean>>>> = {
  request: { requestId: isRequestId, method: isText, params: isPlainObject },
  cancel: { requestId: isRequestId },
  "stream ack": { streamId: isText, action: isText, sequence: isSequence },
  "stream unsubscribe": { streamId: isText, action: isText, requestId: isRequestId },
};

/** What code in a cage sent, or null when it keeps to no rule. The name of a method may still be none. */
export function readGuestMessage(data: unknown, sessionId: string): SandboxGuestMessage | null {
  if (!isPlainObject(data) || data["version"] !== SANDBOX_PROTOCOL_VERSION || data["sessionId"] !== sessionId) {
    return null;
  }
  const { type, action } = data;
  const kind = type === "stream" ? `stream ${action}` : String(type);
  const members = Object.hasOwn(MESSAGES, kind) ? MESSAGES[kind]! : null;
  if (!members || Object.keys(data).length !== Object.keys(members).length + 3) return null;
  const isComplete = Object.entries(members).every(([name, check]) => Object.hasOwn(data, name) && check(data[name]));
  if (!isComplete || !checkMessageAllocation(data, allowancesOf(data)).ok) return null;
  return data as unknown as SandboxGuestMessage;
}

/** Requests of some methods carry bytes. Where they may stand, the method's own check knows. */
function allowancesOf({ type, method }: PlainObject): MessageAllowances {
  const maxTransferredBytes = type === "request" && isPluginMethodName(method) ? methodOf(method).bytes.request : 0;
  return maxTransferredBytes > 0 ? { maxTransferredBytes, allowBytesAt: () => true } : {};
}
