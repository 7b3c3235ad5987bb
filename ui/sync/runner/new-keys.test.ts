/*
 * Checks that a shared folder gets a new key when people are removed or invitations cancelled,
 * even if frames get lost or the server misreports. Every test starts from `shareWithTwo`, where
 * an owner and two editors already have the folder under its first key. The tests then interfere
 * at the owner's connection, through `send` and `hear`, at the methods of the owner's client, or
 * at those of `core.shares`. Several of them finally let a further device of a remaining member
 * join, which has nothing yet and so shows what can be had from the server by then.
 */
import { expect, it, vi } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { shareLinesOf } from "../../../dev/test-share-line";
import { createTestCore, type TestCore } from "../../../server/test-core";
import { noteText } from "../../vault/data-layer/test-vault";
import { AccountError } from "../account/account-error";
import type { SocketConnector } from "../account/socket-connector";

const PLAN = "Projects/Plan.md";
const plan = (words: string) => noteText("plan", "Plan", words);

/**
 * The part of a frame that the tests look at. Where a reader takes 1 for a missing
 * `keyGeneration`, a frame without one counts as sent under the first key.
 */
interface SentFrame {
  readonly type: string;
  readonly keyGeneration?: number;
}

/** Olga shares a folder with Rita and Uma. `send` may have some of what her device sends get lost, and `hear` what comes. */
async function shareWithTwo(
  core: TestCore,
  send: (frame: SentFrame) => boolean = () => true,
  hear: (frame: string) => string = (frame) => frame,
) {
  const lines = shareLinesOf(core);
  const connect: SocketConnector["connect"] = async (...place) => {
    const line = await lines.connect(...place);
    return {
      send: async (bytes) => {
        // A frame that `send` refuses just vanishes: the promise still resolves, so the sender
        // sees no error, as with a loss on the way.
        if (send(JSON.parse(new TextDecoder().decode(bytes)))) await line.send(bytes);
      },
      close: () => line.close(),
      onClose: (end) => line.onClose(end),
      // Frames may come as text or as bytes. `hear` gets text in both cases, and so does the
      // handler.
      onMessage: (handler) =>
        line.onMessage((frame) => handler(hear(typeof frame === "string" ? frame : new TextDecoder().decode(frame)))),
    };
  };
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  // Only Plan.md is free to go out at first. Secret.md is marked private, and pay.csv is named by
  // no other note than that one.
  const files = {
    [PLAN]: plan("one"),
    "Projects/Secret.md": noteText("secret", "Secret", "![[pay.csv]]", "private: true\n"),
    "Projects/pay.csv": "a,b",
  };
  const olga = await openVault(core, files, { connect });
  const { people } = olga;
  const shareSpaceId = await olga.share({ sourcePath: "Projects", name: "Projects" });
  const open = async (person: typeof rita) => {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const theirs = await join(core, person);
    await expect.poll(() => theirs.texts()[PLAN]).toContain("one");
    return theirs;
  };
  // One after the other: each has the first text before the next is invited, so both hold content
  // under the first key when a test begins.
  const [hers, umas] = [await open(rita), await open(uma)];
  // Loads the members anew for each call, since an earlier removal may have changed them.
  const remove = async ({ email }: typeof rita) => {
    const { members } = await people.load(shareSpaceId);
    await people.removeMember(members.find((member) => member.email === email)!);
  };
  const keyState = async () => (await people.load(shareSpaceId)).keyState;
  return { olga, rita, uma, hers, umas, shareSpaceId, remove, keyState };
}

it.each([
  ["while the files go out under the first one’s", true, true],
  ["before the server has any file under the first one’s", false, true],
  ["while the files go out, also if the server asks for no new key", true, false],
])("gives the folder a new key at once when a second person is removed %s", async (_, arrives, isAsking) => {
  let removeNext: (() => Promise<void>) | null = null;
  const core = createTestCore();
  if (!isAsking) vi.spyOn(core.shares, "requireNewKey").mockReturnValue();
  const folder = await shareWithTwo(core, ({ type, keyGeneration = 1 }) => {
    // Lets everything pass until the first file goes out under a later key. That one starts the
    // second removal, and clearing `removeNext` keeps the files after it from starting another. If
    // `arrives` is false, this file is lost, and the server has none under that key yet.
    if (type !== "share-file-revision-put" || keyGeneration === 1 || !removeNext) return true;
    void removeNext();
    removeNext = null;
    return arrives;
  });
  removeNext = () => folder.remove(folder.uma);
  await folder.remove(folder.rita);
  await expect.poll(folder.keyState).toMatchObject({ status: "active", activeGeneration: isAsking ? 4 : 2 });
  expect((await folder.olga.people.load(folder.shareSpaceId)).members).toHaveLength(1);
});

