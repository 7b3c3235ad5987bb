/*
 * Turns the native side's change messages into vault events for subscribers. The first subscriber
 * starts a session and the departure of the last one stops it. Changes are collected by path and
 * delivered after a short delay, while anything that may have been missed calls the coverage
 * listeners instead. Sessions don't overlap, because a new one waits until the cleanup of the one
 * before has settled.
 */
import type { IVaultWatcher, VaultWatchEvent } from "../../../shared/fs/types";
import type { MobileListener } from "../../platform/mobile/mobile-shell";
import type { DirectChange, DirectStoragePlugin } from "./direct-plugin";
import { isCanonicalPath } from "./path-checks";
import { ROOT_MARKER } from "./saf-uris";

/**
 * Counted from the first waiting change, so a steady stream of changes can't put off the delivery.
 */
const SETTLE_MS = 40;
const MAX_PENDING = 256;
/** How often the whole vault is looked at while changes may be missed. */
const REPAIR_INTERVAL_MS = 60_000;
/**
 * Handed to the native side when observation starts; nothing here filters by them.
 */
const EXCLUDED = [".quimbel/versions", ".quimbel/page-versions", ".quimbel/trash"] as const;

type ChangeEvent = Exclude<VaultWatchEvent, { type: "renamed" }>;

/** One observation by the native side, from its start until it has stopped. */
interface Session {
  readonly id: string;
  /**
   * Cleared by `stop`; `start` looks at it after each wait, since the last subscriber may have
   * left meanwhile.
   */
  isActive: boolean;
  /** Changes may have been missed since the last repair. */
  needsRepair: boolean;
  /**
   * Settles when the start is over, also after a failure, so `stop` can wait for it.
   */
  started: Promise<void>;
  listener?: MobileListener;
}

