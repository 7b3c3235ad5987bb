// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD as PASSWORD, TestAccount } from "../../../dev/test-account";
import { createTestCore } from "../../../server/test-core";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import { VAULT_KEY_ENTRY } from "../../sync/account/constants";
import { ownerToolsOf } from "../../sync/runner/owner-tools";
import type { SharedWorkspaceSetup } from "../../sync/share/workspace-setup";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { type FolderSharing, openFolderShareDialog } from "./folder-share-dialog";
import { type FolderHere, type InviteContext, openShareInviteModal } from "./invite-dialog";
import { securityCode } from "./security-code";
import { openSharedWithMeDialog } from "./shared-with-me";
import type { StopProgress } from "./stop-progress";

// The helpers below search the whole page, so a dialog left over from one test would answer in the
// next.
afterEach(() => document.body.replaceChildren());

const texts = () => document.body.textContent;
const field = (label: string) => {
  // Goes by the exact text of the label and then by the id it points to, so a label without its
  // field fails the test too.
  const element = [...document.querySelectorAll("label")].find(({ textContent }) => textContent === label);
  return document.getElementById(element!.htmlFor) as HTMLInputElement;
};
/** Presses a button once it is there. */
const press = (label: string) =>
  vi.waitFor(() => {
    // Takes the last match, because a dialog opened on top comes later in the page. That is how
    // “Stop sharing” can be pressed twice: first in the folder's dialog, then in the question
    // above it.
    const button = [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === label);
    // Throwing makes `waitFor` try again, so a press waits until the button is both there and
    // enabled. The text of the page goes into the error for when time runs out.
    if (!button || button.disabled) throw new Error(`Nobody can press "${label}" in: ${texts()}`);
    button.click();
  });

