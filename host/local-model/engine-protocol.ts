import type { GenerateRequest } from "../../shared/ai/local/ports";
import type { HostPort } from "../platform/ports";
import type { PortMessage } from "../platform/relayed-port";

/** What the host asks of the engine's process. */
export type ToEngine =
  /** Comes with the port that gets the request's events. */
  | {
      readonly type: "generate";
      readonly req: GenerateRequest;
      readonly path: string;
      readonly contextTokens: number;
    }
  | {
      readonly type: "count-tokens";
      readonly id: number;
      readonly modelId: string;
      readonly path: string;
      readonly texts: readonly string[];
    }
  | { readonly type: "unload"; readonly id: number }
  | { readonly type: "set-idle-unload"; readonly ms: number }
  | { readonly type: "model-removed"; readonly modelId: string }
  | { readonly type: "memory-pressure" };

export type FromEngine =
  | { readonly type: "ready" }
  /** With a code the request has failed. */
  | { readonly type: "reply"; readonly id: number; readonly value?: unknown; readonly code?: string };

/** The engine's process as the host sees it. */
export interface EngineProcess {
  /** A port that goes along is the engine's from then on. */
  postMessage(message: ToEngine, port?: HostPort): void;
  onMessage(listener: (message: FromEngine) => void): void;
  onExit(listener: () => void): void;
  kill(): void;
}

/** The host as the engine's process sees it. */
export interface EngineParent {
  postMessage(message: FromEngine): void;
  onMessage(listener: (message: ToEngine, port: HostPort | null) => void): void;
}

/**
 * What really passes between the two processes. Neither can give the other a port, so the messages of ports travel
 * with the rest, unread.
 */
export type EngineWire<Message> =
  { readonly kind: "message"; readonly message: Message; readonly port?: number } | PortMessage;
