import type { HostPort } from "../platform/ports";
import type { EngineParent, ToEngine } from "./engine-protocol";
import type { LlmBackend } from "./llm-backend";
import { LocalLlmRuntime } from "./local-llm-runtime";

/** Until a request says how much context a model may have. Counting needs none. */
const UNKNOWN_CONTEXT_TOKENS = 2048;

/** Answers the host's requests. The events of each generation leave on its own port. */
export function serveLocalLlm(parent: EngineParent, backend: LlmBackend): void {
  /** Where models lie, as the host said last. */
  const files = new Map<string, { readonly path: string; readonly contextTokens: number }>();
  const removed = new Set<string>();
  const runtime = new LocalLlmRuntime({
    backend,
    resolveModel: async (modelId) => {
      const file = files.get(modelId);
      if (file) return { ok: true, ...file };
      return { ok: false, code: removed.has(modelId) ? "model-removed" : "not-installed" };
    },
  });

  const reply = (id: number, work: Promise<unknown>, codeOf: (error: unknown) => string) =>
    work.then(
      (value) => parent.postMessage({ type: "reply", id, ...(value !== undefined && { value }) }),
      (error) => parent.postMessage({ type: "reply", id, code: codeOf(error) }),
    );
  const generate = ({ req, path, contextTokens }: ToEngine & { type: "generate" }, port: HostPort) => {
    files.set(req.modelId, { path, contextTokens });
    removed.delete(req.modelId);
    const generation = runtime.generate(req, (event) => {
      port.postMessage(event);
      if (event.type === "done" || event.type === "error") setImmediate(() => port.close());
    });
    port.onMessage((message) => {
      if ((message as { type?: unknown } | null)?.type === "cancel") generation.cancel();
    });
    port.onClose(() => generation.cancel());
  };

  parent.onMessage((message, port) => {
    switch (message.type) {
      case "generate":
        if (port) generate(message, port);
        break;
      case "count-tokens": {
        const { id, modelId, path, texts } = message;
        files.set(modelId, { path, contextTokens: files.get(modelId)?.contextTokens ?? UNKNOWN_CONTEXT_TOKENS });
        void reply(id, runtime.countTokens(modelId, texts), codeOf);
        break;
      }
      case "unload":
        void reply(message.id, runtime.unload(), () => "internal");
        break;
      case "set-idle-unload":
        runtime.setIdleUnloadMs(message.ms);
        break;
      case "model-removed":
        files.delete(message.modelId);
        removed.add(message.modelId);
        // Its file may have been damaged, and takes its place on the disk for as long as it is loaded.
        if (runtime.inspect().residentModelId === message.modelId) runtime.onMemoryPressure();
        break;
      case "memory-pressure":
        runtime.onMemoryPressure();
        break;
    }
  });
  parent.postMessage({ type: "ready" });
}

function codeOf(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === "string" ? code : "internal";
}
