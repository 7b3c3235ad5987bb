import { expect, it } from "vitest";
import { decideNavigation, isAllowedCalendarOAuthNavigation, isTrustedAppUrl } from "./navigation-rules";

const SIGN_IN = "quimbel-calendar-oauth";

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
  expect(isTrustedAppUrl(url)).toBe(expected === "internal");
});

const CALLBACK = "https://quimbel.invalid/api/calendar/providers/google/oauth/callback";

it.each([
  ["https://login.microsoftonline.com/common", true],
  [`${CALLBACK}?code=1`, true],
  [`${CALLBACK}/`, false],
  ["https://quimbel.invalid/", false],
  [CALLBACK.replace("https", "http"), false],
  [CALLBACK.replace("https://", "https://me@"), false],
  ["https://example.org/", false],
  ["app://quimbel/", false],
])("decides whether a sign-in window may go to %s", (url, expected) => {
  expect(isAllowedCalendarOAuthNavigation(url)).toBe(expected);
});
