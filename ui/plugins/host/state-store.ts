/*
 * Keeps the records of plug-ins, sorted by vault, as one JSON text under a single storage key.
 * Reads go through `read`, which parses the text again only when it differs from the last one
 * seen. Changes to a record go through `change`, which copies the maps, applies the caller's
 * function, passes the result through `readStateRecord` and saves the whole document. The switch
 * for live plug-ins has a key of its own and shares nothing with the records.
 */
import { asPlainObject, compareText, isPlainObject } from "../../../shared/json/values";
import { isSha256Revision } from "../../records/plugin-api/text-rules";
import { PluginHostError } from "../contracts/errors";
import type { ActiveSnapshot } from "../contracts/inventory";
import {
  type ApprovedIdentity,
  DEFAULT_RECORD,
  isSignatureOf,
  MAX_RETRIES,
  type PluginApproval,
  type PluginFailure,
  type PluginStateRecord,
  readActiveSnapshot,
  readFailure,
  readStateRecord,
} from "./state-records";

const STORAGE_KEY = "quimbel.plugin-state";
const LIVE_KEY = "quimbel.plugin-updates";
const DOCUMENT_VERSION = 1;
const MAX_SCOPES = 64;
const MAX_SCOPE_CHARACTERS = 512;
const MAX_PLUGINS = 256;
const MAX_ID_CHARACTERS = 64;

/** Plug-ins by their id, for each vault. Any text can be an id, "constructor" too. */
type Scopes = Map<string, Map<string, PluginStateRecord>>;

/** What a check of a signed package found. */
export interface SignedPackage {
  readonly status: string;
  readonly publisherId: string;
  readonly publisherName: string;
  readonly keyId: string;
  readonly packageId: string;
  readonly packageDigest: string;
  readonly version: string;
  readonly runtime: string;
  readonly archiveDigest: string;
}

export interface PluginStateStoreOptions {
  readonly store?: Pick<Storage, "getItem" | "setItem">;
  readonly now?: () => number;
}

/**
 * What somebody decided on this device about each package, by vault. It is read anew before every use, since another
 * window decides too; and a decision that can't be saved is an error, or what was turned off would run again.
 */
export class PluginStateStore {
  private readonly store: Pick<Storage, "getItem" | "setItem">;
  private readonly now: () => number;
  /**
   * The last text read, with what was parsed from it. `save` leaves it alone: the next `read`
   * finds a different text and parses that.
   */
  private known: { readonly text: string | null; readonly scopes: Scopes } | null = null;

  constructor({ store = localStorage, now = Date.now }: PluginStateStoreOptions = {}) {
    this.store = store;
    this.now = now;
  }

  get(scope: string, pluginId: string): PluginStateRecord {
    return this.read().get(scope)?.get(pluginId) ?? DEFAULT_RECORD;
  }

  list(scope: string): ReadonlyMap<string, PluginStateRecord> {
    // This is the parsed map itself. `change` works on copies, so a list handed out earlier keeps
    // its contents.
    return this.read().get(scope) ?? new Map();
  }

  setEnabled(scope: string, pluginId: string, enabled: boolean): PluginStateRecord {
    return this.change(scope, pluginId, (record) => {
      // Turning on keeps a recorded failure, turning off forgets it. Whatever isn't exactly true
      // turns the plug-in off.
      if (enabled === true) return { ...record, enabled: true };
      const { failure: _failure, ...rest } = record;
      return { ...rest, enabled: false };
    });
  }

  approve(scope: string, identity: ApprovedIdentity): PluginApproval {
    return this.keepApproval(scope, { kind: "native-exact", ...this.approved(identity) });
  }

  approveSigned(scope: string, identity: ApprovedIdentity, signed: SignedPackage): PluginApproval {
    const { pluginId, runtime, version, digest } = identity;
    const { publisherId, publisherName, keyId: publisherKeyId, packageId, archiveDigest } = signed;
    const signature = { publisherId, publisherName, publisherKeyId, packageId, archiveDigest };
    // The signature has to speak of the very package being approved. With an identity of version
    // 1.0.1 and a signed version 1.0.0 this is false and nothing is saved, even if the digests
    // agree.
    const isThisPackage =
      runtime !== "live-sandboxed" &&
      isSha256Revision(digest) &&
      signed.status === "verified" &&
      isSignatureOf(pluginId, signature) &&
      signed.packageDigest === digest &&
      signed.version === version &&
      signed.runtime === runtime;
    if (!isThisPackage) {
      throw new PluginHostError("signed-approval-invalid", "Verified signed package identity is invalid.");
    }
    return this.keepApproval(scope, { kind: "package-signed-exact", ...this.approved(identity), ...signature });
  }

  private approved({ pluginId, runtime, version, digest, permissions }: ApprovedIdentity) {
    // The permissions are copied, so a caller who changes their list later doesn't change the
    // approval.
    return { pluginId, runtime, version, digest, permissions: [...permissions], approvedAt: this.now() };
  }

  private keepApproval(scope: string, approval: PluginApproval): PluginApproval {
    // A new approval drops the old failure and passes on `enabled` and the retry count as they
    // were. The caller gets the approval as `readStateRecord` gave it back, not the one passed in.
    const record = this.change(scope, approval.pluginId, ({ failure: _failure, ...rest }) => ({ ...rest, approval }));
    return record.approval!;
  }

  clearApproval(scope: string, pluginId: string): void {
    this.changeKnown(scope, pluginId, ({ approval: _approval, ...rest }) => rest);
  }