// Runs the whole way with two accounts on one test server: sharing a folder, setting up a key,
// accepting, joining, comparing codes and ending the share. Each stage builds on what the ones
// before it left behind, so their order matters.
it("leads from a folder's menu to the same folder on the device of somebody else", async () => {
  const core = createTestCore();
  const [olga, rita] = [await TestAccount.create(core, "olga"), await TestAccount.create(core, "rita")];
  // Both addresses have to be confirmed, as invitations don't arrive for an unverified account.
  for (const person of [olga, rita]) person.verify();
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA", vaultKeyHash: "a".repeat(64) };
  await olga.session.withSession((token) =>
    olga.client.createVault(token, { vaultId: "v", name: "Home", ...wrapping }),
  );
  await olga.secrets.put(`${VAULT_KEY_ENTRY}v`, new Uint8Array(32).fill(9));
  // One note is marked private, so that the preview has something to hold back.
  const { data } = await openTestVault({
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
  });
  // These are the real tools of the owner, working on the test vault. The object below passes them
  // to the dialog in the form it expects.
  const { people, keys, shares, share, end } = ownerToolsOf({ ...olga, vaultId: "v", data });
  const sharing = {
    ...{ key: olga.manager.key, people, shares },
    signer: (shareSpaceId: string) => keys.signer(shareSpaceId),
    preview: (folder: string) => data.previewOwnerShare([folder]),
    create: (sourcePath: string, name: string) => share({ sourcePath, name }),
    stop: (folder: string) => shares.stopAll(folder),
    trash: () => null,
    onChange: (listener: () => void) => data.onVaultFileChange(OWNER_SHARES_PATH, listener),
    // Reports once that the server is there and nothing blocks, and then no more, so there is
    // nothing to unsubscribe from.
    followStopping(_: string, listener: (progress: StopProgress) => void) {
      listener({ isOffline: false, blockers: [] });
      return () => {};
    },
    finishStopping: async () => {},
  };

  openFolderShareDialog(sharing, "Projects");
  await vi.waitFor(() => expect(texts()).toContain("Only you have access."));
  // No address at all, which is turned down before any password is asked for.
  field("Add a person").value = "rita";
  await press("Add");
  await vi.waitFor(() => expect(texts()).toContain("Enter a valid email address."));
  field("Add a person").value = " Rita@example.org";
  await press("Add");
  await vi.waitFor(() => expect(texts()).toContain("Enter your account password."));
  // The field for the password appears only now, and the focus has to move there by itself.
  expect(document.activeElement).toBe(field("Your account password"));
  field("Your account password").value = PASSWORD;
  await press("Add");
  // The preview comes before anything is shared and names the private note that stays behind.
  await vi.waitFor(() => expect(texts()).toContain("These stay with you: Secret.md (private)."));
  await press("Share");
  // Rita has no sharing key yet, so nothing can be encrypted for her and the invitation waits.
  await vi.waitFor(() => expect(texts()).toContain("rita@example.orgCan edit · Waiting for them to set up"));

  // Once her key exists, opening the dialog again is enough to turn the waiting entry into an
  // invitation.
  await rita.manager.key.setUp(PASSWORD);
  document.body.replaceChildren();
  openFolderShareDialog(sharing, "Projects");
  await vi.waitFor(() => expect(texts()).toContain("rita@example.orgCan edit · Invited"));

  document.body.replaceChildren();
  const fs = new MemoryVaultFs();
  // Collects what the dialogs ask of their surroundings, in order: names for a folder, "open",
  // "reload" and keys of folders.
  const steps: unknown[] = [];
  const folders = new Map<string, FolderHere>();
  const context = {
    ...{ client: rita.client, session: rita.session, recipient: rita.manager },
    canChooseFolder: true,
    // Takes the place of the folder picker: notes the suggested names and lets `establish` set up
    // the copy in memory, so the join itself isn't faked.
    async chooseFolder(establish, names) {
      steps.push(names);
      const record = { kind: "desktop", key: "folder" } as const;
      return { result: await establish(fs), record, activate: async () => void steps.push("open") };
    },
    reload: () => steps.push("reload"),
    here: {
      // Returns the same map each time. It is empty until the test adds the joined folder, which
      // turns “Add to this device” into “Open”.
      folders: async () => folders,
      current: () => null,
      unsent: async () => ({ files: [], folder: "" }),
      open: async (folder) => void steps.push(folder),
      resume: async () => false,
      forgetPlace: async () => {},
      removeCurrent: async () => {},
    },
  } satisfies InviteContext;
  openSharedWithMeDialog(context);
  await vi.waitFor(() => expect(texts()).toContain("olga@example.org shared Projects"));
  await press("Accept");
  await vi.waitFor(() => expect(texts()).toMatch(/Code: ([0-9A-F]{4} ?){8}/));
  // Seven groups of four hex digits with a space after each, and an eighth without: 32 digits in
  // all.
  const codeOf = (text: string | null) => /(?:[0-9A-F]{4} ){7}[0-9A-F]{4}/.exec(text ?? "")?.[0];
  // Kept to be compared with what the owner sees for the same folder later.
  const folderCode = codeOf(texts());
  await press("Add to this device");
  // The names come first, then the folder is activated, and the reload is last, when there is
  // something to load.
  await vi.waitFor(() => expect(steps).toEqual([["olga@example.org", "Projects"], "open", "reload"]));
  expect(await fs.stat("Projects")).toMatchObject({ kind: "dir" });
  // The vault has one share, so the first id is the one just joined.
  const [shareSpaceId] = Object.keys((await shares.read()).spaces);
  folders.set(shareSpaceId!, { key: "folder", name: "Projects", place: "Projects" });
  openSharedWithMeDialog(context);
  // `textContent` puts the name and the notes together without spaces, hence “ProjectsShared by”.
  await vi.waitFor(() => expect(texts()).toContain("ProjectsShared by olga@example.orgCan edit"));
  await press("Open");
  await vi.waitFor(() => expect(steps.at(-1)).toBe("folder"));
  // Whoever is let in again goes on with the copy from before, and with what they wrote there last.
  openShareInviteModal({ shareSpaceId: shareSpaceId! }, context);
  await press("Add to this device");
  // Four steps are there already: names, "open" and "reload" from joining, and "folder" from
  // opening. What follows must be the same three as at the first join.
  await vi.waitFor(() => expect(steps.slice(4)).toEqual([["olga@example.org", "Projects"], "open", "reload"]));

  document.body.replaceChildren();
  openFolderShareDialog(sharing, "Projects");
  await vi.waitFor(() => expect(texts()).toContain("rita@example.org"));
  await press("Folder’s code");
  // Both sides have to show the same code, or comparing them outside the app would be pointless.
  await vi.waitFor(() => expect(codeOf(texts())).toBe(folderCode));
  await press("Close");
  // Opened for its fingerprint alone, from which the expected code is made, and closed straight
  // away.
  const handle = await rita.manager.key.open((await rita.session.getSession())!.userId, null);
  handle.close();
  await press("Security code");
  await vi.waitFor(() => expect(texts()).toContain(securityCode(handle.fingerprint)));
  // While the server names the key that the owner's device remembers, there is no warning.
  expect(texts()).not.toContain("names another one");
  await press("Close");
  // Nobody sees but the code that this device remembers, whatever the server says.
  const { members } = await people.load(shareSpaceId!);
  // The member who isn't the owner is Rita. Her true key is the basis for the false answer, which
  // differs from it in nothing but the fingerprint.
  const named = await people.reviewMemberKey(members.find(({ role }) => role !== "owner")!);
  const lie = { publicKey: { ...named, fingerprint: "f".repeat(64) } };
  const asked = vi.spyOn(olga.client.shares, "getShareMemberKey").mockResolvedValue(lie);
  await press("Security code");
  // The new code is shown as a warning beside the remembered one and doesn't replace it, which the
  // next line checks.
  await vi.waitFor(() => expect(texts()).toContain("names another one now: FFFF"));
  expect(texts()).toContain(securityCode(handle.fingerprint));
  await press("Close");
  // Back to true answers before the share is ended.
  asked.mockRestore();
  await press("Stop sharing");
  // Waits for the question first. Pressed too early, the second “Stop sharing” would hit the
  // button of the folder's dialog again.
  await vi.waitFor(() => expect(texts()).toContain("Stop sharing Projects?"));
  await press("Stop sharing");
  await vi.waitFor(() => expect(texts()).toContain("Nobody else has access now"));
  // Whatever syncs the vault does this.
  await end(shareSpaceId!);
  // The dialog has stayed open and must notice the end by itself.
  await vi.waitFor(() => expect(texts()).toContain("Only you have access."));
});

