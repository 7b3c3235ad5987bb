/*
 * Publishes a folder of notes from an owner to an account server in this process, lets a member
 * with an empty folder take it in, and then seals and sends the same notes in a plain loop to a
 * second server. `publish` does this for one number of notes and returns the three times;
 * `measure` compares them across sizes. Owner and member run through the same `share` function,
 * one after the other, since the member can only take in what the owner has already sent.
 */
import { createTestCore } from "../../server/test-core";
import { ROOT, TestPerson } from "../../server/test-shares";
import { SHARE_CAPABILITIES } from "../../shared/account/capabilities";
import type { ShareServerFrame, ShareSyncSubscribe } from "../../shared/account/share-frames";
import { createSyncedVault } from "../../ui/sync/runner/open-vault";
import { MemorySyncStateStore } from "../../ui/sync/safety/memory-state-store";
import { createShareFileCodec } from "../../ui/sync/share/file-codec";
import { orWithhold } from "../../ui/sync/share/or-withhold";
import { ShareEndpoint, type ShareEndpointOptions } from "../../ui/sync/share/share-endpoint";
import type { Bench } from "./bench";
import { withBenchVault } from "./vault/bench-vault";
import { exchanged, noteText } from "./vault/synced-device";

const FOLDER = "Shared";
const PLACE = { shareSpaceId: "share-1", rootScopeId: ROOT, keyGeneration: 1 };

/**
 * The first publication of a shared folder, beside a tenth of its notes, and beside the plain work for each. Then its
 * arrival in the empty folder of somebody else.
 */
export default async function measure(bench: Bench): Promise<void> {
  // Its times are dropped: it warms the code up before the two sizes that are compared.
  await publish(bench, 100);
  const tenth = await publish(bench, 500);
  const whole = await publish(bench, 5000);
  // Ten times the notes should take about ten times as long, so a limit of 12 leaves a fifth for
  // growth beyond that.
  bench.row("5,000 notes published, below 12", whole.ours, tenth.ours);
  bench.row("beside sealing and sending each, below 3", whole.ours, whole.plain);
  bench.row("taken in by a member, below 2", whole.theirs, whole.ours);
}

async function publish(bench: Bench, count: number) {
  const times = { ours: 0, plain: 0, theirs: 0 };
  // The text after the second `---` line, so the body without its front matter.
  const body = new TextDecoder().decode(noteText(0)).split("---\n")[2]!;
  const notes = Array.from({ length: count }, (_, index) => ({ path: `${FOLDER}/Note ${index}.md`, body }));
  await withBenchVault(bench, notes, async ({ data, fs }) => {
    // Owner, member and plain loop share this codec, so the member can open what the owner sealed.
    const codec = await createShareFileCodec(new Uint8Array(32).fill(5));

    const server = new Server();
    const share = async (person: TestPerson, options: Pick<ShareEndpointOptions, "role" | "vault" | "admit">) => {
      // The endpoint needs its `send` before the server has given a line, so this starts out doing
      // nothing and is replaced below. The endpoint's callback looks the variable up at each
      // message and so finds the real one.
      let send = (_: string) => {};
      const endpoint = new ShareEndpoint({
        ...{ ...PLACE, ...options, stateScope: "s", codec, deviceId: person.name, state: new MemorySyncStateStore() },
        roots: [{ rootScopeId: ROOT, folder: () => FOLDER }],
        handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
        transfer: { upload: async () => {}, download: async () => new Uint8Array() } as never,
        reconnect() {},
        takesIn: async () => true,
        refusalOfContent: () => null,
        filesShownIn: async () => new Map(),
        isSecretFile: async () => false,
        send: async (message) => {
          const text = message instanceof Uint8Array ? new TextDecoder().decode(message) : JSON.stringify(message);
          // Hands the message over in a later turn, as a network would, so the server never
          // answers while the endpoint is still inside its own call.
          setImmediate(() => send(text));
        },
        onError: (error) => console.error(error),
        now: Date.now,
      });
      const start = performance.now();
      send = server.open(await endpoint.buildSubscribe(person.sessionToken), (frame) => endpoint.receive(frame));
      // Only after `send` has been replaced; what the endpoint sent earlier would be lost.
      endpoint.setConnected(true);
      await exchanged(endpoint);
      // Taken before `stop`, so closing down doesn't count.
      const ms = performance.now() - start;
      await endpoint.stop();
      return ms;
    };
    const admit = (path: string, bytes: Uint8Array) =>
      orWithhold(data.prepareOwnerSharePublication(path, bytes, [FOLDER]));
    times.ours = await share(server.owner, { role: "owner", vault: createSyncedVault(fs, data), admit });
    await withBenchVault(bench, [], async (there) => {
      await there.fs.mkdir(FOLDER);
      const vault = createSyncedVault(there.fs.createBackgroundIoScope!(), there.data);
      times.theirs = await share(server.member, { role: "editor", vault, admit: async () => {} });
      // Runs after the member's time is taken. A missing note makes the whole measurement fail, so
      // a quick but incomplete arrival can't pass as a good result.
      for (const { path } of notes) if (!(await there.fs.stat(path))) throw new Error(`${path} did not arrive.`);
    });

    // A server of its own, so that these first revisions don't meet those the owner has already
    // put.
    const plain = new Server();
    let answered = () => {};
    const begin = performance.now();
    const hello = { type: "share-file-sync-subscribe", ...PLACE, deviceId: "plain", knownHeads: [] } as const;
    const send = plain.open(
      { ...hello, accountSessionToken: plain.owner.sessionToken, capabilities: SHARE_CAPABILITIES },
      ({ type }) => {
        if (type === "share-file-revision-ack") answered();
      },
    );
    // One note at a time: the next is sealed only when the server has acknowledged the last.
    for (const [clientSeq, { path }] of notes.entries()) {
      const parents = { parentRevId: null, mergeParentRevId: null };
      // Paths in a share leave out its folder: `Shared/Note 7.md` becomes `Note 7.md`.
      const relativePath = path.slice(FOLDER.length + 1);
      const { encoded } = await codec.encodeShareRevisionWithMeta({
        ...{ ...PLACE, ...parents, relativePath, fileId: `file-${clientSeq}`, bytes: await fs.read(path) },
      });
      const { deleted: _, ...sealed } = encoded;
      const put = { type: "share-file-revision-put", ...PLACE, clientSeq, baseRevId: null, mergeParentRevId: null };
      await new Promise<void>((resolve) => {
        // Set before sending, so the acknowledgement finds the resolver of this note. Only a frame
        // of that type moves the loop on.
        answered = resolve;
        send(JSON.stringify({ ...put, ...sealed }));
      });
    }
    times.plain = performance.now() - begin;
  });
  return times;
}

/** An account server in this process, with one share of two people. */
class Server {
  private readonly core = createTestCore();
  readonly owner = new TestPerson(this.core, "olga");
  readonly member = new TestPerson(this.core, "max");

  constructor() {
    this.owner.share();
    this.owner.letIn(this.member, "editor");
  }

  /** Gives what sends a message over the new line. */
  open(subscribe: ShareSyncSubscribe, take: (frame: ShareServerFrame) => void): (text: string) => void {
    const send = (frame: ShareServerFrame, onSent?: () => void) => {
      // The frame arrives in a later turn, while `onSent` is called at once, so the server hears
      // that a frame is sent before the other side has it.
      setImmediate(() => take(frame));
      onSent?.();
    };
    const end = this.core.shareLines.open({ send, close: (reason) => console.error(reason) }, subscribe);
    return (text) => end?.receive(JSON.parse(text) as never);
  }
}
