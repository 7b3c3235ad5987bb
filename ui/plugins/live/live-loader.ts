import { PluginHostError } from "../contracts/errors";
import type { PluginScope } from "../contracts/scope";
import type { LoadedPagePlugin, PreparedPlugin } from "../host/loaded-plugin";
import type { VerifiedLiveSnapshot } from "../host/snapshot-check";
import { type LiveErrorCode, LivePluginEvaluatorError } from "./evaluator-error";
import { LivePlugin } from "./live-plugin";

export interface LivePluginLoaderPorts {
  /** Hears of a plug-in that stopped after it had started. */
  onFailure(pluginId: string, error: PluginHostError): void;
  /** Hears of a revision that has started. */
  onStarted?(pluginId: string, revision: string): void;
  /** What a plug-in's code says, and what went wrong in it: for its author alone. */
  onDiagnostic(pluginId: string, message: string): void;
}

/** Each holds a thread and an interpreter. */
const MAX_RUNNING = 24;

/** Turns approved scripts of the vault into what runs in workers. */
export class LivePluginLoader {
  /** By plug-in, how many of its versions run: an update begins beside the one that it replaces. */
  private readonly running = new Map<string, number>();

  constructor(
    private readonly ports: LivePluginLoaderPorts,
    private readonly maxRunning = MAX_RUNNING,
  ) {}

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
    /** Its author hears what went wrong; the host gets it in words of its own. */
    const explained = async (work: () => Promise<void>) => {
      try {
        await work();
      } catch (error) {
        if (!(error instanceof LivePluginEvaluatorError)) throw error;
        tell(error.message);
        throw toHostError(error);
      }
    };
    try {
      await explained(() => plugin.load());
    } catch (error) {
      plugin.release();
      throw error;
    }
    const startPage: LoadedPagePlugin["startPage"] = (start) =>
      explained(async () => {
        this.take(pluginId, start.activation.scope);
        await plugin.start(start);
        this.ports.onStarted?.(pluginId, bundle.revision);
      });
    return {
      load: async () => Object.freeze<LoadedPagePlugin>({ digest, manifest, startPage }),
      release: async () => plugin.release(),
    };
  }

  /** Has a plug-in count among those that run, until it ends. */
  private take(pluginId: string, scope: PluginScope): void {
    const { running, maxRunning } = this;
    const versions = running.get(pluginId) ?? 0;
    if (versions === 0 && running.size >= maxRunning) {
      const message = `${maxRunning} small tools run already, and there is no room for more. Turn one of them off, then try again.`;
      throw new PluginHostError("live.capacity-active", message);
    }
    running.set(pluginId, versions + 1);
    scope.onDispose(() => {
      const left = running.get(pluginId)! - 1;
      if (left > 0) running.set(pluginId, left);
      else running.delete(pluginId);
    });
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
