/*
 * Puts a price on a message before it is sent or believed, without serializing it. The walk keeps
 * a stack of values still to be looked at, so deep nesting can't exhaust the call stack. Each
 * value is counted as a node, checked for depth, and then charged either as bytes, as a list or
 * record whose members join the stack, or as a simple value. The totals come back when the stack
 * is empty; otherwise the first broken rule gives a code.
 */
import { SANDBOX_PROTOCOL_LIMITS } from "./messages";

export interface MessageAllowances {
  readonly maxOrdinaryBytes?: number;
  readonly maxTransferredBytes?: number;
  readonly maxDepth?: number;
  readonly maxNodes?: number;
  /** Whether bytes may stand at a place, such as "$.result.bytes". */
  readonly allowBytesAt?: (path: string, bytes: Uint8Array) => boolean;
}

export type MessageAllocation =
  | {
      readonly ok: true;
      readonly ordinaryBytes: number;
      readonly transferredBytes: number;
      readonly depth: number;
      readonly nodes: number;
    }
  | {
      readonly ok: false;
      readonly code: "invalid" | "node-limit" | "depth-limit" | "byte-transfer-limit" | "size-limit";
    };

/** What a value costs in JSON, about: a number and a name have room for their longest form. */
const NUMBER_BYTES = 24;
/**
 * The length of "false", the longer of the two.
 */
const BOOLEAN_BYTES = 5;
const NULL_BYTES = 4;

/** Measures what a message would cost, in one walk that ends with the first limit. Anything but plain data is refused. */
export function checkMessageAllocation(message: unknown, allowances: MessageAllowances = {}): MessageAllocation {
  const { ordinaryMessageBytes, messageDepth, messageNodes } = SANDBOX_PROTOCOL_LIMITS;
  const { maxOrdinaryBytes = ordinaryMessageBytes, maxDepth = messageDepth, maxNodes = messageNodes } = allowances;
  const { maxTransferredBytes = 0, allowBytesAt } = allowances;
  // NaN, fractions and infinity fail here. Compared with NaN, a total would never be too large,
  // and the limit would silently be gone.
  const isLimit = (value: number, least: number) => Number.isSafeInteger(value) && value >= least;
  const areLimits = [maxOrdinaryBytes, maxTransferredBytes, maxDepth].every((value) => isLimit(value, 0));
  // The message itself is a node, so a limit below 1 could let nothing pass.
  if (!areLimits || !isLimit(maxNodes, 1)) return refuse("invalid");

  const waiting: { readonly value: unknown; readonly depth: number; readonly path: string }[] = [
    { value: message, depth: 0, path: "$" },
  ];
  // Refuses cycles, and also an object that merely stands in two places, since JSON would write it
  // out twice.
  const met = new Set<object>();
  const total = { ordinaryBytes: 0, transferredBytes: 0, depth: 0, nodes: 0 };
  // The last member is taken first, so when a message breaks several rules, the order of its
  // members decides which code comes back.
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { value, depth, path } = next;
    total.nodes += 1;
    if (total.nodes > maxNodes) return refuse("node-limit");
    if (depth > maxDepth) return refuse("depth-limit");
    total.depth = Math.max(total.depth, depth);
    if (value instanceof Uint8Array) {
      // Some environments have no SharedArrayBuffer, and naming it there without typeof would
      // throw. Shared memory is refused because its content could still change after the check.
      const isShared = typeof SharedArrayBuffer !== "undefined" && value.buffer instanceof SharedArrayBuffer;
      // Without allowBytesAt the answer is undefined, so bytes are refused unless the caller
      // agrees to the very place.
      if (isShared || allowBytesAt?.(path, value) !== true) return refuse("invalid");
      total.transferredBytes += value.byteLength;
      if (total.transferredBytes > maxTransferredBytes) return refuse("byte-transfer-limit");
    } else if (typeof value === "object" && value !== null) {
      if (met.has(value)) return refuse("invalid");
      met.add(value);
      const members = membersOf(value);
      if (!members) return refuse("invalid");
      // Two brackets and a comma for each member, one more than JSON needs. { a: null } costs 2 +
      // 1 here, 3 + 1 for the name with its quotation marks and colon, and 4 for null: 11 in all.
      total.ordinaryBytes += 2 + members.length;
      for (const [name, member] of members) {
        const step = typeof name === "number" ? `[${name}]` : `.${name}`;
        if (typeof name === "string") {
          // The budget may already be negative after many members. The count is then 0, which does
          // no harm, as the total is over its limit and is refused below.
          total.ordinaryBytes += 3 + jsonStringByteLength(name, maxOrdinaryBytes - total.ordinaryBytes);
        }
        waiting.push({ value: member, depth: depth + 1, path: path + step });
      }
    } else {
      const cost = costOf(value, maxOrdinaryBytes - total.ordinaryBytes);
      if (cost === null) return refuse("invalid");
      total.ordinaryBytes += cost;
    }
    if (total.ordinaryBytes > maxOrdinaryBytes) return refuse("size-limit");
  }
  return Object.freeze({ ok: true, ...total });
}

