import { PluginHostError } from "../contracts/errors";
import type { LoadedPagePlugin, PreparedPlugin } from "../host/loaded-plugin";
import type { VerifiedLiveSnapshot } from "../host/snapshot-check";
import { type LiveErrorCode, LivePluginEvaluatorError } from "./evaluator-error";
import { LivePlugin } from "./live-plugin";

export interface LivePluginLoaderPorts {
  /** Hears of a plug-in that stopped after it had started. */
  onFailure(pluginId: string, error: PluginHostError): void;
  /** What a plug-in's code says, and what went wrong in it: for its author alone. */
  onDiagnostic(pluginId: string, message: string): void;
}

/** Turns approved scripts of the vault into what runs in workers. */
export class LivePluginLoader {
  constructor(private readonly ports: LivePluginLoaderPorts) {}

  async prepare({ pluginId, digest, manifest, bundle }: VerifiedLiveSnapshot): Promise<PreparedPlugin> {
    const tell = (message: string) => this.ports.onDiagnostic(pluginId, message);
    const plugin = new LivePlugin({
      content: bundle,
      createWorker: createLiveWorker,
      onDiagnostic: (_level, message) => tell(message),
      onFailure: (error) => {
        tell(error.message);
        this.ports.onFailure(pluginId, toHostError(error));
      },
    });
    const startPage: LoadedPagePlugin["startPage"] = async (start) => {
      try {
        await plugin.start(start);
      } catch (error) {
        if (!(error instanceof LivePluginEvaluatorError)) throw error;
        tell(error.message);
        throw toHostError(error);
      }
    };
    return {
      load: async () => Object.freeze<LoadedPagePlugin>({ digest, manifest, startPage }),
      release: async () => undefined,
    };
  }
}

export function createLiveWorker(): Worker {
  return new Worker(new URL("./worker/live-worker.ts", import.meta.url), { type: "module" });
}

/** Failures whose words may be those of the plug-in. */
const OWN_WORDS: Partial<Record<LiveErrorCode, string>> = {
  "live.activation-failed": "The live plugin could not be started.",
  "live.resource-limit": "The live plugin computed for too long, or took too much memory.",
};

export function toHostError({ code, message }: LivePluginEvaluatorError): PluginHostError {
  return new PluginHostError(code, OWN_WORDS[code] ?? message);
}
