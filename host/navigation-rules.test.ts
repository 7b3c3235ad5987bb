/*
 * Checks how addresses are classed for the main window, for popups and for sign-in windows that
 * are already open. The first two tables use no local servers; the last test adds them and shows
 * that they widen the rules only for their own origins.
 */
import { expect, it } from "vitest";
import { decideNavigation, isAllowedCalendarOAuthNavigation, isTrustedAppUrl } from "./navigation-rules";

/**
 * Written out, so a changed frame name in the rules fails here.
 */
const SIGN_IN = "quimbel-calendar-oauth";

// A sign-in page needs both the frame name and https; lacking either, it is merely external. A
// user name or password blocks even a web address.
it.each([
  ["app://quimbel/notes?x#y", "", "internal"],
  ["app://quimbel", "", "internal"],
  ["app://quimbel.evil/", "", "blocked"],
  ["app://other/", "", "blocked"],
  ["https://example.org/a", "", "external"],
  ["http://example.org/", "", "external"],
  ["mailto:a@example.org", "", "external"],
  ["https://user@example.org/", "", "blocked"],
  ["https://:secret@example.org/", "", "blocked"],
  ["file:///etc/passwd", "", "blocked"],
  ["javascript:alert(1)", "", "blocked"],
  ["not an address", "", "blocked"],
  ["https://accounts.google.com/o/oauth2", SIGN_IN, "calendar-oauth-popup"],
  ["https://accounts.google.com/o/oauth2", "", "external"],
  ["http://accounts.google.com/o/oauth2", SIGN_IN, "external"],
  ["https://example.org/", SIGN_IN, "external"],
])("sends %s (frame %j) to the %s class", (url, frameName, expected) => {
  expect(decideNavigation(url, frameName)).toBe(expected);
  // Ties both functions together: exactly the internal addresses are trusted.
  expect(isTrustedAppUrl(url)).toBe(expected === "internal");
});

const CALLBACK = "https://quimbel.invalid/api/calendar/providers/google/oauth/callback";

// The callback counts by the end of its path on any https host, so a trailing slash is enough to
// refuse it.
it.each([
  ["https://login.microsoftonline.com/common", true],
  [`${CALLBACK}?code=1`, true],
  ["https://sync.example.org/calendar/providers/microsoft/oauth/callback", true],
  [`${CALLBACK}/`, false],
  ["https://quimbel.invalid/", false],
  [CALLBACK.replace("https", "http"), false],
  [CALLBACK.replace("https://", "https://me@"), false],
  ["https://example.org/", false],
  ["app://quimbel/", false],
])("decides whether a sign-in window may go to %s", (url, expected) => {
  expect(isAllowedCalendarOAuthNavigation(url)).toBe(expected);
});

it("lets sign-ins lead to the servers of this computer that were given at the start, and to no others there", () => {
  const local = { standIn: "http://127.0.0.1:4800", accountServer: "http://localhost:4700/quimbel" };
  const page = `${local.standIn}/accounts.google.com/o/oauth2/v2/auth`;
  expect(decideNavigation(page, SIGN_IN, local)).toBe("calendar-oauth-popup");
  expect(decideNavigation(page, SIGN_IN)).toBe("external");
  expect(decideNavigation(`${local.standIn}/example.org/`, SIGN_IN, local)).toBe("external");
  const callback = "/calendar/providers/google/oauth/callback?code=1";
  const mayGo = (url: string) => isAllowedCalendarOAuthNavigation(url, local);
  // Origins are compared with their port, so 4700 passes and 4701 doesn't. The "/quimbel" before
  // the callback does no harm, as only the path's end counts.
  expect([page, `${local.accountServer}${callback}`, `http://localhost:4701${callback}`].map(mayGo)).toEqual([
    true,
    true,
    false,
  ]);
});
