import { isAppPage } from "./origin";
import type { PageSession } from "./page-session";

type State =
  /** Nobody wants to leave: the next attempt asks the application first. */
  | "staying"
  | "asking"
  | "allowed"
  /** The application could not save: the browser's own question decides. */
  | "ask-user";

/** How long a page's wish to load something may wait for the browser's question. */
const REQUEST_MS = 500;

/**
 * Gives the application time to save before its page is closed or reloaded. The injected script makes the browser
 * ask before it leaves the page. That question is answered here at once with "stay"; when the application has
 * saved, the page leaves for good. Only when it could not save does the user get to see the question.
 */
export class LeaveGuard {
  private state: State = "staying";
  private ask: () => Promise<boolean> = async () => true;
  /** What the page is about to load; without it, the window is closing. */
  private destination: { readonly url: string; readonly reload: boolean } | null = null;
  private questionClosed: () => void = () => {};

  constructor(
    private readonly page: PageSession,
    /** Hears a foreign address that the page was to load. */
    private readonly refuse: (browserUrl: string) => void,
  ) {
    page.on("Page.frameRequestedNavigation", ({ frameId, url, reason }) => {
      if (frameId !== page.targetId) return;
      const destination = { url, reload: reason === "reload" };
      this.destination = destination;
      // Some requests lead nowhere, and nothing tells: a mail address, a download.
      setTimeout(() => {
        if (this.destination === destination) this.destination = null;
      }, REQUEST_MS).unref();
    });
    page.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
      if (frameId !== page.targetId || /sameDocument/i.test(navigationType)) return;
      this.destination = { url, reload: /^reload/.test(navigationType) };
    });
    // A refused or broken load ends here and leaves the page as it is.
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.targetId) this.destination = null;
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId) this.reset();
    });
    page.on("Page.javascriptDialogOpening", ({ type, hasBrowserHandler }) => {
      if (type === "beforeunload") this.answer(hasBrowserHandler);
    });
    page.on("Page.javascriptDialogClosed", ({ result }) => {
      this.questionClosed();
      if (this.state === "ask-user" && !result) this.state = "staying";
    });
  }

  onAsk(handler: () => Promise<boolean>): void {
    this.ask = handler;
  }

  /** Lets the application save, then leaves the page by `go`. */
  async leave(go: () => Promise<unknown>, ready: Promise<void> = Promise.resolve()): Promise<void> {
    if (this.state !== "staying") return;
    this.state = "asking";
    const [saved] = await Promise.all([this.ask().catch(() => false), ready]);
    // The page may have crashed meanwhile, or been let go.
    if (this.state !== "asking") return;
    this.state = saved ? "allowed" : "ask-user";
    await go().catch(() => {});
  }

  /** Lets the page go without another question. */
  letGo(): void {
    this.state = "allowed";
  }

  /** Another page has taken the place of the one that was asked. */
  reset(): void {
    this.state = "staying";
    this.destination = null;
  }

  private answer(browserCanAsk: boolean): void {
    if (this.state === "ask-user" && browserCanAsk) return;
    const accept = this.state === "allowed" || this.state === "ask-user";
    // The browser ignores a second attempt while the first one's question is still there.
    const closed = new Promise<void>((resolve) => {
      this.questionClosed = resolve;
    });
    this.page.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (accept) return;
    const { destination } = this;
    this.destination = null;
    if (!destination) this.leave(() => this.page.send("Page.close"), closed);
    else if (!isAppPage(destination.url)) this.refuse(destination.url);
    else if (destination.reload) this.leave(() => this.page.send("Page.reload"), closed);
    else this.leave(() => this.page.send("Page.navigate", { url: destination.url }), closed);
  }
}
