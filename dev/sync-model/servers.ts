/*
 * Runs the server's core over records and blobs in memory and hands its answers straight to the
 * callbacks of whoever subscribes. A subscribe frame opens a line, answers pass through a wrapper
 * that counts acknowledgements, and blobs go in and out by the grant named in their address. All
 * state hangs on one core, which going back to a backup replaces as a whole. The vault and share
 * variants therefore log their people in again afterwards and open later lines with the new
 * session tokens.
 */
import { Readable } from "node:stream";
import { takeUpBackup } from "../../server/commands";
import { openRecords } from "../../server/records/database";
import { toShareRevision } from "../../server/sync/share-frames";
import type { ShareLine } from "../../server/sync/share-line";
import { toFileRevision } from "../../server/sync/vault-frames";
import type { VaultLine } from "../../server/sync/vault-line";
import { createTestCore, createTestVault, MemoryBlobs, TEST_PASSWORD, TEST_VAULT_KEY } from "../../server/test-core";
import { TestPerson } from "../../server/test-shares";
import { vaultCredential } from "../../shared/account/credentials";
import { revisionId } from "../../shared/account/revision-names";
import type { ShareServerFrame, ShareSyncSubscribe } from "../../shared/account/share-frames";
import type { FileSyncSubscribe, VaultServerFrame } from "../../shared/account/vault-frames";
import type { ClientFrame, LineEnd, ModelServer, ServerFrame, SubscribeFrame } from "./engine";

/** The server's own rules over records in memory. */
class CoreServer {
  /**
   * Counts the acknowledgements handed out, for vault lines and share lines together. Going back
   * to a backup does not lower it.
   */
  taken = 0;
  readonly credential = vaultCredential(TEST_VAULT_KEY);
  private blobs = new MemoryBlobs();
  protected core = createTestCore({ blobs: this.blobs });
  private backup: { readonly records: Buffer; readonly blobs: MemoryBlobs } | null = null;
  /**
   * Numbers the restorations. Both the moment given to the restored records and the seed of the
   * new core come from it.
   */
  private restored = 0;
  private repeated = 0;
  private readonly vaultLines: VaultLine[] = [];
  protected readonly shareLines: ShareLine[] = [];

  backUp(): void {
    // The serialized records are a snapshot that later writes to the database don't change. A
    // second call replaces the first backup.
    this.backup = { records: this.core.database.serialize(), blobs: new MemoryBlobs(this.blobs.blobs) };
  }

  /**
   * Gives false when nothing was backed up. The backup is kept, so the same state can come back
   * several times.
   */
  async setBack(): Promise<boolean> {
    if (!this.backup) return false;
    // Taken before the core is replaced, because its values are copied into the new core at the
    // end. A server that was full stays full.
    const { fate } = this.core;
    const database = openRecords(this.backup.records);
    const blobs = new MemoryBlobs(this.backup.blobs.blobs);
    this.restored += 1;
    // The first restoration happens at 86,400,000 ms, the second at 172,800,000 ms, so no two
    // share a moment.
    const now = () => this.restored * DAY;
    // Has to ask the restored blobs, since the field still holds the old ones at this point.
    const hasBlob = async (stream: number, hash: string) => (await blobs.read(stream, hash)) !== null;
    await takeUpBackup(database, hasBlob, { ...this.core.world, now });
    // Blobs and core change only once the backup is taken up. Until then, or if that throws, the
    // server goes on with the old pair.
    this.blobs = blobs;
    this.core = createTestCore({ database, blobs, seed: this.restored });
    Object.assign(this.core.fate, fate);
    return true;
  }

  /** A server that lies: it stores an old revision as a new one, and gives it to everybody. */
  repeat(random: () => number): string {
    const { database, streams, world } = this.core;
    const replaced = database
      .prepare<[], { stream: number; clock: number }>(
        `SELECT stream_id AS stream, clock FROM revisions
          WHERE NOT EXISTS (SELECT 1 FROM heads WHERE stream_id = revisions.stream_id AND clock = revisions.clock)`,
      )
      .all();
    // With four replaced revisions, a draw of 0.6 picks index 2. With none, the index is 0 and
    // finds nothing, which ends the method before it changes anything.
    const one = replaced[Math.floor(random() * replaced.length)];
    if (!one) return "nothing";
    const { stream } = one;
    const { contentId, ...old } = streams.revision(stream, one.clock)!;
    this.repeated += 1;
    // The counter keeps the names apart, and the padding brings them to 16 characters: the first
    // is "repeated1" and seven underscores.
    const name = `repeated${this.repeated}`.padEnd(16, "_");
    // Everything but the time is carried over from the old revision. The content is passed as an
    // object around its id, or as null where there was none.
    const again = { ...old, content: contentId === null ? null : { contentId }, createdAt: world.now() };
    // Appended on top of the current head of the same address. The id contains the clock, which is
    // known only inside the append, hence the callback.
    const revision = streams.append(
      stream,
      { ...again, repeatHash: Buffer.from(name) },
      streams.head(stream, old.address),
      (clock) => revisionId(clock, name),
    );
    // Open lines are told directly, each in the frame of its own kind: vault lines here, share
    // lines below with the key generation they were opened for.
    for (const line of this.vaultLines.filter((other) => other.stream === stream)) {
      const { vaultId } = line.vault;
      line.tell({ type: "file-revision", vaultId, revision: toFileRevision(streams, vaultId, revision) });
    }
    for (const line of this.shareLines.filter((other) => other.stream === stream)) {
      const { shareSpaceId, keyGeneration } = line.share;
      const scope = { shareSpaceId, keyGeneration };
      line.tell({ type: "share-file-revision", ...scope, revision: toShareRevision(streams, scope, revision) });
    }
    return `${revision.address} ${revision.revId}`;
  }

