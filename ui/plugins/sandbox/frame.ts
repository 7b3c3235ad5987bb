import { isPlainObject } from "../../../shared/json/values";
import {
  PLUGIN_FRAME_LEFT,
  PLUGIN_FRAME_PAGE,
  PLUGIN_FRAME_READY,
  PLUGIN_FRAME_SANDBOX,
} from "../../../shared/plugin-frame";
import { buildElement } from "../../kit/build-element";
import type { Disposable } from "../../records/plugin-api/method-types";
import type { FileViewerInput } from "../../records/plugin-api/native-api";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { PluginHostError } from "../contracts/errors";
import { createThemeSource } from "../host/theme";
import { SANDBOX_REPORT } from "./page-bootstrap";
import type { SandboxBootstrap } from "./page-document";
import type { PageKeys } from "./page-keys";

/** What a page learns of itself. */
export interface SandboxContext {
  readonly role: { readonly kind: "controller" | "view" };
  /** The state in which a view comes back, or the file that it is to show. */
  readonly initialState: JsonValue | ({ readonly kind: "file-viewer"; readonly viewerId: string } & FileViewerInput);
}

export interface SandboxFrameOptions {
  readonly bootstrap: SandboxBootstrap;
  readonly container: HTMLElement;
  readonly context: SandboxContext;
  readonly keys: PageKeys;
  /** Takes the host's end of the page's port before the page can say anything. The answer ends with the frame. */
  connect(port: MessagePort): Disposable;
  /** The frame's among those that there may be. */
  readonly place: Disposable;
  /** The page stopped, or tried to break out. It is gone by then. */
  onFailure(error: PluginHostError): void;
}

/** Pages that wait for their answers say far less before the window gets to anything else. */
const MAX_MESSAGES_AT_ONCE = 5000;
const TURN_MS = 100;
/** What a page says past its port holds up more than the window, and no page needs it. */
const MESSAGE_TO_WINDOW = 25;

/** One page of a plug-in in its cage, which ends with the frame. */
export class SandboxFrame {
  /** Settles once the page has started, or never will. */
  readonly ready: Promise<void>;
  private readonly frame = buildElement("iframe", {
    class: "plugin-frame",
    title: "Plugin",
    sandbox: PLUGIN_FRAME_SANDBOX,
    src: `/${PLUGIN_FRAME_PAGE}`,
  });
  private readonly channel = new MessageChannel();
  private readonly keys: ReturnType<PageKeys["connect"]>;
  private readonly end = new AbortController();
  private readonly session: Disposable;
  private settle: { readonly resolve: () => void; readonly reject: (error: Error) => void } | null = null;
  /** Messages since the window last had time for a timer. */
  private heard = 0;

  constructor(private readonly options: SandboxFrameOptions) {
    const { signal } = this.end;
    this.ready = new Promise((resolve, reject) => {
      this.settle = { resolve, reject };
    });
    this.ready.catch(() => undefined);
    // Until it looks as the window does, it would only flash.
    this.frame.style.opacity = "0";
    const { port1 } = this.channel;
    // Heard before the session hears anything: the page's reports are the frame's alone.
    port1.addEventListener("message", (event) => this.hearReport(event), { signal });
    window.addEventListener("message", (event) => this.hearFrame(event), { signal });
    this.keys = options.keys.connect(this.frame);
    this.session = options.connect(port1);
    port1.start();
    options.container.append(this.frame);
  }

  /** Looks at who speaks before it looks at what is said. */
  private hearFrame(event: MessageEvent): void {
    const { source } = event;
    if (!this.holds(source)) return;
    this.count(MESSAGE_TO_WINDOW);
    if (source !== this.frame.contentWindow) return;
    const { data } = event;
    if (data?.type === PLUGIN_FRAME_READY) this.deliver();
    else if (data?.type === PLUGIN_FRAME_LEFT) {
      this.fail("unexpected-navigation", "The sandbox page left its approved bootstrap and was terminated.");
    }
  }

  /** Whether a page is the frame's, or stands in it at any depth. One that has gone stands nowhere. */
  private holds(page: MessageEventSource | null): boolean {
    const { contentWindow } = this.frame;
    let outer = page as Window | null;
    while (outer && outer !== contentWindow && outer !== outer.parent) outer = outer.parent;
    return Boolean(outer) && outer === contentWindow;
  }

  /** Ends a page that says so much that nobody could turn it off. In a window out of sight, timers are late anyway. */
  private count(weight: number): void {
    if (this.heard === 0) {
      setTimeout(() => {
        this.heard = 0;
      }, TURN_MS);
    }
    this.heard += weight;
    if (this.heard < MAX_MESSAGES_AT_ONCE) return;
    this.heard = 0;
    if (!document.hidden) this.fail("flood", "The sandbox page held up the window with messages and was terminated.");
  }

  private deliver(): void {
    const { bootstrap, context } = this.options;
    const { bootstrapNonce: nonce, plan, srcdoc } = bootstrap;
    const files = bootstrap.files.map(({ path, mediaType, bytes }) => ({
      path,
      mediaType,
      buffer: bytes.slice().buffer,
    }));
    const buffers = files.map(({ buffer }) => buffer);
    const theme = createThemeSource();
    const message = { srcdoc, delivery: { nonce, context, plan, files, colorScheme: theme.get().mode } };
    this.frame.contentWindow?.postMessage(message, "*", [this.channel.port2, this.keys.port, ...buffers]);
    const unsubscribe = theme.subscribe(({ mode }) => {
      this.frame.contentWindow?.postMessage({ colorScheme: mode }, "*");
    });
    this.end.signal.addEventListener("abort", unsubscribe);
  }

  private hearReport(event: MessageEvent): void {
    this.count(1);
    const { data } = event;
    const isReport =
      isPlainObject(data) && data["type"] === SANDBOX_REPORT && data["nonce"] === this.options.bootstrap.bootstrapNonce;
    if (!isReport) return;
    event.stopImmediatePropagation();
    if (data["kind"] === "ready") {
      this.frame.style.opacity = "";
      this.settle?.resolve();
    } else if (data["kind"] === "failure") {
      const stopped = "The sandbox page stopped or violated its content policy.";
      if (data["code"] === "plugin.sandbox.csp-violation") this.fail("csp-violation", stopped);
      else if (data["code"] === "plugin.sandbox.load-timeout") {
        this.fail("load-timeout", "The sandbox page did not start within 10 seconds.");
      } else this.fail("crash", stopped);
    }
  }

  /** Ends the page for something that it did. */
  fail(problem: string, message: string): void {
    if (this.end.signal.aborted) return;
    const error = new PluginHostError(`plugin.sandbox.${problem}`, message);
    this.settle?.reject(error);
    this.dispose();
    this.options.onFailure(error);
  }

  dispose(): void {
    if (this.end.signal.aborted) return;
    this.end.abort();
    const message = "The sandbox frame was disposed before bootstrap completed.";
    this.settle?.reject(new PluginHostError("plugin.sandbox.disposed", message));
    // First what must be gone, whatever goes wrong with the rest.
    this.frame.remove();
    this.options.place.dispose();
    this.channel.port1.close();
    this.keys.dispose();
    this.session.dispose();
  }
}
