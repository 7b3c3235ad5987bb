/*
 * Connects real sync engines to an account server within one process, with no network between
 * them. Each message is handed over by setImmediate in both directions, so neither side is called
 * from within its own send. A bench connects a device, waits with exchanged until nothing is
 * pending, and may set the server back between measurements.
 */
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { openRecords } from "../../../server/records/database";
import { createTestCore, createTestVault, TEST_VAULT_KEY } from "../../../server/test-core";
import { vaultCredential } from "../../../shared/account/credentials";
import type { VaultServerFrame } from "../../../shared/account/vault-frames";
import type { IVaultFs } from "../../../shared/fs/types";
import type { SyncStateStore } from "../../../ui/records/sync/state-store";
import {
  createVaultEngine,
  type FileSyncEngine,
  type FileSyncEngineOptions,
} from "../../../ui/sync/engine/file-sync-engine";
import { MemorySyncStateStore } from "../../../ui/sync/safety/memory-state-store";

/** An account server in this process, with one vault. */
export class BenchServer {
  /**
   * Replaced when a backup is restored. Engines connected before that keep their line to the old
   * core, so a device has to connect again to meet the restored one.
   */
  private core = createTestCore();
  private readonly vault = createTestVault(this.core);

  /** Gives what sets the server back to how it is now. */
  backUp(): () => void {
    // The records are taken now, not when the returned function runs.
    const records = this.core.database.serialize();
    return () => {
      this.core = createTestCore({ database: openRecords(records), seed: 1 });
    };
  }

  /** The vault on another device. Answers come as soon as this process is free. */
  async connect(
    deviceId: string,
    fs: IVaultFs,
    state: SyncStateStore = new MemorySyncStateStore(),
    options: Partial<FileSyncEngineOptions> = {},
  ): Promise<FileSyncEngine> {
    const { vaultId, sessionToken } = this.vault;
    // The engine needs a way to send before the server's end of the line exists. This holder is
    // filled once the line is open, and what is delivered earlier is dropped.
    const line: { receive?: (frame: never) => void } = {};
    // Handwriting takes their version and transfers carry nothing, so benches measure the exchange
    // of messages. The caller's options come last and replace any of these.
    const engine = createVaultEngine({
      vaultId,
      deviceId,
      vaultKey: TEST_VAULT_KEY,
      vault: new PlainVault(fs),
      state,
      handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
      transfer: { upload: async () => {}, download: async () => new Uint8Array() },
      send: async (message) => {
        // Bytes hold JSON too, so both forms reach the server as parsed objects.
        const text = message instanceof Uint8Array ? new TextDecoder().decode(message) : JSON.stringify(message);
        setImmediate(() => line.receive?.(JSON.parse(text) as never));
      },
      onError: (error) => console.error(error),
      now: Date.now,
      ...options,
    });
    // The first frame opens the line, together with the session token. The others follow in their
    // order, and only then does the engine count as connected.
    const [subscribe, ...more] = await engine.buildSubscribe(vaultCredential(TEST_VAULT_KEY));
    const peer = {
      send: (frame: VaultServerFrame) => void setImmediate(() => engine.handleServerMessage(frame)),
      close: (reason: string) => console.error(reason),
    };
    const end = this.core.lines.open(peer, { ...subscribe!, accountSessionToken: sessionToken });
    line.receive = (frame) => end.receive(frame);
    for (const frame of more) end.receive(frame);
    engine.setConnected(true);
    return engine;
  }
}

/** Once nothing is left to send or to take in. */
export async function exchanged(engine: Pick<FileSyncEngine, "settled" | "progress">): Promise<void> {
  // An engine can be settled while changes still wait, so both counts have to be 0. The pause lets
  // the messages handed to setImmediate arrive before the next look.
  for (;;) {
    await engine.settled();
    const { pendingLocal, pendingRemote } = engine.progress();
    if (pendingLocal + pendingRemote === 0) return;
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

/** A note like those of people: a header, and a page of text. */
export function noteText(index: number): Uint8Array {
  // The same index always gives the same text: note 1 starts with word31 word48. The 120 words of
  // a note all differ, as 997 is prime.
  const words = Array.from({ length: 120 }, (_, word) => `word${(index * 31 + word * 17) % 997}`).join(" ");
  return new TextEncoder().encode(`---\nid: note-${index}\n---\n# Note ${index}\n\n${words}\n`);
}
