import { toAppUrl } from "./origin";
import type { PageSession } from "./page-session";
import type { NavigationPolicy } from "./ports";

/**
 * Decides over every page that appears beside the window's own. It waits, unloaded, until then; only a popup that
 * the policy admits lives on, and goes only where the policy lets it.
 */
export class Popups {
  private lastRequest = { url: "", frameName: "" };

  constructor(
    private readonly opener: PageSession,
    private readonly policy: () => NavigationPolicy | null,
  ) {
    // Links in frames ask, too, such as those of an e-mail. Only the page itself may name the window.
    opener.browser.on("Page.windowOpen", ({ url, windowName }, sessionId) => {
      this.lastRequest = { url, frameName: sessionId === opener.sessionId ? windowName : "" };
    });
  }

  async handle(popup: PageSession, openerId: string | undefined): Promise<void> {
    const { url, frameName } = this.lastRequest;
    this.lastRequest = { url: "", frameName: "" };
    const policy = this.policy();
    if (openerId !== this.opener.targetId || url === "" || !policy?.mayOpenPopup(toAppUrl(url), frameName)) {
      await popup.browser.send("Target.closeTarget", { targetId: popup.targetId });
      return;
    }
    const offs = [
      popup.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
        const allowed = frameId !== popup.targetId || policy.mayPopupNavigate(toAppUrl(request.url));
        const answer = allowed
          ? popup.send("Fetch.continueRequest", { requestId })
          : popup.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        answer.catch(() => {});
      }),
      popup.on("Page.windowOpen", (request) => policy.popupAskedForWindow(toAppUrl(request.url))),
      popup.browser.on("Target.targetDestroyed", ({ targetId }) => {
        if (targetId === popup.targetId) for (const off of offs) off();
      }),
    ];
    await Promise.all([
      popup.send("Page.enable"),
      popup.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
      popup.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }
}
