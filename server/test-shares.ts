/*
 * Plays people who share folders, and devices at work on those shares, against the test core in
 * memory. Constructing a person signs them up, verifies the address and registers a sharing key;
 * one person then shares a folder and lets others in, and each connects devices with their own
 * session. Keys and wrappings are made-up bytes, and nothing is encrypted. A rotation takes two
 * calls, and the number that the first returns belongs in the second.
 */
import { createHash } from "node:crypto";
import { SHARE_CAPABILITIES } from "../shared/account/capabilities";
import type { ShareServerFrame, ShareSyncSubscribe } from "../shared/account/share-frames";
import { isShareServerMessage } from "../shared/account/share-frames";
import type {
  InviteeRole,
  ShareKeyEnvelope,
  SharingKeyBundle,
  SharingPublicKey,
} from "../shared/account/share-records";
import type { ServerCore } from "./server-core";
import { createTestVault, type TestCore, TestEnd } from "./test-core";

const base64 = (bytes: number) => Buffer.alloc(bytes, 1).toString("base64");

/** A sharing key as the server sees it. Nobody can open it. */
export function testBundle(name: string, keyVersion = 1): SharingKeyBundle {
  // Name and version make the key, so the same two give the same bundle, and another version gives
  // another fingerprint. The hash is taken of these bytes, not of their base64 text.
  const publicKey = Buffer.from(`the public key ${keyVersion} of ${name}`);
  return {
    formatVersion: 1,
    keyVersion,
    algorithm: "ECDH-P256",
    publicKeyEncoding: "SPKI-DER",
    publicKeySpkiB64: publicKey.toString("base64"),
    fingerprint: createHash("sha256").update(publicKey).digest("hex"),
    encryptedPrivateKey: {
      formatVersion: 1,
      algorithm: "ARGON2ID-AES256GCM",
      plaintextEncoding: "PKCS8-DER",
      kdf: "Argon2id",
      kdfParams: { memMiB: 64, iters: 3, parallelism: 1, version: 19 },
      saltB64: base64(16),
      nonceB64: base64(12),
      ciphertextB64: base64(60),
    },
  };
}

/** The key of a share's generation, as if it was wrapped for somebody. */
export function wrapFor(
  { userId, keyVersion, fingerprint }: Pick<SharingPublicKey, "userId" | "keyVersion" | "fingerprint">,
  shareSpaceId: string,
  generation = 1,
): ShareKeyEnvelope {
  // Names the recipient's key by version and fingerprint, so the key handed in decides whom the
  // envelope fits. The wrapped bytes are the same for everybody.
  return {
    formatVersion: 1,
    algorithm: "P256-HKDF-SHA256-AES256GCM",
    shareSpaceId,
    recipientUserId: userId,
    recipientPublicKeyVersion: keyVersion,
    recipientKeyFingerprint: fingerprint,
    keyGeneration: generation,
    ephemeralPublicKeySpkiB64: base64(91),
    hkdfSaltB64: base64(32),
    nonceB64: base64(12),
    wrappedShareKeyB64: base64(48),
  };
}

export const ROOT = "root-1";
const SHARE = "share-1";

/** Somebody with a vault, a confirmed address and a sharing key. */
export class TestPerson {
  readonly email: string;
  readonly userId: string;
  readonly sessionToken: string;

  constructor(
    /** Another one takes over when the server starts anew. */
    public core: TestCore,
    readonly name: string,
  ) {
    this.email = `${name}@example.org`;
    const { userId, sessionToken } = createTestVault(core, `vault-${name}`, this.email);
    [this.userId, this.sessionToken] = [userId, sessionToken];
    // The token is read from the newest mail to this address, which the sign-up above must have
    // sent. Without one this throws.
    const [, token] = /verify\?token=(\S+)/.exec(core.mails.findLast(({ to }) => to === this.email)!.text)!;
    core.accounts.verifyEmail(token!);
    core.sharingKeys.register(userId, testBundle(name));
  }

  get key(): SharingPublicKey {
    return this.core.sharingKeys.publicKey(this.userId)!;
  }

  /** Shares one folder, or more. */
  share(shareSpaceId = SHARE, encryptedMetadataB64 = "AAAA", roots = [ROOT]): void {
    const { core, userId } = this;
    const ownerWrapping = wrapFor(this.key, shareSpaceId);
    core.shares.create(userId, { shareSpaceId, originVaultId: `vault-${this.name}`, ownerWrapping });
    for (const rootScopeId of roots) {
      core.shares.addRoot(userId, shareSpaceId, {
        rootScopeId,
        encryptedMetadataB64,
        keyGeneration: 1,
        acknowledgeAllMembersGainAccess: false,
      });
    }
  }

  invite(guest: TestPerson, role: InviteeRole, shareSpaceId = SHARE): string {
    // Taken from the share and not assumed to be 1, so that the wrapping names the generation that
    // the share reports now. The guest's key is asked of the guest's core, so both people must be
    // on the same one.
    const { generation } = this.core.shares.own(this.userId, shareSpaceId);
    const wrapping = wrapFor(guest.key, shareSpaceId, generation);
    const invite = {
      inviteeUserId: guest.userId,
      role,
      expiresAt: Number.MAX_SAFE_INTEGER,
      wrapping,
      sealedNote: null,
    };
    return this.core.invitations.create(this.userId, shareSpaceId, invite).inviteId;
  }

