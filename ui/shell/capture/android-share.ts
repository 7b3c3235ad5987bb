import { getMobileShell } from "../../platform/mobile/mobile-shell";
import type { SharedContent, VoiceCapture } from "../../viewers/capture/capture-notes";

/** Something that another application or a voice capture hands over. */
export interface CaptureItem extends SharedContent, VoiceCapture {
  readonly id: string;
  /** "voice" for what was said; anything else is shared. */
  readonly origin?: string;
}

interface ListenerHandle {
  remove(): unknown;
}

/** The system's side of sharing, as far as the interface relies on it. */
export interface AndroidSharePlugin {
  getPendingShares?(): Promise<{ readonly shares?: readonly CaptureItem[] }>;
  ackShare(request: { readonly id: string }): Promise<unknown>;
  fetchLinkMetadata?(request: { readonly url: string }): Promise<unknown>;
  addListener(
    event: "shareReceived" | "captureFinished",
    listener: (event: { readonly share?: CaptureItem } & Partial<CaptureItem>) => void,
  ): ListenerHandle | Promise<ListenerHandle>;
  isVoiceCaptureAvailable?(): Promise<{ readonly available?: boolean }>;
  startVoiceCapture?(): Promise<unknown>;
}

const PLUGIN = "AndroidShare";

/** Null on every other platform. */
export function getAndroidSharePlugin(shell = getMobileShell()): AndroidSharePlugin | null {
  if (shell?.platform !== "android") return null;
  return ((shell.plugins?.[PLUGIN] ?? shell.registerPlugin?.(PLUGIN)) as AndroidSharePlugin | undefined) ?? null;
}

/** Null where nothing can be said. */
export function createVoiceCaptureAdapter(plugin: AndroidSharePlugin | null) {
  if (!plugin?.startVoiceCapture) return null;
  let available: Promise<boolean> | undefined;
  return {
    isAvailable(): Promise<boolean> {
      available ??= Promise.resolve(plugin.isVoiceCaptureAvailable?.()).then(
        (answer) => answer?.available === true,
        () => false,
      );
      return available;
    },
    async start(): Promise<void> {
      await plugin.startVoiceCapture?.();
    },
  };
}
