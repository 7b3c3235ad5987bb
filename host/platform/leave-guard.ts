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
/** How long the browser may take to ask its question again, and how often it is reminded. */
const QUESTION_MS = 500;
const REMINDERS = 20;

/**
 * Gives the application time to save before its page is closed or reloaded. The injected script makes the browser
 * ask before it leaves the page. That question is answered here at once with "stay"; when the application has
 * saved, the page leaves for good. Only when it could not save does the user get to see the question.
 */
export class LeaveGuard {
  private state: State = "staying";
  /** A question of the browser is there. Until it is answered the page answers nothing. */
  isQuestionOpen = false;
  private ask: () => Promise<boolean> = async () => true;
  /** What the page is about to load; without it, the window is closing. */
  private destination: { readonly url: string; readonly reload: boolean } | null = null;
  private questionClosed: () => void = () => {};
  private questionOpened: () => void = () => {};

  constructor(
    private readonly page: PageSession,
    /** Hears a foreign address that the page was to load. */
    private readonly refuse: (browserUrl: string) => void,
  ) {
    page.on("Page.frameRequestedNavigation", ({ frameId, url, reason }) => {
      if (frameId !== page.targetId) return;
      const destination = { url, reload: reason === "reload" };
      this.destination = destination;
      // Its question comes however long that takes, and must not be taken for the closing of the window.
      if (destination.reload) return;
      // Other requests may lead nowhere, and nothing tells: a mail address, a download.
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
      this.isQuestionOpen = true;
      if (type === "beforeunload") this.answer(hasBrowserHandler);
    });
    page.on("Page.javascriptDialogClosed", ({ result }) => {
      this.isQuestionOpen = false;
      this.questionClosed();
      // The user stays, and the next question is about something else.
      if (this.state === "ask-user" && !result) this.reset();
    });
  }

  /** Whether the page will be gone in a moment, unless it can't save. */
  get isLeaving(): boolean {
    return this.state === "asking" || this.state === "allowed";
  }

  onAsk(handler: () => Promise<boolean>): void {
    this.ask = handler;
  }

  /** Lets the application save, then leaves the page by `go`. */
  async leave(go: () => Promise<unknown>): Promise<void> {
    if (await this.prepare()) await go().catch(() => {});
  }

  /** The same after the browser's question was answered with "stay". */
  private async leaveAfterQuestion(go: () => Promise<unknown>, closed: Promise<void>): Promise<void> {
    if (!(await this.prepare(closed))) return;
    const { state } = this;
    // For a moment after its question has gone the browser still ignores whoever wants to leave. It has heard when it
    // asks again.
    for (let reminder = 0; reminder < REMINDERS && this.state === state; reminder++) {
      const heard = new Promise<boolean>((resolve) => {
        this.questionOpened = () => resolve(true);
        setTimeout(() => resolve(false), QUESTION_MS).unref();
      });
      go().catch(() => {});
      if (await heard) return;
    }
    // What is typed from now on must be saved as well.
    if (this.state === state) this.state = "staying";
  }

  /** Whether the page is still there to be left once the application has saved, or has failed to. */
  private async prepare(ready?: Promise<void>): Promise<boolean> {
    if (this.state !== "staying") return false;
    this.state = "asking";
    const [saved] = await Promise.all([this.ask().catch(() => false), ready]);
    // The page may have crashed meanwhile, or been let go.
    if (this.state !== "asking") return false;
    this.state = saved ? "allowed" : "ask-user";
    return true;
  }

  /** Lets the page go without another question. */
  letGo(): void {
    this.state = "allowed";
  }

  /** Forgets the attempt to leave, as when another page has taken the place of the one that was asked. */
  reset(): void {
    this.state = "staying";
    this.destination = null;
  }

  private answer(browserCanAsk: boolean): void {
    this.questionOpened();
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
    if (destination && !isAppPage(destination.url)) this.refuse(destination.url);
    else if (!destination) this.leaveAfterQuestion(() => this.page.send("Page.close"), closed);
    else if (destination.reload) this.leaveAfterQuestion(() => this.page.send("Page.reload"), closed);
    else this.leaveAfterQuestion(() => this.page.send("Page.navigate", { url: destination.url }), closed);
  }
}
