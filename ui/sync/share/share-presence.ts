import type { SharePresence as PresenceFrame } from "../../../shared/account/share-frames";
import type { ShareFileCodec } from "./file-codec";

/** A name goes so long after the last word of whoever it is. */
const SHOWN_MS = 20_000;
/** Whoever goes on writing says so again after so long. */
const REPEATED_MS = 8000;
/** Nobody writes in more at once. A folder that moves changes all its files. */
const MAX_TOLD = 5;
/** More than ever write at once. Others could make up as many as they like. */
const MAX_SHOWN = 200;

/** A file, as all members of a share know it. */
export interface PresentFile {
  readonly rootScopeId: string;
  readonly fileId: string;
}

export interface SharePresenceOptions {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
  readonly codec: Pick<ShareFileCodec, "encodePresence" | "decodePresence">;
  /** The name under which the others see whoever works here. Without one they see nobody. */
  memberLabel?(): string | null;
  send(frame: PresenceFrame): Promise<void>;
  /** Called when somebody else begins to write in a file, or no longer does. */
  onChange(): void;
  now(): number;
}

interface Shown extends PresentFile {
  readonly by: string;
  readonly until: number;
}

/** Who writes in which file of a share, as far as the members tell each other. Nothing relies on it. */
export class SharePresence {
  /** By file and name. Whoever was heard of last is at the end. */
  private readonly shown = new Map<string, Shown>();
  /** When the others were told of a file. */
  private readonly told = new Map<string, number>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: SharePresenceOptions) {}

  /** Somebody writes in a file here. */
  async tell({ rootScopeId, fileId }: PresentFile): Promise<void> {
    const { shareSpaceId, keyGeneration, codec, send, now } = this.options;
    const by = this.options.memberLabel?.() ?? null;
    const at = now();
    const key = keyOf(rootScopeId, fileId);
    for (const [file, since] of this.told) if (at - since >= REPEATED_MS) this.told.delete(file);
    if (by === null || this.told.has(key) || this.told.size >= MAX_TOLD) return;
    this.told.set(key, at);
    const scope = { shareSpaceId, keyGeneration, rootScopeId };
    const encryptedPresence = await codec.encodePresence(scope, { fileId, editing: true, at, by });
    await send({ type: "share-file-presence", ...scope, encryptedPresence });
  }

  /** Takes in what another member says. What can't be read is left out. */
  async take({ rootScopeId, encryptedPresence, shareSpaceId, keyGeneration }: PresenceFrame): Promise<void> {
    const scope = { shareSpaceId, keyGeneration, rootScopeId };
    const news = await this.options.codec.decodePresence(scope, encryptedPresence).catch(() => null);
    if (news?.by === undefined) return;
    const { fileId, by, editing } = news;
    const key = keyOf(rootScopeId, fileId, by);
    const isNew = this.shown.delete(key) !== editing;
    // Their clock may be wrong.
    if (editing) this.shown.set(key, { rootScopeId, fileId, by, until: this.options.now() + SHOWN_MS });
    if (this.shown.size > MAX_SHOWN) this.shown.delete(this.shown.keys().next().value!);
    this.waitForNext();
    if (isNew) this.options.onChange();
  }

  /** The names of the others who write in a file now. */
  editorsOf({ rootScopeId, fileId }: PresentFile): readonly string[] {
    return [...this.shown.values()]
      .filter((shown) => shown.rootScopeId === rootScopeId && shown.fileId === fileId)
      .map(({ by }) => by);
  }

  /** The line is gone, and nobody knows what the others do. */
  clear(): void {
    clearTimeout(this.timer);
    this.told.clear();
    if (this.shown.size === 0) return;
    this.shown.clear();
    this.options.onChange();
  }

  private waitForNext(): void {
    clearTimeout(this.timer);
    const [first] = this.shown.values();
    if (first) this.timer = setTimeout(() => this.forgetOld(), first.until - this.options.now());
  }

  private forgetOld(): void {
    const now = this.options.now();
    for (const [key, { until }] of this.shown) if (until <= now) this.shown.delete(key);
    this.waitForNext();
    this.options.onChange();
  }
}

function keyOf(...parts: readonly string[]): string {
  return JSON.stringify(parts);
}
