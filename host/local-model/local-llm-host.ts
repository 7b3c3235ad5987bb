/*
 * Takes generation and token counting requests, checks them, and passes them to a single engine
 * process that is forked when first needed. A generation goes through validation, the check of the
 * model's file and the choice of a context size. Then the port itself is handed to the engine,
 * which answers on it directly. Until that handover the host listens for a cancel and reports
 * refusals on the port, whereas counting reports failure by throwing. The connection to the engine
 * is shared state: it is dropped when the process ends or fails to start, and the next request
 * makes another.
 */
import {
  type DeviceFacts,
  memoryBudgetBytes,
  residentFactorFor,
  selectEffectiveContext,
} from "../../shared/ai/local/device-fit";
import { type ManifestModel, MODEL_ID, type ModelManifest } from "../../shared/ai/local/manifest";
import type { LocalLlmCapabilities, LocalLlmErrorCode } from "../../shared/ai/local/ports";
import type { HostPort } from "../platform/ports";
import { EngineConnection, EngineRequestError } from "./engine-connection";
import type { EngineProcess, ToEngine } from "./engine-protocol";
import { MAX_TOTAL_CHARS, validateGenerateRequest } from "./generate-request";
import type { InstalledModelFiles, PreparedModel } from "./installed-files";
import { ENGINE_NAME, ENGINE_VERSION } from "./local-llm-backend";

const MAX_COUNTED_TEXTS = 1000;

export type EngineSupport =
  | { readonly supported: true }
  | { readonly supported: false; readonly reason: NonNullable<LocalLlmCapabilities["reason"]> };

export interface LocalLlmHostOptions {
  readonly manifest: Pick<ModelManifest, "models">;
  readonly manager: InstalledModelFiles;
  /**
   * Called once for each engine, so again after one has ended or failed to start. It may throw,
   * which counts as a failed start.
   */
  readonly fork: () => EngineProcess;
  readonly getDevice: () => DeviceFacts;
  /** What is free where the models' files lie. */
  readonly getFreeStorageBytes: () => Promise<number>;
  readonly supported: () => EngineSupport;
  readonly log?: (event: string) => void;
}

interface Refusal {
  readonly code: LocalLlmErrorCode;
  readonly message: string;
}

/**
 * Stands between the interface and the engine, which runs in a process of its own from the first request on. It checks
 * what the interface asks for and finds the model's file, whose place the interface never learns.
 */
export class LocalLlmHost {
  /**
   * Null before the first request, after the engine has ended or failed to start, and after
   * dispose.
   */
  private engine: EngineConnection | null = null;
  /** Null until somebody has said it. */
  private idleUnloadMs: number | null = null;

  constructor(private readonly options: LocalLlmHostOptions) {}

  async getCapabilities(): Promise<LocalLlmCapabilities> {
    const { supported, getDevice, getFreeStorageBytes } = this.options;
    const { totalMemoryBytes, accelerators } = getDevice();
    return {
      ...supported(),
      engine: ENGINE_NAME,
      engineVersion: ENGINE_VERSION,
      totalMemoryBytes,
      freeStorageBytes: await getFreeStorageBytes().catch(() => 0),
      accelerators,
    };
  }

  /** The port gets the request's events, at least one that ends it. */
  async generate(rawRequest: unknown, port: HostPort): Promise<void> {
    // True once the request was refused, cancelled or its port was closed. From then on nothing
    // more is posted here.
    let isOver = false;
    const refuse = ({ code, message }: Refusal) => {
      if (isOver) return;
      isOver = true;
      port.postMessage({ type: "error", code, message });
      port.close();
    };
    // To check a large file takes a while, and who asked may have changed his mind.
    const stopListening = [
      port.onMessage((message) => {
        if ((message as { type?: unknown } | null)?.type === "cancel") {
          refuse({ code: "cancelled", message: "Cancelled." });
        }
      }),
      port.onClose(() => {
        isOver = true;
      }),
    ];
    // The flag is passed as a function because it may change while prepare waits. A plain boolean
    // would keep the value it had at the start.
    const prepared = await this.prepare(rawRequest, () => isOver);
    // The engine takes over the port next, so a later cancel is its to handle. No await lies
    // between this and the handover, so no message can slip in unheard.
    for (const stop of stopListening) stop();
    if (isOver) return;
    if ("code" in prepared) refuse(prepared);
    else prepared.engine.process.postMessage(prepared.message, port);
  }

  async countTokens(modelId: unknown, texts: unknown): Promise<readonly number[]> {
    if (typeof modelId !== "string" || !MODEL_ID.test(modelId) || !areCountable(texts)) {
      throw new EngineRequestError("unsupported-model", "Invalid request.");
    }
    if (!this.modelOf(modelId)) throw new EngineRequestError("not-installed", "Not installed.");
    const file = await this.options.manager.prepareForLoad(modelId);
    if (!file.ok) throw new EngineRequestError(codeOf(file), "Not available.");
    const engine = await this.runningEngine();
    // The connection doesn't know what type a reply has, so the cast relies on the engine
    // answering with one number for each text.
    return (await engine.request({ type: "count-tokens", modelId, path: file.path, texts })) as readonly number[];
  }

