/*
 * Keeps, for each path, the server's latest known revision and a hash of the content last
 * exchanged. Changes on the disk go through look and put to the server; frames from the server go
 * through handleServerMessage and take to the disk. The hash tells the two apart, so that what was
 * just received isn't sent back. In a conflict the device puts its own content on top of the
 * server's, and nothing is merged.
 */
import { VAULT_CAPABILITIES } from "../../shared/account/capabilities";
import type { FileRevision, VaultServerFrame } from "../../shared/account/vault-frames";
import { hashOf } from "../../shared/json/digest";
import type { ConflictResolutionRequest } from "../../ui/records/sync/conflict-resolution";
import { isSynced } from "../../ui/records/sync/path-kinds";
import { decodeFilePayload, encodeFilePayload } from "../../ui/sync/safety/payload";
import type { EnginePorts, ModelEngine } from "./engine";

/** The simplest engine that brings files from one device to another. It shows that the model finds what gets lost. */
export class LastOneWins implements ModelEngine {
  /**
   * Revision ids by path: told to the server when subscribing, and named as the parent of the next
   * put.
   */
  private readonly heads = new Map<string, string>();
  /** What this device and the server had last. */
  private readonly hashes = new Map<string, string | null>();
  private isConnected = false;
  private seq = 0;

  constructor(private readonly ports: EnginePorts) {}

  /**
   * While the line is down changes are passed over here; the walk on "file-sync-ok" looks at the
   * files again.
   */
  look(paths: readonly string[]): void {
    // What is under way when the run ends has nobody left to fail for.
    for (const path of paths) if (this.isConnected && isSynced(path)) this.put(path).catch(() => {});
  }

  async buildSubscribe(vaultKey: string) {
    const { vaultId, deviceId } = this.ports;
    const capabilities = Object.values(VAULT_CAPABILITIES);
    const known = Object.fromEntries(this.heads);
    return [{ type: "file-sync-subscribe", vaultId, vaultKey, deviceId, capabilities, known, suppressed: {} } as const];
  }

  /**
   * There is never one to show, since a conflict is settled at once by another put. The two
   * methods below answer accordingly.
   */
  conflicts() {
    return [];
  }

  async inspectConflict() {
    return { state: "cleared" } as const;
  }

  async resolveConflict(request: ConflictResolutionRequest) {
    return { ...request, kind: "no-longer-active" } as const;
  }

  setConnected(isConnected: boolean): void {
    this.isConnected = isConnected;
  }

  async handleServerMessage(frame: VaultServerFrame): Promise<void> {
    switch (frame.type) {
      case "file-sync-catch-up":
        // One after the other, as a later revision may be of the same path, and acknowledged only
        // once all are on the disk.
        for (const revision of frame.revisions) await this.take(revision);
        await this.ports.send({ type: "file-sync-catch-up-ack", vaultId: frame.vaultId, catchUpId: frame.catchUpId });
        break;
      case "file-sync-ok":
        // Files that the catch-up has just written have the noted hash, so put drops them and only
        // what differs goes up.
        for await (const { path, kind } of this.ports.vault.fs.walk()) if (kind === "file") this.look([path]);
        break;
      case "file-revision":
        await this.take(frame.revision);
        break;
      case "file-revision-ack":
        this.heads.set(frame.path, frame.revId);
        break;
      case "file-revision-conflict":
        // The server's revision becomes the parent of the next try. The hash must go as well: put
        // had noted it before sending, and would otherwise take the content for sent and return.
        this.heads.set(frame.path, frame.current!.revId);
        this.hashes.delete(frame.path);
        await this.put(frame.path);
        break;
    }
  }

  private async take(revision: FileRevision): Promise<void> {
    const { path, revId, encryptedContent, encryptedMeta } = revision;
    const { vaultKey, vault } = this.ports;
    const { bytes } = await decodeFilePayload(vaultKey, revision, encryptedContent, encryptedMeta);
    // Noted before the disk is touched, so a look that the write sets off finds the same hash and
    // sends nothing. A deletion is noted as null.
    this.hashes.set(path, bytes && (await hashOf(bytes)));
    if (bytes) await vault.fs.write(path, bytes);
    else await vault.fs.delete(path);
    this.heads.set(path, revId);
  }

  private async put(path: string): Promise<void> {
    const { vaultId, vaultKey, vault, now, randomBytes, send } = this.ports;
    const bytes = await vault.fs.read(path).catch(() => null);
    const hash = bytes && (await hashOf(bytes));
    // Null stands both for a path never heard of and for a deleted one, so a file that is neither
    // here nor known sends nothing.
    if ((this.hashes.get(path) ?? null) === hash) return;
    // Noted before the sealing and sending are awaited; a second look in the meantime doesn't send
    // the same content twice.
    this.hashes.set(path, hash);
    // Read once: the sealed place and the frame have to name the same parent, even if a frame from
    // the server changes the head during the sealing.
    const parentRevId = this.heads.get(path) ?? null;
    const place = { vaultId, path, parentRevId, deleted: bytes === null };
    const sealed = await encodeFilePayload(vaultKey, { place, file: path, bytes, now: now() }, { randomBytes });
    const { encryptedContent, encryptedMeta } = sealed;
    // Counted after the sealing, with nothing awaited before send, so the numbers rise in the
    // order of sending.
    this.seq += 1;
    const clientSeq = this.seq;
    const what = { encryptedContent, encryptedMeta, deleted: place.deleted };
    await send({ type: "file-revision-put", vaultId, path, baseRevId: parentRevId, clientSeq, ...what });
  }
}