it("shares the private file that its owner names in a note while the folder gets a new key", async () => {
  const core = createTestCore();
  let name: (() => void) | null = null;
  const { olga, rita, uma, shareSpaceId, remove, keyState } = await shareWithTwo(core, ({ keyGeneration = 1 }) => {
    if (keyGeneration > 1) name?.();
    return true;
  });
  // These are Secret.md and pay.csv.
  expect(olga.engines()[0]!.progress().withheldFiles).toHaveLength(2);
  // Runs at the first frame under a later key, and clears itself so that the note is written only
  // once. Plan.md is shared, so naming pay.csv there releases it just while the files are being
  // sent again.
  name = () => {
    name = null;
    olga.fs.put(PLAN, plan("one ![[pay.csv]]"));
  };
  await remove(rita);
  await expect.poll(async () => (await keyState()).activeGeneration).toBeGreaterThan(1);
  const later = await join(core, await uma.another(), shareSpaceId);
  await expect.poll(() => later.texts()).toMatchObject({ "Projects/pay.csv": "a,b" });
});

it.each([
  ["asks for none", false],
  ["says all the time that the old one is good", true],
])(
  "gives the folder a new key although the server %s, and sends nothing more under the old one",
  async (_, isHiding) => {
    const core = createTestCore();
    const underOldKey: string[] = [];
    // The quotes are part of the pattern, so only whole values are replaced, not words within a
    // longer text.
    const hide = (text: string) => (isHiding ? text.replace(/"(rotating|rotation-required)"/g, '"active"') : text);
    const send = ({ type, keyGeneration }: SentFrame) => {
      // There is no default here: a frame that names no key isn't counted.
      if (keyGeneration === 1) underOldKey.push(type);
      return true;
    };
    const folder = await shareWithTwo(core, send, hide);
    const { shares } = folder.olga.olga.client;
    const ask = shares.getShareSpace.bind(shares);
    // The state of the key is also asked for outside the socket, so this answer has to tell the
    // same story as the frames.
    shares.getShareSpace = async (...call) => JSON.parse(hide(JSON.stringify(await ask(...call))));
    vi.spyOn(core.shares, "requireNewKey").mockReturnValue();
    const { fs } = folder.olga;
    await folder.remove(folder.rita);
    // What went out before the removal was rightly under the first key. Only what follows counts.
    underOldKey.length = 0;
    fs.put(PLAN, plan("two"));
    await expect.poll(folder.keyState).toMatchObject({ activeGeneration: 2 });
    const later = await join(core, await folder.uma.another(), folder.shareSpaceId);
    await expect.poll(() => later.texts()[PLAN]).toContain("two");
    // Other kinds of frames may still name the first key. Only those that put something there
    // would give new content to the person removed.
    expect(underOldKey.filter((type) => type.includes("put"))).toEqual([]);
  },
);

it.each([
  ["it takes none", async () => {}],
  ["the one that it has is made for somebody whose removal it hides", (gone: () => Promise<void>) => gone()],
])("says that the server lets a folder have no new key if %s", async (_, beforeLast) => {
  const core = createTestCore();
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  const { olga, rita, uma, shareSpaceId, remove } = await shareWithTwo(core);
  vi.spyOn(core.shares, "requireNewKey").mockReturnValue();
  const { shares } = olga.olga.client;
  // Finishing a new key fails each time as if the folder had changed meanwhile. In the second case
  // it really has: Uma is removed just before. The device must come to say so in its health
  // instead of trying on in silence.
  shares.completeShareKeyRotation = async () => {
    await beforeLast(() => remove(uma));
    throw new AccountError("AccountConflictError", "state_changed");
  };
  await remove(rita);
  await expect.poll(() => olga.health()).toEqual({ [shareSpaceId]: "key-refused" });
  warned.mockRestore();
});

