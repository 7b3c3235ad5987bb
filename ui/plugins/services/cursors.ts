import { bytesToHex } from "@noble/hashes/utils.js";
import { PLUGIN_ERRORS } from "../../records/plugin-api/error-codes";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { PluginHostError } from "../contracts/errors";

/** What a cursor continues: a request of one plug-in's activation, with exactly these parameters. */
export interface PluginCursorBinding {
  readonly ownerKey: string;
  readonly operation: string;
  /** The parameters as a text that is the same for the same ones. */
  readonly requestKey: string;
}

interface CursorRecord extends PluginCursorBinding {
  readonly state: unknown;
  readonly expiresAt: number;
}

export interface PluginCursorOptions {
  readonly now?: () => number;
  readonly ttlMilliseconds?: number;
  readonly quotaPerOwner?: number;
}

const CURSOR_BYTES = 16;

/** Where lists are continued that plug-ins read page by page. A plug-in gets a random text and learns nothing else. */
export class PluginCursorStore {
  private readonly now: () => number;
  private readonly ttl: number;
  private readonly quota: number;
  /** By owner and cursor. What was used last stands last. */
  private readonly owners = new Map<string, Map<string, CursorRecord>>();

  constructor(options: PluginCursorOptions = {}) {
    this.now = options.now ?? Date.now;
    this.ttl = options.ttlMilliseconds ?? PLUGIN_LIMITS.cursorTtlMilliseconds;
    this.quota = options.quotaPerOwner ?? PLUGIN_LIMITS.cursorsPerPluginScope;
  }

  create(binding: PluginCursorBinding, state: unknown): string {
    const now = this.now();
    const cursors = this.owners.get(binding.ownerKey) ?? new Map<string, CursorRecord>();
    this.owners.set(binding.ownerKey, cursors);
    for (const [id, { expiresAt }] of cursors) if (expiresAt <= now) cursors.delete(id);
    for (const id of [...cursors.keys()].slice(0, Math.max(0, cursors.size - this.quota + 1))) cursors.delete(id);
    const id = bytesToHex(crypto.getRandomValues(new Uint8Array(CURSOR_BYTES)));
    cursors.set(id, { ...binding, state, expiresAt: now + this.ttl });
    return id;
  }

  /** The state of a cursor, which lives on from now. */
  read(id: string, binding: PluginCursorBinding): unknown {
    const record = this.require(id, binding);
    if (record.expiresAt <= this.now()) {
      this.owners.get(binding.ownerKey)?.delete(id);
      throw invalidCursor();
    }
    this.put(id, record);
    return record.state;
  }

  update(id: string, binding: PluginCursorBinding, state: unknown): void {
    this.put(id, { ...this.require(id, binding), state });
  }

  delete(id: string, { ownerKey }: Pick<PluginCursorBinding, "ownerKey">): void {
    this.owners.get(ownerKey)?.delete(id);
  }

  clearOwner(ownerKey: string): void {
    this.owners.delete(ownerKey);
  }

  private put(id: string, record: CursorRecord): void {
    const cursors = this.owners.get(record.ownerKey)!;
    cursors.delete(id);
    cursors.set(id, { ...record, expiresAt: this.now() + this.ttl });
  }

  private require(id: string, { ownerKey, operation, requestKey }: PluginCursorBinding): CursorRecord {
    const record = this.owners.get(ownerKey)?.get(id);
    if (record?.operation === operation && record.requestKey === requestKey) return record;
    throw invalidCursor();
  }
}

/** What a plug-in can't tell apart: a cursor that is over, of somebody else, or for another list. */
export function invalidCursor(): PluginHostError {
  return new PluginHostError("cursor-invalid", PLUGIN_ERRORS["cursor-invalid"].message);
}
