// Loaded before the host. Lets whoever started it end the process just before a step on the disk, or has the disk
// refuse what is written, or sets its clock. Messages: { kill: 12 }, { refuse: "ENOSPC" }, { refuse: null },
// { clock: 3600000 }, and { indexAfter: 2000 } for a vault whose index takes as long to read. After { watch: true } it
// tells each step before it takes it, and waits for an answer.
import fs from "node:fs";
import { createRequire, syncBuiltinESMExports } from "node:module";

/** What changes the disk, with what a full one still does. */
const STEPS = {
  write: false,
  mkdir: false,
  fsync: true,
  rename: true,
  renameSync: true,
  unlink: true,
  unlinkSync: true,
  rmdir: true,
};
/** The same in threads, whose calls wait for the disk. */
const THREAD_STEPS = {
  writeSync: false,
  mkdirSync: false,
  fsyncSync: true,
  linkSync: true,
  renameSync: true,
  unlinkSync: true,
};
const REFUSALS = [null, "ENOSPC", "EROFS"];
/** For all threads: how many steps are left, which refusal holds, and whether somebody watches. */
const state = new Int32Array(new SharedArrayBuffer(12));
state[0] = 2 ** 31 - 1;

/** Also runs in threads, and can use nothing that stands outside of it. */
function watchSteps(fs, steps, state, refusals) {
  /** A pipe, next to the one for messages. */
  const WATCHER = 4;
  const { readSync, writeSync } = fs;

  /** What the disk says to one step; null when it does it. */
  const answer = (name, worksWhenFull) => {
    if (state[2] === 1) {
      writeSync(WATCHER, `${name} ${performance.timeOrigin + performance.now()}\n`);
      readSync(WATCHER, new Uint8Array(1));
    }
    if (Atomics.sub(state, 0, 1) <= 1) process.kill(process.pid, "SIGKILL");
    const refusal = refusals[state[1]];
    if (!refusal || name.startsWith("fsync") || (refusal === "ENOSPC" && worksWhenFull)) return null;
    return Object.assign(new Error(`${refusal}: ${name}`), { code: refusal, syscall: name });
  };

  for (const [name, worksWhenFull] of Object.entries(steps)) {
    const original = fs[name];
    fs[name] = (...args) => {
      // The last file stays half written.
      if (name.startsWith("write") && state[0] === 1) writeSync(args[0], args[1], args[2], args[3] >> 1);
      const error = answer(name, worksWhenFull);
      if (!error) return original(...args);
      if (name.endsWith("Sync")) throw error;
      process.nextTick(args.at(-1), error);
    };
    // Keeps what a promisified `write` answers with.
    Object.defineProperties(fs[name], Object.getOwnPropertyDescriptors(original));
  }
  return answer;
}

const answer = watchSteps(fs, STEPS, state, REFUSALS);
const { link } = fs.promises;
fs.promises.link = async (...args) => {
  const error = answer("link", true);
  if (error) throw error;
  return link(...args);
};
const threads = createRequire(import.meta.url)("node:worker_threads");
const { Worker } = threads;
threads.Worker = class extends Worker {
  constructor(program, options) {
    const watch = `(${watchSteps})(
      require("node:fs"),
      ${JSON.stringify(THREAD_STEPS)},
      require("node:worker_threads").workerData.disk,
      ${JSON.stringify(REFUSALS)},
    );`;
    const workerData = { ...options?.workerData, disk: state };
    if (options?.eval) super(`${watch}\n${program}`, { ...options, workerData });
    else super(program, options);
  }
};

let indexAfter = 0;
const { open } = fs;
fs.open = (path, ...rest) => {
  if (indexAfter > 0 && String(path).endsWith(".quimbel/index.json")) setTimeout(open, indexAfter, path, ...rest);
  else open(path, ...rest);
};
syncBuiltinESMExports();

let clockAhead = 0;
const RealDate = Date;
globalThis.Date = class extends RealDate {
  constructor(...given) {
    super(...(given.length > 0 ? given : [Date.now()]));
  }
  static now() {
    return RealDate.now() + clockAhead;
  }
};

process.on("message", (message) => {
  if ("kill" in message) state[0] = message.kill;
  if ("refuse" in message) state[1] = REFUSALS.indexOf(message.refuse);
  if ("watch" in message) state[2] = message.watch ? 1 : 0;
  if ("indexAfter" in message) indexAfter = message.indexAfter;
  if ("clock" in message) clockAhead = message.clock;
});
process.channel?.unref();
// Nobody would end it later.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
