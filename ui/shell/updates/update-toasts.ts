/*
 * Turns the states that the update service reports into at most one toast at a time. Each new
 * state goes through `show`, which takes the previous toast away, drops what was put off or has no
 * text, and lets `noticeOf` word the rest. The buttons of a toast run through `run`, which counts
 * the work under way and reports its failure. Versions that were put off are kept for the whole
 * page, so binding again doesn't offer them anew.
 */
import type { UpdateState, UpdatesBridge } from "../../../shared/bridge/updates";
import { messageOf } from "../../../shared/error-message";
import { showToast as showShellToast, type ToastOptions } from "../../kit/toast";

/** Versions that the person put off, until the window is opened again. */
const deferred = new Set<string>();

/** Says in a corner of the window how far an update is. The answer ends that. Without a service nothing is ever said. */
export async function bindUpdateToasts(
  updates: UpdatesBridge,
  { showToast = showShellToast }: { readonly showToast?: typeof showShellToast } = {},
): Promise<() => void> {
  let isStopped = false;
  let hasHeard = false;
  let dismiss: () => void = () => {};
  let shown = "";
  /** What was pressed here says itself how it failed: an error is no failed check then. */
  let underWay = 0;
  const run = (work: () => Promise<void>) => async () => {
    underWay += 1;
    try {
      await work();
    } catch (error) {
      if (!isStopped) showToast({ message: messageOf(error) });
    }
    underWay -= 1;
  };
  // Listening starts before the first state is asked for, so that no change in between is lost. If
  // one was heard meanwhile, the answer may be older and is dropped.
  const stopListening = updates.onState(show);
  const state = await updates.getState().catch(() => null);
  if (state && !hasHeard) show(state);
  return () => {
    isStopped = true;
    stopListening();
    dismiss();
  };

  function show(state: UpdateState): void {
    if (isStopped) return;
    hasHeard = true;
    const key = JSON.stringify(state);
    // The same state again leaves its toast alone, even one that was closed. Any different state
    // resets `shown`, after which an equal one may be told again.
    if (key === shown) return;
    dismiss();
    dismiss = () => {};
    shown = "";
    // A missing version, or one of more than 64 characters, becomes empty, and `noticeOf` then
    // offers nothing.
    const version = "version" in state && state.version.length <= 64 ? state.version : "";
    const isOffer = state.status === "available" || state.status === "ready";
    if (isOffer && deferred.has(version)) return;
    // `shown` is still empty here, so the same error is told if it comes again once the work is
    // over.
    if (state.status === "error" && underWay > 0) return;
    const notice = noticeOf(state, version, updates, run);
    if (!notice) return;
    dismiss = showToast({
      ...notice,
      ...(isOffer && {
        onDismiss: ({ reason }) => {
          // Closing the toast counts as "Later". Other reasons for its end leave the version on
          // offer.
          if (reason === "close") deferred.add(version);
        },
      }),
    });
    shown = key;
  }
}

function noticeOf(
  state: UpdateState,
  version: string,
  updates: UpdatesBridge,
  run: (work: () => Promise<void>) => () => void,
): ToastOptions | null {
  switch (state.status) {
    case "available": {
      if (!version) return null;
      const isMac = state.platform === "darwin";
      const more = isMac ? ". Unsigned macOS build: right-click Quimbel → Open after installing." : "";
      const notes = state.notes?.trim();
      return {
        message: `Quimbel ${version} is available${more}`,
        duration: 0,
        ...(notes && { detail: { label: "What's new", text: notes } }),
        action: isMac
          ? { label: "Download", onClick: run(() => updates.openDownloadPage()) }
          : { label: "Update", onClick: run(() => updates.install()) },
        secondaryAction: { label: "Later", onClick: () => void deferred.add(version) },
      };
    }
    case "downloading":
      return version ? { message: `Downloading Quimbel ${version}… ${Math.round(state.percent)}%`, duration: 0 } : null;
    case "ready":
      return version
        ? {
            message: `Restart to update to Quimbel ${version}`,
            duration: 0,
            action: { label: "Restart", onClick: run(() => updates.install()) },
          }
        : null;
    case "none":
      return state.manual ? { message: "You're up to date" } : null;
    case "error":
      return state.manual ? { message: "Could not check for updates. Try again later." } : null;
    default:
      return null;
  }
}
