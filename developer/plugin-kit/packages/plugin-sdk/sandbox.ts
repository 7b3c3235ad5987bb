import type { JsonValue } from "@quimbel/plugin-api";
import { SandboxRpcClient } from "../../../../ui/plugins/sandbox/protocol/rpc-client";
import { createSandboxApi, type SandboxControllerApiV1, type SandboxViewApiV1 } from "./sandbox-api";

export type { SandboxControllerApiV1, SandboxRegistration, SandboxViewApiV1 } from "./sandbox-api";

/** What the application puts into a page before its scripts run, as `__QUIMBEL_SANDBOX__`. */
export interface SandboxBootstrapValue {
  readonly port: MessagePort;
  readonly context: {
    readonly role: { readonly kind: "controller" | "view" };
    readonly initialState: JsonValue | null;
  };
  readonly resources: Readonly<Record<string, string>>;
  /** Tells the application that the page can't begin, or takes too long, which then says so in its place. */
  readonly failed?: (isLate?: boolean) => void;
}

/** A page runs once for the whole plug-in, where it takes commands and jobs, and once for each view that is open. */
export type SandboxBootstrapCallbackContext = {
  /** The state with which the view begins. */
  readonly initialState: JsonValue | null;
  /** The addresses of the package's own files, by their paths, such as for pictures that a script shows. */
  readonly resources: Readonly<Record<string, string>>;
  /** Ends with the page. */
  readonly signal: AbortSignal;
} & (
  | { readonly kind: "controller"; readonly api: SandboxControllerApiV1 }
  | { readonly kind: "view"; readonly api: SandboxViewApiV1 }
);

/** Gives back what cleans up when the page ends. */
export type SandboxActivate = (context: SandboxBootstrapCallbackContext) => Promise<() => unknown>;

const START_MS = 10_000;
const CONTENT = "audio, button, canvas, img, input, select, svg, textarea, video";

/** Has the application speak for a view that begins for ever and shows nothing. The answer ends the watch. */
function watchStart(failed: SandboxBootstrapValue["failed"]): () => void {
  const timer = setTimeout(() => {
    const { body } = document;
    // biome-ignore lint/performance/useDomNodeTextContent: the page's scripts stand in the body, too
    if (body.innerText.trim() === "" && !body.querySelector(CONTENT)) failed?.(true);
  }, START_MS);
  return () => clearTimeout(timer);
}

/** Connects a page with the application, and has it begin. */
export async function bootstrapSandboxPlugin(
  { port, context, resources, failed }: SandboxBootstrapValue,
  activate: SandboxActivate,
): Promise<void> {
  const client = new SandboxRpcClient(port);
  const ending = new AbortController();
  client.onClose(() => ending.abort());
  const { kind } = context.role;
  const api = createSandboxApi(client, kind === "controller" ? "page-controller" : "page-view");
  const { initialState } = context;
  const { signal } = ending;
  const stopWatching = kind === "view" ? watchStart(failed) : () => undefined;
  let cleanUp: () => unknown;
  try {
    cleanUp = await activate({ kind, api, initialState, resources, signal } as SandboxBootstrapCallbackContext);
  } catch (error) {
    failed?.();
    throw error;
  } finally {
    stopWatching();
  }
  if (ending.signal.aborted) cleanUp();
  else ending.signal.addEventListener("abort", () => cleanUp(), { once: true });
}
