import { AsyncLocalStorage } from "node:async_hooks";
import { createCipheriv, createDecipheriv, createHash, createHmac, hkdfSync } from "node:crypto";
import { Life, quiet, type Scheduler } from "./scheduler";

const TAG_LENGTH = 16;
/** Whose work runs at the moment. Its timers end with it. */
const processes = new AsyncLocalStorage<Life>();

export function asProcess<T>(life: Life, work: () => T): T {
  return processes.run(life, work);
}

/** What happens once a day or so is no part of any run. */
const LONGEST_TIMER_MS = 60_000;

/** Works the same as the platform's, but has the result before anything else can happen. */
const atOnce = {
  deriveKey: async ({ info }: HkdfParams, key: Uint8Array) =>
    new Uint8Array(hkdfSync("sha256", key, new Uint8Array(), info as Uint8Array, 32)),
  sign: async (_: string, key: Uint8Array, bytes: Uint8Array) =>
    toArrayBuffer(createHmac("sha256", key).update(bytes).digest()),
  digest: async (_: string, bytes: Uint8Array) => toArrayBuffer(createHash("sha256").update(bytes).digest()),
  importKey: async (_: string, key: Uint8Array) => key,
  encrypt: async ({ iv, additionalData }: AesGcmParams, key: Uint8Array, plain: Uint8Array) => {
    const cipher = createCipheriv("aes-256-gcm", key, iv as Uint8Array);
    if (additionalData) cipher.setAAD(additionalData as Uint8Array);
    return toArrayBuffer(Buffer.concat([cipher.update(plain), cipher.final(), cipher.getAuthTag()]));
  },
  decrypt: async ({ iv, additionalData }: AesGcmParams, key: Uint8Array, sealed: Uint8Array) => {
    const decipher = createDecipheriv("aes-256-gcm", key, iv as Uint8Array);
    if (additionalData) decipher.setAAD(additionalData as Uint8Array);
    decipher.setAuthTag(sealed.subarray(-TAG_LENGTH));
    return toArrayBuffer(Buffer.concat([decipher.update(sealed.subarray(0, -TAG_LENGTH)), decipher.final()]));
  },
};

function toArrayBuffer(bytes: Buffer): ArrayBuffer {
  return new Uint8Array(bytes).buffer;
}

/**
 * Runs the work while nothing depends on the machine's other threads or on how fast it is: cryptography answers at
 * once, nothing is packed, no work ever takes so long that it has to rest, and all timers are the scheduler's. Nobody
 * reads what the application says of the storages that fail.
 */
export async function onStillPlatform<T>(scheduler: Scheduler, work: () => Promise<T>): Promise<T> {
  const life = new Life();
  const lifeNow = () => processes.getStore() ?? life;
  /** Work that something else has left behind goes on by the platform's own clock. */
  const isForeign = () => processes.getStore() === undefined;
  const { setTimeout, clearTimeout } = globalThis;
  const setTimer = (run: () => void, ms = 0) => {
    if (isForeign()) return setTimeout(run, ms);
    const own = lifeNow();
    // The timers that it sets in turn end with the same process.
    return ms > LONGEST_TIMER_MS ? {} : scheduler.setTimer(own, () => asProcess(own, run), ms);
  };
  /** Ends the turns of the event loop that began for processes that are over. The next run is to find none of them. */
  const turns = new Set<() => void>();
  const nextTurn = () =>
    new Promise<void>((resolve) => {
      const end = () => {
        turns.delete(end);
        resolve();
      };
      turns.add(end);
      scheduler.add(lifeNow(), end);
    });
  const restore = [
    replace(globalThis, "setTimeout", setTimer),
    replace(globalThis, "clearTimeout", (timer: unknown) =>
      isForeign() ? clearTimeout(timer as NodeJS.Timeout) : scheduler.clearTimer(timer),
    ),
    replace(globalThis, "setInterval", () => ({})),
    replace(globalThis, "scheduler", { postTask: (task: () => void) => nextTurn().then(task) }),
    replace(globalThis, "console", { ...console, warn() {}, error() {}, debug() {} }),
    replace(globalThis.crypto, "subtle", atOnce),
    replace(globalThis, "CompressionStream", undefined),
    replace(globalThis.performance, "now", () => 0),
  ];
  try {
    return await asProcess(life, work);
  } finally {
    life.isOver = true;
    while (turns.size > 0) {
      for (const end of turns) end();
      await quiet();
    }
    for (const put of restore) put();
  }
}

function replace(object: object, name: string, value: unknown): () => void {
  const own = Object.getOwnPropertyDescriptor(object, name);
  Object.defineProperty(object, name, { value, configurable: true, writable: true });
  return () => {
    if (own) Object.defineProperty(object, name, own);
    else delete (object as Record<string, unknown>)[name];
  };
}
