const SESSION_KEY = "quimbel-tab-session";
/** Other versions of the application look for locks of this name. */
const LIVENESS_PREFIX = "quimbel:runner:";

const SYSTEMS: readonly (readonly [string, RegExp])[] = [
  // First, since a phone says that it is "like Mac OS X".
  ["iOS", /iphone|ipad|ipod/i],
  ["Mac", /macintosh|mac os/i],
  ["Windows", /windows/i],
  ["Linux", /linux(?!.*android)/i],
  ["Android", /android/i],
];

/** What this running application calls itself to others. */
export function runtimePlatformLabel(): string {
  const agent = globalThis.navigator?.userAgent;
  if (!agent) return "Quimbel";
  const standalone = globalThis.matchMedia?.("(display-mode: standalone)").matches;
  const system = SYSTEMS.find(([, pattern]) => pattern.test(agent))?.[0];
  return `${standalone ? "PWA" : "Browser tab"}${system ? ` on ${system}` : ""}`;
}

let session: string | null = null;

/** Tells this window from others, also after it was reloaded. */
export function getRuntimeTabSessionId(): string {
  session ??= readSession();
  return session;
}

function readSession(): string {
  const fresh = crypto.randomUUID();
  try {
    const [entry] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    const chosen = selectRuntimeTabSessionId(sessionStorage.getItem(SESSION_KEY), entry?.type ?? null, fresh);
    sessionStorage.setItem(SESSION_KEY, chosen);
    return chosen;
  } catch {
    return fresh;
  }
}

/** A duplicated tab starts with a copy of the first one's storage: only a page that was there before keeps its id. */
export function selectRuntimeTabSessionId(stored: string | null, navigation: string | null, fresh: string): string {
  return stored && (navigation === "reload" || navigation === "back_forward") ? stored : fresh;
}

export interface RuntimeLiveness {
  readonly scopeId: string;
  /** Lets other windows see that a runner lives, until the answer is called or this window is gone. */
  announce(runnerId: string): () => void;
  /** "dead" only when other windows can be seen and the runner is not among them. */
  probe(runnerId: string): Promise<"unknown" | "dead">;
}

/** Null where the platform has no locks across windows. */
export function createRuntimeLiveness(scopeId: string): RuntimeLiveness | null {
  const locks = globalThis.navigator?.locks;
  if (!locks?.request || !locks.query) return null;
  return {
    scopeId,
    announce(runnerId) {
      let release = () => {};
      const held = new Promise<void>((resolve) => {
        release = resolve;
      });
      locks.request(LIVENESS_PREFIX + runnerId, { mode: "shared" }, () => held).catch(() => {});
      return release;
    },
    async probe(runnerId) {
      const { held = [] } = await locks.query();
      const names = held.map(({ name }) => name ?? "").filter((name) => name.startsWith(LIVENESS_PREFIX));
      return names.length === 0 || names.includes(LIVENESS_PREFIX + runnerId) ? "unknown" : "dead";
    },
  };
}

/**
 * Has a name to itself among the windows of this device until the answer is called, which resolves once others can have
 * it. Null while another window has it.
 */
export function holdName(name: string): Promise<(() => Promise<void>) | null> {
  const locks = globalThis.navigator?.locks;
  if (!locks?.request) return Promise.resolve(async () => {});
  return new Promise((resolve, reject) => {
    const free: Promise<void> = locks.request(name, { ifAvailable: true }, (lock) => {
      if (!lock) return resolve(null);
      return new Promise<void>((release) => {
        resolve(() => {
          release();
          return free;
        });
      });
    });
    free.catch(reject);
  });
}