  async unload(): Promise<void> {
    // The engine answers when all requests have ended, which may take longer than anybody waits.
    await this.engine?.request({ type: "unload" }).catch(() => {});
  }

  /** 0 keeps the model loaded. */
  setIdleUnloadMs(ms: number): void {
    // Kept as well as sent, because a later engine knows nothing of what an earlier one was told.
    this.idleUnloadMs = ms;
    this.engine?.send({ type: "set-idle-unload", ms });
  }

  /** Requests that still wait for the model fail. */
  modelRemoved(modelId: string): void {
    this.engine?.send({ type: "model-removed", modelId });
  }

  notifyMemoryPressure(): void {
    this.engine?.send({ type: "memory-pressure" });
  }

  dispose(): void {
    const { engine } = this;
    // Cleared before the engine is disposed of, so that its exit callback no longer finds it here.
    this.engine = null;
    engine?.dispose();
  }

  /**
   * The cheap checks come first, then the file, then the memory, and the engine last, so that a
   * request that can't be served never starts a process.
   */
  private async prepare(
    rawRequest: unknown,
    isOver: () => boolean,
  ): Promise<Refusal | { readonly engine: EngineConnection; readonly message: ToEngine }> {
    const request = validateGenerateRequest(rawRequest);
    if (!request) return { code: "unsupported-model", message: "Invalid request." };
    if (!this.options.supported().supported) {
      return { code: "unsupported-model", message: "On-device models are not supported on this device." };
    }
    const model = this.modelOf(request.modelId);
    if (!model) return NOT_INSTALLED;
    // Any error becomes null and then a fixed sentence, so its text, which may contain a path,
    // does not reach the interface.
    const file = await this.options.manager.prepareForLoad(request.modelId).catch(() => null);
    if (!file) return { code: "load-failed", message: "The model could not be checked." };
    if (!file.ok) {
      const isMissing = file.code === "not-installed";
      return isMissing ? NOT_INSTALLED : { code: "load-failed", message: "The model file failed its integrity check." };
    }
    const contextTokens = this.contextOf(model);
    // A context of 0 means that the model doesn't fit. With 1 GiB and no accelerator the first
    // model of the catalogue ends here.
    if (contextTokens === 0) return { code: "insufficient-memory", message: "Not enough memory for this model." };
    // Starts no engine for a request that is already over. The refusal that then follows is never
    // posted, because generate returns first.
    const engine = isOver() ? null : await this.runningEngine().catch(() => null);
    if (!engine) return { code: "engine-crashed", message: "The engine could not be started." };
    return { engine, message: { type: "generate", req: request, path: file.path, contextTokens } };
  }

  private modelOf(modelId: string): ManifestModel | undefined {
    return this.options.manifest.models.find(({ id }) => id === modelId);
  }

  private contextOf(model: ManifestModel): number {
    const { totalMemoryBytes, accelerators } = this.options.getDevice();
    return selectEffectiveContext(model, memoryBudgetBytes(totalMemoryBytes), residentFactorFor(accelerators));
  }

  /** All who need the engine share one. After it has ended, the next one gets a new one. */
  private async runningEngine(): Promise<EngineConnection> {
    // The field is set before the first await, so two requests that come together find the same
    // connection and only one process is forked.
    this.engine ??= this.startEngine();
    const { engine } = this;
    await engine.ready.catch((error: unknown) => {
      // Several callers may wait for the same failed start, and one of them may already have
      // caused a new engine. The comparison keeps that newer one from being dropped.
      if (this.engine === engine) this.engine = null;
      throw error;
    });
    return engine;
  }

  private startEngine(): EngineConnection {
    const engine: EngineConnection = new EngineConnection(this.options.fork(), () => {
      if (this.engine === engine) this.engine = null;
      this.options.log?.("local_llm_child_exit");
    });
    // Sent before anyone's request can be. An idle time of 0 is sent too, since only null means
    // that nothing was chosen.
    if (this.idleUnloadMs !== null) engine.send({ type: "set-idle-unload", ms: this.idleUnloadMs });
    return engine;
  }
}

const NOT_INSTALLED: Refusal = { code: "not-installed", message: "The model is not installed." };

/**
 * Reduces every other reason, such as a failed verification, to one code that the interface knows.
 */
function codeOf({ code }: PreparedModel & { ok: false }): LocalLlmErrorCode {
  return code === "not-installed" ? code : "load-failed";
}

/**
 * The limit on length holds for each text by itself. An empty list passes.
 */
function areCountable(texts: unknown): texts is readonly string[] {
  return (
    Array.isArray(texts) &&
    texts.length <= MAX_COUNTED_TEXTS &&
    texts.every((text) => typeof text === "string" && text.length <= MAX_TOTAL_CHARS)
  );
}
