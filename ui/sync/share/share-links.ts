import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { ShareFileRevision, ShareFileScope, ShareServerFrame } from "../../../shared/account/share-frames";
import { SHARE_LINK_BINDINGS_PATH } from "../../vault/data-layer/vault-files";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import type { ShareFileCodec } from "./file-codec";
import type { ShareQuestionToAsk } from "./share-remote";

export interface ShareLinksOptions {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
  /** The folder beside whose files the server keeps it. */
  readonly rootScopeId: string;
  readonly codec: ShareFileCodec;
  /** What members may know of links. Only the owner tells it. */
  describeLinks?(): Promise<Uint8Array>;
  /** Takes in what the owner tells. */
  takeLinks?(bytes: Uint8Array): Promise<void>;
  ask(question: ShareQuestionToAsk): Promise<ShareServerFrame>;
}

/** Other devices of the owner may tell it at the same time. */
const MAX_TRIES = 3;

/**
 * Where the links of a share's notes lead. Its server keeps that like a file, which lies in no folder: the owner makes it
 * of what the vault knows, and members have it for themselves.
 */
export class ShareLinks {
  private running: Promise<void> | null = null;
  private isOutdated = false;
  /** What the members were told last, over this line. */
  private told: Uint8Array | null = null;

  constructor(private readonly options: ShareLinksOptions) {}

  /** Brings both ends together. What changes meanwhile is brought after it. */
  refresh(): Promise<void> {
    this.isOutdated = true;
    this.running ??= this.run().finally(() => {
      this.running = null;
    });
    return this.running;
  }

  /** Others may have told something else meanwhile. */
  lineLost(): void {
    this.told = null;
  }

  private async run(): Promise<void> {
    const { describeLinks, takeLinks } = this.options;
    while (this.isOutdated) {
      this.isOutdated = false;
      const bytes = await describeLinks?.();
      if (bytes) await this.tell(bytes);
      else if (takeLinks) await this.hear(takeLinks);
    }
  }

  private async tell(bytes: Uint8Array): Promise<void> {
    if (this.told && sameBytes(this.told, bytes)) return;
    let head = await this.head();
    for (let tries = 0; tries < MAX_TRIES; tries += 1) {
      const known = head && (await this.read(head).catch(() => null));
      const answer = known && sameBytes(known, bytes) ? null : await this.put(bytes, head?.revId ?? null);
      if (answer?.type === "share-file-revision-conflict") {
        head = answer.current;
        continue;
      }
      if (answer) expectType(answer, "share-file-revision-ack");
      this.told = bytes;
      return;
    }
  }

  private async hear(take: (bytes: Uint8Array) => Promise<void>): Promise<void> {
    const head = await this.head();
    // Members could write there, too.
    const bytes = head?.authorRole === "owner" ? await this.read(head) : null;
    if (bytes) await take(bytes);
  }

  private async head(): Promise<ShareFileRevision | null> {
    const { keyGeneration, ...address } = await this.scope();
    const { shareSpaceId } = address;
    const answer = await this.options.ask({
      ...{ type: "share-file-heads-get", shareSpaceId, keyGeneration, addresses: [address] },
    });
    expectType(answer, "share-file-head");
    return answer.type === "share-file-head" ? answer.revision : null;
  }

  private async read(revision: ShareFileRevision): Promise<Uint8Array | null> {
    if (revision.blobRef !== null) return null;
    return (await this.options.codec.decodeShareRevision(revision)).bytes;
  }

  private async put(bytes: Uint8Array, baseRevId: string | null): Promise<ShareServerFrame> {
    const { codec, ask, shareSpaceId, rootScopeId, keyGeneration } = this.options;
    const scope = await this.scope();
    const { encoded } = await codec.encodeShareRevisionWithMeta({
      ...{ shareSpaceId, rootScopeId, keyGeneration, parentRevId: baseRevId, mergeParentRevId: null },
      ...{ relativePath: SHARE_LINK_BINDINGS_PATH, bytes },
    });
    const { encryptedMeta, encryptedContent } = encoded;
    if (encryptedContent!.length > ACCOUNT_LIMITS.maxShareContentLength) {
      throw new Error("There are too many links to tell the members of the shared folder.");
    }
    return ask({
      ...{ type: "share-file-revision-put", ...scope, baseRevId, mergeParentRevId: null },
      ...{ encryptedMeta, encryptedContent: encryptedContent! },
    });
  }

  private async scope(): Promise<ShareFileScope> {
    const { shareSpaceId, rootScopeId, keyGeneration, codec } = this.options;
    const pathToken = await codec.pathTokenFor(SHARE_LINK_BINDINGS_PATH, rootScopeId);
    return { shareSpaceId, rootScopeId, keyGeneration, pathToken };
  }
}

function expectType({ type }: ShareServerFrame, expected: ShareServerFrame["type"]): void {
  if (type !== expected) throw new Error(`The server gave ${type} for ${expected}.`);
}
