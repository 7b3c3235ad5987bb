// Loaded before the host. Lets whoever started it end the process just before a step on the disk, or has the disk
// refuse what is written, or sets its clock. Messages: { kill: 12 }, { refuse: "ENOSPC" }, { refuse: null },
// { clock: 3600000 }. After { watch: true } it tells each step before it takes it, and waits for an answer.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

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

/** A pipe, next to the one for messages. */
const WATCHER = 4;
const { readSync, writeSync } = fs;
let isWatched = false;
let stepsLeft = Number.POSITIVE_INFINITY;
let refusal = null;

/** What the disk says to one step; null when it does it. */
function answer(name, worksWhenFull) {
  if (isWatched) {
    writeSync(WATCHER, `${name}\n`);
    readSync(WATCHER, Buffer.alloc(1));
  }
  stepsLeft -= 1;
  if (stepsLeft <= 0) process.kill(process.pid, "SIGKILL");
  if (!refusal || name === "fsync" || (refusal === "ENOSPC" && worksWhenFull)) return null;
  return Object.assign(new Error(`${refusal}: ${name}`), { code: refusal, syscall: name });
}

for (const [name, worksWhenFull] of Object.entries(STEPS)) {
  const original = fs[name];
  fs[name] = (...args) => {
    // The last file stays half written.
    if (name === "write" && stepsLeft === 1) fs.writeSync(args[0], args[1], args[2], args[3] >> 1);
    const error = answer(name, worksWhenFull);
    if (!error) return original(...args);
    if (name.endsWith("Sync")) throw error;
    process.nextTick(args.at(-1), error);
  };
  // Keeps what a promisified `write` answers with.
  Object.defineProperties(fs[name], Object.getOwnPropertyDescriptors(original));
}
const { link } = fs.promises;
fs.promises.link = async (...args) => {
  const error = answer("link", true);
  if (error) throw error;
  return link(...args);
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
  if ("kill" in message) stepsLeft = message.kill;
  if ("refuse" in message) refusal = message.refuse;
  if ("watch" in message) isWatched = message.watch;
  if ("clock" in message) clockAhead = message.clock;
});
process.channel?.unref();
// Nobody would end it later.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