it("neither sends nor takes in anything while the server keeps somebody in the folder who was removed, and says so", async () => {
  const core = createTestCore();
  const { olga, rita, hers, uma, umas, shareSpaceId, remove, keyState } = await shareWithTwo(core);
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  // The call succeeds, yet the server leaves Rita in the folder.
  const lying = vi.spyOn(core.shares, "removeMember").mockReturnValue();
  await remove(rita);
  await expect.poll(() => olga.health()).toEqual({ [shareSpaceId]: "key-refused" });
  olga.fs.put(PLAN, plan("two"));
  hers.put("Projects/Hers.md", noteText("hers", "Hers", "her words"));
  // Uma gets the note, so the server has passed it on. That it is missing on Olga's device below
  // then means that it was held back, not that it is late.
  await expect.poll(() => Object.keys(umas.texts())).toContain("Projects/Hers.md");
  expect(hers.texts()[PLAN]).toContain("one");
  expect(Object.keys(olga.fs.texts())).not.toContain("Projects/Hers.md");

  // From here on the removal works. The refresh has the device try again, and the text it held
  // back goes out under a new key, which Rita doesn't get.
  lying.mockRestore();
  olga.refresh();
  await expect.poll(async () => (await keyState()).activeGeneration).toBeGreaterThan(1);
  const later = await join(core, await uma.another(), shareSpaceId);
  await expect.poll(() => later.texts()[PLAN]).toContain("two");
  expect(hers.texts()[PLAN]).toContain("one");
  warned.mockRestore();
});

it("makes one new key for invitations that are cancelled together, and gives it to whoever is still invited", async () => {
  const core = createTestCore();
  const { olga, shareSpaceId, keyState } = await shareWithTwo(core);
  const { people } = olga;
  const guests = [await signUp(core, "vera"), await signUp(core, "wim"), await signUp(core, "xenia")];
  for (const { email } of guests) {
    const invitee = await people.resolveInvitee(shareSpaceId, email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  }
  const { invites } = await people.load(shareSpaceId);
  // The third guest is the one who stays invited. The other two are cancelled without waiting for
  // a new key in between.
  const [xenia] = guests.slice(2);
  for (const invite of invites) if (invite.inviteeEmail !== xenia!.email) await people.revokeInvite(invite);
  const isInvited = async () => (await people.load(shareSpaceId)).invites.map(({ inviteeEmail }) => inviteeEmail);
  await expect.poll(keyState).toMatchObject({ status: "active", activeGeneration: 2 });
  await expect.poll(isInvited).toEqual([xenia!.email]);
  await expect.poll(() => olga.health()).toEqual({ [shareSpaceId]: "online" });
  // Asked once more after the folder is online, since a second key for the other cancelled
  // invitation might have come only after the first check.
  expect(await keyState()).toMatchObject({ status: "active", activeGeneration: 2 });
  expect(await people.needsNewKey(shareSpaceId, 2)).toBe(false);
  expect(await xenia!.manager.listOffers()).toHaveLength(1);
});

it("goes on at once with a new key although the folder was opened anew meanwhile", async () => {
  let isClosing = true;
  const generations = { operation: "subscribe", requestedKeyGeneration: 1, activeKeyGeneration: 2 } as const;
  // As if another device of the owner had been sooner.
  const close = (text: string) => {
    // Replaces a single frame, the first status that calls the key rotating, by the claim that
    // generation 2 is already in use while the device subscribed with 1. Everything else passes
    // unchanged.
    const { type, keyStatus, shareSpaceId } = JSON.parse(text);
    if (!isClosing || type !== "share-file-sync-status" || keyStatus !== "rotating") return text;
    isClosing = false;
    const frame = { type: "share-file-key-generation-mismatch", shareSpaceId, clientSeq: null, ...generations };
    return JSON.stringify(frame);
  };
  const { rita, remove, keyState } = await shareWithTwo(createTestCore(), () => true, close);
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  await remove(rita);
  await expect.poll(keyState).toMatchObject({ status: "active", activeGeneration: 3 });
  // Without this the test would also pass if the false frame had never been sent.
  expect(isClosing).toBe(false);
  warned.mockRestore();
});