it("adds nobody to a folder while the server is away", async () => {
  // Set when the dialog subscribes, so that the test can report a connection later.
  let tell!: (progress: StopProgress) => void;
  openFolderShareDialog(
    {
      shares: { read: async () => ({ spaces: {}, trustedKeys: {} }) },
      key: { canOpenWithoutPassword: async () => true },
      trash: () => null,
      followStopping(_: string, listener: typeof tell) {
        tell = listener;
        // The first report comes during the subscription and says offline, so the dialog starts
        // out waiting.
        listener({ isOffline: true, blockers: [] });
        return () => {};
      },
    } as unknown as FolderSharing,
    "Projects",
  );
  await vi.waitFor(() => expect(texts()).toContain("Waiting for sync…"));
  // Found by its test id, because `press` would keep waiting for a disabled button.
  expect(document.querySelector<HTMLButtonElement>("[data-testid=folder-share-submit]")!.disabled).toBe(true);
  tell({ isOffline: false, blockers: [] });
  // The press is a check in itself: it fails as long as the button is disabled.
  await press("Add");
  expect(texts()).not.toContain("Waiting for sync…");
});

it("offers to stop sharing a folder again when the first person couldn't be added", async () => {
  // Used by both `read` and `create`, so the share exists from its creation on, even though adding
  // the person fails after that.
  const spaces: Record<string, unknown> = {};
  const lists = { members: [{ email: "olga@example.org", role: "owner" }], invites: [], pendingInvites: [] };
  const people = {
    // Fails after the share has been made, which leaves a share with nobody but its owner.
    resolveInvitee: async () => Promise.reject(new Error("This person is in the share already.")),
    deliverPendingInvites: async () => [],
    load: async () => ({ keyState: { status: "active" }, ...lists }),
  };
  openFolderShareDialog(
    {
      ...{ people, trash: () => null, key: { canOpenWithoutPassword: async () => true } },
      shares: { read: async () => ({ spaces, trustedKeys: {} }) },
      // Something to share and nothing held back, so that the dialog goes on to “Share”.
      preview: async () => ({
        noteCount: 1,
        assetCount: 0,
        bytes: 1,
        comingAlong: [],
        unshown: [],
        adoptedCount: 0,
        heldBack: [],
      }),
      async create(sourcePath: string, name: string) {
        // The root lies at "Projects", the folder that the dialog is open for, so a fresh read
        // finds this share for it.
        spaces["share"] = { name, roots: { root: { sourcePath, name, route: "shared" } }, people: {} };
        return "share";
      },
      followStopping(_: string, listener: (progress: StopProgress) => void) {
        listener({ isOffline: false, blockers: [] });
        return () => {};
      },
    } as unknown as FolderSharing,
    "Projects",
  );
  field("Add a person").value = "olga@example.org";
  await press("Add");
  await press("Share");
  await vi.waitFor(() => expect(texts()).toContain("This person is in the share already."));
  const stop = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Stop sharing");
  // The button may be in the page all along, so being found isn't enough: it has to be visible.
  expect(stop!.hidden).toBe(false);
});

