/*
 * Checks the outgoing link targets of one note twice over the same files: in a fresh vault, and in
 * one opened again with stored links, where the answer must wait until the vault is shown.
 */
import { expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../test-vault";

it("tells where a note's links lead, but shows a vault that was open before first", async () => {
  const { fs, data: before } = await openTestVault({
    "A/Plan.md": noteText(
      "plan",
      "Plan",
      "[[Road]] [[Plan]] [[Nowhere]] [map](map.pdf) [bare](../Bare.md) [[Road#Part]]",
    ),
    "A/map.pdf": "pdf",
    "Bare.md": "no header",
    "Road.md": noteText("road", "Road"),
  });
  // The link to the note itself, the one that leads nowhere and the second one to Road leave no
  // trace.
  const expected = { noteIds: ["road"], paths: ["Bare.md", "A/map.pdf"] };
  expect(await before.getOutgoingLinkTargets("plan")).toEqual(expected);
  await before.index.saveVaultIndex();

  let show = () => {};
  const shown = new Promise<void>((resolve) => (show = resolve));
  const { data } = await openTestVault(fs, { deferSourceReconciliation: true, whenShown: () => shown });
  const answered = vi.fn();
  const answer = data.getOutgoingLinkTargets("plan").finally(answered);
  // Gives the request a turn in which it could have answered too early.
  await new Promise((resolve) => setTimeout(resolve));
  expect([answered.mock.calls.length, data.index.links.hasStoredLinks()]).toEqual([0, true]);
  show();
  expect(await answer).toEqual(expected);
});
