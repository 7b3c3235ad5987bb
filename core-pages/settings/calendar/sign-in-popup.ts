/*
 * Runs a sign-in in a popup and turns its end into one promise: resolved by a message from the
 * popup, rejected if it is blocked, closed, too slow, replaced or unintelligible. All ways out but
 * the blocked popup lead through `settle`, which stops the listener and both timers. An adapter
 * runs one attempt at a time, and `cancel` always belongs to the current one.
 */
import { CALENDAR_DESKTOP_COMPLETION_ORIGIN } from "../../../shared/calendar/constants";
import { asPlainObject } from "../../../shared/json/values";
import { type CalendarOAuthAdapter, type CalendarOAuthCompletion, CalendarOAuthError, webOrigin } from "./sign-in";

/** The host lets this window open, and no other. */
const FRAME_NAME = "quimbel-calendar-oauth";
/**
 * With `noopener`, `open` would return null, and there would be no window to watch or to compare
 * with a message's source.
 */
const FEATURES = "popup,width=560,height=720,noopener=false";
const CLOSED_CHECK_MS = 250;

/** The origin to which a page can be sent messages, by the one that it says it has. */
export function resolveCalendarCompletionOrigin(origin: string): string | null {
  return webOrigin(origin) ?? (/^app:\/\/quimbel\/?$/.test(origin) ? CALENDAR_DESKTOP_COMPLETION_ORIGIN : null);
}

/** Shows the sign-in in a window of its own, whose last page sends a message back. */
export function createCalendarOAuthPopupAdapter(host: Window = window): CalendarOAuthAdapter {
  const target = resolveCalendarCompletionOrigin(host.origin);
  if (target === null) throw new TypeError("Calendar OAuth requires a supported app origin.");
  let cancel = () => {};
  return {
    completionTarget: { kind: "web", target },
    destroy: () => cancel(),
    complete({ provider, authorizationUrl }, { expectedAccountServerOrigin, timeoutMs }) {
      // Ends an earlier attempt as “oauth-replaced” and closes its popup before the new one opens
      // under the same name.
      cancel();
      return new Promise((resolve, reject) => {
        const popup = openPopup(host, authorizationUrl);
        if (!popup) return reject(new CalendarOAuthError("popup-blocked"));
        const settled = new AbortController();
        const settle = (outcome: CalendarOAuthCompletion | CalendarOAuthError, closes = false) => {
          settled.abort();
          clearTimeout(timeout);
          clearInterval(closedCheck);
          cancel = () => {};
          if (closes) popup.close();
          if (outcome instanceof CalendarOAuthError) reject(outcome);
          else resolve(outcome);
        };
        const timeout = setTimeout(() => settle(new CalendarOAuthError("oauth-timeout"), true), timeoutMs);
        // Polled, since the opener gets no event when a page of another origin is closed.
        const closedCheck = setInterval(() => {
          if (popup.closed) settle(new CalendarOAuthError("popup-closed"));
        }, CLOSED_CHECK_MS);
        cancel = () => settle(new CalendarOAuthError("oauth-replaced"), true);
        const hear = ({ origin, source, data }: MessageEvent<unknown>) => {
          // Messages from elsewhere are passed over, and the wait goes on. What comes from the
          // popup itself ends it, even if it is malformed, such as a success without a proof.
          if (origin !== expectedAccountServerOrigin || source !== popup) return;
          const { provider: by, status, proof } = asPlainObject(data);
          if (by === provider && status === "failure") settle({ provider, status });
          else if (by === provider && status === "success" && typeof proof === "string") {
            settle({ provider, status, proof });
          } else settle(new CalendarOAuthError("malformed-completion"));
        };
        host.addEventListener("message", hear, { signal: settled.signal });
      });
    },
  };
}

function openPopup(host: Window, address: string): Window | null {
  try {
    return host.open(address, FRAME_NAME, FEATURES);
  } catch {
    return null;
  }
}
