/*
 * Puts the video platform's player into the page as an iframe and exchanges JSON messages with it.
 * Each load of the frame sends a greeting and starts a wait; if no infoDelivery message arrives in
 * time, the frame is replaced by one at the next address. Incoming messages pass a check of their
 * source, then update the known time and reach the listeners. Listeners and time belong to the
 * player object and not to the frame, so they outlast such a replacement. Destroying aborts one
 * shared signal, which also marks the object as ended.
 */
import { isPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../../ui/kit/build-element";

/** Where the platform's player is tried, in this order. A frame without credentials carries no cookies there. */
const EMBED_ORIGINS = [
  { origin: "https://www.youtube-nocookie.com", credentialless: true },
  { origin: "https://www.youtube.com", credentialless: false },
] as const;
/** A player that has said nothing by then won't. */
const ANSWER_MS = 8000;

/**
 * Counts up across the page, so each player puts a different id into its messages.
 */
let nextPlayerId = 1;

export interface EmbedPlayerOptions {
  readonly el: HTMLElement;
  readonly videoId: string;
  /** In seconds. */
  readonly start?: number;
}

type Listener = (value: number) => void;

/** The video platform's own player in a frame, spoken to by messages. */
export function createVideoEmbedPlayer(options: EmbedPlayerOptions) {
  return new VideoEmbedPlayer(options);
}

export class VideoEmbedPlayer {
  private readonly id = nextPlayerId++;
  private originIndex = 0;
  private frame: HTMLIFrameElement | null = null;
  private fallback: ReturnType<typeof setTimeout> | undefined;
  private time = 0;
  private isReady = false;
  /**
   * Aborting it removes the window listener, and its aborted flag tells later calls that the
   * player has ended.
   */
  private readonly life = new AbortController();
  private readonly timeListeners = new Set<Listener>();
  private readonly stateListeners = new Set<Listener>();
  private readonly readyListeners = new Set<() => void>();

  constructor(private readonly options: EmbedPlayerOptions) {
    // One listener serves each frame in turn, because receive compares with whichever frame is
    // current.
    window.addEventListener("message", (event) => this.receive(event), { signal: this.life.signal });
    this.createFrame();
  }

  seekTo(seconds: number): void {
    this.command("seekTo", [seconds, true]);
  }

  play(): void {
    this.command("playVideo");
  }

  pause(): void {
    this.command("pauseVideo");
  }

  /**
   * Listeners are kept in a Set: the same function added twice is called once per message, and
   * either returned function removes it.
   */
  onTime(listener: Listener): () => void {
    this.timeListeners.add(listener);
    return () => this.timeListeners.delete(listener);
  }

  onState(listener: Listener): () => void {
    this.stateListeners.add(listener);
    return () => this.stateListeners.delete(listener);
  }

  onReady(listener: () => void): () => void {
    // A late caller is served at once, before onReady returns, and has nothing to unsubscribe
    // from.
    if (this.isReady) {
      listener();
      return () => {};
    }
    this.readyListeners.add(listener);
    return () => this.readyListeners.delete(listener);
  }

  getCurrentTime(): number {
    return this.time;
  }

  destroy(): void {
    if (this.life.signal.aborted) return;
    this.life.abort();
    this.removeFrame();
    for (const listeners of [this.timeListeners, this.stateListeners, this.readyListeners]) listeners.clear();
  }

  private createFrame(): void {
    const { origin, credentialless } = EMBED_ORIGINS[this.originIndex]!;
    const { el, videoId, start = 0 } = this.options;
    const query = new URLSearchParams({ enablejsapi: "1", origin: location.origin });
    // A start of 0 is left out of the address; 90 gives "enablejsapi=1&origin=…&start=90".
    if (start !== 0) query.set("start", String(start));
    const frame = buildElement("iframe", {
      credentialless,
      loading: "lazy",
      allow: "accelerometer; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share",
      allowfullscreen: true,
      referrerpolicy: "strict-origin-when-cross-origin",
      frameborder: "0",
      title: "YouTube video",
      src: `${origin}/embed/${encodeURIComponent(videoId)}?${query}`,
    });
    // The wait counts from the load and not from creation, since a lazy frame may load much later,
    // when it comes near the visible part. A further load greets again and restarts the wait. A
    // frame that has been replaced is ignored.
    frame.addEventListener("load", () => {
      if (frame !== this.frame) return;
      this.send({ event: "listening" });
      clearTimeout(this.fallback);
      this.fallback = setTimeout(() => this.tryNextOrigin(), ANSWER_MS);
    });
    this.frame = frame;
    el.append(frame);
  }

  private removeFrame(): void {
    clearTimeout(this.fallback);
    const { frame } = this;
    // Cleared before the element goes, so that late load events and messages of the old frame no
    // longer match.
    this.frame = null;
    frame?.remove();
  }

  private tryNextOrigin(): void {
    // With two addresses the index goes from 0 to 1 and stops there; a silent last player stays in
    // place.
    if (this.life.signal.aborted || this.originIndex === EMBED_ORIGINS.length - 1) return;
    // Raised before createFrame, which reads the address from it, as send does for its target.
    this.originIndex += 1;
    this.removeFrame();
    this.createFrame();
  }

  private command(func: string, args: readonly unknown[] = []): void {
    this.send({ event: "command", func, args });
  }

  private send(message: Readonly<Record<string, unknown>>): void {
    const text = JSON.stringify({ ...message, id: this.id, channel: "widget" });
    // The browser delivers the message only if the frame's window has this origin at that time.
    // Without a frame the message is dropped; nothing is queued for later.
    this.frame?.contentWindow?.postMessage(text, EMBED_ORIGINS[this.originIndex]!.origin);
  }

  private receive({ source, data }: MessageEvent): void {
    if (!this.frame || source !== this.frame.contentWindow) return;
    const message = parseMessage(data);
    if (message?.event === "onReady") this.becomeReady();
    if (message?.event !== "infoDelivery") return;
    // infoDelivery is what ends the wait. onReady marks the player ready but leaves the timer
    // running.
    clearTimeout(this.fallback);
    this.becomeReady();
    if (!isPlainObject(message.info)) return;
    const { currentTime, playerState } = message.info;
    if (typeof currentTime === "number") {
      this.time = currentTime;
      // Goes over a copy, so listeners may add or remove others without changing this round.
      for (const listener of [...this.timeListeners]) listener(currentTime);
    }
    if (typeof playerState === "number") for (const listener of [...this.stateListeners]) listener(playerState);
  }

  private becomeReady(): void {
    if (this.isReady) return;
    // Set before the listeners run, so one that calls onReady again is answered directly and not
    // put back in the set.
    this.isReady = true;
    const waiting = [...this.readyListeners];
    this.readyListeners.clear();
    for (const listener of waiting) listener();
  }
}

/**
 * Takes JSON text or an object as it is. Text that cannot be parsed gives null, which receive
 * ignores.
 */
function parseMessage(data: unknown): Readonly<Record<string, unknown>> | null {
  try {
    const message: unknown = typeof data === "string" ? JSON.parse(data) : data;
    return isPlainObject(message) ? message : null;
  } catch {
    return null;
  }
}
