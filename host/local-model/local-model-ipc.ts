/*
 * Answers a window's requests about models and passes the manager's events on to it. A request
 * goes through the sender check, then, where it names a model, through the id check, and then to
 * the manager. Failures are reduced on the way back. All of this lasts until dispose is called.
 */
import { MODEL_ID } from "../../shared/ai/local/manifest";
import type { LocalModelManagerPort } from "../../shared/ai/local/ports";
import { LOCAL_MODELS_IPC } from "../../shared/bridge/channels";
import { isPlainObject } from "../../shared/json/values";
import type { ChannelEvent, HostChannels, WindowContents } from "../platform/ports";
import { ModelManagerError } from "./model-manager-error";

export interface LocalModelsIpcOptions {
  readonly channels: HostChannels;
  readonly manager: LocalModelManagerPort;
  /** Hears what becomes of models. */
  readonly window: WindowContents;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
}

/** Lets a window manage models. It learns codes of failures, and nothing that could name the user's folders. */
export function registerLocalModelsIpc(options: LocalModelsIpcOptions): { dispose(): void } {
  const { channels, manager, window, isTrustedSender } = options;
  const registered: string[] = [];
  // Takes the place of any handler the channel had, and remembers the channel for dispose. The
  // work has to return a promise even when it fails at once, because the catch below sees
  // rejections only; that is why work that checks an id is async.
  const answer = (channel: string, work: (...args: unknown[]) => Promise<unknown>) => {
    channels.removeHandler(channel);
    channels.handle(channel, async (event, ...args) => {
      if (!isTrustedSender(event)) throw new Error("Untrusted sender.");
      return work(...args).catch((error: unknown) => {
        if (error instanceof TypeError) throw error;
        throw new Error(error instanceof ModelManagerError ? error.code : "internal");
      });
    });
    registered.push(channel);
  };

  answer(LOCAL_MODELS_IPC.listCatalogue, () => manager.listCatalogue());
  answer(LOCAL_MODELS_IPC.listInstalled, () => manager.listInstalled());
  answer(LOCAL_MODELS_IPC.install, async (modelId, given) => {
    // Nothing else that the manager could be told is the interface's to decide.
    const wifiOnly = isPlainObject(given) && given["wifiOnly"] === true;
    // Only the value true sets wifiOnly; "true", 1 or missing options give false. A bad id throws
    // before install is called.
    await manager.install(checkedModelId(modelId), { wifiOnly });
  });
  // These names are keys of the channels and methods of the manager alike.
  for (const name of ["pause", "resume", "cancel", "remove", "verify"] as const) {
    answer(LOCAL_MODELS_IPC[name], async (modelId) => manager[name](checkedModelId(modelId)));
  }
  const stopListening = manager.subscribe((event) => {
    if (!window.isDestroyed()) window.send(LOCAL_MODELS_IPC.event, event);
  });

  return Object.freeze({
    dispose() {
      stopListening();
      // Emptying the list lets a second dispose remove nothing, not even handlers that somebody
      // else has registered on these channels since.
      for (const channel of registered.splice(0)) channels.removeHandler(channel);
    },
  });
}

function checkedModelId(value: unknown): string {
  if (typeof value !== "string" || !MODEL_ID.test(value)) throw new TypeError("This is no model's id.");
  return value;
}
