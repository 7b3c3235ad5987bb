import { existsSync } from "node:fs";
import { chmod, copyFile, link, mkdir, open, readdir } from "node:fs/promises";
import path from "node:path";
import { normalizeEmail } from "../shared/account/credentials";
import { messageOf } from "../shared/error-message";
import { makeFolder } from "../shared/fs/node/make-folder";
import { filesIn } from "./account-server";
import { Vaults } from "./accounts/vaults";
import { BlobFiles } from "./blobs/blob-files";
import { admissionMail, type SendMail } from "./mail/mail";
import { createRealWorld } from "./ports";
import { AccountRecords } from "./records/account-records";
import { CalendarVaultRecords } from "./records/calendar-vault-records";
import { openRecords, type RecordsDatabase } from "./records/database";
import { InviteRecords } from "./records/invite-records";
import { ShareRecords } from "./records/share-records";
import { SharingKeyRecords } from "./records/sharing-key-records";
import { StreamRecords } from "./records/stream-records";
import { VaultRecords } from "./records/vault-records";
import { SettingsError } from "./settings";
import { Shares } from "./shares/shares";
import { SharingKeys } from "./shares/sharing-keys";

type Command = (folder: string, argument: string, sendMail?: SendMail) => Promise<string>;

/** What whoever runs a server can do beside it, by its name. Each gives what to say in the end. */
export const COMMANDS: Readonly<Record<string, Command>> = {
  /** Deletes an account with everything it has here. Its devices keep their files. */
  remove: async (folder, email) =>
    withRecords(folder, (database) => {
      const accounts = new AccountRecords(database);
      const { userId } = findAccount(accounts, email);
      const [vaults, streams] = [new VaultRecords(database), new StreamRecords(database)];
      accounts.transaction(() => {
        openShares(database).leaveAll(userId);
        new SharingKeyRecords(database).remove(userId);
        for (const { vaultId, streamId } of vaults.vaultsOf(userId)) {
          vaults.removeVault(vaultId);
          streams.disown(streamId);
        }
        accounts.removeAccount(userId);
      });
      return `The account of ${email} is gone.`;
    }),

  /** Lets an account in that waits, and tells its owner. */
  admit: async (folder, address, sendMail) =>
    withRecords(folder, (database) => {
      const accounts = new AccountRecords(database);
      const { userId, email, syncAuthorised } = findAccount(accounts, address);
      accounts.authoriseSync(userId);
      if (syncAuthorised === 0) sendMail?.(admissionMail(email));
      return `${email} may sync now.`;
    }),

  /** Writes a copy from which the server can go on, while it runs. */
  backup: async (folder, target) => {
    if (target === "") throw new SettingsError("Where to? npm run server -- backup <folder>");
    const [from, to] = [filesIn(folder), filesIn(path.resolve(target))];
    // Records first: whatever blob they speak of is there by then.
    await withRecords(folder, async (database) => {
      try {
        makeFolder(path.dirname(to.records), 0o700);
        await createForOwner(to.records);
        database.prepare("VACUUM INTO ?").run(to.records);
      } catch (error) {
        throw new SettingsError(`The backup can't be written: ${messageOf(error)}`);
      }
    });
    if (existsSync(from.key)) await copyFile(from.key, to.key);
    await copyBlobs(from.blobs, to.blobs);
    return `Everything is in ${path.resolve(target)}.`;
  },

  /** To be called after the folder was replaced by an older copy, before the server starts again. */
  restored: async (folder) => {
    const blobs = new BlobFiles(filesIn(folder).blobs);
    return withRecords(folder, async (database) => {
      await takeUpBackup(database, (stream, hash) => blobs.has(stream, hash));
      return "The server can start. Once people have signed in again, devices send what came after the backup.";
    });
  },
};

/** Makes records that were set back ready for a server, whose devices may know what came after them. */
export async function takeUpBackup(
  database: RecordsDatabase,
  hasBlob: (stream: number, hash: string) => Promise<boolean>,
  world = createRealWorld(),
): Promise<void> {
  const streams = new StreamRecords(database);
  streams.liftAllClocks(world.now());
  new CalendarVaultRecords(database).restartFeeds(world.now());
  openShares(database, world).renewAllKeys();
  // Devices that were signed out after the backup, perhaps because they were stolen, would be back.
  new AccountRecords(database).endAllSessions();
  // The files may be older than the records. Whoever has them sends them again.
  for (const { stream, hash } of streams.allBlobs()) {
    if (!(await hasBlob(stream, hash))) streams.forgetBlob(stream, hash);
  }
}

async function withRecords<Result>(
  folder: string,
  work: (database: RecordsDatabase) => Result | Promise<Result>,
): Promise<Result> {
  const { records } = filesIn(folder);
  if (!existsSync(records)) throw new SettingsError(`No server has its records in ${folder}.`);
  const database = openRecords(records);
  try {
    return await work(database);
  } finally {
    database.close();
  }
}

function openShares(database: RecordsDatabase, world = createRealWorld()): Shares {
  const streams = new StreamRecords(database);
  const accounts = new AccountRecords(database);
  return new Shares({
    records: new ShareRecords(database),
    invites: new InviteRecords(database),
    streams,
    vaults: new Vaults({ records: new VaultRecords(database), streams, world }),
    keys: new SharingKeys({ records: new SharingKeyRecords(database), accounts, world, onNewKey: () => {} }),
    world,
    // The server sees by itself that its records have changed.
    onChange: () => {},
  });
}

function findAccount(accounts: AccountRecords, email: string) {
  const account = accounts.byEmail(normalizeEmail(email));
  if (!account) throw new SettingsError(`There is no account of "${email}".`);
  return account;
}

/** An empty file that nobody else may read, for what is written there next. One that is there is left alone. */
async function createForOwner(file: string): Promise<void> {
  const handle = await open(file, "a", 0o600);
  await handle.close();
}

/** Blobs never change, so that a second name for each of them is as good as a copy on the same disk. */
async function copyBlobs(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true, mode: 0o700 });
  // An earlier backup left it open to others, like all that is in it. Some disks know no rights.
  await chmod(to, 0o700).catch(() => {});
  for (const stream of await readdir(from).catch(() => [])) {
    const [source, target] = [path.join(from, stream), path.join(to, stream)];
    await mkdir(target, { recursive: true });
    for (const name of (await readdir(source)).filter((name) => !name.startsWith("."))) {
      const files = [path.join(source, name), path.join(target, name)] as const;
      await link(...files).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== "EEXIST" && error.code !== "ENOENT") return copyFile(...files);
      });
    }
  }
}