it("asks the owner to confirm a member's new key, for which the folder waits", async () => {
  const root = { sourcePath: "Projects", name: "Projects", route: "shared" };
  const spaces = { share: { name: "Projects", roots: { root }, people: {} } };
  // A stale key on a current member is one reason for a rotation; somebody having lost access is
  // another.
  const rita = { email: "rita@example.org", role: "editor", keyStale: true };
  const lists = { members: [rita], invites: [], pendingInvites: [] };
  const people = {
    deliverPendingInvites: async () => [],
    load: async () => ({ keyState: { status: "rotation-required" }, ...lists }),
  };
  openFolderShareDialog(
    {
      ...{ people, trash: () => null, key: { canOpenWithoutPassword: async () => true } },
      shares: { read: async () => ({ spaces, trustedKeys: {} }) },
      followStopping(_: string, listener: (progress: StopProgress) => void) {
        listener({ isOffline: false, blockers: [] });
        return () => {};
      },
    } as unknown as FolderSharing,
    "Projects",
  );
  await vi.waitFor(() => expect(texts()).toContain("Someone has a new key. Once you have confirmed it"));
  // Nobody was removed here, so the text for that other reason would be wrong.
  expect(texts()).not.toContain("no longer has access");
});

it("asks for the password once when an invitation leads to signing in", async () => {
  const core = createTestCore();
  const rita = await TestAccount.create(core, "rita");
  rita.verify();
  await rita.manager.key.setUp(PASSWORD);
  // A second device of the same account. Its session is cleared next, so the invitation can't go
  // on without signing in.
  const { client, session, manager: recipient } = await rita.another();
  await session.clearSession();
  const setup = { roots: ["Projects"], signer: null } as unknown as SharedWorkspaceSetup;
  // Replaced so that the test can see what it is called with, and needs no real offer.
  const prepare = vi.spyOn(recipient, "prepareOffer").mockResolvedValue(setup);
  const here = { resume: async () => false };
  const context = { client, session, recipient, here, canChooseFolder: true } as unknown as InviteContext;
  openShareInviteModal({ inviteId: "1" }, context);
  await press("Sign in or create account");
  field("Email").value = rita.email;
  field("Password").value = PASSWORD;
  await press("Sign in");
  // Either text ends the wait, so it is the next check that decides.
  await vi.waitFor(() => expect(texts()).toMatch(/Enter your account password|Add to this device/));
  expect(prepare).toHaveBeenCalledWith("1", null);
});

// Each row names a case, says whether the open copy is of this share, and lists the tries at
// choosing a folder: none with the open copy, three otherwise.
it.each([
  ["with the copy that is open, where it is of this share", true, []],
  ["in a folder of its own, where the names of the open one and of another account's are the same", false, [1, 2, 3]],
])("lets somebody in again %s", async (_, isOpen, expected) => {
  const core = createTestCore();
  const rita = await TestAccount.create(core, "rita");
  const { client, session, manager: recipient } = rita;
  rita.verify();
  await recipient.key.setUp(PASSWORD);
  const setup = { shareSpaceId: "s", owner: "ada", roots: ["Trip"], signer: null } as unknown as SharedWorkspaceSetup;
  vi.spyOn(recipient, "prepareOffer").mockResolvedValue(setup);
  // What the first two tries fail with. The third finds no code and succeeds.
  const taken = ["folder-open", "invite-account-mismatch"];
  const chosen: number[] = [];
  const context = {
    ...{ client, session, recipient, canChooseFolder: true, reload() {} },
    here: { resume: async (shareSpaceId: string) => isOpen && shareSpaceId === "s" },
    async chooseFolder() {
      // Read before the try is counted: with none made it takes the first code, with one the
      // second, with two it gets undefined. That gives 1, 2, 3 in `chosen`.
      const code = taken[chosen.length];
      chosen.push(chosen.length + 1);
      // The dialog has to go by `code`, as the error carries no message.
      if (code) throw Object.assign(new Error(), { code });
      return { activate: async () => {} };
    },
  } as unknown as InviteContext;
  openShareInviteModal({ inviteId: "1" }, context);
  // With the open copy nothing needs pressing: the dialog goes on and closes by itself.
  if (!isOpen) await press("Add to this device");
  // Closing marks the end in both cases, and the tries are counted only after it.
  await vi.waitFor(() => expect(document.querySelector("[role=dialog]")).toBeNull());
  expect(chosen).toEqual(expected);
});
