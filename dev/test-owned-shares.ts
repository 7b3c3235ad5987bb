/*
 * Runs both ends of a shared folder for tests: an owner's vault in memory with its shares, and
 * people who join a folder of it. Both ends use one TestCore, through its calls and its share
 * lines. The owner comes from openVault, or from openOn for another device, and a person has to be
 * signed up before joining. Watchers on the file systems tell the engines of each change, and what
 * was started here stops when the test finishes.
 */
import { expect, onTestFinished } from "vitest";
import type { TestCore } from "../server/test-core";
import { MemoryVaultFs } from "../shared/fs/memory-vault-fs";
import { VAULT_KEY_ENTRY } from "../ui/sync/account/constants";
import { createSyncedVault } from "../ui/sync/runner/open-vault";
import { OwnedShares } from "../ui/sync/runner/owned-shares";
import { ownerToolsOf } from "../ui/sync/runner/owner-tools";
import { openShareSource } from "../ui/sync/runner/share-source";
import type { SyncRunnerOptions } from "../ui/sync/runner/sync-runner";
import type { SourcePorts } from "../ui/sync/runner/sync-source";
import { MemorySyncStateStore } from "../ui/sync/safety/memory-state-store";
import { StoredPassedClashes } from "../ui/sync/safety/passed-clashes";
import type { OwnerPeople } from "../ui/sync/share/owner-people";
import { OwnerShares } from "../ui/sync/share/owner-shares";
import { createShareRouteTable } from "../ui/sync/share/route-table";
import { readSharedWorkspaceMetadata } from "../ui/sync/share/workspace-metadata";
import { openTestVault } from "../ui/vault/data-layer/test-vault";
import { PlainVault } from "./sync-model/plain-vault";
import { TEST_ACCOUNT_PASSWORD, TestAccount } from "./test-account";
import { shareLinesOf } from "./test-share-line";
import { UNCHECKED_SHARING } from "./test-workspace";

// A vault whose owner shares folders of it, and those who have them, at a server in this process.

const handwriting: SourcePorts["handwriting"] = {
  // No handwriting is ever objected to, and a merge ends clean with their bytes, so nothing of our
  // version is left in it.
  check: () => null,
  merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }),
};

/**
 * The address is verified before the sharing key is set up. The key takes the account's own
 * password, which join uses again to open a membership.
 */
export async function signUp(core: TestCore, name: string): Promise<TestAccount> {
  const person = await TestAccount.create(core, name);
  person.verify();
  await person.manager.key.setUp(TEST_ACCOUNT_PASSWORD);
  return person;
}

/**
 * What the caller passes comes last, so its network replaces the one made here. The cast hides
 * that other options are left out.
 */
const optionsOf = (core: TestCore, { client, session, secrets, state }: TestAccount, more: object) =>
  ({
    ...{ client, session, secrets, state, network: shareLinesOf(core), serverUrl: client.address, workspace: null },
    ...more,
  }) as unknown as SyncRunnerOptions;

/** Olga's vault, whose shared folders are at work. */
export async function openVault(core: TestCore, files: Readonly<Record<string, string>>, network = shareLinesOf(core)) {
  const olga = await signUp(core, "olga");
  // Nothing here unwraps a key from these fields: openOn puts the vault's key into the device's
  // secrets itself.
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA", vaultKeyHash: "a".repeat(64) };
  await olga.session.withSession((token) =>
    olga.client.createVault(token, { vaultId: "v", name: "Home", ...wrapping }),
  );
  return openOn(core, olga, files, network);
}

