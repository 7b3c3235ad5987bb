import type { PluginMethodName } from "../../../records/plugin-api/methods";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import type { BoundedErrorRecord } from "../../../records/plugin-api/text-rules";

/**
 * The messages between the host and code in a frame or a worker. Only the host shakes hands, answers and tells of
 * events; only the guest asks. Every message has exactly the members of its type.
 */
export const SANDBOX_PROTOCOL_VERSION = 1;

export const SANDBOX_PROTOCOL_LIMITS = Object.freeze({
  /** Of the handshake, and of ending a stream. A request's own time is in its method's row. */
  defaultTimeoutMilliseconds: 30_000,
  requestIdCharacters: 64,
  /**
   * By the guard's own count, which charges more than the text of a message takes: whatever fits one serialized message
   * of the contract has to pass.
   */
  ordinaryMessageBytes: 8 * 1024 * 1024,
  /** A tree of views that is as deep as it may be takes about 70. */
  messageDepth: 128,
  messageNodes: 600_000,
  /** Every command and job that a plug-in registers is a stream. */
  streamsPerSession: 512,
  streamBufferedSnapshots: 16,
} as const);

/** How many requests the guest remembers, so that a late answer is told from a false one. */
export const SETTLED_REQUESTS = 256;
export const REQUEST_ID_ATTEMPTS = 8;

export type SandboxErrorRecord = BoundedErrorRecord;

interface SandboxMessage<Type extends string> {
  readonly type: Type;
  readonly version: typeof SANDBOX_PROTOCOL_VERSION;
  readonly sessionId: string;
}

/** Always the first message of a session. */
export type SandboxHandshake = SandboxMessage<"handshake">;

export interface SandboxRequest extends SandboxMessage<"request"> {
  readonly requestId: string;
  readonly method: PluginMethodName;
  /** The arguments by their names in the method's row. */
  readonly params: Readonly<Record<string, unknown>>;
}

export interface SandboxSuccess extends SandboxMessage<"response"> {
  readonly requestId: string;
  readonly ok: true;
  readonly result: unknown;
}

export interface SandboxFailure extends SandboxMessage<"response"> {
  readonly requestId: string;
  readonly ok: false;
  readonly error: SandboxErrorRecord;
}

export type SandboxResponse = SandboxSuccess | SandboxFailure;

export interface SandboxCancel extends SandboxMessage<"cancel"> {
  readonly requestId: string;
}

/** Sequences rise, and may leave out values that a newer one replaced. */
export interface SandboxEvent extends SandboxMessage<"event"> {
  readonly streamId: string;
  readonly sequence: number;
  readonly snapshot: unknown;
}

export interface SandboxAcknowledgement extends SandboxMessage<"stream"> {
  readonly streamId: string;
  readonly action: "ack";
  readonly sequence: number;
}

export interface SandboxUnsubscribe extends SandboxMessage<"stream"> {
  readonly streamId: string;
  readonly action: "unsubscribe";
  readonly requestId: string;
}

export type SandboxStreamControl = SandboxAcknowledgement | SandboxUnsubscribe;
export type SandboxHostMessage = SandboxHandshake | SandboxResponse | SandboxEvent;
export type SandboxGuestMessage = SandboxRequest | SandboxCancel | SandboxStreamControl;

/** The answer to a method that opens a stream. */
export interface SandboxStreamHandle {
  readonly streamId: string;
  /** The state from which the stream starts, where there is one. */
  readonly snapshot?: JsonValue;
}