  /** Invites somebody, who accepts. */
  letIn(guest: TestPerson, role: InviteeRole): void {
    this.core.invitations.accept(guest.userId, this.invite(guest, role));
  }

  /** Gives a share a new key, but for its files. */
  beginRotation(): number {
    // The number comes from the server, and begin has to repeat it. The commitment is a fixed text
    // that belongs to no key.
    const { nextGeneration } = this.core.rotations.prepare(this.userId, SHARE);
    this.core.rotations.begin(this.userId, SHARE, { nextGeneration, keyCommitment: "a".repeat(64) });
    return nextGeneration;
  }

  completeRotation(keyGeneration: number, encryptedMetadataB64 = "BBBB"): void {
    // Looks up the members now, so whoever joined since the rotation began gets a wrapping too.
    // Metadata is given for one root, which fits a share made with the default roots.
    const keys = this.core.shares
      .members(this.userId, SHARE)
      .map(({ userId }) => this.core.sharingKeys.publicKey(userId)!);
    this.core.rotations.complete(this.userId, SHARE, {
      keyGeneration,
      memberWrappings: keys.map((key) => wrapFor(key, SHARE, keyGeneration)),
      rootMetadata: [{ rootScopeId: ROOT, encryptedMetadataB64 }],
    });
  }

  /**
   * Subscribes with generation 1 unless told otherwise, so after a rotation the new number has to
   * be given.
   */
  connect(subscribe: Partial<ShareSyncSubscribe> = {}): TestShareDevice {
    return new TestShareDevice(this.core, {
      type: "share-file-sync-subscribe",
      shareSpaceId: SHARE,
      keyGeneration: 1,
      accountSessionToken: this.sessionToken,
      deviceId: "device",
      capabilities: SHARE_CAPABILITIES,
      knownHeads: [],
      ...subscribe,
    });
  }
}

/** A device at work on a share. Whatever the server says to it is looked at as clients do. */
export class TestShareDevice extends TestEnd<ShareServerFrame> {
  private seq = 0;

  constructor(
    core: ServerCore,
    readonly subscribe: ShareSyncSubscribe,
  ) {
    super((peer) =>
      core.shareLines.open(
        {
          ...peer,
          // Checks a frame before it is kept, and throws into the server code that sent it. Close
          // is passed on unchanged by the spread above.
          send: (frame, onSent) => {
            if (!isShareServerMessage(frame)) throw new Error(`No client takes ${JSON.stringify(frame)}`);
            peer.send(frame, onSent);
          },
        },
        subscribe,
      ),
    );
  }

  /** The answer to a frame about a file, which tells nobody but the server what is in it. */
  ask(type: string, pathToken: string, more: object = {}): ShareServerFrame {
    // The generation stays the one this device subscribed with, even when the share has since got
    // a new key; more can replace it. The type is put together, so revision-put becomes
    // share-file-revision-put.
    const { shareSpaceId, keyGeneration } = this.subscribe;
    const file = { shareSpaceId, keyGeneration, rootScopeId: ROOT, pathToken, clientSeq: ++this.seq };
    return this.send({ type: `share-file-${type}`, ...file, ...more })[0]!;
  }

  askForHead(pathToken: string): ShareServerFrame {
    const { shareSpaceId, keyGeneration } = this.subscribe;
    const addresses = [{ shareSpaceId, rootScopeId: ROOT, pathToken }];
    const request = { shareSpaceId, keyGeneration, clientSeq: ++this.seq, addresses };
    return this.send({ type: "share-file-heads-get", ...request })[0]!;
  }

  put(pathToken: string, baseRevId: string | null, text: string, more: object = {}): ShareServerFrame {
    // The content is plain text in base64, which is why files can read it back.
    const sealed = { encryptedContent: Buffer.from(text).toString("base64"), encryptedMeta: "AAAA" };
    return this.ask("revision-put", pathToken, { baseRevId, mergeParentRevId: null, ...sealed, ...more });
  }

  /** The id of a revision that the server takes. */
  store(pathToken: string, baseRevId: string | null, text: string): string {
    const answer = this.put(pathToken, baseRevId, text);
    if (answer.type !== "share-file-revision-ack") throw new Error(`The server answered ${JSON.stringify(answer)}`);
    return answer.revId;
  }

  /** What the files hold that came to it so far. */
  get files(): Readonly<Record<string, string | null>> {
    // Goes through the frames in order, so a later revision of a path replaces an earlier one: a
    // catch-up with "one" and then a revision with "two" leave "two". A revision without content
    // stays in the result as null. Acks are passed over, so the device's own writes don't show
    // through them.
    const revisions = this.frames.flatMap((frame) => {
      if (frame.type === "share-file-sync-catch-up") return frame.revisions;
      return frame.type === "share-file-revision" ? [frame.revision] : [];
    });
    return Object.fromEntries(
      revisions.map(({ pathToken, encryptedContent }) => [
        pathToken,
        encryptedContent === null ? null : Buffer.from(encryptedContent, "base64").toString(),
      ]),
    );
  }
}