/** The vault on one of her devices. */
export async function openOn(
  core: TestCore,
  olga: TestAccount,
  files: Readonly<Record<string, string>>,
  network = shareLinesOf(core),
) {
  // Every device gets the same bytes under the id that openVault registers, and baseKey below
  // repeats them. Change one and the others have to follow.
  await olga.secrets.put(`${VAULT_KEY_ENTRY}v`, new Uint8Array(32).fill(9));
  const vault = await openTestVault(files, {
    listSharedFolders: (documents) => new OwnerShares(documents).folders(),
  });
  const { data, fs } = vault;
  /** What she says when much has vanished at once. */
  const deletions: { answer: "delete" | "later" } = { answer: "delete" };
  /** What she says of files that only a restored vault still has. */
  const leftovers: { answer: "delete" | "keep"; readonly asked: number[] } = { answer: "keep", asked: [] };
  const options = optionsOf(core, olga, { data, vaultId: "v", network });
  const routes = createShareRouteTable();
  // The vault, the state store and the route table outlive a start, so a second one finds what the
  // first has left. The id says whose local state it is.
  const start = (localStateId = "olga") => {
    const shares = new OwnedShares(options, {
      ...{ localStateId, records: olga.state, vault: createSyncedVault(fs, data), handwriting },
      ...{
        // Reads the answer when the question comes, so a test can change it while the shares are
        // running.
        askForDeletions: async () => deletions.answer,
        askForLeftovers: async (paths) => {
          // Notes how many files each question was about: one question about three files leaves
          // [3], and an empty list means that nobody was asked.
          leftovers.asked.push(paths.length);
          return leftovers.answer;
        },
        // Only the id "restored" makes the vault an older copy, so restart("restored") brings the
        // questions about leftovers into play.
        isOlderCopy: () => localStateId === "restored",
        onProgress: () => {},
        routes,
        baseKey: new Uint8Array(32).fill(9),
        before: {
          passedClashes: new StoredPassedClashes(new MemorySyncStateStore(), "v", Date.now),
          // The answers from here on are fixed: null, false, something empty or nothing at all. So
          // no file counts as private, moved or present outside the folder. Only isIgnored looks
          // at its path.
          numberOf: async () => null,
          recallGiven: () => {},
          bring: async () => false,
          joinMoved: async () => false,
          bringBackMoved: () => {},
          agreedOn: async () => null,
          awaitNews: () => {},
          // The folder needs a parent: "Projects/Drafts/a.md" is ignored, "Drafts/a.md" isn't.
          isIgnored: (path) => path.includes("/Drafts/"),
          isMovedBack: async () => false,
          isPrivateAway: async () => false,
          isNotePrivateOutside: async () => false,
          expects: () => false,
          isOutside: async () => false,
          findWritten: async () => null,
          isLooking: () => false,
          underway: () => null,
          isPrivateElsewhere: async () => false,
          isOtherFile: () => false,
          filesOutside: async () => new Map(),
          isLeftOutside: () => false,
          keepShared() {},
          hasFromShare: async () => false,
          hideSuccessor: async () => {},
          isPrivatePlace: () => false,
          isSecret: () => false,
          isBornSecret: () => false,
          placesWith: () => [],
          writtenBeside: () => [],
          asksAbout: () => false,
          takeMark: () => {},
          reveal: async () => {},
          letGo() {},
          followMove: () => {},
        },
        livesElsewhere: () => false,
        onTakenOut() {},
        onSettled() {},
        hurryVault() {},
        vaultSettled: async () => true,
      },
    });
    // This is the constant of this start, not the variable below, so after a restart the earlier
    // shares are stopped at the end as well.
    onTestFinished(() => shares.stop());
    return shares;
  };
  // A restart replaces this variable. The watcher and the functions returned below read it anew at
  // each use, so they reach the latest shares without being set up again.
  let shares = start();
  fs.watch((path) => {
    // Every engine hears of every path, whichever folder it lies in.
    for (const engine of shares.engines()) engine.look([path]);
  });
  const { people, share } = ownerToolsOf(options);
  return {
    ...{ ...vault, olga, people, share, routes, deletions, leftovers },
    // A function, since a list taken once would still hold the old engines after a restart.
    engines: () => shares.engines(),
    health: () => shares.health(),
    refresh: () => shares.refresh(),
    stop: () => shares.stop(),
    /** After a stop. A restored vault has another id. */
    restart(localStateId?: string) {
      // Without an id this is "olga" again, so a plain restart after a restored one is no longer
      // an older copy.
      shares = start(localStateId);
      shares.refresh();
    },
  };
}

/**
 * Keeps full paths as keys: "Projects/a.md" stays, while "Projects.md" and "Private/a.md" drop
 * out.
 */
export const filesIn = (fs: MemoryVaultFs) =>
  Object.fromEntries(Object.entries(fs.texts()).filter(([path]) => path.startsWith("Projects/")));

/** Accepts the one invitation that somebody has, or opens a share that they are in, and keeps the folder in step. */
export async function join(core: TestCore, person: TestAccount, shareSpaceId?: string) {
  // Only the first offer counts. It may be missing when a share's id is given, but without an id
  // the call throws if nobody has invited this person.
  const [offer] = await person.manager.listOffers();
  const fs = new MemoryVaultFs();
  const { setupRef } = shareSpaceId
    ? await person.manager.prepareMembership(shareSpaceId, TEST_ACCOUNT_PASSWORD)
    : await person.manager.prepareOffer(offer!.inviteId, null);
  // This has to come before the metadata is read, which needs both the binding and the folder as
  // established in this file system.
  const { binding } = await person.manager.establishPreparedWorkspace(setupRef, fs);
  const metadata = (await readSharedWorkspaceMetadata(fs, binding))!;
  const source = await openShareSource(optionsOf(core, person, { data: UNCHECKED_SHARING }), {
    binding,
    metadata,
    onOutdated: () => {},
  });
  // Inherits everything from the person's store and adds only apart, which hands back that same
  // store. The store itself stays unchanged.
  const records = Object.assign(Object.create(person.state), { apart: () => person.state });
  const { engine, line } = await source!.open({
    ...{ localStateId: binding.localStateId, records, vault: new PlainVault(fs), handwriting },
    ...{
      // Whoever joins agrees to every deletion and puts off every question about leftovers, so
      // neither holds up a test.
      askForDeletions: async () => "delete" as const,
      askForLeftovers: async () => "later" as const,
      onTakenOut: () => {},
      onProgress: () => {},
      onLine: () => {},
    },
  });
  fs.watch((path) => engine.look([path]));
  onTestFinished(async () => {
    // The line closes first, and the test's end waits until the engine has stopped.
    line.close();
    await engine.stop();
  });
  return fs;
}

/** Somebody leaves, and the folder gets its next key. */
export async function removeForGood(people: OwnerPeople, shareSpaceId: string, address: string): Promise<void> {
  const { members } = await people.load(shareSpaceId);
  await people.removeMember(members.find(({ email }) => email === address)!);
  // The next key may come into use some time after the member is gone, so this asks again until it
  // has. A share at generation 1 is done on reaching 2.
  await expect.poll(async () => (await people.load(shareSpaceId)).keyState.activeGeneration).toBeGreaterThan(1);
}
