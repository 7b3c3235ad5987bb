import type { BrowserEventListener, BrowserPipe } from "./browser-pipe";

/** One page of the browser, as the host drives it. */
export class PageSession {
  constructor(
    readonly browser: BrowserPipe,
    readonly sessionId: string,
    /** Names the page, and its top-level frame too. */
    readonly targetId: string,
  ) {}

  send(method: string, params: Record<string, unknown> = {}): ReturnType<BrowserPipe["send"]> {
    return this.browser.send(method, params, this.sessionId);
  }

  on(event: string, listener: (params: Parameters<BrowserEventListener>[0]) => void): () => void {
    return this.browser.on(event, (params, sessionId) => {
      if (sessionId === this.sessionId) listener(params);
    });
  }
}