/** Hears what changes in a folder of shared storage, and says when something may have been missed. */
export class AndroidDirectWatcher implements IVaultWatcher {
  private readonly subscribers = new Set<(event: VaultWatchEvent) => void>();
  private readonly coverageListeners = new Set<() => void>();
  /**
   * Holds the latest change for each path. A later change replaces the earlier one but keeps its
   * place in the order.
   */
  private readonly pending = new Map<string, ChangeEvent>();
  private session: Session | null = null;
  /**
   * The end of the latest session. The next start waits for it, and `dispose` returns it.
   */
  private cleanup: Promise<void> = Promise.resolve();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private degradedTimer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly plugin: Pick<DirectStoragePlugin, "addListener" | "startObserving" | "stopObserving">,
    private readonly rootId: string,
  ) {}

  /**
   * The root isn't used: subscribers hear the changes of the whole folder. The wrapper function
   * gives each subscription its own identity, so one listener can subscribe twice and leave
   * separately.
   */
  subscribe(_root: string, listener: (event: VaultWatchEvent) => void): () => void {
    const subscriber = (event: VaultWatchEvent) => listener(event);
    this.subscribers.add(subscriber);
    if (!this.session) {
      // `started` holds the old cleanup only until the next lines, as `start` needs the session
      // object first.
      const session: Session = { id: crypto.randomUUID(), isActive: true, needsRepair: true, started: this.cleanup };
      this.session = session;
      session.started = this.start(session);
    }
    return () => {
      if (this.subscribers.delete(subscriber) && this.subscribers.size === 0) this.stop().catch(warn);
    };
  }

  /** Hears that changes may have been missed: the vault's files are to be looked at. */
  onCoverageLost(listener: () => void): () => void {
    this.coverageListeners.add(listener);
    return () => void this.coverageListeners.delete(listener);
  }

  dispose(): Promise<void> {
    this.subscribers.clear();
    return this.stop();
  }

  private async start(session: Session): Promise<void> {
    // A failed cleanup must not keep the next session from starting.
    await this.cleanup.catch(() => {});
    if (!session.isActive) return;
    const { rootId, plugin } = this;
    try {
      // Listens before observing begins, so that the first messages aren't lost.
      session.listener = await plugin.addListener("directStorageChanged", (change) => {
        const isOurs = change.rootId === rootId && change.sessionId === session.id;
        if (isOurs && session.isActive && session === this.session) this.handle(session, change);
      });
      // The listener just added is removed by `stop`, which waits for this method to end.
      if (!session.isActive) return;
      await plugin.startObserving({ rootId, sessionId: session.id, excludedDirectories: EXCLUDED });
    } catch (error) {
      warn(error);
      if (session.isActive) this.degrade();
    }
  }

  private handle(session: Session, change: DirectChange): void {
    if (change.type === "coverage") {
      this.followCoverage(session, change.status);
      return;
    }
    const { type, path = "" } = change;
    if (!isCanonicalPath(path)) {
      // A change without a usable path can't be told as an event, so a look at everything takes
      // its place.
      this.repair();
      return;
    }
    this.pending.set(path, { type, path });
    // Delivers at the 256th path instead of letting the map grow, and asks for a repair as well.
    if (this.pending.size >= MAX_PENDING) {
      this.flush();
      this.repair();
      return;
    }
    this.timer ??= setTimeout(() => this.flush(), SETTLE_MS);
  }

  private followCoverage(session: Session, status: string | undefined): void {
    if (status === "registering") session.needsRepair = true;
    // Repeated `degraded` messages ask for nothing new while the interval runs, unless a
    // `registering` came in between.
    if (status === "degraded" && (session.needsRepair || this.degradedTimer === undefined)) {
      session.needsRepair = false;
      this.degrade();
    }
    if (status === "ready" && session.needsRepair) {
      session.needsRepair = false;
      this.repair();
    }
  }

  private flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const events = [...this.pending.values()];
    // Cleared before anyone is called, so changes that arrive during the calls start a new
    // collection.
    this.pending.clear();
    for (const event of events) for (const subscriber of [...this.subscribers]) attempt(() => subscriber(event));
  }

  private repair(): void {
    // Works on a copy, since a listener may leave while it is being called.
    for (const listener of [...this.coverageListeners]) attempt(listener);
  }

  private degrade(): void {
    this.repair();
    // Keeps an interval that is already running; `stop` clears it.
    this.degradedTimer ??= setInterval(() => this.repair(), REPAIR_INTERVAL_MS);
  }

  private stop(): Promise<void> {
    const { session, plugin } = this;
    // Without a session, the cleanup already under way is what there is to wait for.
    if (!session) return this.cleanup;
    session.isActive = false;
    this.session = null;
    clearTimeout(this.timer);
    clearInterval(this.degradedTimer);
    this.timer = undefined;
    this.degradedTimer = undefined;
    // Changes not yet delivered are dropped, as nobody is subscribed any more.
    this.pending.clear();
    this.cleanup = session.started.then(async () => {
      try {
        await plugin.stopObserving({ sessionId: session.id });
      } finally {
        // The listener goes even if stopping fails. It is missing when the session ended before it
        // was added.
        await session.listener?.remove();
      }
    });
    return this.cleanup;
  }
}

/** The same watcher, whose subscribers are asked to look at the whole vault when changes may have been missed. */
export function withRootEvents(watcher: AndroidDirectWatcher): IVaultWatcher {
  return {
    subscribe(root, listener) {
      // A possible gap reaches the subscriber as a change of the root marker, so it needs no
      // second callback.
      const leaveCoverage = watcher.onCoverageLost(() => listener({ type: "modified", path: ROOT_MARKER }));
      const leave = watcher.subscribe(root, listener);
      return () => {
        leaveCoverage();
        leave();
      };
    },
    dispose: () => watcher.dispose(),
  };
}

/**
 * Keeps one failing listener from cutting off those after it.
 */
function attempt(call: () => void): void {
  try {
    call();
  } catch (error) {
    warn(error);
  }
}

function warn(error: unknown): void {
  console.warn("The changes of other programs could not be followed", error);
}
