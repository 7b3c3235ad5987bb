// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { signOut } from "./sign-out";
import type { DeviceAccount } from "./sync-entry";

// The steps land in one list in the order in which they are called, so a change of order in
// signOut fails here too.
it("lets the last words leave before it signs out, and signs out also where they can't", async () => {
  const steps: string[] = [];
  const step = (name: string) => async () => void steps.push(name);
  const account = {
    client: { logout: step("log out") },
    session: { getSession: async () => ({ sessionToken: "token" }), clearSession: step("forget the session") },
  } as unknown as DeviceAccount;
  // Notes its step before it throws: the list shows that sending was tried, and what follows shows
  // that signOut went on.
  const flushLiveDocs = async () => {
    steps.push("send");
    throw new Error("The disk is full.");
  };
  await signOut(account, { flushLiveDocs, stop: step("stop") });
  expect(steps).toEqual(["send", "stop", "forget the session", "log out"]);
});
