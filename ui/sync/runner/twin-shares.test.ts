/*
 * Plays two devices of one owner within a single vault: the folder is shared twice under chosen
 * ids, and the first entry is taken out of the share document while the second share is made. Once
 * both entries are back and the vault restarts, the test polls until one share remains, then
 * checks its invitations and the text on each side.
 */
import { expect, it, vi } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { createTestCore } from "../../../server/test-core";
import { noteText } from "../../vault/data-layer/test-vault";
import { OwnerShares } from "../share/owner-shares";
import { TWINS_MS } from "./twin-shares";

it("makes one share of two that an owner’s devices have made of a folder, with the people and the words of both", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const plan = { "Projects/Plan.md": noteText("plan", "Plan", "one"), "Projects/Later.md": noteText("l", "L", "two") };
  const { data, fs, people, share, engines, stop, restart } = await openVault(core, plan);
  const shares = new OwnerShares(data);
  const shareWith = async (email: string) => {
    const id = await share({ sourcePath: "Projects", name: "Projects" });
    const invitee = await people.resolveInvitee(id, email);
    await people.createInvite({ shareSpaceId: id, invitee, role: "editor" });
    return id;
  };
  // The one that both devices agree on is the first by its id.
  const ids = ["00000000-0000-4000-8000-000000000001", "ffffffff-0000-4000-8000-000000000001"] as const;
  // Only the next id asked for is replaced, so this has to come right before the share is made.
  // The older share gets the higher id and is therefore the one to end.
  const uuid = vi.spyOn(crypto, "randomUUID").mockReturnValueOnce(ids[1]);
  const second = await shareWith(uma.email);
  const hers = await join(core, uma);
  await expect.poll(() => hers.texts()["Projects/Plan.md"]).toContain("one");
  await expect.poll(() => engines().every(({ isSettled }) => isSettled)).toBe(true);
  await stop();
  // What the other device doesn't know yet.
  const entry = await shares.find(second);
  // Null removes the entry, which was read beforehand so that it can be put back unchanged.
  await shares.updateShare(second, () => null);
  uuid.mockReturnValueOnce(ids[0]);
  const first = await shareWith(rita.email);
  uuid.mockRestore();
  await shares.updateShare(second, () => entry);
  // Written into the share that will end, while the owner's vault is stopped.
  hers.put("Projects/Later.md", noteText("l", "L", "two\n\nher words"));
  restart();

  const spaces = async () => Object.keys((await shares.read()).spaces);
  // The twin ends no sooner than `TWINS_MS` (5000) after it is first noticed, so polling may take
  // 15000 ms.
  await expect.poll(spaces, { timeout: 3 * TWINS_MS }).toEqual([first]);
  const { invites } = await people.load(first);
  expect(invites.map(({ inviteeEmail }) => inviteeEmail).toSorted()).toEqual([rita.email, uma.email]);
  // Uma had accepted already, and is asked once more.
  const known = (await shares.find(first))!.people;
  expect(known[rita.email]!.message).toBe("");
  expect(known[uma.email]!.message).toContain("once more");
  expect(fs.texts()["Projects/Later.md"]).toContain("her words");
  // Rita joins only now, so what she gets comes from the remaining share.
  const his = await join(core, rita);
  await expect.poll(() => his.texts()["Projects/Later.md"]).toContain("her words");
});
