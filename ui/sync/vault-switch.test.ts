// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { quiesceForVaultSwitch } from "./vault-switch-quiesce";
import { vaultWriteFailureToast } from "./vault-write-owner";

const state = globalThis as { __quimbelLastSyncStateDetail?: unknown };
afterEach(() => {
  delete state.__quimbelLastSyncStateDetail;
});

function quiesce(failing = "") {
  const calls: string[] = [];
  const step = (name: string) => async () => {
    calls.push(name);
    if (name === failing) throw new Error(name);
  };
  const done = quiesceForVaultSwitch({
    pauseNoteSessionInput: () => ({ flush: step("save notes"), resume: step("allow input") }),
    getSyncHandle: () => ({
      suspendForAppBackground: step("rest"),
      flushLiveDocs: step("save live notes"),
      resumeFromAppBackground: step("wake"),
    }),
  });
  return { calls, done };
}

it("saves everything before a switch, and goes on as before when that fails", async () => {
  const good = quiesce();
  await (await good.done).resume();
  expect(good.calls).toEqual(["rest", "save notes", "save live notes", "allow input", "wake"]);
  const bad = quiesce("save notes");
  await expect(bad.done).rejects.toThrow("save notes");
  expect(bad.calls).toEqual(["rest", "save notes", "allow input", "wake"]);
});

it.each([
  [undefined, "The note could not be saved: disk full"],
  [{ kind: "observer", ownerLabel: " " }, "The note could not be saved: this vault is being edited in another window"],
  [{ kind: "observer", ownerLabel: "Laptop" }, "The note could not be saved: this vault is being edited in Laptop"],
])("says why a write failed after %j", (last, message) => {
  state.__quimbelLastSyncStateDetail = last;
  const toast = vaultWriteFailureToast("The note could not be saved", new Error("disk full"));
  expect(toast.message).toContain(message);
  expect(toast.action?.label).toBe(last && "Take Ownership");
});
