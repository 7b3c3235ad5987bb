import { expect, it, vi } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { shareLinesOf } from "../../../dev/test-share-line";
import { createTestCore } from "../../../server/test-core";
import { noteText } from "../../vault/data-layer/test-vault";
import type { SocketConnection, SocketConnector } from "../account/socket-connector";

const PATIENCE = { timeout: 5000 };

/** Every frame that leaves over the lines goes through `send`, which may keep it. */
function watched(lines: SocketConnector, send: (frame: { type: string; keyGeneration?: number }) => boolean) {
  const connect: SocketConnector["connect"] = async (...place) => {
    const line = await lines.connect(...place);
    const watching: SocketConnection = {
      send: async (bytes) => {
        if (send(JSON.parse(new TextDecoder().decode(bytes)))) await line.send(bytes);
      },
      close: () => line.close(),
      onClose: (end) => line.onClose(end),
      onMessage: (handler) => line.onMessage(handler),
    };
    return watching;
  };
  return { connect };
}

it.each([
  ["while the files go out under the first one’s", true],
  ["before the server has any file under the first one’s", false],
])("gives the folder a new key at once when a second person is removed %s", async (_, arrives) => {
  const core = createTestCore();
  const people = [await signUp(core, "rita"), await signUp(core, "uma")];
  let removeNext: (() => Promise<void>) | null = null;
  const lines = watched(shareLinesOf(core), ({ type, keyGeneration = 1 }) => {
    const isStaging = type === "share-file-revision-put" && keyGeneration > 1;
    if (!isStaging || !removeNext) return true;
    void removeNext();
    removeNext = null;
    return arrives;
  });
  const olga = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") }, lines);
  const shareSpaceId = await olga.share({ sourcePath: "Projects", name: "Projects" });
  for (const person of people) {
    const invitee = await olga.people.resolveInvitee(shareSpaceId, person.email);
    await olga.people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const theirs = await join(core, person);
    await expect.poll(() => theirs.texts()["Projects/Plan.md"], PATIENCE).toContain("one");
  }
  const remove = async () => {
    const { members } = await olga.people.load(shareSpaceId);
    await olga.people.removeMember(members.find(({ role }) => role !== "owner")!);
  };
  removeNext = remove;
  await remove();
  const state = async () => (await olga.people.load(shareSpaceId)).keyState;
  await vi.waitFor(async () => expect(await state()).toMatchObject({ status: "active" }), PATIENCE);
  expect((await olga.people.load(shareSpaceId)).members).toHaveLength(1);
});
