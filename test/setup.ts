import { readFileSync } from "node:fs";
import fc from "fast-check";
import { afterAll, expect, vi } from "vitest";
import { PATIENCE_MS } from "./patience";

// Its own limit is one second, and no setting changes that.
const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
vi.waitUntil = (check, options = PATIENCE_MS) => waitUntil(check, options);

// The same code gets the same verdict. Another seed looks for further counterexamples.
fc.configureGlobal({ seed: Number(process.env["QUIMBEL_TEST_SEED"] ?? 1) });

// What an earlier file has left in the document and on the device isn't there for this one.
if (typeof document !== "undefined") {
  for (const element of [document.documentElement, document.body]) {
    for (const name of element.getAttributeNames()) element.removeAttribute(name);
  }
  document.body.replaceChildren();
  document.getSelection()?.removeAllRanges();
  document.adoptedStyleSheets = [];
  for (const storage of [globalThis.localStorage, globalThis.sessionStorage]) storage?.clear();
  endListenersWithFile();
}
endTimersWithFile();

/**
 * An open vault or dialog looks after itself again and again. In a file that turns the clock, that would never end.
 *
 * Called as a method of some object, a window's own timers fail. Those of Node.js don't, so that a test would see nothing.
 */
function endTimersWithFile(): void {
  const { setTimeout, setInterval } = globalThis;
  const timers = new Set<NodeJS.Timeout>();
  const noted = <Start extends typeof setTimeout | typeof setInterval>(start: Start): Start => {
    const startNoted = function (this: unknown, ...args: Parameters<Start>) {
      if (this !== undefined && this !== globalThis) throw new TypeError("Illegal invocation");
      const timer = Reflect.apply(start, globalThis, args);
      timers.add(timer);
      return timer;
    };
    return Object.assign(startNoted, start) as Start;
  };
  Object.assign(globalThis, { setTimeout: noted(setTimeout), setInterval: noted(setInterval) });
  afterAll(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    Object.assign(globalThis, { setTimeout, setInterval });
    for (const timer of timers) clearTimeout(timer);
  });
}

/** An editor that nobody has closed would go on hearing of keys and selections. */
function endListenersWithFile(): void {
  for (const target of [globalThis, document]) {
    const { addEventListener } = target;
    const added: Parameters<typeof addEventListener>[] = [];
    target.addEventListener = (...listener: Parameters<typeof addEventListener>) => {
      added.push(listener);
      Reflect.apply(addEventListener, target, listener);
    };
    afterAll(() => {
      target.addEventListener = addEventListener;
      for (const [type, listener, options] of added) target.removeEventListener(type, listener, options);
    });
  }
}

// Where files share their modules, a file with stand-ins must neither get what another has loaded nor leave them behind.
const { testPath } = expect.getState();
if (testPath && readFileSync(testPath, "utf8").includes("vi.mock(")) {
  vi.resetModules();
  afterAll(() => void vi.resetModules());
}
