import type { BrowserPipe } from "./browser-pipe";
import { PageSession } from "./page-session";

/**
 * What no content policy keeps from an embedded page. It could tell peers what it has read, and the browser takes its
 * notifications for the application's own.
 */
const LIMITS =
  "delete self.RTCPeerConnection; delete self.webkitRTCPeerConnection; if (self !== top) delete self.Notification;";

/** Keeps the window's page, and every frame in it, from talking to peers, and the frames from notifying the person. */
export async function limitPages(browser: BrowserPipe, page: PageSession): Promise<void> {
  browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }, attachedBy) => {
    // Pages are attached by the browser itself.
    if (attachedBy === undefined) return;
    const target = new PageSession(browser, sessionId, targetInfo.targetId);
    // A frame loads nothing until this is settled. It may be gone again by then. Workers have no way to peers.
    const limited = targetInfo.type === "iframe" ? limit(target) : null;
    Promise.all([limited, target.send("Runtime.runIfWaitingForDebugger")]).catch(() => {});
  });
  await limit(page);
}

async function limit(page: PageSession): Promise<void> {
  await Promise.all([
    page.send("Page.enable"),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source: LIMITS }),
    // Frames with an origin of their own run in other processes, which the page's script doesn't reach.
    page.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // The browser holds workers back too, also when they aren't asked for: then nobody would ever let them go.
      filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }],
    }),
  ]);
}
