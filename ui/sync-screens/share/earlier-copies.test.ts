/*
 * Runs one folder through two shares in turn, with the same person joining both, and checks what
 * `EarlierCopies` carries from the first copy to the second. It covers three states: a membership
 * that still exists, an old copy noted while closing, and one noted while it stays open.
 */
import { expect, it } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { createTestCore } from "../../../server/test-core";
import { OwnerShares } from "../../sync/share/owner-shares";
import { noteText } from "../../vault/data-layer/test-vault";
import { EarlierCopies } from "./earlier-copies";

it("puts beside a folder that is accepted anew what never left the copy of its former share", async () => {
  const core = createTestCore();
  const uma = await signUp(core, "uma");
  const { data, people, share, refresh } = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Later.md": noteText("later", "Later", "two"),
  });
  // Returns once both texts have arrived in the joined copy. The second call must wait for the
  // first share to end, and then yields a separate copy.
  const invite = async () => {
    const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
    refresh();
    const invitee = await people.resolveInvitee(shareSpaceId, uma.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const copy = await join(core, uma);
    await expect.poll(() => copy.texts()["Projects/Later.md"]).toContain("two");
    await expect.poll(() => copy.texts()["Projects/Plan.md"]).toContain("one");
    return copy;
  };
  const former = await invite();
  const earlier = new EarlierCopies({ state: uma.state, listMemberships: () => uma.manager.listMemberships() });
  former.put("Projects/Later.md", noteText("later", "Later", "two, and her words"));
  // While she is in the share, they go there.
  await earlier.note(former, false);
  // The membership is still listed, so `note` recorded nothing and there is nothing to bring.
  expect(await earlier.bringTo(former)).toEqual(new Map());

  const shares = new OwnerShares(data);
  await shares.stopAll("Projects");
  await expect.poll(async () => (await shares.read()).spaces).toEqual({});
  former.put("Projects/Later.md", noteText("later", "Later", "two, her words, and her last ones"));
  former.put("Projects/In/New.md", noteText("new", "New", "three"));
  const next = await invite();
  // One is closed before the next is there, the other stays open.
  for (const isClosing of [true, false]) {
    // With true the bytes are read here, with false not until `bringTo`. Noting again replaces the
    // earlier record of the same copy.
    await earlier.note(former, isClosing);
    expect(await earlier.bringTo(next)).toEqual(
      new Map([
        ["Projects (not shared)/In/New.md", "Projects (not shared)"],
        ["Projects (not shared)/Later.md", "Projects (not shared)"],
      ]),
    );
  }
  // Two rounds still leave two files: the second finds the same bytes in place and adds no
  // numbered duplicate.
  const beside = Object.keys(next.texts()).filter((path) => path.startsWith("Projects ("));
  expect(beside.sort()).toEqual(["Projects (not shared)/In/New.md", "Projects (not shared)/Later.md"]);
  expect(next.texts()["Projects (not shared)/Later.md"]).toContain("her last ones");
});
