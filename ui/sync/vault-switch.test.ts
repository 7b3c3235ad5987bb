// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { PERSONAL_WORKSPACE } from "../vault/data-layer/workspace/workspace-context";
import { setActiveWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { quiesceForVaultSwitch } from "./vault-switch-quiesce";
import { vaultEditedElsewhereMessage } from "./vault-write-owner";

afterEach(() => setActiveWorkspaceContext(PERSONAL_WORKSPACE));

/**
 * Runs the switch with ports that only note their names; `failing` names the step that throws, and
 * by default none does.
 */
function quiesce(failing = "") {
  const calls: string[] = [];
  const step = (name: string) => async () => {
    // Noted before it may throw, so that the failing step is in the list as well.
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
  // Saving live notes is missing here, because the failure before it leads straight to the two
  // steps that undo the pause, in the same order as after a good run.
  expect(bad.calls).toEqual(["rest", "save notes", "allow input", "wake"]);
});

it.each([
  [PERSONAL_WORKSPACE, null],
  [{ ...PERSONAL_WORKSPACE, editedIn: "Laptop" }, "The note could not be saved: this vault is being edited in Laptop"],
])("says who has the vault in %j", (context, message) => {
  setActiveWorkspaceContext(context);
  const said = vaultEditedElsewhereMessage("The note could not be saved");
  // The text goes on after its first comma, so the part before it is compared. Without an owner
  // there is no text, and undefined becomes null.
  expect(said?.split(",")[0] ?? null).toBe(message);
});
