/*
 * Runs the calendar calls of the account client against a test server over HTTP, then feeds the
 * stream reader handmade bytes. The first test is one long story in which later steps rest on
 * earlier ones: the account and vault must exist before the feed opens, and the ignored rule
 * supplies the id for the calls after it. The second test needs no server.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { expect, it } from "vitest";
import { startTestServer } from "../../../server/test-server";
import { buildCalendarEventKey } from "../../../shared/calendar/identity";
import { AccountApiClient } from "./account-client";
import { readCalendarEvents } from "./calendar-stream";
import { HttpRequester } from "./http-requester";

const eventKey = buildCalendarEventKey({
  provider: "google",
  calendarId: "primary",
  providerEventId: "weekly",
  recurrenceId: "2026-03-02",
});

it("asks for a vault's calendars, and hears of what changes", async () => {
  const server = await startTestServer();
  const client = new AccountApiClient({
    http: new HttpRequester(server.address),
    // A plain hash takes the place of a costly key derivation; the test only needs the same
    // password to give the same bytes.
    derive: async ({ password }) => sha256(utf8ToBytes(password)),
  });
  const { sessionToken: token } = await client.register({ email: "ada@example.org", password: "violet tram 9" });
  const vaultId = "vault-1";
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" };
  await client.createVault(token, { ...wrapping, vaultId, name: "Notes", vaultKeyHash: "0".repeat(64) });
  const { calendar } = client;

  const stream = await calendar.openCalendarFeedStream(token, vaultId);
  const events = stream[Symbol.asyncIterator]();
  // A new stream starts by telling where things stand, first the policy and then the feed, both at
  // 0 for a fresh vault. These two must be taken off before the change below can be seen as the
  // next event.
  expect((await events.next()).value).toEqual({ vaultId, policyVersion: 0 });
  expect((await events.next()).value).toEqual({ vaultId, highWaterVersion: 0 });
  const policy = await calendar.ignoreCalendarEventSeries(token, vaultId, eventKey);
  expect(policy).toMatchObject({ policyVersion: 1, rules: [{ title: "" }] });
  // The change made through an ordinary call arrives on the stream that was already open, with the
  // version raised from 0 to 1.
  expect((await events.next()).value).toEqual({ vaultId, policyVersion: 1 });
  const { ruleId } = policy.rules[0]!;
  expect(await calendar.getCalendarIgnoredSeriesKeys(token, vaultId, ruleId, { limit: 10 })).toMatchObject({
    eventKeys: [],
  });
  expect(await calendar.unignoreCalendarEventSeries(token, vaultId, ruleId)).toMatchObject({ rules: [] });
  stream.close();
  // Closing by the reader's own wish ends the iteration quietly instead of rejecting.
  await expect(events.next()).resolves.toMatchObject({ done: true });

  expect(await calendar.getCalendarBootstrapPage(token, vaultId, { limit: 10 })).toMatchObject({ done: true });
  expect(await calendar.getCalendarIncrementalPage(token, vaultId, { after: 0 })).toMatchObject({ done: true });
  expect(await calendar.getCalendarAuthorities(token, vaultId, [eventKey])).toMatchObject({
    authorities: [{ change: null }],
  });
  // Starts from the server's own settings, so that the call sends a complete record. The
  // retentionDays of 7 expected below is not set here but comes from what was read.
  const settings = { ...(await calendar.getCalendarVaultSettings(token, vaultId)), daysBack: 5 };
  const selectedCalendars = [{ provider: "google", calendarId: "primary", color: "#aabbcc" }] as const;
  expect(await calendar.putCalendarVaultSettings(token, vaultId, { ...settings, selectedCalendars })).toMatchObject({
    daysBack: 5,
    retentionDays: 7,
  });
  await calendar.startCalendarJob(token, vaultId, { action: "refresh" });
  expect(await calendar.getCalendarVaultHealth(token, vaultId)).toMatchObject({ state: "idle" });
  expect(await calendar.getCalendarHealth(token, vaultId)).toMatchObject({ calendars: [{ calendarId: "primary" }] });
  expect((await calendar.getCalendarProviders(token)).map(({ availability }) => availability)).toEqual([
    "not-configured",
    "not-configured",
  ]);
  expect((await calendar.getCalendarConnections(token))[1]).toMatchObject({ state: "not-connected" });
  await expect(calendar.openCalendarFeedStream(token, "another")).rejects.toMatchObject({ code: "not_found" });
  await server.close();
  // Looked at last, so that it covers trouble on the server during any step above, even where the
  // client's answer looked right.
  expect(server.errors).toEqual([]);
});

/**
 * Has no blank line at its end. The cases add one where the event is to be complete, and leave it
 * out for the stream that is cut off.
 */
const HIGH_WATER = 'event: calendar-high-water\ndata: {"vaultId":"v","highWaterVersion":3}';
// Each row gives the chunks, the number of events expected and the error code, or null for a clean
// end. Spreading the string in the second row sends one character at a time, so even a carriage
// return and its line feed arrive apart. The name "constructor" is one that every plain object
// inherits, so a careless lookup by event name would find something.
it.each([
  ["in one piece", [`: hello\n\n${HIGH_WATER}\n\nretry: 5\n\n: bye`], 1, null],
  ["in pieces, with other ends of lines", [...`${HIGH_WATER}\n\n`.replaceAll("\n", "\r\n")], 1, null],
  ["of another vault", [`${HIGH_WATER.replace('"v"', '"w"')}\n\n`], 0, "calendar_stream_event_invalid"],
  ["of another kind", ["event: constructor\ndata: {}\n\n"], 0, "calendar_stream_event_invalid"],
  ["that never ends", ["x".repeat(70_000)], 0, "calendar_stream_frame_invalid"],
  ["cut off", [`${HIGH_WATER}\n\n${HIGH_WATER}`], 1, "calendar_stream_frame_invalid"],
])("reads an event %s", async (_, chunks, expected, code) => {
  async function* bytes() {
    for (const chunk of chunks) yield utf8ToBytes(chunk);
  }
  const events: unknown[] = [];
  const reading = (async () => {
    for await (const event of readCalendarEvents(bytes(), "v")) events.push(event);
  })();
  // Events read before a failure still count: the stream that is cut off yields its first event
  // and rejects only at the unfinished second.
  if (code === null) await reading;
  else await expect(reading).rejects.toMatchObject({ code });
  expect(events).toHaveLength(expected);
});