function costOf(value: unknown, budget: number): number | null {
  if (value === null) return NULL_BYTES;
  if (typeof value === "string") return jsonStringByteLength(value, budget) + 2;
  if (typeof value === "boolean") return BOOLEAN_BYTES;
  // NaN and the infinities have no form in JSON; undefined, functions, symbols and bigints end
  // here as well.
  return typeof value === "number" && Number.isFinite(value) ? NUMBER_BYTES : null;
}

/** The members of a plain list or record; null for anything else, and for members that run code or hide. */
function membersOf(value: object): readonly (readonly [string | number, unknown])[] | null {
  if (Array.isArray(value)) {
    // A hole leaves fewer keys than the length, and a named property beside the elements makes
    // more.
    if (Object.keys(value).length !== value.length) return null;
    return value.map((member, index) => [index, member] as const);
  }
  const parent = Object.getPrototypeOf(value);
  if (parent !== null && parent !== Object.prototype) return null;
  const members: (readonly [string, unknown])[] = [];
  // ownKeys also gives symbols and members that aren't enumerable, which Object.keys would pass
  // over in silence.
  for (const name of Reflect.ownKeys(value)) {
    // Reading the descriptor instead of the member keeps a getter from running.
    const property = Object.getOwnPropertyDescriptor(value, name)!;
    if (typeof name !== "string" || !property.enumerable || !("value" in property)) return null;
    members.push([name, property.value]);
  }
  return members;
}

/** The bytes of a text in JSON, without its quotation marks. The count ends soon after it has passed the budget. */
export function jsonStringByteLength(text: string, budget: number): number {
  let length = 0;
  // For 99 letters and a budget of 50 the loop stops at 51: enough for the caller to see the
  // excess, without reading a huge text to its end.
  for (let index = 0; index < text.length && length <= budget; index += 1) {
    const code = text.charCodeAt(index);
    if (code === 0x22 || code === 0x5c) length += 2;
    else if (code < 0x20) length += 6;
    else if (code < 0x80) length += 1;
    else if (code < 0x800) length += 2;
    else if (isSurrogate(code)) {
      // At the end of the text charCodeAt gives NaN, which is no low surrogate, so a high one
      // standing last is charged as a lone one.
      const isPair = code < 0xdc00 && isLowSurrogate(text.charCodeAt(index + 1));
      length += isPair ? 4 : 6;
      // Steps over the second half, which would otherwise be charged again as a lone surrogate.
      if (isPair) index += 1;
    } else length += 3;
  }
  return length;
}

function isSurrogate(code: number): boolean {
  return code >= 0xd800 && code <= 0xdfff;
}

function isLowSurrogate(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff;
}

function refuse(code: Extract<MessageAllocation, { readonly ok: false }>["code"]): MessageAllocation {
  return Object.freeze({ ok: false, code });
}
