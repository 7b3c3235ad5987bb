import { Slices } from "../../shared/slices";
import type { PortMessage } from "./relayed-port";

/**
 * How messages cross the socket between the page and the host. A message is one text frame of JSON. Byte
 * arrays are lifted out of it and follow in binary frames, so that a large file is never turned into text.
 * The host may leave a reply's bytes at an address instead: a browser reads much faster there than from a socket.
 * A long list, like that of a vault's files, crosses as the bytes of its parts, which the page reads one by one.
 */

export type WireMessage =
  | { readonly kind: "call"; readonly id: number; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly kind: "reply"; readonly id: number; readonly value?: unknown }
  /** A reply whose value is a long list, for `joinList`. */
  | ({ readonly kind: "list-reply"; readonly id: number } & LongList)
  | { readonly kind: "failure"; readonly id: number; readonly message: string }
  /** A one-way message, in either direction. */
  | { readonly kind: "message"; readonly channel: string; readonly args: readonly unknown[] }
  /** The page hears a channel from now on, or no longer does. */
  | { readonly kind: "hearing"; readonly channel: string; readonly on: boolean }
  | { readonly kind: "open-port"; readonly port: number; readonly channel: string; readonly message?: unknown }
  | PortMessage;

/** The JSON texts of its parts, one after the other. */
interface LongList {
  readonly bytes: Uint8Array;
  readonly lengths: readonly number[];
}

/** Where a byte array belongs in the message, and how long it is. */
type Lifted = readonly [path: readonly (string | number)[], length: number];

interface Frame {
  readonly m: unknown;
  readonly b?: readonly Lifted[];
  /** Positions of `undefined` among a call's arguments, which JSON would turn into `null`. */
  readonly u?: readonly number[];
  /** Where the bytes wait, when they don't follow in the next frame. */
  readonly at?: string;
}

export interface EncodedMessage {
  readonly text: string;
  /** What the binary frames after the text hold, in this order; empty when none follows. */
  readonly bytes: readonly Uint8Array[];
}

/** `leave` may take the bytes over and give the address from which the receiver fetches them. */
export function encodeMessage(
  message: WireMessage,
  leave?: (bytes: readonly Uint8Array[]) => string | null,
): EncodedMessage {
  const bytes: Uint8Array[] = [];
  const lifted: Lifted[] = [];
  const m = liftBytes(message, [], (path, value) => {
    lifted.push([path, value.byteLength]);
    bytes.push(value);
  });
  if (message.kind === "reply" && bytes.length === 0 && isLongList(message.value)) {
    return encodeMessage({ kind: "list-reply", id: message.id, ...splitList(message.value) }, leave);
  }
  const u = "args" in message ? message.args.flatMap((value, at) => (value === undefined ? [at] : [])) : [];
  const at = bytes.length > 0 ? leave?.(bytes) : null;
  const frame: Frame = { m, ...(lifted.length > 0 && { b: lifted }), ...(u.length > 0 && { u }), ...(at && { at }) };
  return { text: JSON.stringify(frame), bytes: at ? [] : bytes };
}

/** Puts the frames of one socket together again and hands over each message once it is whole. */
export function createDecoder(
  deliver: (message: WireMessage) => void,
  fetchBytes?: (address: string) => Promise<Uint8Array<ArrayBuffer>>,
): {
  text(data: string): void;
  binary(data: Uint8Array<ArrayBuffer>): void;
} {
  let waiting: { readonly frame: Frame; readonly parts: Uint8Array<ArrayBuffer>[]; missing: number } | null = null;
  const finish = (frame: Frame, data?: Uint8Array<ArrayBuffer>) => {
    const message = frame.m as WireMessage;
    let from = 0;
    for (const [path, length] of frame.b ?? []) {
      if (!data || from + length > data.byteLength) throw new Error("A message came without all of its bytes.");
      // Each array gets a buffer of its own, since receivers may transfer or keep it.
      putAt(message, path, length === data.byteLength ? data : data.slice(from, from + length));
      from += length;
    }
    if ("args" in message) for (const at of frame.u ?? []) (message.args as unknown[])[at] = undefined;
    deliver(message);
  };
  return {
    text(data) {
      const frame = JSON.parse(data) as Frame;
      if (!frame.b) finish(frame);
      else if (!frame.at) waiting = { frame, parts: [], missing: frame.b.reduce((sum, [, length]) => sum + length, 0) };
      else {
        fetchBytes?.(frame.at).then(
          (bytes) => finish(frame, bytes),
          (error) => deliver({ kind: "failure", id: (frame.m as { id: number }).id, message: String(error) }),
        );
      }
    },
    binary(data) {
      if (!waiting) return;
      const { frame, parts } = waiting;
      parts.push(data);
      waiting.missing -= data.byteLength;
      if (waiting.missing > 0) return;
      waiting = null;
      finish(frame, parts.length === 1 ? data : joined(parts));
    },
  };
}

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.byteLength, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.byteLength;
  }
  return whole;
}

/** A page reads so many files of a listing in a few milliseconds. */
const ITEMS_PER_PART = 1_000;

function isLongList(value: unknown): value is readonly unknown[] {
  return Array.isArray(value) && value.length > ITEMS_PER_PART;
}

function splitList(list: readonly unknown[]): LongList {
  const encoder = new TextEncoder();
  const parts = Array.from({ length: Math.ceil(list.length / ITEMS_PER_PART) }, (_, part) =>
    encoder.encode(JSON.stringify(list.slice(part * ITEMS_PER_PART, (part + 1) * ITEMS_PER_PART))),
  );
  return { bytes: joined(parts), lengths: parts.map(({ length }) => length) };
}

/** Puts a long list together, and lets everything else in the window go on meanwhile. */
export async function joinList({ bytes, lengths }: LongList): Promise<unknown[]> {
  const decoder = new TextDecoder();
  const slices = new Slices();
  const list: unknown[] = [];
  let end = 0;
  for (const length of lengths) {
    if (slices.due()) await slices.rest();
    end += length;
    list.push(...(JSON.parse(decoder.decode(bytes.subarray(end - length, end))) as unknown[]));
  }
  return list;
}

/** The value with `null` in place of its byte arrays; the value itself when it holds none. */
function liftBytes(
  value: unknown,
  path: readonly (string | number)[],
  found: (path: readonly (string | number)[], bytes: Uint8Array) => void,
): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (value instanceof Uint8Array) {
    found(path, value);
    return null;
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | null = null;
    for (let i = 0; i < value.length; i++) {
      const item: unknown = value[i];
      if (typeof item !== "object" || item === null) continue;
      const lifted = liftBytes(item, [...path, i], found);
      if (lifted === item) continue;
      copy ??= value.slice();
      copy[i] = lifted;
    }
    return copy ?? value;
  }
  let copy: Record<string, unknown> | null = null;
  for (const [key, item] of Object.entries(value)) {
    if (typeof item !== "object" || item === null) continue;
    const lifted = liftBytes(item, [...path, key], found);
    if (lifted === item) continue;
    copy ??= { ...value };
    copy[key] = lifted;
  }
  return copy ?? value;
}

function putAt(root: unknown, path: readonly (string | number)[], bytes: Uint8Array): void {
  let holder = root as Record<string | number, unknown>;
  for (const [depth, key] of path.entries()) {
    // The path comes from the other side, and must not lead to what all objects share.
    if (!Object.hasOwn(holder, key)) throw new Error("A message has no place for its bytes.");
    if (depth === path.length - 1) holder[key] = bytes;
    else holder = holder[key] as Record<string | number, unknown>;
  }
}