  recordFailure(scope: string, pluginId: string, failure: Partial<PluginFailure>): PluginFailure {
    const record = this.change(scope, pluginId, (current) => {
      const { retryCount } = current;
      // The time and the retry count come after the spread, so they win over any that the caller
      // sent along.
      return { ...current, failure: readFailure({ ...failure, at: this.now(), retry: retryCount }, retryCount) };
    });
    return record.failure!;
  }

  /** Forgets a failure, so that the plug-in is tried again. */
  retry(scope: string, pluginId: string): PluginStateRecord {
    return this.change(scope, pluginId, ({ failure: _failure, ...rest }) => {
      // The count goes up by one and stops at MAX_RETRIES. It stays in the record, so a failure
      // recorded afterwards is given the new count.
      return { ...rest, retryCount: Math.min(rest.retryCount + 1, MAX_RETRIES) };
    });
  }

  setActiveSnapshot(scope: string, pluginId: string, snapshot: ActiveSnapshot): ActiveSnapshot {
    const activeSnapshot = readActiveSnapshot({ ...snapshot })!;
    return this.change(scope, pluginId, (record) => ({ ...record, activeSnapshot })).activeSnapshot!;
  }

  clearActiveSnapshot(scope: string, pluginId: string): void {
    this.changeKnown(scope, pluginId, ({ activeSnapshot: _snapshot, ...rest }) => rest);
  }

  private changeKnown(scope: string, pluginId: string, change: (record: PluginStateRecord) => PluginStateRecord): void {
    // Without this check, clearing something of an unknown plug-in would store a record for it,
    // and could push out another vault.
    if (this.read().get(scope)?.has(pluginId)) this.change(scope, pluginId, change);
  }

  private change(
    scope: string,
    pluginId: string,
    change: (record: PluginStateRecord) => PluginStateRecord,
  ): PluginStateRecord {
    // Both levels are copied before anything is set. If the save fails, the cached maps still
    // match the text they were parsed from.
    const scopes: Scopes = new Map(this.read());
    const plugins = new Map(scopes.get(scope));
    // Only a new id can meet the limit: with 256 kept, a 257th throws, while a change to one of
    // the 256 goes through.
    if (!plugins.has(pluginId) && plugins.size >= MAX_PLUGINS) {
      throw new PluginHostError("state-capacity", "Plugin state capacity reached.");
    }
    // A 65th vault takes the place of the one that comes first in the order of `compareText`,
    // whose records all go with it. Age plays no part.
    if (!scopes.has(scope) && scopes.size >= MAX_SCOPES) scopes.delete([...scopes.keys()].sort(compareText)[0]!);
    const record = readStateRecord(pluginId, change(plugins.get(pluginId) ?? DEFAULT_RECORD));
    scopes.set(scope, plugins.set(pluginId, record));
    this.save(scopes);
    return record;
  }

  /**
   * Since when live plug-ins are off on this device; null while they may run. What is approved later runs all the same:
   * whoever makes a plug-in here wants it here.
   */
  get liveOffSince(): number | null {
    const text = this.readText(LIVE_KEY);
    // Nothing stored, storage that can't be read and text that is no number all give 0, so live
    // plug-ins count as off until "on" is saved. A stored "1700" gives 1700.
    return text === "on" ? null : Number(text) || 0;
  }

  setAllowsLive(isAllowed: boolean): void {
    this.saveText(LIVE_KEY, isAllowed ? "on" : String(this.now()));
  }

  /** Without storage nothing is enabled and nothing approved. */
  private readText(key: string): string | null {
    try {
      return this.store.getItem(key);
    } catch {
      return null;
    }
  }

  private read(): Scopes {
    const text = this.readText(STORAGE_KEY);
    if (this.known?.text !== text || !this.known) this.known = { text, scopes: readScopes(text) };
    return this.known.scopes;
  }

  private save(scopes: Scopes): void {
    // `Object.fromEntries` makes own properties, so even an id such as "__proto__" is written like
    // the others.
    const entries = [...scopes].map(([scope, plugins]) => [scope, { plugins: Object.fromEntries(plugins) }]);
    this.saveText(STORAGE_KEY, JSON.stringify({ version: DOCUMENT_VERSION, scopes: Object.fromEntries(entries) }));
  }

  private saveText(key: string, text: string): void {
    try {
      this.store.setItem(key, text);
    } catch (error) {
      const message = "This device couldn't save the decision about the plug-in.";
      throw new PluginHostError("state-unsaved", message, { cause: error });
    }
  }
}

function readScopes(text: string | null): Scopes {
  let document: unknown = null;
  try {
    document = JSON.parse(text ?? "null");
  } catch {
    // Damaged: everything is asked again.
  }
  const { version, scopes } = asPlainObject(document);
  // A document of another version counts as empty, and the next change writes over it.
  if (version !== DOCUMENT_VERSION || !isPlainObject(scopes)) return new Map();
  return readEntries(scopes, MAX_SCOPES, MAX_SCOPE_CHARACTERS, (_scope, entry) =>
    readEntries(asPlainObject(asPlainObject(entry)["plugins"]), MAX_PLUGINS, MAX_ID_CHARACTERS, readStateRecord),
  );
}

function readEntries<T>(
  object: object,
  max: number,
  maxCharacters: number,
  read: (name: string, value: unknown) => T,
): Map<string, T> {
  // The cut comes before the filter, so refused entries use up places: of 257 plug-ins with a
  // damaged first one, 256 are looked at and 255 kept.
  const entries = Object.entries(object)
    .slice(0, max)
    .filter(([name, value]) => name !== "" && name.length <= maxCharacters && isPlainObject(value));
  return new Map(entries.map(([name, value]) => [name, read(name, value)]));
}
