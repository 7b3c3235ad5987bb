// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { quiesceForVaultSwitch } from "./vault-switch-quiesce";
import { vaultEditedElsewhereMessage } from "./vault-write-owner";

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
  [undefined, null],
  [{ kind: "observer", ownerLabel: " " }, "The note could not be saved: this vault is being edited in another window"],
  [{ kind: "observer", ownerLabel: "Laptop" }, "The note could not be saved: this vault is being edited in Laptop"],
])("says who has the vault after %j", (last, message) => {
  state.__quimbelLastSyncStateDetail = last;
  const said = vaultEditedElsewhereMessage("The note could not be saved");
  expect(said?.split(",")[0] ?? null).toBe(message);
});