  protected openVaultLine(
    frame: FileSyncSubscribe,
    accountSessionToken: string,
    take: (frame: VaultServerFrame) => void,
    close: (reason: string) => void,
  ): LineEnd {
    const send = (answer: VaultServerFrame) => {
      if (answer.type === "file-revision-ack" || answer.type === "file-revision-rename-ack") this.taken += 1;
      take(answer);
    };
    // The token is set after the frame is spread, so it wins over any field of that name in the
    // frame.
    const line = this.core.lines.open({ send, close }, { ...frame, accountSessionToken });
    this.vaultLines.push(line);
    return line;
  }

  setFull(isFull: boolean): void {
    // It remembers for a while how much there was.
    this.core.fate.now += 2000;
    // 1024 ** 3 is 1,073,741,824 bytes. Otherwise the free space is so large that it sets no
    // practical limit.
    this.core.fate.freeBytes = isFull ? LAST_ROOM : Number.MAX_SAFE_INTEGER;
  }

  /**
   * The address must end in the name of an upload grant, which decides the stream, hash and size.
   */
  async takeBlob(address: string, bytes: Uint8Array): Promise<void> {
    const { grants, blobs, streams, world } = this.core;
    const { stream, hash, size } = grants.find(nameIn(address), "upload")!;
    await blobs.write(stream, hash, size, Readable.from([bytes]));
    // Recorded only after the bytes are written, so a failed write leaves no record of a blob.
    streams.addBlob(stream, hash, size, world.now());
  }

  async giveBlob(address: string): Promise<Uint8Array> {
    const { grants, blobs } = this.core;
    const { stream, hash } = grants.find(nameIn(address), "download")!;
    const parts: Buffer[] = [];
    for await (const part of (await blobs.read(stream, hash))!.bytes) parts.push(part as Buffer);
    return Buffer.concat(parts);
  }
}

const DAY = 24 * 3600_000;

/** What the server leaves free for moves and deletions, and no more. */
const LAST_ROOM = 1024 ** 3;

/**
 * "a/b/c" gives "c". Without a slash lastIndexOf is -1, so the slice starts at 0 and the whole
 * text is the name.
 */
function nameIn(address: string): string {
  return address.slice(address.lastIndexOf("/") + 1);
}

/** Of every shared folder here. */
export const SHARE = "share-1";

/** One person's vault. */
export class VaultServer extends CoreServer implements ModelServer {
  private vault = createTestVault(this.core);

  get vaultId(): string {
    return this.vault.vaultId;
  }

  override async setBack(): Promise<boolean> {
    if (!(await super.setBack())) return false;
    const { sessionToken } = this.core.accounts.login({ email: "anna@example.org", password: TEST_PASSWORD }, "again");
    // The restored core needs a session of its own. The rest of the vault, with its id, stays as
    // it was.
    this.vault = { ...this.vault, sessionToken };
    return true;
  }

  ownerOf(): string {
    return "anna";
  }

  open(frame: SubscribeFrame, take: (frame: VaultServerFrame) => void, close: (reason: string) => void): LineEnd {
    if (frame.type !== "file-sync-subscribe") throw new Error(`This is no line of a vault: ${frame.type}`);
    return this.openVaultLine(frame, this.vault.sessionToken, take, close);
  }
}

/** A folder that somebody shares with others. */
export class ShareServer extends CoreServer implements ModelServer {
  private readonly people: TestPerson[];
  /**
   * Indexed by the last digit of a device's id. A name may stand here several times, once for each
   * device of that person.
   */
  private readonly names: string[];
  private readonly tokens = new Map<TestPerson, string>();
  /**
   * Remembered by device so that the roles can be set again after a restoration.
   */
  private readonly readers = new Map<string, boolean>();

  /** Whose each device is; the first is the owner's. */
  constructor(names: readonly string[], roots?: string[]) {
    super();
    this.names = [...names];
    // One person for each distinct name, in order of first appearance: "anna", "ben", "anna" makes
    // two people, with anna as the owner.
    this.people = [...new Set(names)].map((name) => new TestPerson(this.core, name));
    const [owner, ...guests] = this.people;
    owner!.share(SHARE, undefined, roots);
    for (const guest of guests) owner!.letIn(guest, "editor");
  }

  get vaultId(): string {
    return `vault-${this.names[0]}`;
  }

