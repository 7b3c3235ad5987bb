import { LIFETIMES } from "../../shared/account/limits";
import type { Caller } from "../accounts/accounts";
import { randomText, type World } from "../ports";

/** What may be done at an address that was handed out. */
export interface BlobGrant {
  readonly kind: "upload" | "download";
  readonly stream: number;
  readonly hash: string;
  readonly size: number;
  /** It ends with the session of whoever asked. */
  readonly caller: Caller;
  /** In a share, also with their membership. */
  readonly shareSpaceId?: string;
}

const MAX_GRANTS = 100_000;

/** Addresses at which blobs come and go, without any other sign of who may. They are good for some minutes. */
export class BlobGrants {
  /** In the order in which they end. */
  private readonly grants = new Map<string, BlobGrant & { readonly expiresAt: number }>();

  constructor(
    /** Where people reach the server. */
    private readonly address: string,
    private readonly world: World,
  ) {}

  /** The address for a transfer. */
  grant(grant: BlobGrant): string {
    const now = this.world.now();
    for (const [name, { expiresAt }] of this.grants) {
      if (expiresAt > now && this.grants.size < MAX_GRANTS) break;
      this.grants.delete(name);
    }
    const name = randomText(this.world, 24);
    this.grants.set(name, { ...grant, expiresAt: now + LIFETIMES.blobGrant });
    return `${this.address}/blobs/${name}`;
  }

  /** What the last part of an address stands for. */
  find(name: string, kind: BlobGrant["kind"]): BlobGrant | undefined {
    const grant = this.grants.get(name);
    return grant?.kind === kind && grant.expiresAt > this.world.now() ? grant : undefined;
  }
}