  override async setBack(): Promise<boolean> {
    if (!(await super.setBack())) return false;
    for (const person of this.people) {
      // Each person holds a reference to the core and has to be moved to the new one, or they
      // would go on acting on the replaced records.
      person.core = this.core;
      const { sessionToken } = this.core.accounts.login({ email: person.email, password: TEST_PASSWORD }, "again");
      this.tokens.set(person, sessionToken);
    }
    // The owner looks whom they share with, as the manual says.
    for (const [device, isReader] of this.readers) this.setReader(device, isReader);
    return true;
  }

  /** The number of the key that the share has. */
  get activeGeneration(): number {
    return this.core.shares.own(this.people[0]!.userId, SHARE).generation;
  }

  /** Has the owner's device give the share its next key. Gives that key's number. */
  beginRotation(): number {
    return this.people[0]!.beginRotation();
  }

  /** Lets everybody write again until the owner's device goes on. */
  dropRotation(): void {
    this.core.shares.change(SHARE, () => this.core.shares.requireNewKey(SHARE));
  }

  completeRotation(keyGeneration: number): void {
    this.people[0]!.completeRotation(keyGeneration);
  }

  /** A device may have a line of the vault, too, and one for each key of the share. Their first frames come later. */
  open(first: SubscribeFrame, take: (frame: ServerFrame) => void, close: (reason: string) => void): LineEnd {
    // Keyed by key generation, with 0 for frames that carry none. A device with a vault line and
    // share lines for keys 1 and 2 has the entries 0, 1 and 2.
    const lines = new Map<number, LineEnd>();
    // Routes each frame to the line of its key. A frame that finds no line and is no subscription
    // is dropped.
    const receive = (frame: ClientFrame) => {
      const name = "keyGeneration" in frame ? frame.keyGeneration : 0;
      const line = lines.get(name);
      // Whoever has filled the share under its next key begins anew with it.
      if (frame.type === "share-file-sync-subscribe") line?.leave();
      else if (line) return line.receive(frame);
      if (frame.type === "file-sync-subscribe") {
        lines.set(name, this.openVaultLine(frame, this.tokenOf(frame.deviceId), take, close));
      } else if (frame.type === "share-file-sync-subscribe") {
        // A changed key ends only this one line, and the device learns both numbers, such as 1
        // requested and 2 active. Any other reason closes the whole connection.
        const opened = this.openShare(frame, take, (reason) => {
          if (reason !== "key_changed") return close(reason);
          lines.delete(name);
          const generations = { requestedKeyGeneration: name, activeKeyGeneration: this.activeGeneration };
          const about = { shareSpaceId: SHARE, operation: "subscribe", clientSeq: null } as const;
          take({ type: "share-file-key-generation-mismatch", ...about, ...generations });
        });
        // Opening may give no line. Then nothing is kept, and the device has to subscribe again
        // for this key.
        if (opened) lines.set(name, opened);
      }
    };
    receive(first);
    return {
      receive,
      leave() {
        for (const line of lines.values()) line.leave();
      },
    };
  }

  private openShare(
    frame: ShareSyncSubscribe,
    take: (frame: ShareServerFrame) => void,
    close: (reason: string) => void,
  ) {
    // A frame counts as sent as soon as the receiver's callback has returned, so onSent runs right
    // after it.
    const send = (answer: ShareServerFrame, onSent?: () => void) => {
      if (answer.type === "share-file-revision-ack") this.taken += 1;
      take(answer);
      onSent?.();
    };
    const accountSessionToken = this.tokenOf(frame.deviceId);
    const line = this.core.shareLines.open({ send, close }, { ...frame, accountSessionToken });
    if (line) this.shareLines.push(line);
    return line;
  }

  /** Whether a device belongs to whoever shares the folder. */
  isOfOwner(device: string): boolean {
    return this.ownerOf(device) === this.names[0];
  }

  ownerOf(device: string): string {
    // An id that ends in 2 belongs to names[2], so one digit allows for ten devices at most.
    return this.names[Number(device.slice(-1))]!;
  }

  welcome(device: string, person: string): void {
    // The device changes hands first. Somebody who already takes part only gains a device, while a
    // new person is also let in as an editor.
    this.names[Number(device.slice(-1))] = person;
    if (this.people.some(({ name }) => name === person)) return;
    const guest = new TestPerson(this.core, person);
    this.people.push(guest);
    this.people[0]!.letIn(guest, "editor");
  }

  setReader(device: string, isReader: boolean): void {
    // Setting a key that is already there adds no entry, so the restoration can call this while it
    // walks through the same map.
    this.readers.set(device, isReader);
    const [owner] = this.people;
    const person = this.people.find(({ name }) => name === this.ownerOf(device))!;
    // The role belongs to the person, so it changes for all their devices. The owner's role is
    // never touched.
    if (person !== owner) {
      this.core.shares.setRole(owner!.userId, SHARE, person.userId, isReader ? "viewer" : "editor");
    }
  }

  private tokenOf(deviceId: string): string {
    const owner = this.ownerOf(deviceId);
    const person = this.people.find(({ name }) => name === owner)!;
    // After a restoration the newer token counts. Before one the map is empty, and the person's
    // first session is used.
    return this.tokens.get(person) ?? person.sessionToken;
  }
}
